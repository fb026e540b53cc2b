/*
 * Turns the messages in the panel's state into banners: one for an error, one for a notice and one
 * for each warning about a file. Dismissing writes an empty string back through `panel.set`, and
 * the banner goes with the next state. Warnings have no such button; they stay as long as the
 * graph they are read from carries them.
 */
import type { ReactNode } from 'react';
import type { FileRef, Matter } from '../../common/case.ts';
import { versionNumber } from '../case/readers/shown-version.ts';
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { CloseIcon } from '../ui/icons.tsx';
import { refreshShown } from './load-panel.ts';
import type { GraphPanel, PanelState } from './panel.ts';

interface GraphMessagesProps {
  matter: Matter;
  panel: GraphPanel;
  state: PanelState;
  /** A dialog lies over the graph and says itself what went wrong. */
  isCovered: boolean;
  onOpenFile: (ref: FileRef) => void;
}

/** What went wrong, what was done, and which results couldn't be written into the case folder. */
export function GraphMessages({ matter, panel, state, isCovered, onOpenFile }: GraphMessagesProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  const { error, notice, head, snapshot } = state;
  // The present graph goes first: once `head` is there, the snapshot's warnings aren't looked at,
  // even if `head` has none.
  const { warnings = [] } = head ?? snapshot ?? {};
  // The matter may not list the file; `versionNumber` is then given `undefined` in its place.
  const numberOf = ({ fileId, versionId }: FileRef) =>
    versionNumber(
      matter.files?.find(({ id }) => id === fileId),
      versionId,
    );
  return (
    <>
      {error && !isCovered && (
        <div className="banner tone-error" role="alert">
          <span>{t(error)}</span>
          {!head && (
            <button
              type="button"
              className="button is-small"
              onClick={() => {
                // Cleared before the new read starts, so that an error from that read isn't wiped
                // away.
                panel.set({ error: '' });
                refreshShown(panel);
              }}
            >
              {l('读取当前版本', 'Read current revision')}
            </button>
          )}
          <DismissButton onPress={() => panel.set({ error: '' })}>{l('关闭提示', 'Dismiss')}</DismissButton>
        </div>
      )}
      {notice && (
        <div className="banner tone-done" role="status">
          <span>{t(notice)}</span>
          <DismissButton onPress={() => panel.set({ notice: '' })}>{l('关闭提示', 'Dismiss')}</DismissButton>
        </div>
      )}
      {warnings.map(({ file, name, message }) => (
        <div key={file.versionId} className="banner tone-pending" role="status">
          <span>{`“${name}” · ${t('Version')} ${numberOf(file)}${l('：', ': ')}${t(message)}`}</span>
          <button type="button" className="button is-small" onClick={() => onOpenFile(file)}>
            {l('查看该版本', 'Open this version')}
          </button>
        </div>
      ))}
    </>
  );
}

/**
 * The text must be a plain string because it is used only as the accessible name; what is seen is
 * the icon.
 */
function DismissButton({ onPress, children }: { onPress: () => void; children: ReactNode & string }) {
  return (
    <button type="button" className="button is-quiet is-icon is-small" aria-label={children} onClick={onPress}>
      <CloseIcon />
    </button>
  );
}
