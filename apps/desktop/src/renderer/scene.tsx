import Scene from 'virtual:scene';
import './styles.css';
import { createRoot } from 'react-dom/client';
import { setupTexts } from './ui/i18n.ts';
import { UiProviders } from './ui/UiProviders.tsx';

// Stands in for the entry when one component is looked at alone; the build says which.
setupTexts();
const root = document.getElementById('root');
if (!root) throw new Error('The page has no root element');
createRoot(root).render(
  <UiProviders>
    <Scene />
  </UiProviders>,
);
