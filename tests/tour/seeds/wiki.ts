/*
 * Writes a small folder of linked Markdown notes to a temporary directory and registers it as the
 * member's active wiki. The notes refer to each other by file name, across folders, and every link
 * has a target among them. The files are written before the registry entry that points to them.
 */
import { randomUUID } from "node:crypto";
import { mkdir, mkdtemp, realpath, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { JsonDesktopPersonalWikiRepositoryStore } from "../../../src/host/personalWiki/repositoryStore.ts";
import type { SignedInApplication } from "../../support/signedInApplication.ts";

/**
 * Gathers many kinds of Markdown in one note: wiki links with and without an alias, tasks, a
 * table, a quote and an embedded picture. Backticks are escaped because this is a template
 * literal.
 */
const BUDGET = `# 2027 年度市场预算

口径沿用 [[渠道复盘 Q4]]，总额不超过去年的 110%。华东大区单独列项，由陈静在一月底前确认。

## 待确认

- [x] 展会与发布会：去年实际 186 万
- [ ] 线上投放按 **渠道** 和 **区域** 拆分
- [ ] Launch costs, see [[Regional launch plan]]

## 供应商

三家报价的对比见 [[Payroll vendor comparison 2026|报价对比]]，账期由财务在一月十五日前确认。

| 供应商 | 账期 | 报价 |
| --- | --- | ---: |
| 青禾会展 | 30 天 | 42 万 |
| Northwind Events | 45 天 | 38 万 |

![[预算.svg]]

> 各区域的明细放在同一个文件夹里，上月的月均值按 \`AVERAGE\` 折算。

## 时间安排

1. 1 月 15 日：各大区提交草案
2. 1 月 29 日：经营会定稿
`;

const PICTURE = `<svg xmlns="http://www.w3.org/2000/svg" width="480" height="120"><rect width="480" height="120" rx="12" fill="#e4f2f8"/><rect x="40" y="40" width="60" height="60" fill="#196a8d"/><rect x="130" y="20" width="60" height="80" fill="#206a4b"/><rect x="220" y="60" width="60" height="40" fill="#825611"/></svg>`;

/**
 * The keys are paths below the root, and links use the last part without `.md`, so renaming a file
 * breaks the links to it. Four other notes link to the budget, while the contacts note has no
 * links in either direction.
 */
const FILES: Readonly<Record<string, string>> = {
  "2027 规划/市场/2027 年度市场预算.md": BUDGET,
  "2027 规划/市场/预算.svg": PICTURE,
  "2027 规划/市场/Regional launch plan.md":
    "# Regional launch plan: EMEA and APAC\n\nDepends on the [budget](<2027 年度市场预算.md>) and on [[Onboarding checklist]].\n",
  "2027 规划/市场/渠道复盘 Q4.md": "# 渠道复盘 Q4\n\n结论进入 [[2027 年度市场预算]]。\n",
  "2027 规划/人员编制.md": "# 人员编制\n\n参考 [[2027 年度市场预算]]。\n",
  "供应商/Payroll vendor comparison 2026.md": "# Payroll vendor comparison 2026\n\n见 [[付款条件与账期]]。\n",
  "供应商/付款条件与账期.md": "# 付款条件与账期\n\n验收后三十天内付款。\n",
  "会议记录/12 月经营会.md": "# 12 月经营会\n\n- [[2027 年度市场预算]]\n- [[人员编制]]\n",
  "会议记录/每周回顾.md": "# 每周回顾\n\n[[渠道复盘 Q4]] 与 [[12 月经营会]]。\n",
  "Onboarding checklist.md": "# Onboarding checklist\n\n- [ ] Laptop\n- [ ] Accounts\n",
  "常用联系人.md": "# 常用联系人\n\n陈静，财务部。\n",
};

/**
 * Must stay equal to the budget's key in `FILES`.
 */
export const BUDGET_PATH = "2027 规划/市场/2027 年度市场预算.md";

/** Opens a folder of notes as the member's wiki, without the dialog that asks for it. */
export async function seedWiki({ instance, actorId, workspace }: SignedInApplication) {
  const parent = await mkdtemp(path.join(tmpdir(), "corvane-wiki-"));
  // The temporary directory may lie behind a symbolic link, as on macOS, so the root is built from
  // the resolved path.
  const root = path.join(await realpath(parent), "工作笔记");
  for (const [name, text] of Object.entries(FILES)) {
    const file = path.join(root, name);
    // With `recursive`, a folder that already exists is no error, which matters as several notes
    // share one.
    await mkdir(path.dirname(file), { recursive: true });
    await writeFile(file, text);
  }
  const repository = {
    bookmark: root,
    createdAt: new Date().toISOString(),
    id: randomUUID(),
    name: "工作笔记",
    path: root,
  };
  const registry = path.join(instance.userData, "personal-wiki-repositories");
  // `activeRepositoryId` has to be the id of an entry in `repositories`.
  await new JsonDesktopPersonalWikiRepositoryStore(registry).save(actorId, workspace.id, {
    repositories: [repository],
    activeRepositoryId: repository.id,
  });
  // `parent` is the directory to remove afterwards, since nothing here deletes it.
  return { parent, root, repositoryId: repository.id };
}
