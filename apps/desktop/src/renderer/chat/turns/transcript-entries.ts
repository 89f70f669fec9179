import type { WindowMessage, WindowSession } from '../../app/session/types.ts';
import { turnActivityFromToolMessage } from './activities.ts';
import type { AssistantTurn, MessageEntry, TodoItem, TranscriptEntry, TurnActivity } from './types.ts';
import { toRecord } from './values.ts';

type Transcript = Pick<WindowSession, 'messages' | 'isProcessing'>;

/** Messages that make up one entry. */
interface Section {
  key: string;
  type: TranscriptEntry['type'];
  messages: WindowMessage[];
}

interface Built {
  section: Section;
  isLive: boolean;
  entry: TranscriptEntry;
}

const NOTE_TYPES: Readonly<Partial<Record<WindowMessage['role'], MessageEntry['type']>>> = {
  plan: 'plan',
  'auth-request': 'sign-in',
  error: 'error',
  info: 'notice',
};

/**
 * Returns the function that turns a session's messages into what the transcript shows. An entry whose messages are the
 * same ones as last time is the same entry, so that only what changes is drawn again.
 */
export function createTranscriptBuilder(): (transcript: Transcript) => TranscriptEntry[] {
  let known: ReadonlyMap<string, Built> = new Map();
  return ({ messages, isProcessing }) => {
    const sections = splitIntoSections(messages);
    const liveSection = isProcessing ? findLiveSection(sections) : undefined;
    const built = sections.map((section) => buildEntry(section, section === liveSection, known.get(section.key)));
    known = new Map(built.map((entry) => [entry.section.key, entry]));
    return built.map(({ entry }) => entry);
  };
}

/**
 * One turn may bring several messages of the model, each with an id of its own: what the agent does belongs to the user's
 * message before it. Keys count places, for ids change when the server has taken a message.
 */
function splitIntoSections(messages: readonly WindowMessage[]): Section[] {
  const visible = messages.filter(({ role, hidden, content }) => {
    return !hidden && role !== 'status' && (role !== 'assistant' || content.trim() !== '');
  });
  const ordered = [...visible.filter((message) => !isWaiting(message)), ...visible.filter(isWaiting)];

  const sections: Section[] = [];
  let userCount = 0;
  let partCount = 0;
  let turn: Section | undefined;
  const open = (type: Section['type'], message: WindowMessage): Section => {
    const section = { type, key: `${userCount}.${partCount}`, messages: [message] };
    partCount += 1;
    sections.push(section);
    return section;
  };
  for (const message of ordered) {
    const noteType = NOTE_TYPES[message.role];
    if (message.role === 'user') {
      userCount += 1;
      partCount = 0;
      open('user', message);
      turn = undefined;
    } else if (noteType) {
      open(noteType, message);
      turn = undefined;
    } else if (turn && !hasAnswer(turn)) {
      turn.messages.push(message);
    } else {
      turn = open('assistant', message);
    }
  }
  return sections;
}

/** A message of the user that the agent has yet to read: it follows the work that goes on. */
function isWaiting({ role, isQueued, isPending }: WindowMessage): boolean {
  return role === 'user' && Boolean(isQueued || isPending);
}

/** Work after an answer, such as that of a background task, is a turn of its own. */
function hasAnswer({ messages }: Section): boolean {
  const last = messages.at(-1);
  return last !== undefined && isAnswer(last) && !last.isStreaming;
}

function isAnswer({ role, isIntermediate, parentToolUseId, content }: WindowMessage): boolean {
  return role === 'assistant' && !isIntermediate && !parentToolUseId && content.trim() !== '';
}

function findLiveSection(sections: readonly Section[]): Section | undefined {
  const last = sections.findLast(({ type }) => type !== 'user');
  // Whatever follows an answer has a section of its own, also while the next message is on its way.
  if (last?.type !== 'assistant' || hasAnswer(last)) return undefined;
  const next = sections[sections.indexOf(last) + 1]?.messages[0];
  // A message that was sent into the turn does not end the call that runs.
  const goesOn = !next || isWaiting(next) || last.messages.some(({ toolStatus }) => toolStatus === 'executing');
  return goesOn ? last : undefined;
}

function buildEntry(section: Section, isLive: boolean, known: Built | undefined): Built {
  const { key, type, messages } = section;
  const isSame = known?.section.type === type && known.isLive === isLive;
  if (isSame && isSameList(known.section.messages, messages)) return known;
  const [message] = messages;
  if (type !== 'assistant' && message) return { section, isLive, entry: { type, key, message } };
  const earlier = known?.entry.type === 'assistant' && isSame ? known : undefined;
  return { section, isLive, entry: buildTurn(section, isLive, earlier) };
}

function isSameList(a: readonly unknown[], b: readonly unknown[]): boolean {
  return a.length === b.length && a.every((item, index) => item === b[index]);
}

function buildTurn({ key, messages }: Section, isLive: boolean, known: Built | undefined): AssistantTurn {
  const answer = messages.findLast(isAnswer);
  const steps = sortAsSaid(messages.filter((message) => message !== answer));
  // While the answer streams in, the work log stays as it is.
  const knownTurn = known?.entry.type === 'assistant' ? known.entry : undefined;
  const knownSteps = new Set(known?.section.messages);
  const isSameWork = knownTurn?.activities.length === steps.length && steps.every((step) => knownSteps.has(step));
  const work =
    isSameWork && knownTurn
      ? { activities: knownTurn.activities, todos: knownTurn.todos }
      : { activities: toActivities(steps), todos: findTodos(steps, isLive) };
  const response = answer && {
    messageId: answer.serverId ?? answer.id,
    text: answer.content,
    isStreaming: answer.isStreaming === true,
    startedAt: answer.timestamp,
  };
  return { type: 'assistant', key, ...work, response, isLive };
}

/** What the agent says to its calls comes before them, though the server hears of it when they have begun. */
function sortAsSaid(steps: readonly WindowMessage[]): WindowMessage[] {
  const sorted: WindowMessage[] = [];
  for (const step of steps) {
    const isSaid = step.role !== 'tool' && step.turnId && !step.parentToolUseId;
    const firstCall = isSaid ? sorted.findIndex(({ role, turnId }) => role === 'tool' && turnId === step.turnId) : -1;
    sorted.splice(firstCall === -1 ? sorted.length : firstCall, 0, step);
  }
  return sorted;
}

function toActivities(messages: readonly WindowMessage[]): TurnActivity[] {
  const activities: TurnActivity[] = [];
  for (const message of messages) {
    const activity = turnActivityFromToolMessage(message, activities);
    activities.push(message.role === 'tool' ? activity : { ...activity, type: 'intermediate', status: 'completed' });
  }
  return activities;
}

const TODO_STATUSES = ['pending', 'in_progress', 'completed'] as const;

/** The list as the agent last wrote it; a call that was refused wrote none. */
function findTodos(messages: readonly WindowMessage[], isLive: boolean): TodoItem[] {
  const call = messages.findLast(({ toolName, isError }) => toolName === 'TodoWrite' && !isError);
  const list = call?.toolInput?.todos;
  if (!Array.isArray(list)) return [];
  return list.flatMap((item: unknown): TodoItem[] => {
    const { content, status, activeForm } = toRecord(item) ?? {};
    if (typeof content !== 'string') return [];
    const known = TODO_STATUSES.find((each) => each === status) ?? 'pending';
    return [
      {
        content,
        // Nobody is at it any more.
        status: known === 'in_progress' && !isLive ? 'interrupted' : known,
        activeForm: typeof activeForm === 'string' ? activeForm : undefined,
      },
    ];
  });
}
