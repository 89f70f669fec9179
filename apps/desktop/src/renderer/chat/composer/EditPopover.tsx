/*
 * Puts a small chat input in a popover and turns the user's request into a message for an agent
 * session. The first request creates the session; the message then carries the request together
 * with the details of what is to be edited. With inline execution the popover stays open and
 * follows that session's messages, otherwise it closes and the app navigates to the session.
 */
import { useAtomValue } from 'jotai';
import { Check, LoaderCircle } from 'lucide-react';
import { useContext, useMemo, useState } from 'react';
import { NavigationContext } from '../../app/navigation/context.ts';
import { sessionAtomFamily } from '../../app/session/atoms.ts';
import { useAppShell } from '../../app/session/shell-context.ts';
import { Markdown } from '../../markdown/Markdown.tsx';
import { useT } from '../../ui/i18n.ts';
import { useOpenState } from '../../ui/kit/open-state.ts';
import { Popover, type PopoverProps } from '../../ui/kit/Popover.tsx';
import { toast } from '../../ui/toast/toast.ts';
import { ChatInput } from './ChatInput.tsx';
import type { EditConfig, EditContext } from './edit-configs.ts';
import { useInputSettings } from './use-input-settings.ts';

export interface EditPopoverProps
  extends EditConfig,
    Pick<PopoverProps, 'trigger' | 'side' | 'align' | 'open' | 'onOpenChange'> {
  /** Shows the agent's answer in the popover instead of opening the session. */
  inlineExecution?: boolean | undefined;
}

/** Asks the agent to change a configuration: `<EditPopover trigger={…} {...getEditConfig('add-skill', rootPath)} />`. */
export function EditPopover({ trigger, side, align, open, onOpenChange, ...edit }: EditPopoverProps) {
  const [isOpen, setOpen] = useOpenState(open, onOpenChange);
  return (
    <Popover
      trigger={trigger}
      side={side}
      align={align}
      open={isOpen}
      onOpenChange={setOpen}
      className="popover w-96 max-w-[calc(100vw-16px)]"
      aria-label={edit.displayLabel}
    >
      <EditForm {...edit} onClose={() => setOpen(false)} />
    </Popover>
  );
}

function EditForm(props: Omit<EditPopoverProps, 'trigger'> & { onClose: () => void }) {
  const { context, displayLabel, example, overridePlaceholder, inlineExecution, onClose } = props;
  const t = useT();
  const shell = useAppShell();
  const navigation = useContext(NavigationContext);
  const settings = useInputSettings();
  const [text, setText] = useState('');
  // Set only after an inline send has succeeded. From then on further requests go to the same
  // session, and the progress view replaces the introduction.
  const [sessionId, setSessionId] = useState<string>();
  const workspaceId = shell?.activeWorkspaceId ?? '';
  const { skills = [], sources = [] } = shell ?? {};
  const mentionables = useMemo(() => ({ skills, sources, workspaceId }), [skills, sources, workspaceId]);

  const run = async () => {
    if (!shell) return;
    // Clears the field before the first await, so it empties at once. `text` in this closure keeps
    // the value of the render that started the run, which is why it can still be sent below and
    // restored on failure.
    setText('');
    try {
      const options = {
        name: displayLabel,
        // It changes the one thing that the user has just asked for.
        permissionMode: 'allow-all',
        systemPromptPreset: 'mini',
        hidden: inlineExecution,
      };
      // The session must exist before the message can go out, so creation is awaited first. Either
      // step failing leads to the same catch.
      const id = sessionId ?? (await shell.onCreateSession(workspaceId, options)).id;
      await shell.onSendMessage(id, describeEdit(text, context));
      if (inlineExecution) {
        setSessionId(id);
      } else {
        onClose();
        // Without a navigation context the message is still sent and the popover still closes;
        // only the jump to the session is skipped.
        navigation?.navigate(`allSessions/session/${id}`);
      }
    } catch (error) {
      setText(text);
      toast.failure(error, t('toast.cannotSendRightNow'));
    }
  };

  return (
    <div className="grid gap-3" data-composer>
      <b>{displayLabel}</b>
      {sessionId ? (
        <EditProgress sessionId={sessionId} />
      ) : (
        <p className="text-secondary">
          {t('editPopover.whatToChange')}
          <span className="block type-small text-tertiary">{t('editPopover.justDescribe')}</span>
        </p>
      )}
      <ChatInput
        placeholder={[
          overridePlaceholder ?? t('editPopover.describePlaceholder'),
          ...(example ? [example] : []),
          t('editPopover.placeholder1'),
          t('editPopover.placeholder2'),
          t('editPopover.placeholder3'),
        ]}
        settings={settings}
        inputValue={text}
        onInputChange={setText}
        mentionables={mentionables}
        autoFocus
        onSubmit={() => void run()}
      />
    </div>
  );
}

/** What the agent does, and in the end what it has done. */
function EditProgress({ sessionId }: { sessionId: string }) {
  const t = useT();
  const shell = useAppShell();
  const session = useAtomValue(sessionAtomFamily(sessionId));
  const messages = session?.messages ?? [];
  // Searches from the end and skips intermediate texts, so what the agent says between its steps
  // is not taken for the answer.
  const answer = messages.findLast(({ role, isIntermediate }) => role === 'assistant' && !isIntermediate);
  // The newest tool message names the current step: its intent if present, else its display name,
  // else a general label for editing.
  const step = messages.findLast(({ role }) => role === 'tool');
  const error = messages.findLast(({ role }) => role === 'error');
  // Counts as running while the atom has no session yet; otherwise the check mark for "done" would
  // show before any work had begun.
  const isRunning = session?.isProcessing ?? true;
  return (
    <div className="grid max-h-60 gap-2 overflow-y-auto" role="status">
      {error && <p className="text-destructive">{error.content}</p>}
      {answer && <Markdown onUrlClick={(url) => shell?.onOpenUrl(url)}>{answer.content}</Markdown>}
      <span className="flex items-center gap-2 text-tertiary">
        {isRunning ? <LoaderCircle className="spin tone-accent" /> : <Check className="tone-success" />}
        <span className="truncate">
          {isRunning ? (step?.toolIntent ?? step?.toolDisplayName ?? t('common.editing')) : t('common.done')}
        </span>
      </span>
    </div>
  );
}

function describeEdit(request: string, { label, filePath, instructions }: EditContext): string {
  const about = [`This is about: ${label}`, `File or folder: ${filePath}`, instructions];
  // Empty parts are dropped, so missing instructions leave no blank line. A request " Add a rule "
  // with label "Rules" and path "rules.md" becomes "Add a rule", an empty line, then "This is
  // about: Rules" and "File or folder: rules.md" on lines of their own.
  return `${request.trim()}\n\n${about.filter(Boolean).join('\n')}`;
}
