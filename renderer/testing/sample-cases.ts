/*
 * Builds the starting data for the in-memory program: workspaces, sessions, runtimes and
 * transcripts. `sampleDesk` picks a desk by language, then derives the order, the selection and
 * the runtimes from its workspaces, so a new case needs adding in one place. Small builders fill
 * in defaults and let the caller override them. Times are given as ages and turned into timestamps
 * when the desk is built, so the samples look equally recent on any day.
 */
import type { RuntimeModel, RuntimeSnapshot } from '../../common/runtime.ts';
import {
  createEmptyDesktopAppState,
  type AppLanguage,
  type DesktopAppState,
  type SessionRecord,
  type WorkspaceRecord,
  type WorktreeRecord,
} from '../../common/state.ts';
import type { ToolItem, TranscriptItem, TranscriptMessage } from '../../common/transcript.ts';
import { samplePassage } from './fake-cases.ts';

/** A firm's desk as the page would find it: cases, threads and what was said in them. */
export interface SampleDesk {
  /**
   * The selected session should have an entry in `transcripts`, or the page opens on an empty
   * thread.
   */
  state: DesktopAppState;
  /** By session key. */
  transcripts: Readonly<Record<string, readonly TranscriptItem[]>>;
}

/**
 * Units in milliseconds, so an age reads as `2 * hour` and comes to 7,200,000.
 */
const minute = 60_000;
const hour = 60 * minute;
const day = 24 * hour;
/**
 * Turns an age into an ISO timestamp: `ago(4 * minute)` at 12:00 UTC gives 11:56. A larger age
 * lies further back, and 0 is now.
 */
const ago = (milliseconds: number) => new Date(Date.now() - milliseconds).toISOString();

/**
 * `more` is spread last, so it can replace any default, such as the idle status. The age sets
 * `updatedAt` alone; other times, such as `archivedAt`, need their own `ago`.
 */
export function session(id: string, title: string, age: number, more: Partial<SessionRecord> = {}): SessionRecord {
  return { id, title, updatedAt: ago(age), preview: '', status: 'idle', hasUnseenUpdate: false, ...more };
}

/**
 * The path is built from the name, not the id, so a renamed sample moves to another folder. `more`
 * comes last and can turn the primary workspace into a worktree with a root and a branch.
 */
export function workspace(
  id: string,
  name: string,
  sessions: readonly SessionRecord[],
  more: Partial<WorkspaceRecord> = {},
): WorkspaceRecord {
  return {
    id,
    name,
    path: `/home/ann/Cases/${name}`,
    lastOpenedAt: ago(0),
    kind: 'primary',
    hasGit: true,
    sessions,
    ...more,
  };
}

/**
 * Each call builds new objects, and just the `workspace` part depends on the argument. All
 * workspaces therefore start with the same providers, models, skills and extensions.
 */
