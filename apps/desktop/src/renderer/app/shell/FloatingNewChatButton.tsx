import { Plus } from 'lucide-react';
import { createPortal } from 'react-dom';
import { useT } from '../../ui/i18n.ts';

/** The new-chat button of a narrow window, above the list. */
export function FloatingNewChatButton({ onClick }: { onClick: () => void }) {
  const t = useT();
  return createPortal(
    <button type="button" className="floating-new-chat" aria-label={t('menu.newChat')} onClick={onClick}>
      <Plus />
    </button>,
    document.body,
  );
}
