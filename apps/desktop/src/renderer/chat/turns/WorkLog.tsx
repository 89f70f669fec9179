/*
 * Draws the work log of a turn: a header button with a count and a preview and, while it is open,
 * the list of steps and the to-do list. The caller holds which parts are open; clicks go up
 * through `onToggle` and `onExpandedActivityGroupsChange` and come back as props. Activities pass
 * through ActivityList to a group or a single row, and both end in Step, which draws the list
 * item. The state kept here serves movement: whether the list stands at its end, and which rows
 * were there from the start.
 */
import { CALL_FAILED, CALL_INTERRUPTED } from '@orvik/shared/protocol/outcomes';
import { cx } from 'class-variance-authority';
import { ChevronRight, Circle, CircleCheck, CircleStop, LoaderCircle } from 'lucide-react';
import { AnimatePresence, motion } from 'motion/react';
import { type CSSProperties, memo, type ReactNode, useEffect, useId, useMemo, useRef, useState } from 'react';
import { DiffCounts } from '../../markdown/blocks/MarkdownDiffBlock.tsx';
import { useT } from '../../ui/i18n.ts';
import { Badge } from '../../ui/kit/Badge.tsx';
import { TWEEN } from '../../ui/motion/presets.ts';
import { ActivityStatusIcon, GroupStatusIcon } from './ActivityStatusIcon.tsx';
import { getEditWriteChangeCounts } from './file-changes.ts';
import { getActivityLabel, summarizeToolInput } from './tool-names.ts';
import type { ActivityGroup, TaskOutputUsage, TodoItem, TurnActivity } from './types.ts';
import { stripMarkdown, type WorkLogPreview } from './work-log-preview.ts';

/**
 * The list may grow to 14 × 24 = 336 px before it scrolls. The row height is also the tolerance
 * for standing at the end, so it has to fit the height that the rows are drawn with.
 */
const LAYOUT = {
  /** More than these scroll. */
  maxVisibleActivities: 14,
  activityRowHeight: 24,
} as const;

export interface WorkLogProps {
  /** Tool calls. */
  activityCount: number;
  /**
   * Without a text in it, the header says how many steps were completed.
   */
  preview: WorkLogPreview;
  failedCount: number;
  isExpanded: boolean;
  onToggle: () => void;
  /** At the right end of the header, for the pointer and the focus. */
  actionsMenu?: ReactNode;
  todos?: readonly TodoItem[] | undefined;
  /**
   * The flat list matters even when `groupedActivities` is given: its length decides on scrolling
   * and tells when a new row has come.
   */
  activities: readonly TurnActivity[];
  /** The same, with those of sub-agents below the call that launched them. */
  groupedActivities?: readonly (TurnActivity | ActivityGroup)[] | undefined;
  /** See `getGroupId`. */
  expandedActivityGroups: ReadonlySet<string>;
  /**
   * Gets a complete new set, not just the id that changed.
   */
  onExpandedActivityGroupsChange: (ids: ReadonlySet<string>) => void;
  onOpenActivityDetails?: ((activity: TurnActivity) => void) | undefined;
  sessionFolderPath?: string | undefined;
  /** Ends the list: what the agent does that is no call. */
  thinkingLabel?: string | undefined;
  /** Rows that join the list later slide in. */
  animateInserts?: boolean | undefined;
}

