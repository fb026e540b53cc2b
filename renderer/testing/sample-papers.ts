/*
 * Describes the papers of two sample cases, one Chinese and one English, and turns the texts of
 * one version into a file in base64. The lists hold only descriptions and texts; paperBytes makes
 * the content on request and picks the way by the extension of the path. Word files are built from
 * the texts, photos are drawn from the path, PDF files are fetched ready-made, and anything else
 * becomes plain text. It needs a browser, since it uses a canvas, fetch and btoa.
 */
import { AlignmentType, Document, Packer, Paragraph, TextRun } from 'docx';
import type { CaseFile } from '../../common/case.ts';
import breachNotice from './files/breach-notice.en.pdf?url';
import terminationNotice from './files/termination-notice.zh.pdf?url';

/** A file of a sample case: what the record says of it, and what it holds. */
export interface SamplePaper extends Pick<CaseFile, 'role' | 'category' | 'source' | 'batch'> {
  /** In the case folder. */
  path: string;
  /** The paragraphs, lines or pages of each version, the oldest first. */
  versions: readonly (readonly string[])[];
  /** Of the newest version: month and day of 2025. */
  day: string;
  /**
   * Many papers leave it out, so readers must expect undefined besides these five values.
   */
  status?: 'processing' | 'failed' | 'needs-ocr' | 'reviewed' | 'delivered';
}

/**
 * One string is one paragraph, and the first is the title, which makeDocx centres. The sample
 * graph names clauses 9.2 and 9.3, so keep the numbering in step with it.
 */
const lease = [
  '商铺租赁合同',
  '第八条　房屋维修',
  '8.1 甲方负责租赁房屋主体结构及公共给排水管道的维修。乙方发现渗漏等情形的，应当书面通知甲方；甲方应于收到通知之日起七日内完成维修。',
  '8.2 因甲方未及时维修影响乙方经营的，受影响期间的租金相应减免。',
  '第九条　违约责任',
  '9.1 乙方逾期支付租金的，每逾期一日，应按欠付金额的万分之五向甲方支付违约金。',
  '9.2 乙方逾期支付租金超过三十日的，甲方有权书面通知乙方解除本合同，并要求乙方支付相当于六个月租金的违约金。',
  '9.3 甲方无正当理由停水、停电，致使乙方无法正常经营的，每停一日，应按日租金的两倍向乙方支付违约金；持续超过三日的，乙方有权解除本合同，并要求甲方赔偿装修残值损失。',
  '第十条　合同的解除与终止',
  '10.1 双方协商一致，可以书面解除本合同。',
  '10.2 一方依据本合同行使解除权的，解除通知到达对方时合同解除；对方有异议的，应当自收到通知之日起三十日内提出。',
];
/**
 * One string is one page. The dates must agree with the other texts: from 14 February to 12 March
 * 2025 is 14 days to the end of February plus 12, thus twenty-six, which is below the thirty days
 * of clause 9.2.
 */
const notice = [
  '解除合同通知书 致：江北茶业有限公司 贵司承租江北广场一层 A-12 号商铺。按合同约定，二月租金应于 2025 年 2 月 14 日支付，贵司迟至 3 月 12 日方才付清。',
  '附：逾期明细。二月租金 85,000 元，应付日 2 月 14 日，实付日 3 月 12 日，逾期二十六日。',
];
const points = [
  '# 答辩要点',
  '一、关于租金：二月租金已于 3 月 12 日付清。',
  '二、关于合同解除：逾期二十六日，未满三十日，约定的解除条件未成就。',
  '三、违约金过分高于损失，请求依法调减。',
];

/**
 * Spread first in each paper, so that a later property wins: the termination notice replaces this
 * source with its own. The const assertion keeps role and category as literals, as SamplePaper
 * requires.
 */
const received = { role: 'material', category: 'evidence', source: '委托人', batch: '2025/3/21 09:30' } as const;
const result = { role: 'document' } as const;

/**
 * An entry of [[]] is one version without text, not a paper without versions. The first version of
 * the lease drops the paragraph that starts with 10.2, so it has ten paragraphs and the newest
 * eleven. The payment record repeats the same pages to get three versions. Only the newest version
 * of the reply contains 请求驳回全部, the words by which the sample graph asks for its passage.
 */
