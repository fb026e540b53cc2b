import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import { startApp } from '../tests/support/app.ts';
import { startModelServer } from '../tests/support/model-server.ts';

declare const corvelaneApp: CorvelaneApp;

const materials: Record<string, string> = {
  '借条.txt':
    '借条\n今借到陈某人民币伍拾万元整（¥500,000），月利率 1%，于 2025 年 6 月 30 日前还清。\n借款人：周某　2024 年 7 月 1 日\n',
  '银行流水.csv':
    '日期,摘要,金额,对方\n2024-07-01,转账支出,-500000,周某\n2024-12-20,转账收入,30000,周某\n2025-03-18,转账收入,60000,周某\n',
  '聊天记录.md':
    '**2025-07-03** 陈：借款已经到期，什么时候还？\n\n**2025-07-03** 周：手头紧，年底前一定还清。\n\n**2026-01-05** 周：再宽限两个月。\n',
};

const question = '对方还欠多少？请按先息后本计算到 2026 年 1 月 1 日，并告诉我诉讼时效还剩多久。';

const answer = `**截至 2026 年 1 月 1 日，周某尚欠本金 500,000 元，利息已付清。**

| 日期 | 事实 | 出处 |
|---|---|---|
| 2024-07-01 | 陈某转出 500,000 元，周某出具借条 | 借条.txt 第 2 行；银行流水.csv 第 2 行 |
| 2024-12-20 | 周某还款 30,000 元 | 银行流水.csv 第 3 行 |
| 2025-03-18 | 周某还款 60,000 元 | 银行流水.csv 第 4 行 |

按先息后本，18 个月利息为 500,000 × 1% × 18 = **90,000 元**，与已还的 90,000 元相抵，本金没有减少。

**诉讼时效**：周某于 2026 年 1 月 5 日请求宽限（聊天记录.md 第 5 行），如认定为同意履行，时效自该日重新计算三年，至 **2029 年 1 月 5 日**。

**待核**：两笔还款是否注明用途；聊天账号是否为周某本人使用。`;

/** Asks a question about a small case in the running program and takes a picture of its window. */
export async function takePicture(file: string): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-picture-'));
  const project = join(folder, '陈某诉周某民间借贷纠纷');
  const others = ['恒远公司股权转让', '李某劳动争议仲裁'].map((name) => join(folder, name));
  await Promise.all([project, ...others].map((path) => mkdir(path)));
  await Promise.all(Object.entries(materials).map(([name, text]) => writeFile(join(project, name), text)));
  const server = await startModelServer();
  server.sideAnswer = '欠款金额与诉讼时效';
  server.script({ pieces: Object.keys(materials).map((path) => ({ tool: 'read', arguments: { path } })) }, answer);
  const app = await startApp({ workspaces: [project, ...others], env: { CORVELANE_LANGUAGE: 'zh-CN' } });
  try {
    const page = await app.page();
    await page.setViewport({ width: 1480, height: 940, deviceScaleFactor: 1 });
    await page.evaluate(
      async (baseUrl, path, prompt) => {
        const models = [{ id: 'deepseek-v4-pro' }];
        const provider = { providerId: 'firm', baseUrl, apiKey: 'key', credentialAction: 'replace', models } as const;
        await corvelaneApp.setCustomProvider('', provider);
        const { workspaces } = await corvelaneApp.setDefaultModel('', 'firm', 'deepseek-v4-pro');
        const rootWorkspaceId = workspaces.find((workspace) => workspace.path === path)!.id;
        await corvelaneApp.startThread({ rootWorkspaceId, environment: 'local', prompt });
      },
      server.baseUrl,
      project,
      question,
    );
    await page.waitForFunction(
      async () => {
        const { workspaces } = await corvelaneApp.getState();
        const sessions = workspaces.flatMap((workspace) => workspace.sessions);
        return (
          sessions.length > 0 && sessions.every(({ status, title }) => status === 'idle' && title !== 'New thread')
        );
      },
      { polling: 100, timeout: 20_000 },
    );
    await new Promise((resolve) => setTimeout(resolve, 800));
    await page.screenshot({ path: file as `${string}.png` });
  } finally {
    await app.stop();
    await server.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
