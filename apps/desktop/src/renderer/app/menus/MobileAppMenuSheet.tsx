/*
 * Shows the menu as a full dialog with a stack of pages, built by `buildMobileMenu` from the
 * settings items, the debug mode and whether new windows are possible. A row carries an action as
 * data, and `run` alone decides what it does: go a page deeper, call the bridge, call the parent
 * or open a link. Back takes the last page off the stack. The open dialog also registers as a
 * layer, through which other code can close it or go back.
 */
import { ArrowLeft, ChevronRight, ExternalLink, X } from 'lucide-react';
import { AnimatePresence, motion } from 'motion/react';
import { Dialog } from 'radix-ui';
import { useMemo, useState } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { Mark } from '../../ui/icons/mark.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { useLayer, useRadixEscape } from '../../ui/layers/use-layer.ts';
import { SPRING_PRESETS } from '../../ui/motion/presets.ts';
import { toast } from '../../ui/toast/toast.ts';
import { useAppShell } from '../session/shell-context.ts';
import {
  buildMobileMenu,
  type MobileMenuAction,
  type MobileMenuPage,
  type MobileMenuPageId,
  type MobileMenuRow,
  type SettingsItem,
} from './mobile-menu.ts';
import { useDebugMode } from './use-debug-mode.ts';

export interface MobileAppMenuSheetProps {
  /**
   * Pass the same array while nothing changes: a new one builds all pages again.
   */
  settingsItems: readonly SettingsItem[];
  onNewChat: () => void;
  onNewWindow?: (() => void) | undefined;
  onOpenSettings: () => void;
  onOpenSettingsSubpage: (subpage: SettingsItem['id']) => void;
}

/**
 * Both the initial stack and the one that each opening starts from.
 */
const FIRST: readonly MobileMenuPageId[] = ['root'];

/** The application's menu in a narrow window: pages that cover it, for fingers. */
export function MobileAppMenuSheet(props: MobileAppMenuSheetProps) {
  const { settingsItems, onNewWindow } = props;
  const t = useT();
  const shell = useAppShell();
  const isDebugMode = useDebugMode();
  const [isOpen, setOpen] = useState(false);
  // Ids of the pages from the root to the one in front. Going from the root to a page `x` makes
  // `['root', 'x']`, and back makes `['root']` again.
  const [stack, setStack] = useState(FIRST);
  // The memo depends on this flag and not on the callback, so a new function on each render
  // doesn't rebuild the pages.
  const hasNewWindow = onNewWindow !== undefined;
  const pages = useMemo(
    () => buildMobileMenu({ hasNewWindow, isDebugMode, settingsItems }),
    [hasNewWindow, isDebugMode, settingsItems],
  );
  const close = () => setOpen(false);
  const pop = () => setStack((current) => current.slice(0, -1));
  // The stack is reset on opening because `close` goes past this function and leaves the stack as
  // it was. The page in front thus doesn't change while the dialog goes away.
  const toggle = (open: boolean) => {
    if (open) setStack(FIRST);
    setOpen(open);
  };
  const layer = {
    id: 'mobile-app-menu',
    type: 'modal' as const,
    priority: 0,
    close,
    // On the root page there is nothing to go back to, so `back` applies only from the second page
    // on.
    canBack: () => stack.length > 1,
    back() {
      pop();
      return true;
    },
  };
  // Registered only while open; a closed menu must not answer to back or close.
  useLayer(isOpen ? layer : null);
  const onEscapeKeyDown = useRadixEscape();

  // Cases that `return` keep the menu open; those that `break`, and the last one, go on to
  // `close()`.
  const run = (action: MobileMenuAction) => {
    switch (action.kind) {
      case 'navigate':
        return setStack([...stack, action.to]);
      case 'desktopApi':
        // Its outcome shows elsewhere; another one may be wanted.
        bridge()[action.method]().catch(toast.failure);
        return;
      case 'callback':
        // Picks the parent's callback by its key. `newWindow` may be undefined, and then the row
        // only closes the menu.
        ({ newChat: props.onNewChat, newWindow: onNewWindow, openSettings: props.onOpenSettings })[action.key]?.();
        break;
      case 'settingsSubpage':
        props.onOpenSettingsSubpage(action.subpage);
        break;
      case 'url':
        shell?.onOpenUrl(action.url);
    }
    close();
  };
  // Ids without a page are skipped. If the debug mode ends while one of its pages is open, the
  // pages that remain still show.
  const shown = stack.flatMap((id) => pages.find((page) => page.id === id) ?? []);
  const title = shown.at(-1)?.titleKey ?? 'menu.orvikMenu';
  // Every page of the stack stays mounted, but those below the front one are inert, so neither
  // focus nor taps reach them. Pages after the root slide in from the right, and `AnimatePresence`
  // keeps a removed page until it has slid out.
  return (
    <Dialog.Root open={isOpen} onOpenChange={toggle}>
      <Dialog.Trigger asChild>
        <IconButton className="mark" label={t('menu.orvikMenu')}>
          <Mark />
        </IconButton>
      </Dialog.Trigger>
      <Dialog.Portal>
        <Dialog.Overlay className="scrim">
          <Dialog.Content className="mobile-menu" aria-describedby={undefined} onEscapeKeyDown={onEscapeKeyDown}>
            <Dialog.Title className="sr-only">{t(title)}</Dialog.Title>
            <AnimatePresence initial={false}>
              {shown.map((page, index) => (
                <motion.div
                  key={page.id}
                  className="mobile-menu-page"
                  inert={index < shown.length - 1}
                  initial={index > 0 && { x: '100%' }}
                  animate={{ x: 0 }}
                  exit={{ x: '100%' }}
                  transition={SPRING_PRESETS.panel}
                >
                  <MenuPage page={page} onBack={index > 0 ? pop : undefined} onClose={close} onRun={run} />
                </motion.div>
              ))}
            </AnimatePresence>
          </Dialog.Content>
        </Dialog.Overlay>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

interface MenuPageProps {
  page: MobileMenuPage;
  /**
   * Undefined on the root page, which then has no back button.
   */
  onBack: (() => void) | undefined;
  onClose: () => void;
  onRun: (action: MobileMenuAction) => void;
}

function MenuPage({ page, onBack, onClose, onRun }: MenuPageProps) {
  const t = useT();
  return (
    <>
      <header className="header header-centered">
        <div>
          {onBack && (
            <IconButton label={t('common.back')} onClick={onBack}>
              <ArrowLeft />
            </IconButton>
          )}
        </div>
        <div>
          <h1>{t(page.titleKey)}</h1>
        </div>
        <div>
          <IconButton label={t('common.close')} onClick={onClose}>
            <X />
          </IconButton>
        </div>
      </header>
      <div className="scroll">
        {page.rows.map((row) => (
          <MenuRow key={row.id} row={row} onClick={() => onRun(row.action)} />
        ))}
      </div>
    </>
  );
}

/**
 * The sign at the end tells what a tap does: a chevron leads to a further page, an arrow out to a
 * link. Other kinds have none.
 */
function MenuRow({ row, onClick }: { row: MobileMenuRow; onClick: () => void }) {
  const t = useT();
  const { icon: Icon, labelKey, descriptionKey, action } = row;
  return (
    <button type="button" className="menu-item" onClick={onClick}>
      <Icon />
      <span className="menu-item-text">
        {t(labelKey)}
        {descriptionKey && <small>{t(descriptionKey)}</small>}
      </span>
      {action.kind === 'navigate' && <ChevronRight className="icon-small tone-quiet" />}
      {action.kind === 'url' && <ExternalLink className="icon-small tone-quiet" />}
    </button>
  );
}
