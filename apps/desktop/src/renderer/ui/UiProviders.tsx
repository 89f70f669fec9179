/*
 * Nests the providers that the kit relies on, with the theme outermost and the tooltips innermost.
 * The page and the Toaster stand side by side at the centre, so toasts have the same providers
 * around them as the page. All props but children go on to ThemeProvider.
 */
import { Tooltip } from 'radix-ui';
import type { ReactNode } from 'react';
import { DoubleEscapeProvider } from './focus/DoubleEscapeProvider.tsx';
import { FocusZoneProvider } from './focus/FocusZoneProvider.tsx';
import { HotkeyProvider } from './hotkeys/HotkeyProvider.tsx';
import { LayerStackProvider } from './layers/LayerStackProvider.tsx';
import { ModalProvider } from './layers/modals.tsx';
import { ThemeProvider, type ThemeProviderProps } from './theme/ThemeProvider.tsx';
import { Toaster } from './toast/Toaster.tsx';

/**
 * How long the pointer has to rest on something before its tooltip opens.
 */
const TOOLTIP_DELAY_MS = 500;

/** What the kit needs around it. Every page has it once, at its root. */
export function UiProviders({ children, ...theme }: ThemeProviderProps & { children: ReactNode }) {
  return (
    <ThemeProvider {...theme}>
      <LayerStackProvider>
        <ModalProvider>
          <HotkeyProvider>
            <FocusZoneProvider>
              <DoubleEscapeProvider>
                <Tooltip.Provider delayDuration={TOOLTIP_DELAY_MS}>
                  {children}
                  <Toaster />
                </Tooltip.Provider>
              </DoubleEscapeProvider>
            </FocusZoneProvider>
          </HotkeyProvider>
        </ModalProvider>
      </LayerStackProvider>
    </ThemeProvider>
  );
}
