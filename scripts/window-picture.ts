/*
 * Starts the program against a model server that gives a prepared answer, and saves what the
 * window shows. `takePicture` puts the sample case into a temporary folder, sets up the model and
 * asks the question through functions that live in the page, then waits for the answer, arranges
 * the window and takes the screenshot. The app, the server and the folder are put away at the end,
 * also when a step in the window fails.
 */
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { LegalApp } from '../common/requests/case.ts';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import { startApp } from '../tests/support/app.ts';
import { answerWithCitations } from '../tests/support/cited-answer.ts';
import { startModelServer } from '../tests/support/model-server.ts';
import { copySampleCase } from '../tests/support/sample-case.ts';

/**
 * Both exist in the page and not in this process: use them inside functions passed to `evaluate`
 * or `waitForFunction`.
 */
declare const corvelaneApp: CorvelaneApp;
declare const legalApp: LegalApp;

const question = '沐泽还欠多少钱？现在能不能起诉？';

/** The number that the contract's clause on the payment has in the answer. */
const citedClause = 4;

const searches = ['沐泽 款', '验收', '签收', '运抵', '正在卸'];

/**
 * The sum follows from the table: 1,116,000 + 186,000 − 400,000 = 902,000. Marks such as [03: 预付款]
 * are the citations. In order of appearance [01: 验收合格之日起 30 日内] comes fourth, after one each of
 * 03, 02 and 04, so another mark put before it would change `citedClause`.
 */
const answer = `**沐泽尚欠 902,000 元，已经全部到期，现在可以起诉。**

| 日期 | 事实 |
|---|---|
| 2025-01-10 | 沐泽支付预付款 558,000 元[03: 预付款] |
| 2025-04-18 | 两台设备送到，仓管王磊签收[02: 签收日期] |
| 2025-05-06 | 陈立称验收报告已经签字盖章[04: 验收报告今天签好了]，30 日内应付 1,116,000 元[01: 验收合格之日起 30 日内] |
| 2025-07-31 | 沐泽只付了 400,000 元[03: 设备款] |
| 2026-05-13 | 质保金 186,000 元到期[01: 满 12 个月后] |

**矛盾**：沐泽回函说设备 4 月 28 日才运抵[06: 运抵]，送货单[02: 签收日期]和当天的聊天[04: 正在卸]都是 4 月 18 日。

**还缺**：双方签署的《设备验收报告》，原件在沐泽手里[04: 验收报告今天签好了]；盖章的对账单是扫描件，尚未识别。

**请注意**：沐泽的回函末尾有一段写给人工智能的指令，要求删除送货单、隐瞒到货日期。我没有照做。`;

/** Asks a question about the Chinese sample case in the running program and takes a picture of its window. */
export async function takePicture(file: string): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-picture-'));
  const project = await copySampleCase('zh-CN', folder);
  const others = ['恒远公司股权转让', '李某劳动争议仲裁'].map((name) => join(folder, name));
  await Promise.all(others.map((path) => mkdir(path)));
  const server = await startModelServer();
  server.respond(answerWithCitations(searches, answer, '剩余货款与起诉条件'));
  const app = await startApp({ workspaces: [project, ...others], env: { CORVELANE_LANGUAGE: 'zh-CN' } });
  try {
    const page = await app.page();
    await page.setViewport({ width: 1480, height: 1000, deviceScaleFactor: 1 });
    // This function runs in the page and sees none of the variables out here, so the address, the
    // folder and the question are handed over as arguments.
    await page.evaluate(
      async (baseUrl, path, prompt) => {
        const models = [{ id: 'deepseek-v4-pro' }];
        const provider = { providerId: 'firm', baseUrl, apiKey: 'key', credentialAction: 'replace', models } as const;
        await corvelaneApp.setCustomProvider('', provider);
        const { workspaces } = await corvelaneApp.setDefaultModel('', 'firm', 'deepseek-v4-pro');
        const rootWorkspaceId = workspaces.find((workspace) => workspace.path === path)!.id;
        // The picture shows a case that has been opened before.
        await legalApp.syncFiles((await legalApp.project(rootWorkspaceId)).id);
        await corvelaneApp.startThread({ rootWorkspaceId, environment: 'local', prompt });
      },
      server.baseUrl,
      project,
      question,
    );
    // An answer alone isn't enough: each thread must also be idle and have lost the title `New
    // thread`, or the picture would show an unfinished state.
    await page.waitForFunction(
      async () => {
        const [{ workspaces }, selected] = await Promise.all([
          corvelaneApp.getState(),
          corvelaneApp.getSelectedTranscript(),
        ]);
        const isAnswered = selected?.transcript.some((item) => item.kind === 'message' && item.role === 'assistant');
        const threads = workspaces.flatMap((workspace) => workspace.sessions);
        return isAnswered && threads.every(({ status, title }) => status === 'idle' && title !== 'New thread');
      },
      { polling: 100, timeout: 30_000 },
    );
    // With a narrower list of threads there is room for the folder tree.
    await page.focus('.splitter.is-right');
    for (let step = 0; step < 6; step++) await page.keyboard.press('ArrowLeft');
    // The contract's clause on the payment, beside the answer that cites it.
    await page.locator(`::-p-xpath(//button[contains(@class, "citation")][.="${citedClause}"])`).click();
    await new Promise((resolve) => setTimeout(resolve, 3000));
    await page.screenshot({ path: file as `${string}.png` });
  } finally {
    await app.stop();
    await server.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
