/*
 * Splits a case record into items, each of which can write its own nodes and relations into a
 * shared `Seeds`. Nothing is written while the list is built; `parts` and `cited` can be read
 * without writing. The order counts, because items with the same key add revisions to one node and
 * the last one written becomes current. Citations of facts and workpapers are written by their
 * items, those of results afterwards by `writeStepwise`.
 */
import type {
  ArtifactRecord,
  CaseFile,
  DocumentRecord,
  FactRecord,
  FileVersion,
  Matter,
  WorkpaperRecord,
} from '../../../../common/case.ts';
import type { NodeReview } from '../../../../common/graph-records.ts';
import { compareTexts } from '../../../../base/compare-texts.ts';
import { citedIds } from '../../../../common/links.ts';
import { artifactRootIdentity } from '../../record/case-results.ts';
import { kindOfRole } from '../../../../common/case-graph/current-node.ts';
import { requireValue } from '../../../../common/case-graph/errors.ts';
import { addNode, addSeedRelation, baselineId, cite, type DeliverySeed, pending, type SeedItem } from './seeds.ts';
import { stableId } from './stable-id.ts';
import { titleOf } from '../../../../common/case-graph/title-of-text.ts';
import { maxBodyLength } from '../../../../common/case-graph/validate-data.ts';

const noPassages = { passages: [], cited: () => [] };

/** Everything in a record that has a place in the graph, in the order in which it is seeded. */
export function seedItems(matter: Matter): SeedItem[] {
  const documents = new Map(matter.documents.map((document) => [document.id, document]));
  const artifacts = new Map(matter.artifacts.map((artifact) => [artifact.id, artifact]));
  // Tells for each document which file and version its passages belong to. `rendered` holds the
  // results that a file already has as a version and that get no item of their own.
  const places = new Map<string, { parent: string; version: string }>();
  const rendered = new Set<string>();
  const items = [caseItem(matter)];
  for (const file of matter.files ?? []) {
    for (const { id, documentId, artifactId } of file.versions) {
      // The first version that names a document wins: if two files share one, its passages hang
      // below the file that comes first.
      if (!places.has(documentId)) places.set(documentId, { parent: file.id, version: id });
      if (artifactId !== undefined && artifacts.has(artifactId)) rendered.add(artifactId);
    }
    // `fileItem` reads the last version and the node written for it, so it needs at least one
    // version.
    if (file.versions.length > 0) items.push(fileItem(matter, file, documents, artifacts));
  }
  for (const document of matter.documents) {
    const place = places.get(document.id);
    if (!place) items.push(documentItem(matter, document));
    // Comes after the item of the document itself, so a document without passages still has its
    // node.
    if (document.anchors.length === 0) continue;
    // Without a file the parent has to be the same identifier that `documentItem` gives its node,
    // or the passages would hang below a node that isn't there.
    items.push(
      passagesItem(matter, document, place ?? { parent: document.fileId ?? document.id, version: document.id }),
    );
  }
  for (const fact of matter.facts) items.push(factItem(matter, fact));
  for (const workpaper of matter.workpapers ?? []) items.push(workpaperItem(matter, workpaper));
  const filed = new Set(matter.files?.map(({ id }) => id));
  // Each version gives an item of its own. With `b` made from `a` and `c` from `b`, three items
  // share the key `a`, and the last in the record becomes the current revision.
  for (const artifact of matter.artifacts) {
    if (rendered.has(artifact.id)) continue;
    // The next version of a file counts once it is one: it may have to stay beside what somebody has changed.
    if (!filed.has(artifact.fileId ?? artifactRootIdentity(matter, artifact)))
      items.push(artifactItem(matter, artifact));
  }
  return items;
}

function caseItem(matter: Matter): SeedItem {
  const { id, name, objective, position, parties = '', revision } = matter;
  return {
    key: id,
    // A change of the name alone is no news for the graph.
    parts: [parties],
    ...noPassages,
    // The case is the root: the other nodes written here get a `contains` relation, this one gets
    // none.
    write: (seeds) =>
      addNode(seeds, id, 'case', baselineId(matter, id), {
        title: name,
        body: objective,
        notes: position,
        legacyId: id,
        legacyData: { parties, revision },
      }),
  };
}

