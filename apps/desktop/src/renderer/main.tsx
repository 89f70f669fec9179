/*
 * Starts the renderer: texts and interface are set up before the first render, and the shell is
 * drawn inside the window root, which gets the first setup as a function to call.
 */
import './styles.css';
import { createRoot } from 'react-dom/client';
import { WindowRoot } from './app/root/WindowRoot.tsx';
import { AppShell } from './app/shell/AppShell.tsx';
import { listenToLinks } from './app/shell/window-links.ts';
import { FirstSetup } from './settings/onboarding/FirstSetup.tsx';
import { bridge } from './ui/bridge.ts';
import { setupTexts } from './ui/i18n.ts';
import { setupInterface } from './ui/theme/interface-choice.ts';

setupTexts();
setupInterface();
/**
 * Created once outside React, so the shell gets the same object on every render.
 */
const links = listenToLinks(bridge());
const root = document.getElementById('root');
if (!root) throw new Error('The page has no root element');
createRoot(root).render(
  <WindowRoot renderSetup={(onFinish) => <FirstSetup onFinish={onFinish} />}>
    <AppShell links={links} />
  </WindowRoot>,
);
