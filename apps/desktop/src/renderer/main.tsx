import './styles.css';
import { useAtomValue } from 'jotai';
import { createRoot } from 'react-dom/client';
import { WindowRoot } from './app/root/WindowRoot.tsx';
import { sessionMetaMapAtom } from './app/session/atoms.ts';
import { EmptySessionScreen } from './chat/display/EmptySessionScreen.tsx';
import { setupTexts } from './ui/i18n.ts';

setupTexts();
const root = document.getElementById('root');
if (!root) throw new Error('The page has no root element');
createRoot(root).render(
  <WindowRoot>
    <Content />
  </WindowRoot>,
);

function Content() {
  return <EmptySessionScreen hasSessions={useAtomValue(sessionMetaMapAtom).size > 0} />;
}