function fileItem(
  matter: Matter,
  file: CaseFile,
  documents: ReadonlyMap<string, DocumentRecord>,
  artifacts: ReadonlyMap<string, ArtifactRecord>,
): SeedItem {
  const isCurrent = ({ id }: FileVersion) => id === file.currentVersionId;
  // `addNode` makes the last revision written the current one, so the current version has to go
  // last. With `v2` current, `v1`, `v2`, `v3` becomes `v1`, `v3`, `v2`; if none matches, the order
  // stays and the last one counts as current.
  const versions = [...file.versions.filter((version) => !isCurrent(version)), ...file.versions.filter(isCurrent)];
  // The bookkeeping of the scans changes all the time.
  const { observed: _, versions: __, ...record } = file;
  // A version may name a document or result that the record doesn't hold. It is then `undefined`
  // here and left out of `legacyData`.
  const records = versions.map((version) => ({
    version,
    document: documents.get(version.documentId),
    artifact: version.artifactId === undefined ? undefined : artifacts.get(version.artifactId),
  }));
  const kind = kindOfRole(file.role);
  // `record` is a new object on each call and would look changed each time. Its names and values
  // are listed instead, as they stay the same while the file does.
  return {
    key: file.id,
    parts: [
      ...Object.entries(record).flat(),
      ...records.flatMap(({ version, document, artifact }) => [version, document, artifact]),
    ],
    passages: [],
    // The last entry is the current version, thanks to the order above. One without a result
    // counts as an empty text.
    cited: () => (kind === 'artifact' ? citedIds(records.at(-1)!.artifact?.body ?? '') : []),
    write(seeds) {
      for (const { version, document, artifact } of records) {
        const data = {
          title: file.name,
          body: artifact?.body,
          file: { fileId: file.id, versionId: version.id },
          legacyId: file.id,
          legacyData: { file: record, version, ...(document && { document }), ...(artifact && { artifact }) },
        };
        addNode(seeds, file.id, kind, version.id, data, {
          at: version.createdAt,
          review: reviewOf(version.reviewedAt),
        });
        if (version.deliveredAt !== undefined) seeds.deliveries.push(deliveryOf(matter, file, version));
      }
      // `addNode` keeps the time of the version written first, which needn't be the earliest, so
      // the node is set again after the loop. Written on 2, 3 and 1 January, it dates from 1
      // January.
      const createdAt = records.map(({ version }) => version.createdAt).sort(compareTexts)[0];
      seeds.nodes.set(file.id, { ...seeds.nodes.get(file.id)!, createdAt });
      addSeedRelation(seeds, matter, 'contains', matter.id, file.id);
    },
  };
}

function deliveryOf(matter: Matter, file: CaseFile, version: FileVersion): DeliverySeed {
  // Derived from the version, so the same delivery has the same identifier whenever the record is
  // seeded. The caller has checked that there is a `deliveredAt`.
  return {
    id: stableId(matter.id, `delivered:${version.id}`),
    at: version.deliveredAt!,
    nodeId: file.id,
    nodeRevisionId: version.id,
    detail: `旧版本已交付：${version.id}；原记录未保存操作者。`,
  };
}

/** A document that no case file has as a version. */
function documentItem(matter: Matter, document: DocumentRecord): SeedItem {
  // Documents with the same `fileId` become revisions of one node, in the order of the record.
  const id = document.fileId ?? document.id;
  return {
    key: id,
    parts: [document],
    ...noPassages,
    write(seeds) {
      const data = {
        title: document.name,
        file: { fileId: id, versionId: document.id },
        legacyId: id,
        legacyData: { document },
      };
      addNode(seeds, id, 'material', document.id, data, { at: document.importedAt });
      addSeedRelation(seeds, matter, 'contains', matter.id, id);
    },
  };
}

function passagesItem(
  matter: Matter,
  { id, hash, anchors }: DocumentRecord,
  { parent, version }: { parent: string; version: string },
): SeedItem {
  // The prefix keeps this key apart from that of the document, which may be the bare identifier.
  // The parts name just what the passages are made of, so a renewed document with the same
  // anchors, hash and place is no news for them.
  return {
    key: `passages of ${id}`,
    parts: [anchors, hash, parent, version],
    passages: anchors,
    cited: () => [],
    write(seeds) {
      for (const anchor of anchors) {
        // A passage that claims another document stops the whole seeding, as its text would
        // otherwise be credited to the wrong version.
        requireValue(anchor.documentId === id, '原文锚点不属于其声明的材料版本。');
        addNode(seeds, anchor.id, 'source', baselineId(matter, anchor.id), {
          title: anchor.label,
          // A line of a text file can be as long as the file. The record below has all of it.
          body: anchor.text.slice(0, maxBodyLength),
          anchorId: anchor.id,
          file: { fileId: parent, versionId: version },
          legacyId: anchor.id,
          legacyData: { anchor, documentHash: hash },
        });
        addSeedRelation(seeds, matter, 'contains', parent, anchor.id);
      }
    },
  };
}