/** What the agent has done in a turn: one line, and a list when it is opened. */
export function WorkLog(props: WorkLogProps) {
  const { activityCount, preview, failedCount, isExpanded, onToggle, actionsMenu, todos = [] } = props;
  const t = useT();
  // The button refers to this id only while the log is open, since the closed log has no body to
  // point to.
  const bodyId = useId();
  const count = { count: activityCount };
  // `isExpanded || undefined` leaves the attribute out of a closed log. React would write a plain
  // false as the text "false", which a selector for `[data-open]` still matches.
  return (
    <section className="log" data-open={isExpanded || undefined} data-search-exclude="true">
      <div className="log-bar">
        <button
          type="button"
          className="log-head"
          aria-expanded={isExpanded}
          aria-controls={isExpanded ? bodyId : undefined}
          onClick={onToggle}
        >
          <ChevronRight className="chevron" />
          <span className="truncate">
            {preview.text
              ? `${t('turnCard.stepCount', count)} · ${preview.text}`
              : t('turnCard.stepsCompletedCount', count)}
          </span>
          {failedCount > 0 && <Badge tone="destructive">{t('turnCard.failedCount', { count: failedCount })}</Badge>}
        </button>
        {actionsMenu && (
          <div className="log-actions" data-touch-reveal="true">
            {actionsMenu}
          </div>
        )}
      </div>
      <AnimatePresence initial={false}>
        {isExpanded && (
          <motion.div id={bodyId} exit={{ opacity: 0 }} transition={{ ...TWEEN, duration: 0.08 }}>
            <ActivityList {...props} />
            <TodoList todos={todos} />
          </motion.div>
        )}
      </AnimatePresence>
    </section>
  );
}

/**
 * Mounted when the log is opened, so the scroll flag and the first-render flag begin anew with it.
 */
function ActivityList(props: WorkLogProps) {
  const { activities, groupedActivities = activities, thinkingLabel, animateInserts = false } = props;
  const { expandedActivityGroups: expanded, onExpandedActivityGroupsChange } = props;
  const list = useRef<HTMLUListElement>(null);
  // Calls inside folded groups count too: 15 activities set the maximum height even if fewer rows
  // are on show.
  const isScrolled = activities.length > LAYOUT.maxVisibleActivities;
  const { maxVisibleActivities, activityRowHeight } = LAYOUT;

  // Rows of the first render must not slide in, whatever `animateInserts` says. The effect clears
  // the flag after that render, so rows mounted later are the new ones.
  const [isFirstRender, setFirstRender] = useState(true);
  useEffect(() => setFirstRender(false), []);
  // Spread into single props, because this object is a fresh one on each render and would defeat
  // the memo of ActivityRow if passed whole. For the same reason `onOpenActivityDetails` should
  // keep its identity between renders.
  const row = {
    isNew: animateInserts && !isFirstRender,
    onOpenDetails: props.onOpenActivityDetails,
    sessionFolderPath: props.sessionFolderPath,
  };

  // Whoever watches the newest row goes on doing so.
  const isAtEnd = useRef(true);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new row moves the end
  useEffect(() => {
    // The flag starts as true, so opening the log shows its end. Once someone has scrolled up, new
    // rows leave the position alone.
    if (isAtEnd.current) list.current?.scrollTo({ top: list.current.scrollHeight });
  }, [activities.length]);

  return (
    <ul
      ref={list}
      className={cx('steps', isScrolled && 'steps-scrolled')}
      style={isScrolled ? { maxHeight: maxVisibleActivities * activityRowHeight } : undefined}
      onScroll={({ currentTarget: { scrollTop, clientHeight, scrollHeight } }) => {
        // One row short of the end still counts as the end. With 480 px of rows in a 336 px window
        // the lowest position is 144, and from 120 on the list follows new rows.
        isAtEnd.current = scrollTop + clientHeight >= scrollHeight - activityRowHeight;
      }}
    >
      {groupedActivities.map((item) =>
        item.type === 'group' ? (
          <GroupRows
            key={item.parent.id}
            group={item}
            isExpanded={expanded.has(getGroupId(item))}
            onToggle={() => onExpandedActivityGroupsChange(toggle(expanded, getGroupId(item)))}
            {...row}
          />
        ) : (
          <ActivityRow key={item.id} activity={item} {...row} />
        ),
      )}
      {thinkingLabel && (
        <li className="step tone-quiet">
          <LoaderCircle className="tone-accent spin" />
          {thinkingLabel}
        </li>
      )}
    </ul>
  );
}

/** Stays the same after a reload: a window gives its messages other ids than the server. */
function getGroupId({ parent, continued }: ActivityGroup): string {
  // A continued group has the same `toolUseId` as the call that launched the agent. Its prefixed
  // parent id keeps the two apart, so that opening one does not open the other.
  return continued ? parent.id : (parent.toolUseId ?? parent.id);
}

/**
 * Leaves the given set as it was, since React sees a change of state by identity. With "a" and "b"
 * open, toggling "a" gives a new set of just "b".
 */
