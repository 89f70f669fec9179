/*
 * Draws one opened file in an overlay. chooseFilePreview picks the kind from the state, and the
 * switch hands its fields on to the matching component; a kind without an overlay draws nothing.
 * Text comes along in the state, while an image is fetched here through the bridge by its path.
 */
import { messageOf } from '@orvik/shared/utils/errors';
import { useEffect, useState } from 'react';
import { PreviewOverlay } from '../../markdown/overlays/PreviewOverlay.tsx';
import { DocumentOverlay } from '../../markdown/viewers/DocumentOverlay.tsx';
import { FileOverlay } from '../../markdown/viewers/FileOverlay.tsx';
import { JsonOverlay } from '../../markdown/viewers/JsonOverlay.tsx';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { Progress } from '../../ui/kit/Surface.tsx';
import { useAppShell } from '../session/shell-context.ts';
import { chooseFilePreview, type FilePreviewState } from './file-preview.ts';

interface FilePreviewOverlayProps {
  state: FilePreviewState;
  onClose: () => void;
}

/** A file above the chat, as its kind asks for. */
export function FilePreviewOverlay({ state, onClose }: FilePreviewOverlayProps) {
  const { filePath } = state;
  const shell = useAppShell();
  const preview = chooseFilePreview(state);
  const common = { isOpen: true, onClose, filePath };
  switch (preview?.overlay) {
    case 'image':
      return <ImageOverlay filePath={filePath} onClose={onClose} />;
    case 'code':
      return <FileOverlay {...common} {...preview} mode="read" />;
    case 'document':
      // The choice for a document carries no error, so it comes from the state. Files linked in it
      // are opened relative to its folder: from docs/a.md the regular expression leaves docs.
      return (
        <DocumentOverlay
          {...common}
          {...preview}
          error={state.error}
          onOpenUrl={shell?.onOpenUrl}
          onOpenFile={(path) => shell?.onOpenFile(path, filePath.replace(/[/\\][^/\\]*$/, ''))}
        />
      );
    case 'json':
      return <JsonOverlay {...common} {...preview} />;
    default:
      return null;
  }
}

function ImageOverlay({ filePath, onClose }: { filePath: string; onClose: () => void }) {
  const t = useT();
  // Empty while loading; each answer replaces the whole object, so url and error are not set
  // together.
  const [image, setImage] = useState<{ url?: string; error?: string }>({});
  useEffect(() => {
    // Cleared when the path changes or the overlay goes, so that a slow answer for an earlier file
    // can't replace the current image.
    let isCurrent = true;
    bridge()
      .readFileDataUrl(filePath)
      .then(
        (url) => isCurrent && setImage({ url }),
        (error: unknown) => isCurrent && setImage({ error: messageOf(error) }),
      );
    return () => {
      isCurrent = false;
    };
  }, [filePath]);
  const error =
    image.error === undefined ? undefined : { label: t('common.errorLoadingContent'), message: image.error };
  return (
    <PreviewOverlay isOpen onClose={onClose} filePath={filePath} error={error}>
      <div className="grid min-h-full place-items-center p-6">
        {image.url && <img src={image.url} alt={filePath} className="max-h-full max-w-full object-contain" />}
        {!image.url && !error && <Progress>{t('common.loading')}</Progress>}
      </div>
    </PreviewOverlay>
  );
}
