/*
 * Seeds workspace skills in two hub categories and personal skills with scripts, a template and a
 * PDF, then returns stops for the lists and for single skills. Everything goes through one small
 * caller bound to the workspace, and uploads build on it. The summaries that uploads return supply
 * the ids used by later calls and by the detail routes.
 */
import { samplePdf } from "@corvane/client-sdk/documents/testing/samples.ts";
import type { SkillSummary } from "@corvane/client-sdk/skills/pageModels.ts";
import type { SkillHubCategory } from "@corvane/client-sdk/skills/records.ts";
import { skillFolder } from "../../support/skills.ts";
import { tour } from "../tour.ts";

const WEEKLY_REPORT = `---
name: 销售周报
description: 汇总本周各区域的销售数据，对比上周并写出管理层周报。
---

# 销售周报

1. 读取任务文件夹中最新的销售明细。
2. 运行脚本，按区域汇总：

\`\`\`sh
python scripts/summarize.py sales.csv
\`\`\`

3. 按 \`templates/report.md\` 写出周报，**结论放在最前面**。
`;

tour("skills", async (app) => {
  // Adds the "skills." prefix and puts the workspace id first, so callers pass only the remaining
  // arguments.
  const call = <Result>(method: string, ...values: unknown[]) =>
    app.invoke<Result>(`skills.${method}`, app.workspace.id, ...values);
  // The category is a rest parameter: leaving it out sends no argument at all rather than an
  // explicit undefined.
  const upload = (layer: string, files: unknown, ...category: string[]) =>
    call<SkillSummary>("importUploaded", layer, files, "FAIL", ...category);

  const legal = await call<SkillHubCategory>("createSkillHubCategory", "法务合规", 10);
  const finance = await call<SkillHubCategory>("createSkillHubCategory", "财务", 20);
  const contracts = await upload(
    "WORKSPACE",
    skillFolder("合同审查", "按公司的条款清单审查采购合同，标出风险条款并给出修改建议。"),
    legal.id,
  );
  await upload(
    "WORKSPACE",
    skillFolder("报销单核对", "核对发票、行程与差旅标准，列出需要退回的报销单。"),
    finance.id,
  );
  await upload(
    "WORKSPACE",
    skillFolder("brand-voice", "Rewrites customer-facing text in the company's tone of voice."),
  );
  await call("addSkillHubSkillToPersonal", contracts.id);
  // The history stop opens this same skill, so this edit comes after its upload and before the
  // stops are returned.
  await call("upsertFile", contracts.id, 1, "checklist.md", "- 付款期限", "text/markdown", true);

  const notes = await upload(
    "PERSONAL",
    skillFolder(
      "release-notes-from-merged-pull-requests-for-customers",
      "Collects what was merged since the last tag, groups it by audience and drafts release notes in three languages.",
    ),
  );
  // The version comes from the upload's own result, so nothing may change this skill in between.
  await call("updateSkillEnabled", notes.id, notes.version, false);
  // The paths of the script and the PDF double as the button names that the later stops click.
  const { id } = await upload(
    "PERSONAL",
    skillFolder("", "", {
      "SKILL.md": WEEKLY_REPORT,
      "scripts/summarize.py":
        "import csv, sys\n\nwith open(sys.argv[1]) as file:\n    print(sum(float(row['amount']) for row in csv.DictReader(file)))\n",
      "templates/report.md": "# 第 N 周销售周报\n",
      "templates/sample.pdf": samplePdf("Weekly sales report"),
    }),
  );

  return [
    { name: "personal", route: "/skills" },
    { name: "hub", route: "/skills?tab=workspace" },
    { name: "builtin", route: "/skills?tab=builtin" },
    {
      name: "publish",
      route: "/skills?tab=workspace",
      prepare: (page) => page.getByRole("button", { name: /发布到技能市场|Publish to SkillHub/ }).click(),
    },
    { name: "detail", route: `/skills/${id}` },
    {
      name: "script",
      route: `/skills/${id}`,
      prepare: (page) => page.getByRole("button", { name: "scripts/summarize.py" }).click(),
    },
    {
      name: "pdf",
      route: `/skills/${id}`,
      async prepare(page) {
        await page.getByRole("button", { name: "templates/sample.pdf" }).click();
        // The click resolves before the document is drawn, so the stop waits for a canvas among
        // the pages.
        await page.locator("[data-slot=pdf-pages] canvas").waitFor();
      },
    },
    {
      name: "history",
      route: `/skills/${contracts.id}`,
      prepare: (page) => page.getByRole("tab", { name: /修改记录|History/ }).click(),
    },
  ];
});