export function sampleRuntime(of: WorkspaceRecord): RuntimeSnapshot {
  // Models differ in their names and provider alone. `providerId` must match an id under
  // `providers`, since signing in or out finds the models to switch by it.
  const model = (providerId: string, providerName: string, modelId: string, label: string): RuntimeModel => ({
    providerId,
    providerName,
    modelId,
    label,
    available: true,
    enabled: true,
    reasoning: true,
    supportsImages: true,
    thinkingLevels: ['off', 'low', 'medium', 'high'],
  });
  // What the providers have in common. Where a provider differs, its own fields have to follow
  // this spread, as with `halden`, which turns `hasAuth` off; put before it, they would be
  // overwritten.
  const provider = { authType: 'api_key', hasAuth: true, oauthSupported: false, apiKeySetupSupported: true } as const;
  // The name also makes up the slash command and the paths: `evidence-index` gives
  // `/skill:evidence-index`. Names must be distinct, because a skill is switched on or off by its
  // `filePath`.
  const skill = (name: string, displayName: string, description: string) => ({
    name,
    displayName,
    description,
    source: 'builtin',
    sourceKind: 'builtin' as const,
    slashCommand: `/skill:${name}`,
    filePath: `/opt/corvelane/skills/${name}/SKILL.md`,
    baseDir: `/opt/corvelane/skills/${name}`,
    enabled: true,
    disableModelInvocation: false,
    version: '2027.01.01.2',
    jurisdiction: '中国大陆',
  });
  // The default provider and model in `settings` name an entry of `models` below, so renaming that
  // model means changing both.
  return {
    workspace: { workspaceId: of.id, path: of.path, displayName: of.name },
    settings: {
      defaultProvider: 'lumen',
      defaultModelId: 'lumen-3',
      defaultThinkingLevel: 'medium',
      enabledModelPatterns: [],
      enableSkillCommands: true,
    },
    providers: [
      { id: 'lumen', name: 'Lumen', authSource: 'auth_file', ...provider },
      { id: 'northgate', name: 'Northgate', authSource: 'env', ...provider },
      {
        id: 'halden',
        name: 'Halden',
        ...provider,
        authType: 'oauth',
        hasAuth: false,
        authSource: 'none',
        oauthSupported: true,
      },
    ],
    models: [
      model('lumen', 'Lumen', 'lumen-3', 'Lumen 3'),
      model('lumen', 'Lumen', 'lumen-3-swift', 'Lumen 3 Swift'),
      model('northgate', 'Northgate', 'north-2', 'North 2'),
    ],
    skills: [
      skill('contract-review', 'Contract review', 'Lists risky clauses one by one, each with its source'),
      skill('evidence-index', 'Evidence index', 'Orders the evidence and says what each item proves'),
    ],
    extensions: [
      {
        path: '/home/ann/.config/corvelane/extensions/judgments',
        displayName: 'Judgments search',
        description: 'Searches published judgments by cause and court',
        enabled: true,
        commands: ['judgments'],
        tools: ['search_judgments'],
        flags: [],
        shortcuts: [],
        diagnostics: [],
        sourceInfo: { source: 'judgments', scope: 'user', origin: 'top-level' },
      },
    ],
  };
}

/**
 * Messages are listed by falling age, which keeps a transcript in the order of time: 10 minutes,
 * then 8, then 6.
 */
const said = (id: string, role: TranscriptMessage['role'], age: number, text: string): TranscriptMessage => ({
  kind: 'message',
  id,
  role,
  createdAt: ago(age),
  text,
});

/**
 * One id serves as item id and call id. A tool call counts as successful unless `more` says
 * otherwise, and output or input is present just where the sample gives it.
 */
const did = (id: string, toolName: string, age: number, label: string, more: Partial<ToolItem> = {}): ToolItem => ({
  kind: 'tool',
  id,
  callId: id,
  toolName,
  createdAt: ago(age),
  status: 'success',
  label,
  ...more,
});

/**
 * Languages other than `zh-CN` get the English desk, though the empty state is still created for
 * the language asked for.
 */
export function sampleDesk(language: AppLanguage = 'en'): SampleDesk {
  const { workspaces, worktrees, transcripts } = language === 'zh-CN' ? chineseDesk() : englishDesk();
  // The first workspace decides what the page opens on, so it must exist and have a session. Its
  // first session becomes the selected one.
  const first = workspaces[0]!;
  // The empty state is spread first, so the fields after it win. The order lists primary
  // workspaces alone: the English desk gives `harbour`, `pellworth`, `osei` and leaves out
  // `harbour-draft`, which still gets a runtime of its own.
  return {
    transcripts,
    state: {
      ...createEmptyDesktopAppState(language),
      revision: 1,
      workspaces,
      worktreesByWorkspace: { [first.id]: worktrees },
      workspaceOrder: workspaces.filter((one) => one.kind === 'primary').map((one) => one.id),
      selectedWorkspaceId: first.id,
      selectedSessionId: first.sessions[0]!.id,
      themeMode: 'light',
      runtimeByWorkspace: Object.fromEntries(workspaces.map((one) => [one.id, sampleRuntime(one)])),
      globalModelSettings: sampleRuntime(first).settings,
    },
  };
}

