/*
 * Shows the task creation dialog with a filled draft, and an attachment that has two versions to
 * compare. The seeding uploads both versions and then makes the second replace the first. The
 * dialog stops share a flag, so files are chosen just once for the kept draft.
 */
import type { Page } from "playwright-core";
import { attachFile } from "../../support/attachments.ts";
import { seedWorkItems } from "../seeds/workItems.ts";
import { tour } from "../tour.ts";

const PLAN = `# 春季发布会方案

- 时间：3 月 18 日下午
- 场地：上海国际会议中心
- 预算：48 万元

## 议程

1. 年度回顾
2. 新品演示
`;

/**
 * Opens the dialog and fills in the text each time. With hasFiles set, it waits for the kept files
 * and doesn't choose them again, which would add them twice.
 */
async function describeTask(page: Page, hasFiles: boolean): Promise<void> {
  await page.locator("[data-guide=create]").click();
  await page
    .getByRole("dialog")
    .getByRole("textbox")
    .fill("对比附件中的第三、四季度销售数据，按区域写一份简短的分析报告。");
  if (hasFiles) return page.getByText("notes.md").waitFor();
  // The wait starts before the click, because an event fired earlier than the listener would be
  // missed.
  const chooser = page.waitForEvent("filechooser");
  await page.locator("[data-slot=dialog-footer] button").first().click();
  // The contents are 48,000 filler bytes each, enough to give the files a size in the list.
  const files = ["2026 年第四季度区域销售明细（含退货）.xlsx", "notes.md"];
  await (
    await chooser
  ).setFiles(files.map((name) => ({ name, mimeType: "", buffer: Buffer.alloc(48_000, "a") })));
  await page.getByText("notes.md").waitFor();
}

tour("quickCreate", async (app) => {
  const { item } = await seedWorkItems(app);
  const first = await attachFile(app, item.id, "发布会方案.md", PLAN);
  // The second version differs in two places: the budget goes from 48 to 52, and a third agenda
  // item is added at the end. The comparison thus has inserted text, which the versions stop waits
  // for.
  const second = await attachFile(app, item.id, "发布会方案.md", PLAN.replace("48", "52") + "3. 客户圆桌\n");
  await app.client.mutateTaskAttachmentReferenceV1(
    app.workspace.tenantId,
    app.workspace.id,
    item.id,
    first.id,
    { expectedVersion: first.version, replacementId: second.id },
    app.accessToken(),
  );
  // The draft is kept from one stop to the next.
  let hasFiles = false;
  // The flag is set after describeTask has succeeded, so a failed attempt doesn't count as having
  // attached the files.
  async function describe(page: Page) {
    await describeTask(page, hasFiles);
    hasFiles = true;
  }
  return [
    { name: "dialog", route: "/inbox", prepare: describe },
    {
      name: "options",
      route: "/inbox",
      async prepare(page) {
        await describe(page);
        await page.getByRole("button", { name: /^(?:更多|More)$/ }).click();
      },
    },
    { name: "attachment", route: second.route, prepare: (page) => page.getByText("新品演示").waitFor() },
    {
      name: "versions",
      route: second.route,
      async prepare(page) {
        await page.getByRole("button", { name: /对比版本|Compare versions/ }).click();
        await page.locator("ins").first().waitFor();
      },
    },
  ];
});