export const chinesePapers: readonly SamplePaper[] = [
  {
    ...received,
    path: '材料/合同/租赁合同.docx',
    versions: [lease.filter((text) => !text.startsWith('10.2')), lease],
    day: '03-21',
    status: 'reviewed',
  },
  { ...received, path: '材料/合同/补充协议.pdf', versions: [[]], day: '03-21' },
  {
    ...received,
    path: '材料/往来函件/解除通知.pdf',
    source: '对方律师',
    versions: [notice],
    day: '03-21',
    status: 'reviewed',
  },
  {
    ...received,
    path: '材料/往来函件/报修函（1 月 9 日）.docx',
    versions: [['报修函', '一层 A-12 号商铺自 1 月 6 日起漏水，请于七日内维修。', '特此函告。']],
    day: '03-21',
  },
  { ...received, path: '材料/往来函件/断电告知照片.jpg', versions: [[]], day: '03-22', status: 'needs-ocr' },
  {
    ...received,
    path: '材料/付款凭证/租金支付凭证.pdf',
    versions: [notice, notice, notice],
    day: '03-22',
    status: 'processing',
  },
  {
    ...received,
    path: '材料/往来函件/物业沟通记录.txt',
    versions: [['1 月 6 日 漏水了，请来看看。', '好的', '1 月 9 日 还在漏。', '好的', '3 月 20 日 为什么停电？']],
    day: '03-24',
  },
  { ...received, path: '材料/付款凭证/装修结算单.xlsx', versions: [[]], day: '03-24', status: 'failed' },
  {
    path: '法律依据/民法典合同编（节录）.md',
    role: 'material',
    category: 'reference',
    versions: [['第五百六十五条 当事人一方依法主张解除合同的，应当通知对方。']],
    day: '03-25',
  },
  {
    path: '文书/模板/民事答辩状模板.docx',
    role: 'material',
    category: 'template',
    versions: [['民事答辩状', '答辩人：', '答辩意见：']],
    day: '03-25',
  },
  {
    ...result,
    path: '文书/答辩状（初稿）.docx',
    versions: [['民事答辩状'], ['民事答辩状', '请求驳回。'], ['民事答辩状', '请求驳回全部诉讼请求。']],
    day: '04-02',
  },
  { ...result, path: '文书/答辩要点.md', versions: [points.slice(0, 3), points], day: '04-02' },
  { ...result, path: '文书/案情分析.docx', versions: [['案情分析', ...points]], day: '03-28', status: 'reviewed' },
  { ...result, path: '文书/证据目录.docx', versions: [['证据目录', '1. 租赁合同']], day: '03-27', status: 'delivered' },
];

/**
 * The order matters: the older version is the first six entries, which leaves out clause 7.2 at
 * the end.
 */
const englishLease = [
  'Lease of 4 Harbour Row',
  '3. The tenant’s covenants',
  '3.1 To pay the rent by equal payments in advance on the usual quarter days.',
  '3.4 To keep the inside of the shop, its doors and its windows in repair.',
  '7. Forfeiture',
  '7.1 If any rent is unpaid for fourteen days after it has become due, or the tenant is in breach of covenant, the landlord may re-enter and the lease shall end.',
  '7.2 The landlord shall first give the tenant notice in writing of any breach other than non-payment of rent, and a reasonable time to remedy it.',
];
/**
 * The first page must begin with the word Notice, because paperBytes chooses the English PDF by
 * it.
 */
const englishNotice = [
  'Notice of breach of covenant To: Harbour Row Books Limited You hold the shop at 4 Harbour Row under a lease dated 1 March 2019. The rent due on 25 March 2025 has not been paid, and a rear fire door has not been repaired.',
  'Schedule. Rent due 25 March 2025: £11,250. Rent due 24 June 2025: £11,250, received 24 June 2025.',
];
const client = { role: 'material', category: 'evidence', source: 'Client', batch: '1 July 2025, 09:30' } as const;

/**
 * Only the newer version of the reply holds the words "We refer to your notice", which the sample
 * graph passes to samplePassage; the older one speaks of a letter.
 */