interface Desk {
  workspaces: readonly WorkspaceRecord[];
  /**
   * Filed under the first workspace by `sampleDesk`, so their `rootWorkspaceId` has to be that
   * workspace's id.
   */
  worktrees: readonly WorktreeRecord[];
  transcripts: SampleDesk['transcripts'];
}

/**
 * Covers the states a session list has to show: unseen, failed and archived threads, and a
 * worktree linked to its root from both sides. The transcript key must equal the session key of
 * workspace and session, here `harbour:forfeit`. In the edit's diff, the header counts have to fit
 * the lines: `-1,2 +1,3` is one kept line with one removed and two added.
 */
function englishDesk(): Desk {
  // Wraps what `samplePassage` returns in double brackets, which the answer places right behind
  // the claim it supports. The beginnings must belong to passages of the `harbour` case.
  const cite = (beginning: string) => `[[${samplePassage('harbour', beginning)}]]`;
  return {
    workspaces: [
      workspace('harbour', 'Harbour Row lease dispute', [
        session('forfeit', 'Can the landlord forfeit?', 4 * minute, {
          preview: 'The notice is defective on two points',
        }),
        session('dilapidations', 'Schedule of dilapidations', 2 * hour, {
          preview: '18 items compared with the survey',
          hasUnseenUpdate: true,
        }),
        session('rent-review', 'Rent review correspondence', 8 * day, { preview: 'Chronology from May 2023' }),
        session('inspection', 'Notes of the first inspection', 40 * day, { archivedAt: ago(9 * day) }),
      ]),
      workspace('pellworth', 'Pellworth share purchase', [
        session('earn-out', 'Earn-out calculation', day, { preview: 'Two readings of clause 7.4' }),
        session('disclosure', 'Disclosure letter review', 3 * day, {
          preview: 'The third schedule could not be read',
          status: 'failed',
        }),
        session('warranties', 'Warranty claims: time limits', 5 * day, { preview: 'Notice due by 30 September' }),
      ]),
      workspace('osei', 'Estate of M. Osei', [
        session('codicil', 'Is the codicil valid?', 12 * day, { preview: 'One witness is a beneficiary’s spouse' }),
        session('inventory', 'Inventory of the estate', 20 * day, {
          preview: 'Eleven accounts, two without statements',
        }),
      ]),
      workspace(
        'harbour-draft',
        'harbour-row-counterclaim',
        [
          session('counterclaim', 'Counterclaim, second approach', 6 * hour, {
            preview: 'Pleads the repair covenant first',
          }),
        ],
        { kind: 'worktree', rootWorkspaceId: 'harbour', branchName: 'counterclaim' },
      ),
    ],
    worktrees: [
      {
        id: 'tree-counterclaim',
        rootWorkspaceId: 'harbour',
        linkedWorkspaceId: 'harbour-draft',
        name: 'counterclaim',
        path: '/home/ann/Cases/.worktrees/counterclaim',
        status: 'ready',
        branchName: 'counterclaim',
        updatedAt: ago(6 * hour),
      },
    ],
    transcripts: {
      'harbour:forfeit': [
        said(
          'u1',
          'user',
          10 * minute,
          'The landlord says it will forfeit unless we pay the March quarter and repair the rear fire door. Can it?',
        ),
        did('t1', 'read_case_source', 9.5 * minute, 'Read Lease 2019.docx, Notice 14 April.pdf and 3 more', {
          output: '5 sources read',
        }),
        did('t2', 'search_case', 9 * minute, 'Search case files for “rent received”', { output: '2 passages' }),
        said(
          'a1',
          'assistant',
          8 * minute,
          `**Not on this notice.** The two breaches follow different rules, and the landlord has met neither.

| Breach | What is required | What happened |
| --- | --- | --- |
| Unpaid rent | Fourteen days in arrear, then re-entry or proceedings ${cite('7.1')} | Rent for the June quarter was demanded and accepted on 24 June |
| Fire door | A notice that names the breach and allows a reasonable time to remedy it ${cite('7.2')} | The notice gives five days and does not say which door ${cite('Notice')} |

Accepting later rent, knowing of the arrears, waives the right to forfeit for them. The repair is a continuing breach, so a fresh and proper notice would still be open to the landlord.

- Repair the door now and keep the invoice.
- Pay the March quarter, marked as rent, without admitting a breach.`,
        ),
        said('u2', 'user', 6 * minute, 'Draft a short reply that reserves our position.'),
        did('t3', 'edit_document', 5 * minute, 'Edited Letters/Reply to landlord.docx', {
          input: { file_path: 'Letters/Reply to landlord.md' },
          output:
            '@@ -1,2 +1,3 @@\n Dear Sirs,\n-We refer to your letter.\n+We refer to your notice of 14 April, which our client does not accept.\n+All rights are reserved.',
        }),
        said(
          'a2',
          'assistant',
          4 * minute,
          'The reply is saved in **Letters**. It disputes the notice, reserves every right and asks for the door to be identified.',
        ),
      ],
    },
  };
}

