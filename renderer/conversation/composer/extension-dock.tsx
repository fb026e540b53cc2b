/*
 * Draws the dock as a button with the summary and, while expanded, the whole body in a `pre`,
 * which keeps its line breaks. Whether it is expanded is decided by the caller; a press only calls
 * `onToggle`.
 */
import { useId } from 'react';
import { ChevronDownIcon, ChevronRightIcon } from '../../ui/icons.tsx';
import type { ExtensionDockModel } from './extension-dock-text.ts';

export { ExtensionDialog } from './extension-dialog.tsx';
export { buildExtensionDockModel, hasExtensionDockContent, type ExtensionDockModel } from './extension-dock-text.ts';

interface ExtensionDockProps {
  dock: ExtensionDockModel;
  expanded: boolean;
  onToggle: () => void;
}

/** What extensions show in the thread, folded to one line until it is wanted. */
export function ExtensionDock({ dock, expanded, onToggle }: ExtensionDockProps) {
  // The body is in the page only while expanded, so the button refers to this id only then.
  const bodyId = useId();
  return (
    <div className="extension-dock">
      <button
        type="button"
        title={dock.summaryText}
        aria-expanded={expanded}
        aria-controls={expanded ? bodyId : undefined}
        onClick={onToggle}
      >
        {expanded ? <ChevronDownIcon /> : <ChevronRightIcon />}
        <span className="one-line">{dock.summaryText}</span>
      </button>
      {expanded && <pre id={bodyId}>{dock.bodyText}</pre>}
    </div>
  );
}
