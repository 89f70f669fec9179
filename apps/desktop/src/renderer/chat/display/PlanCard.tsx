/*
 * Shows a plan of the agent with copying, a fullscreen view and, while it can still be accepted, a
 * menu for doing so. Accepting at once sends an approval message. Accepting with compacting first
 * stores the plan's path with the session, then sends `/compact`. Both ways run through one
 * wrapper that handles the busy state and failures.
 */
import { planExecutionMode } from '@orvik/shared/agent/mode-types';
import { ChevronDown, ListChecks, Minimize2, Play } from 'lucide-react';
import { useState } from 'react';
import { useAppShell } from '../../app/session/shell-context.ts';
import type { WindowMessage, WindowSession } from '../../app/session/types.ts';
import { Markdown } from '../../markdown/Markdown.tsx';
import { useCopy } from '../../markdown/overlays/use-copy.ts';
import { DocumentOverlay } from '../../markdown/viewers/DocumentOverlay.tsx';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { Menu, MenuItem } from '../../ui/kit/Menu.tsx';
import { toast } from '../../ui/toast/toast.ts';
import { useDraft } from '../composer/drafts.ts';
import { AnswerActions } from '../turns/AnswerActions.tsx';
import type { TurnHandlers } from '../turns/TurnCard.tsx';

export interface PlanCardProps {
  message: WindowMessage;
  handlers: TurnHandlers;
  /** Absent for a plan that the conversation has left behind. */
  acceptance?: PlanAcceptanceProps | undefined;
}

/** What the agent means to do, for the user to accept or to answer in the composer. */
export function PlanCard({ message, handlers, acceptance }: PlanCardProps) {
  const t = useT();
  const { isCopied, copy } = useCopy();
  // The overlay is mounted while this is true and gets the same content and link handlers as the
  // card.
  const [isFullscreen, setFullscreen] = useState(false);
  const { content, planPath } = message;
  return (
    <section className="plan" aria-label={t('turnCard.plan')}>
      <header>
        <ListChecks className="tone-success" />
        {t('turnCard.plan')}
      </header>
      <div className="plan-text" data-search-root="response">
        <Markdown mode="minimal" onUrlClick={handlers.onUrlClick} onFileClick={handlers.onFileClick}>
          {content}
        </Markdown>
      </div>
      <AnswerActions
        variant="footer"
        copied={isCopied}
        onCopy={() => copy(content)}
        onViewFullscreen={() => setFullscreen(true)}
        trailing={acceptance && <PlanAcceptance {...acceptance} planPath={planPath} />}
      />
      {isFullscreen && (
        <DocumentOverlay
          isOpen
          onClose={() => setFullscreen(false)}
          variant="plan"
          content={content}
          onOpenUrl={handlers.onUrlClick}
          onOpenFile={handlers.onFileClick}
        />
      )}
    </section>
  );
}

export interface PlanAcceptanceProps {
  session: Pick<WindowSession, 'id' | 'permissionMode' | 'previousPermissionMode'>;
  hasFollowUps: boolean;
  /** Notes on earlier answers go with the message if it is to have them. */
  onSend: (text: string, options?: { withFollowUps?: boolean }) => Promise<void>;
}

/**
 * Stands apart from the card so that the draft is followed only where a plan can be accepted;
 * plans left behind do not redraw as the user types.
 */
function PlanAcceptance(props: PlanAcceptanceProps & { planPath: string | undefined }) {
  const { session, hasFollowUps, onSend, planPath } = props;
  const t = useT();
  const shell = useAppShell();
  const { draft } = useDraft(session.id);
  const [isBusy, setBusy] = useState(false);
  // Catches what goes wrong and shows it, so the menu items can drop the promise. The button is
  // released after success and failure alike, and the plan can be accepted again after a failed
  // send.
  const run = async (accept: () => Promise<void>) => {
    setBusy(true);
    try {
      await accept();
    } catch (error) {
      toast.failure(error, t('toast.cannotSendRightNow'));
    } finally {
      setBusy(false);
    }
  };
  const accept = () =>
    run(async () => {
      // In safe mode the session gets another mode first, derived from the one before it, and the
      // approval follows. The other way round, the approval would be sent while the session is
      // still in safe mode. Any other mode is left as it is.
      if (session.permissionMode === 'safe') {
        const permissionMode = planExecutionMode(session.previousPermissionMode);
        shell?.onSessionOptionsChange(session.id, { permissionMode });
      }
      // Passed explicitly, as the conversation leaves notes out by default. The menu item's label
      // names the follow-ups by the same flag.
      await onSend(t('plan.approved'), { withFollowUps: hasFollowUps });
    });
  // The composer carries the plan out when the conversation has become short.
  const acceptAndCompact = (path: string) =>
    run(async () => {
      const command = { type: 'setPendingPlanExecution' as const, planPath: path };
      // A draft of blanks counts as none; any other is passed on untrimmed, just as it stands in
      // the composer.
      const draftInputSnapshot = draft.text.trim() ? draft.text : undefined;
      // Must succeed before `/compact` goes out: if storing the plan fails, the conversation is
      // not compacted, since nothing would be on record to carry on with afterwards.
      await bridge().sessionCommand(session.id, { ...command, draftInputSnapshot });
      await onSend('/compact');
    });
  // Compacting is offered only for a plan with a path, because the path is what gets stored;
  // without one, accepting at once is the sole choice.
  return (
    <Menu
      align="end"
      className="min-w-64"
      trigger={
        <Button variant="primary" isLoading={isBusy}>
          {t('plan.acceptPlan')}
          <ChevronDown className="icon-small" />
        </Button>
      }
    >
      <MenuItem icon={<Play />} description={t('plan.executeImmediately')} onSelect={() => void accept()}>
        {t(hasFollowUps ? 'plan.acceptAndSendFollowups' : 'plan.accept')}
      </MenuItem>
      {planPath && (
        <MenuItem
          icon={<Minimize2 />}
          description={t('plan.worksForComplex')}
          onSelect={() => void acceptAndCompact(planPath)}
        >
          {t('plan.acceptAndCompact')}
        </MenuItem>
      )}
    </Menu>
  );
}