/**
 * Opens on a thread at work: its record has been running for 42 seconds, the same age as the last
 * user message, so the transcript ends on a question still waiting for its answer. The figures in
 * the text agree with each other: from 14 February to 12 March is 26 days in a year without a leap
 * day, short of the thirty the clause asks for. There are no worktrees, so the first workspace
 * gets an empty list.
 */
function chineseDesk(): Desk {
  // As on the English desk, but tied to `jiangbei`; a passage of another case would need its own
  // helper.
  const cite = (beginning: string) => `[[${samplePassage('jiangbei', beginning)}]]`;
  return {
    workspaces: [
      workspace('jiangbei', '江北广场租赁纠纷', [
        session('termination', '违约金与解除权分析', 0, {
          preview: '正在核对第 9.2 条的三十日起算点',
          status: 'running',
          runningSince: ago(42_000),
        }),
        session('defence', '起草答辩状', 2 * hour, { preview: '初稿已保存，三处待补证据', hasUnseenUpdate: true }),
        session('leaks', '漏水事件时间线', 3 * day, { preview: '共 14 项，自 2024 年 11 月起' }),
        session('evidence', '证据清单核对', 4 * day, { pinnedAt: ago(day), preview: '已核对 23 份' }),
      ]),
      workspace('wangchuan', '望川股权回购', [
        session('trigger', '回购条款触发条件', day, { preview: '第三轮增资协议无法读取', status: 'failed' }),
        session('resolution', '股东会决议效力', 6 * day, { preview: '表决比例已复核' }),
      ]),
      workspace('chenxi', '晨曦医疗器械买卖', [
        session('delivery', '交付时间与风险转移', 9 * day, { preview: '签收单缺两页' }),
        session('quality', '质量异议期限', 16 * day, { preview: '已超过约定的检验期' }),
      ]),
    ],
    worktrees: [],
    transcripts: {
      'jiangbei:termination': [
        said(
          'u1',
          'user',
          3 * minute,
          '对方称已于3月18日解除合同，并按第9.2条索要六个月租金。请核对解除是否成立、违约金能否调减，把结论写进答辩要点。',
        ),
        did('t1', 'read_case_source', 2.5 * minute, '读取 租赁合同、解除通知等 4 份材料', { output: '4 份材料' }),
        said(
          'a1',
          'assistant',
          2 * minute,
          `**解除很可能不成立，违约金可以请求调减。**

第9.2条以逾期“超过三十日”为条件${cite('9.2')}。二月租金应于2月14日支付，我方于3月12日付清，逾期二十六日${cite('附：逾期明细')}，条件没有成就。

违约金约51万元，而出租人能证明的损失只有资金占用利息，约0.6万元${cite('9.1')}，明显高于损失的百分之三十，可请求适当减少。`,
        ),
        did('t2', 'edit_document', minute, '已编辑 文书/答辩要点.md', {
          input: { file_path: '文书/答辩要点.md' },
          output:
            '@@ -7,2 +7,3 @@\n 二、关于合同解除\n-解除通知的效力待核实。\n+逾期二十六日，未满三十日，约定的解除条件未成就。\n+违约金过分高于损失，请求依法调减。',
        }),
        said('u2', 'user', 42_000, '断电已经五天，我方能否依第9.3条反过来解除？'),
      ],
    },
  };
}