function factItem(matter: Matter, fact: FactRecord): SeedItem {
  const { id, text, kind, date, sources } = fact;
  return {
    key: id,
    parts: [fact],
    passages: [],
    cited: () => sources,
    write(seeds) {
      const isConfirmed = kind === 'confirmed';
      // `confirmed` is a kind in the record but no origin in the graph: it turns into a confirmed
      // review with an unknown origin. Any other kind is taken as the origin and the review is
      // pending. The fact is stored unwrapped, because `citedBy` looks for `sources` at the top
      // level.
      const data = {
        title: titleOf(text),
        body: text,
        origin: isConfirmed ? ('legacyUnknown' as const) : kind,
        date,
        legacyId: id,
        legacyData: fact,
      };
      addNode(seeds, id, 'fact', baselineId(matter, id), data, { review: reviewIf(isConfirmed) });
      addSeedRelation(seeds, matter, 'contains', matter.id, id);
      // Sources that name no passage of the record are passed over, so a fact may have fewer
      // relations than sources.
      cite(seeds, matter, id, sources);
    },
  };
}

function workpaperItem(matter: Matter, workpaper: WorkpaperRecord): SeedItem {
  const { id, kind, text, notes, status, sources } = workpaper;
  return {
    key: id,
    parts: [workpaper],
    passages: [],
    cited: () => sources,
    write(seeds) {
      const isQuestion = kind === 'question';
      // A question becomes an issue and claims no origin; other workpapers become facts of unknown
      // origin. `citedBy` finds the sources through the `workpaper` member, so that name has to
      // stay.
      const data = {
        title: titleOf(text),
        body: text,
        notes,
        ...(!isQuestion && { origin: 'legacyUnknown' as const }),
        legacyId: id,
        legacyData: { workpaper },
      };
      const review = reviewIf(status === 'confirmed');
      addNode(seeds, id, isQuestion ? 'issue' : 'fact', baselineId(matter, id), data, { review });
      addSeedRelation(seeds, matter, 'contains', matter.id, id);
      cite(seeds, matter, id, sources);
    },
  };
}

/** A version of a result that has no file yet. */
function artifactItem(matter: Matter, artifact: ArtifactRecord): SeedItem {
  // The same identity as in `seedItems`, which compares it with the files. It leads all versions
  // of a result to one node.
  const id = artifact.fileId ?? artifactRootIdentity(matter, artifact);
  return {
    key: id,
    parts: [artifact],
    passages: [],
    cited: () => citedIds(artifact.body),
    write(seeds) {
      const { title, body, status, reviewedAt, createdAt } = artifact;
      const data = { title, body, legacyId: id, legacyData: { artifact } };
      // The status decides and not the date: a reviewed result without a date is confirmed, and
      // one with another status stays pending even if it has a date.
      const review = status === 'reviewed' ? reviewOf(reviewedAt, true) : pending;
      addNode(seeds, id, 'artifact', artifact.id, data, { at: createdAt, review });
      // Runs for each version, but the relation has the same identifier each time and replaces
      // itself in the map. Citations aren't written here, as a later item may still bring a newer
      // version.
      addSeedRelation(seeds, matter, 'contains', matter.id, id);
    },
  };
}

/**
 * With one argument the date decides: a given day means confirmed, `undefined` means pending. The
 * second argument overrules that, and a confirmed review without a date has no `at` member.
 */
function reviewOf(at: string | undefined, isReviewed = at !== undefined): NodeReview {
  return isReviewed ? { status: 'confirmed', legacy: true, ...(at !== undefined && { at }) } : pending;
}

/**
 * For records that tell whether something was confirmed but not when.
 */
const reviewIf = (isConfirmed: boolean) => reviewOf(undefined, isConfirmed);
