import { useSetAtom } from 'jotai';
import { ArrowLeft, X } from 'lucide-react';
import { type ReactNode, useEffect, useMemo, useRef } from 'react';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { AppShellContext, useAppShell } from '../session/shell-context.ts';
import { focusedPanelIdAtom, type PanelStackEntry } from './atoms.ts';
import { closePanelAtom } from './panel-stack.ts';

export interface PanelFrameProps {
  entry: PanelStackEntry;
  isOnly: boolean;
  isFocusedPanel: boolean;
  isCompact: boolean;
  /** Stands first in the header of a wide window. */
  leadingAction?: ReactNode;
  /** Stands before the button that closes the panel. */
  menu?: ReactNode;
  /** The handle between this panel and the one before. */
  sash?: ReactNode;
  children: ReactNode;
}

/** A panel with the buttons that its content shows in its header. */
export function PanelFrame(props: PanelFrameProps) {
  const { entry, isOnly, isFocusedPanel, isCompact, leadingAction, menu, sash } = props;
  const { id, proportion } = entry;
  const t = useT();
  const shell = useAppShell();
  const close = useSetAtom(closePanelAtom);
  const focus = useSetAtom(focusedPanelIdAtom);
  const element = useRef<HTMLElement>(null);
  useEffect(() => {
    if (!isFocusedPanel || isOnly) return;
    // Of more panels than fit.
    const show = () => element.current?.scrollIntoView({ inline: 'nearest', block: 'nearest' });
    // A button must not slide away from under the press that gives its panel the focus: the click would miss it.
    const showAfterClick = () => setTimeout(show);
    if (element.current?.matches(':active')) window.addEventListener('pointerup', showAfterClick, { once: true });
    else show();
    window.addEventListener('resize', show);
    return () => {
      window.removeEventListener('pointerup', showAfterClick);
      window.removeEventListener('resize', show);
    };
  }, [isFocusedPanel, isOnly]);

  const inner = useMemo(
    () =>
      shell && {
        ...shell,
        leadingAction: isCompact ? (
          <IconButton
            className="panel-header-back"
            label={t('common.backToList')}
            onClick={() => close(id, { keepList: true })}
          >
            <ArrowLeft />
          </IconButton>
        ) : (
          leadingAction
        ),
        rightSidebarButton: (
          <>
            {menu}
            <IconButton label={t('common.close')} onClick={() => close(id, { keepList: isCompact })}>
              <X />
            </IconButton>
          </>
        ),
      },
    [shell, isCompact, leadingAction, menu, id, close, t],
  );
  const takeFocus = () => {
    if (!isFocusedPanel) focus(id);
  };
  return (
    <>
      {sash}
      <section
        ref={element}
        className="panel detail"
        data-panel-role="content"
        data-compact={isCompact || undefined}
        data-focused={isOnly ? undefined : isFocusedPanel}
        style={isOnly ? undefined : { flexGrow: proportion }}
        onPointerDownCapture={takeFocus}
        onFocusCapture={takeFocus}
      >
        <AppShellContext value={inner}>{props.children}</AppShellContext>
      </section>
    </>
  );
}