export const englishPapers: readonly SamplePaper[] = [
  {
    ...client,
    path: 'Lease 2019.docx',
    versions: [englishLease.slice(0, 6), englishLease],
    day: '07-01',
    status: 'reviewed',
  },
  {
    ...client,
    path: 'Letters/Notice 14 April.pdf',
    source: 'Landlord’s solicitors',
    versions: [englishNotice],
    day: '07-01',
  },
  { ...client, path: 'Letters/Rear door.jpg', versions: [[]], day: '07-01', status: 'needs-ocr' },
  {
    ...client,
    path: 'Letters/Messages with agent.txt',
    versions: [
      ['24 March: rent will be late', 'OK', '24 June: June rent paid today', 'OK', '25 June: received, thanks'],
    ],
    day: '07-02',
  },
  {
    path: 'Law/Section 146.md',
    role: 'material',
    category: 'reference',
    versions: [['A right of re-entry is not enforceable until the lessor has served a notice.']],
    day: '07-02',
  },
  {
    ...result,
    path: 'Letters/Reply to landlord.md',
    versions: [
      ['Dear Sirs,', 'We refer to your letter.'],
      [
        'Dear Sirs,',
        'We refer to your notice of 14 April, which our client does not accept.',
        'All rights are reserved.',
      ],
    ],
    day: '07-03',
  },
  {
    ...result,
    path: 'Letters/Advice on forfeiture.docx',
    versions: [['Advice on forfeiture', 'The notice is defective on two points.']],
    day: '07-03',
    status: 'delivered',
  },
];

/** The whole file as base64, made from its texts; PDF files are real ones, printed by a browser. */
export async function paperBytes(paper: SamplePaper, texts: readonly string[]): Promise<string> {
  // The comparison is case-sensitive, and a path without a dot yields the whole path and ends in
  // the plain text branch.
  const format = paper.path.split('.').at(-1);
  if (format === 'docx') return makeDocx(texts);
  if (format === 'jpg') return drawPhoto(paper.path);
  if (format === 'pdf') {
    // For a PDF the texts only choose between two fixed files and are not printed into them. A
    // version without texts, like that of the supplementary agreement, gets the Chinese file.
    const answer = await fetch(texts[0]?.startsWith('Notice') ? breachNotice : terminationNotice);
    return toBase64(await answer.blob());
  }
  // A Blob encodes strings as UTF-8, so Chinese text survives the step to base64. A blank line
  // separates the texts.
  return toBase64(new Blob([texts.join('\n\n')]));
}

async function toBase64(data: Blob): Promise<string> {
  const bytes = new Uint8Array(await data.arrayBuffer());
  // btoa takes only characters up to code 255, hence one character for each byte. Array.from
  // builds an ordinary array, as the map of a Uint8Array would turn the characters back into
  // numbers. Converting byte by byte also avoids a call with as many arguments as the file has
  // bytes.
  return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
}

function makeDocx(texts: readonly string[]): Promise<string> {
  const children = texts.map((text, index) => {
    // The title counts as a heading, and so do lines like 第八条 or "7. Forfeiture". A clause such as
    // 8.1 does not, since the pattern wants a space right after the dot, and 第五百六十五条 does not,
    // since it allows one character between 第 and 条.
    const isHeading = index === 0 || /^第.条|^\d+\. /.test(text);
    // Sizes are in half-points, so 36 is 18 pt and 24 is 12 pt. The space after is in twentieths
    // of a point, 160 being 8 pt, and a line of 360 is one and a half times the single 240.
    return new Paragraph({
      alignment: index === 0 ? AlignmentType.CENTER : AlignmentType.LEFT,
      spacing: { after: 160, line: 360 },
      children: [new TextRun({ text, bold: isHeading, size: index === 0 ? 36 : 24, font: 'Noto Serif CJK SC' })],
    });
  });
  return Packer.toBase64String(new Document({ sections: [{ children }] }));
}

function drawPhoto(text: string): string {
  const canvas = document.createElement('canvas');
  canvas.width = 1200;
  canvas.height = 900;
  const pen = canvas.getContext('2d')!;
  pen.fillStyle = '#c9c2b4';
  // JPEG has no transparency, and unpainted canvas would come out black, so the background goes on
  // before the dark text.
  pen.fillRect(0, 0, 1200, 900);
  pen.fillStyle = '#3d3a35';
  pen.font = '40px sans-serif';
  pen.fillText(text, 80, 450);
  // The data URL has a prefix that ends in a comma. Base64 contains no commas, so the second part
  // is the whole image.
  return canvas.toDataURL('image/jpeg').split(',')[1]!;
}
