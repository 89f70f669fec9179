import { CircleCheck, CircleX, Info, LoaderCircle, TriangleAlert, X } from 'lucide-react';
import type { ComponentProps } from 'react';
import { Toaster as Sonner } from 'sonner';
import { useT } from '../i18n.ts';
import { useIsNarrow } from '../media.ts';

const ICONS = {
  success: <CircleCheck className="tone-success" />,
  info: <Info className="tone-quiet" />,
  warning: <TriangleAlert className="tone-info" />,
  error: <CircleX className="tone-destructive" />,
  loading: <LoaderCircle className="tone-accent spin" />,
  close: <X />,
};

/** The library has other colours under these names. */
const OWN_COLORS = Object.fromEntries(['--success-text', '--info-text'].map((name) => [name, 'inherit']));

const BELOW_HEADER = 'calc(var(--header) + 8px)';

/** Shows what `toast` is told. One in each window. */
export function Toaster(props: ComponentProps<typeof Sonner>) {
  const t = useT();
  const isNarrow = useIsNarrow();
  return (
    <Sonner
      style={OWN_COLORS}
      position={isNarrow ? 'top-center' : 'bottom-left'}
      swipeDirections={[isNarrow ? 'top' : 'left']}
      // The shell says how far its sidebar reaches; in a narrow window the way back stays free.
      offset={{ top: BELOW_HEADER, bottom: 16, left: 'calc(var(--toast-inset-left, 0px) + 10px)' }}
      mobileOffset={{ top: BELOW_HEADER }}
      visibleToasts={3}
      duration={5000}
      closeButton
      containerAriaLabel={t('settings.app.notifications')}
      icons={ICONS}
      toastOptions={{
        unstyled: true,
        closeButtonAriaLabel: t('common.close'),
        classNames: {
          toast: 'toast',
          closeButton: 'icon-button icon-button-small',
          actionButton: 'button button-secondary',
        },
      }}
      {...props}
    />
  );
}
