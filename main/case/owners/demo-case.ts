/*
 * Builds a sample case from fixed texts: the papers are written to disk and imported one by one,
 * and the passages that parsing yields become facts. Drafts are then put together from these facts
 * and passages, and what they quote carries the id of its passage. The marker links the steps: it
 * stands in the line that each written paper begins with, and passages containing it are left out
 * of both facts and evidence. The facts have to be in the case before the drafts are made, which
 * read them from there.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ArtifactKind, ArtifactRecord, FactRecord, Matter, RunRecord } from '../../../common/case.ts';
import { now } from '../../../base/now.ts';
import { parseDocument } from '../documents/parse-document.ts';
import type { MatterStore } from '../record/matter-store.ts';
import { artifactLabels } from '../agent/tools/record-results.ts';

type DemoVariant = 'complete' | 'missing' | 'conflict';

const labels: Readonly<Record<DemoVariant, string>> = {
  complete: '材料齐全',
  missing: '缺少付款凭证',
  conflict: '交货日期冲突',
};

/** Stands in the first line of every material, which therefore states no fact. */
const marker = '合成演示';
const disclaimer = `【${marker}】本材料为演示而编写，不涉及任何真实的当事人或交易。`;

/**
 * The first line is the file's name and doesn't get into the file; the disclaimer takes its place
 * there.
 */
const contract = `01-设备采购合同.txt
2026年3月2日，买方青岚空间设计有限公司与卖方卓衡设备有限公司签订《设备采购合同》，采购大幅面绘图仪四台。
合同总价为人民币48万元；买方预付总价的50%，即24万元，其余24万元在验收合格后支付。
卖方应在2026年3月21日或之前交付全部设备，买方应在收货后7日内完成验收。
合同没有约定逾期交货的违约金。`;

const payment = `02-付款凭证.txt
2026年3月3日，青岚空间设计有限公司通过银行向卓衡设备有限公司转账24万元。
转账附言为“设备采购合同预付款”。`;

const messages = (deliveredAt: string) => `03-沟通记录.txt
2026年3月22日，买方书面催告卖方交货，称约定的交货期限已过。
卖方称，全部设备已于${deliveredAt}送到买方指定地点。
买方称，2026年3月26日才收到设备，其中两台无法开机，因此没有验收。
双方尚未就维修或者退款达成一致。`;

const sources: Readonly<Record<DemoVariant, readonly string[]>> = {
  complete: [contract, messages('2026年3月26日'), payment],
  missing: [contract, messages('2026年3月26日')],
  conflict: [contract, messages('2026年3月20日'), payment],
};

/** A whole case without a model's help, on which citing, correcting, reviewing and exporting can be tried. */
export async function createDemo(store: MatterStore, variant: DemoVariant): Promise<Matter> {
  // Refused before anything is created: an unknown name would otherwise fail only at its sources,
  // with a case already left in the store.
  if (!Object.hasOwn(labels, variant)) throw new Error('未知演示样例');
  const { id } = await store.create(
    {
      name: `设备采购合同纠纷 · ${labels[variant]}`,
      position: '代理买方青岚空间设计有限公司',
      objective: '核实合同履行和付款的事实，整理证据和待核实的问题，形成供律师使用的案情分析。',
    },
    true,
  );
  const folder = join(store.directory(id), 'demo-input');
  await mkdir(folder);
  for (const source of sources[variant]) {
    const [name = '', ...lines] = source.split('\n');
    const path = join(folder, name);
    await writeFile(path, [disclaimer, ...lines, ''].join('\n'));
    await store.importFile(id, path, parseDocument);
  }
  // One change holds it all, and its order counts: resultsOf reads the facts that were pushed just
  // before it.
  return store.mutate(id, (matter) => {
    matter.facts.push(...factsOf(matter));
    matter.artifacts.push(...resultsOf(matter, variant));
    matter.runs.push(finishedRun());
  });
}

function factsOf({ documents }: Matter): FactRecord[] {
  return documents.flatMap(({ name, anchors }) =>
    anchors
      .filter(({ text }) => !text.includes(marker))
      .map(({ id, text }) => {
        const date = dateIn(text);
        // The file's name decides, not the wording: all four lines of the messages count as what a
        // party says, those of the contract and the payment as records.
        const kind = name.includes('沟通') ? 'statement' : 'record';
        return { id: randomUUID(), text, ...(date && { date }), kind, sources: [id], history: [] };
      }),
  );
}

/**
 * Takes the first date in the text and pads it: 2026年3月2日 becomes 2026-03-02. Without a match the
 * parts are undefined and so is the result, and the fact then gets no `date` key at all.
 */
function dateIn(text: string): string | undefined {
  const [, year, month, day] = /(\d{4})年(\d{1,2})月(\d{1,2})日/.exec(text) ?? [];
  return year && month && day && `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
}

function resultsOf({ documents, facts, revision }: Matter, variant: DemoVariant): ArtifactRecord[] {
  const missing =
    variant === 'missing'
      ? '请委托人提供24万元预付款的转账凭证。只凭合同不能认定款项已经支付。'
      : '请委托人提供签收单、设备故障记录、验收文件和完整的往来沟通记录。';
  const conflict =
    variant === 'conflict'
      ? '卖方所称的交货日期（2026年3月20日）与买方所称的收货日期（2026年3月26日）不一致，须核对签收单原件；目前不能认定实际交货日期。'
      : '交货和验收的经过仍须律师核实。';
  const next = '先确认委托人的目标，逐项核对证据，再起草正式文书。本案材料中没有法律依据，须另行检索核验。';
  const request = '请确认委托人希望得到的结果，以及目前已收到的对方主张。';

  // The filter makes a copy, so sorting leaves the case's own facts in the order of the papers.
  // Padded dates compare rightly as strings, and equal ones keep their order: in the complete
  // variant the seller's 2026-03-26 stays ahead of the buyer's.
  const dated = facts
    .filter(({ date }) => date)
    .sort((one, other) => (one.date! < other.date! ? -1 : one.date! > other.date! ? 1 : 0));
  const evidence = documents.map(({ name, anchors }, index) => {
    const passages = anchors.filter(({ text }) => !text.includes(marker)).map(({ id, text }) => `${text} [[${id}]]`);
    return [`${index + 1}. ${name}`, ...passages].join('\n');
  });
  const bodies: readonly (readonly [ArtifactKind, readonly string[]])[] = [
    [
      'analysis',
      ['## 材料记载与当事人陈述', ...facts.map(cited), '## 待核实事项', conflict, missing, '## 下一步', next],
    ],
    ['timeline', dated.map(cited)],
    ['evidence', evidence],
    ['questions', [missing, conflict, request]],
  ];
  return bodies.map(([kind, paragraphs]) => ({
    id: randomUUID(),
    kind,
    title: artifactLabels[kind],
    body: paragraphs.join('\n\n'),
    createdAt: now(),
    status: 'draft',
    basedOnRevision: revision,
  }));
}

/**
 * Relies on a first source being there; factsOf gives each fact exactly one, the passage that it
 * was taken from.
 */
function cited({ text, sources }: FactRecord): string {
  return `${text} [[${sources[0]}]]`;
}

function finishedRun(): RunRecord {
  const at = now();
  const text = '已载入合成材料和预置的分析，可试用引用、更正、复核和导出；登录后可运行真实模型。';
  return {
    id: randomUUID(),
    kind: 'analyze',
    instruction: '载入合成样例和预置成果，未调用模型。',
    status: 'completed',
    startedAt: at,
    finishedAt: at,
    events: [{ at, kind: 'progress', text }],
  };
}
