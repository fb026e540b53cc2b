import './styles/index.css';

// The application is a long script. It is fetched when the outline in the document has been drawn, which it would hold up.
let hasStarted = false;
const start = () => {
  if (!hasStarted) import('./application.tsx').catch(reportError);
  hasStarted = true;
};
requestAnimationFrame(() => setTimeout(start));
// A window that nobody sees draws no frames and starts all the same.
setTimeout(start, 100);
