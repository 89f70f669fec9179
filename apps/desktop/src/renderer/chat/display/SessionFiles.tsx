/*
 * Lists the files of a session as a tree that can be opened folder by folder. A hook loads the
 * list, asks the main side to watch the folder and loads again on each change reported for this
 * session. Lists and rows then draw each other in turn, one level deeper each time. A file is
 * opened through the app shell; a folder only toggles itself.
 */
import type { SessionFile } from '@orvik/shared/protocol/session-records';
import { ChevronRight } from 'lucide-react';
import { type CSSProperties, useEffect, useState } from 'react';
import { useAppShell } from '../../app/session/shell-context.ts';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { FileTypeIcon } from './FileTypeIcon.tsx';

/** What lies in a session's folder; follows what the agent adds. */
export function SessionFiles({ sessionId }: { sessionId: string }) {
  const t = useT();
  const files = useSessionFiles(sessionId);
  return (
    <section className="session-files">
      <h3 className="field-label">{t('chat.sessionFiles')}</h3>
      {files === null && <p className="type-small text-tertiary">{t('chat.sessionFilesLoading')}</p>}
      {files?.length === 0 && <p className="type-small text-tertiary">{t('chat.sessionFilesEmpty')}</p>}
      {files && files.length > 0 && <FileList files={files} depth={0} />}
    </section>
  );
}

/**
 * Null means that no answer has come yet; a failed load gives an empty list, so the loading text
 * does not stay for ever.
 */
function useSessionFiles(sessionId: string): readonly SessionFile[] | null {
  const [files, setFiles] = useState<readonly SessionFile[] | null>(null);
  useEffect(() => {
    // Answers that arrive after the session has changed or the list has gone are dropped by this
    // flag.
    let isCurrent = true;
    const load = () => {
      bridge()
        .getSessionFiles(sessionId)
        .then(
          (list) => isCurrent && setFiles(list),
          (error) => {
            console.error('[SessionInfoPopover] Failed to list the session files:', error);
            if (isCurrent) setFiles([]);
          },
        );
    };
    load();
    const logFailure = (error: unknown) => console.error('[SessionInfoPopover] Failed to watch the files:', error);
    bridge().watchSessionFiles(sessionId).catch(logFailure);
    // The event carries the id of the session that changed; those of other sessions are ignored.
    const stop = bridge().onSessionFilesChanged((changedId) => changedId === sessionId && load());
    return () => {
      isCurrent = false;
      stop();
      // No id is passed here. React runs this cleanup before the effect for the next session, so
      // the old watch is ended before the new one is asked for.
      bridge().unwatchSessionFiles().catch(logFailure);
    };
  }, [sessionId]);
  return files;
}

function FileList({ files, depth }: { files: readonly SessionFile[]; depth: number }) {
  return (
    <ul>
      {files.map((file) => (
        <FileRow key={file.path} file={file} depth={depth} />
      ))}
    </ul>
  );
}

function FileRow({ file, depth }: { file: SessionFile; depth: number }) {
  const shell = useAppShell();
  // Each row keeps its own state, and closing a folder unmounts the rows in it: its subfolders are
  // closed when it opens again.
  const [isExpanded, setExpanded] = useState(false);
  const isFolder = file.type === 'directory';
  const style: CSSProperties = { ['--depth' as string]: depth };
  return (
    <li>
      <button
        type="button"
        className="session-file"
        style={style}
        title={file.path}
        aria-expanded={isFolder ? isExpanded : undefined}
        onClick={() => (isFolder ? setExpanded(!isExpanded) : shell?.onOpenFile(file.path))}
      >
        <FileTypeIcon entry={file} isExpanded={isExpanded} />
        <span className="truncate">{file.name}</span>
        {isFolder && <ChevronRight className="icon-tiny chevron" />}
      </button>
      {isExpanded && file.children && <FileList files={file.children} depth={depth + 1} />}
    </li>
  );
}