function toggle(ids: ReadonlySet<string>, id: string): ReadonlySet<string> {
  return new Set(ids.has(id) ? [...ids].filter((other) => other !== id) : [...ids, id]);
}

interface RowProps {
  isNew: boolean;
  onOpenDetails: ((activity: TurnActivity) => void) | undefined;
  sessionFolderPath: string | undefined;
}

/**
 * The agent's row and its children are siblings in the same list, not a list within a list; their
 * depth alone shows what belongs together.
 */
function GroupRows({
  group,
  isExpanded,
  onToggle,
  ...row
}: RowProps & { group: ActivityGroup; isExpanded: boolean; onToggle: () => void }) {
  const { parent, children, continued, taskOutputData } = group;
  const t = useT();
  const { description } = parent.toolInput ?? {};
  // Without calls of its own there is only the result to see.
  const open = children.length > 0 ? onToggle : row.onOpenDetails && (() => row.onOpenDetails?.(parent));
  // A continued group has no launching input to quote, so it says how many calls it holds.
  // Otherwise the description from the input goes before the intent.
  const summary = continued
    ? t('turnCard.subagentContinued', { count: children.length })
    : typeof description === 'string'
      ? description
      : parent.intent;
  // The depths of children are relative to their group, so `baseDepth` moves them below the
  // parent: under a parent at depth 1, a child at depth 0 is drawn at 2. Without children
  // `isExpanded` stays undefined, and the row is not announced as something that unfolds.
  return (
    <>
      <Step
        depth={parent.depth}
        isNew={row.isNew}
        onClick={open}
        isExpanded={children.length > 0 ? isExpanded : undefined}
      >
        <GroupStatusIcon status={parent.status} />
        <span className="step-name">{t('turnCard.subagent')}</span>
        <span className="summary truncate">{summary}</span>
        {children.length > 0 && <ChevronRight className="icon-tiny chevron" />}
        <TaskUsage usage={taskOutputData} />
      </Step>
      {isExpanded &&
        children.map((child) => (
          <ActivityRow key={child.id} activity={child} baseDepth={(parent.depth ?? 0) + 1} {...row} />
        ))}
    </>
  );
}

function TaskUsage({ usage }: { usage: TaskOutputUsage | undefined }) {
  const t = useT();
  // Missing figures count as 0, so a group without usage and one that reports no tokens both show
  // nothing.
  const tokens = (usage?.inputTokens ?? 0) + (usage?.outputTokens ?? 0);
  if (tokens === 0) return null;
  return <span className="counts tone-quiet">{t('turnCard.tokenCount', { tokens: tokens.toLocaleString() })}</span>;
}

/**
 * Rows whose props are unchanged are not drawn again when the list is. Children of a group get new
 * activity objects whenever the groups are rebuilt, and so are drawn again then.
 */
const ActivityRow = memo(function ActivityRow({
  activity,
  baseDepth = 0,
  isNew,
  onOpenDetails,
  sessionFolderPath,
}: RowProps & { activity: TurnActivity; baseDepth?: number }) {
  // Its texts follow the language.
  useT();
  const { type, toolName, toolInput, content = '', error, status } = activity;
  const isText = type === 'intermediate';
  const label = isText ? undefined : getActivityLabel(activity);
  const summary = isText
    ? stripMarkdown(content)
    : error && !CUT_SHORT.has(error)
      ? getTellingLine(error)
      : // Its list stands below the work log.
        toolName !== 'TodoWrite' &&
        withoutProgram(summarizeToolInput(toolInput, toolName, sessionFolderPath), label?.name);
  // Counting may run a line diff, hence the memo. Before completion there is nothing to count, as
  // the edit has not been made yet.
  const counts = useMemo(
    () => (status === 'completed' ? getEditWriteChangeCounts(toolName, toolInput) : undefined),
    [status, toolName, toolInput],
  );
  return (
    <Step
      depth={(activity.depth ?? 0) + baseDepth}
      isNew={isNew}
      title={label?.description}
      onClick={onOpenDetails && (() => onOpenDetails(activity))}
    >
      <ActivityStatusIcon activity={activity} icon={label?.icon} />
      {label && <span className="step-name">{label.name}</span>}
      <span className="summary truncate">{summary}</span>
      {counts && <DiffCounts {...counts} />}
    </Step>
  );
});

