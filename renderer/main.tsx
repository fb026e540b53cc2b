import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { App } from './shell/app.tsx';
import './styles/index.css';
import { ButtonTooltips } from './ui/tooltips.tsx';

function start(): void {
  const root = document.getElementById('root');
  if (!root) throw new Error('The page has no element for the application.');
  createRoot(root).render(
    <StrictMode>
      <App />
      <ButtonTooltips />
    </StrictMode>,
  );
}

// One frame later, so that the outline in the document is seen before this long script goes on. A window that nobody
// sees draws no frames and starts all the same.
let hasStarted = false;
const startOnce = () => {
  if (!hasStarted) start();
  hasStarted = true;
};
requestAnimationFrame(() => setTimeout(startOnce));
setTimeout(startOnce, 100);
