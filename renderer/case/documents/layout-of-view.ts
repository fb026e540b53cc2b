import type { Matter } from '../../../common/case.ts';
import type { CaseView } from '../case-view.ts';
import { fileResource } from './find-resource.ts';
import { initialResourceLayout, openResource, type ResourceLayout } from './resource-layout.ts';

/** A first layout, with the file that an older panel without tabs had open, at the place where it was read. */
export function layoutOfView(matter: Matter, { selected, positions, pages }: CaseView): ResourceLayout {
  const resource = selected && fileResource(matter, selected);
  if (!resource) return initialResourceLayout();
  const layout = openResource(initialResourceLayout(), resource);
  const tabId = layout.groups[0]!.activeId!;
  const position = positions[resource.ref.versionId];
  const page = pages?.[resource.ref.versionId];
  const reading = { ...(position !== undefined && { position }), ...(page !== undefined && { page }) };
  return { ...layout, reading: { [tabId]: reading } };
}
