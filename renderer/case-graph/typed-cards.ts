import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { HalfWritten } from '../../common/half-written.ts';
import { isRecord } from '../../common/read-json.ts';
import { useHalfWrittenWords } from '../ui/app-state.tsx';
import { type GraphPanel, type NodeEditing, openEditor } from './panel.ts';

/** A card as it was being edited: what its form held, and what it was made over. */
interface TypedCard {
  readonly kind: NodeEditing['kind'];
  readonly parentId?: string;
  readonly revisionId?: string;
  readonly fields: HalfWritten;
}

export interface TypedCards {
  fieldsOf: (editing: NodeEditing) => HalfWritten;
  type: (editing: NodeEditing, fields: HalfWritten) => void;
  forget: (editing: NodeEditing) => void;
}

const nameOf = ({ node }: NodeEditing) => node?.id ?? 'new';

/** What is typed into the cards of a case and isn't saved outlives the view, the sign-in and the program. */
export function useTypedCards(panel: GraphPanel, isShown: boolean): TypedCards {
  const words = useHalfWrittenWords().at(`graph-cards:${panel.matterId}`);
  const isRead = useSyncExternalStore(words.subscribe, words.isRead);
  useEffect(() => {
    if (isRead && isShown) goOn(panel, words.read()).catch(console.error);
  }, [panel, words, isRead, isShown]);

  return useMemo(
    () => ({
      fieldsOf(editing) {
        const typed = words.read()[nameOf(editing)];
        return isTyped(typed) && typed.revisionId === editing.node?.revision.id ? typed.fields : {};
      },
      type(editing, fields) {
        const { kind, parentId, node } = editing;
        const over = { ...(parentId && { parentId }), ...(node && { revisionId: node.revision.id }) };
        words.change({ [nameOf(editing)]: { kind, ...over, fields } satisfies TypedCard });
      },
      forget: (editing) => words.change({ [nameOf(editing)]: null }),
    }),
    [words],
  );
}

/** Opens the editor on a card that was left half-written, over the revision that it was begun with. */
async function goOn(panel: GraphPanel, written: HalfWritten): Promise<void> {
  const [name, typed] = Object.entries(written).find(([, card]) => isTyped(card)) ?? [];
  if (name === undefined || !isTyped(typed)) return;
  const isCurrent = panel.guard('scope');
  const { kind, parentId, revisionId } = typed;
  const node = revisionId === undefined ? undefined : await panel.legal.graphNode(panel.matterId, name, revisionId);
  if (isCurrent() && !panel.now().nodeEditing) openEditor(panel, { nodeEditing: { kind, parentId, node } });
}

function isTyped(value: unknown): value is TypedCard {
  return isRecord(value) && typeof value['kind'] === 'string' && isRecord(value['fields']);
}