/** In the place of a result, for calls that ended with their turn: what they were says more. */
const CUT_SHORT: ReadonlySet<string> = new Set([CALL_INTERRUPTED, CALL_FAILED]);

/** The command's first word may be the label already: "npm", "npm test". */
function withoutProgram(summary: string, program: string | undefined): string {
  // The space in the test keeps whole words apart: with the label "git", "git status" becomes
  // "status", while "github" and a bare "git" stay as they are.
  return program && summary.startsWith(`${program} `) ? summary.slice(program.length + 1) : summary;
}

/** The line that says what went wrong. A program often says first what it has begun with, and what went well. */
function getTellingLine(error: string): string {
  // Blank lines and a bare "Exit code 1" explain nothing. If no other line is left, the whole
  // error text is shown after all.
  const lines = error.split('\n').filter((line) => line.trim() && !/^Exit code \d+$/.test(line));
  // Marks of failure count at the start of a line, the word "error" anywhere in it, but only as a
  // whole word: "0 errors" does not match. From "> build", "✗ Error: no such file" the second line
  // wins and is shown as "Error: no such file".
  const telling =
    lines.find((line) => /^\s*(?:[✖✗✘×]|not ok\b|FAIL)|\b(?:[Ee]rror|ERROR)\b/.test(line)) ?? lines[0] ?? error;
  // The row has a cross already.
  return telling.replace(/^\s*[✖✗✘×]\s*/, '');
}

interface StepProps {
  depth: number | undefined;
  isNew: boolean;
  title?: string | undefined;
  /**
   * Undefined for rows that do not unfold, which leaves `aria-expanded` out.
   */
  isExpanded?: boolean | undefined;
  onClick?: (() => void) | undefined;
  children: ReactNode;
}

/**
 * A row that leads nowhere is a plain div, so the keyboard does not stop at it.
 */
function Step({ depth = 0, isNew, title, isExpanded, onClick, children }: StepProps) {
  // Keeps the value from the moment of mounting. `isNew` turns true for the older rows as well
  // once the first render is over, and without this they would all be marked as new.
  const [data] = useState({ 'data-new': isNew || undefined });
  // The cast is there because CSSProperties does not know custom properties.
  const style: CSSProperties = { ['--depth' as string]: depth };
  return (
    <li {...data} className="step-item" style={style}>
      {onClick ? (
        <button type="button" className="step" title={title} aria-expanded={isExpanded} onClick={onClick}>
          {children}
        </button>
      ) : (
        <div className="step" title={title}>
          {children}
        </div>
      )}
    </li>
  );
}

/**
 * The Record type makes the compiler ask for an icon when a status is added.
 */
const TODO_ICONS: Readonly<Record<TodoItem['status'], ReactNode>> = {
  pending: <Circle className="tone-quiet" />,
  in_progress: <LoaderCircle className="tone-accent spin" />,
  completed: <CircleCheck className="tone-accent" />,
  interrupted: <CircleStop className="tone-quiet" />,
};

/**
 * Draws nothing for an empty list, so that no heading stands alone. The id ties the heading to the
 * list as its name.
 */
function TodoList({ todos }: { todos: readonly TodoItem[] }) {
  const t = useT();
  const id = useId();
  if (todos.length === 0) return null;
  // An item in progress is shown by its `activeForm` if it has one, and by its content before and
  // after. The key holds the index and the content, so equal items stay apart and a reworded one
  // is mounted anew.
  return (
    <div className="todos">
      <h3 id={id}>{t('turnCard.todoList')}</h3>
      <ul aria-labelledby={id}>
        {todos.map(({ content, status, activeForm }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two items may say the same
          <li key={`${index}:${content}`} className="step" data-status={status}>
            {TODO_ICONS[status]}
            <span className="truncate">{status === 'in_progress' && activeForm ? activeForm : content}</span>
          </li>
        ))}
      </ul>
    </div>
  );
}
