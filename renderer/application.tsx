/*
 * Mounts the interface into the page's `root` element under React's strict mode, and stops with an
 * error when it is missing.
 */
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { App } from './shell/app.tsx';
import { ButtonTooltips } from './ui/tooltips.tsx';

const root = document.getElementById('root');
if (!root) throw new Error('The page has no element for the application.');
createRoot(root).render(
  <StrictMode>
    <App />
    <ButtonTooltips />
  </StrictMode>,
);
