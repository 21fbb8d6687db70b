/*
 * Creates value flows from three templates, publishes all but the purchase one, records four weeks
 * of metric samples and launches three instances. The last instance is then advanced, so that its
 * page has a completed operation and a later stage to show. Versions returned by one call are
 * passed to the next, which fixes the order of the calls.
 */
import {
  buildValueFlowTemplateDocument,
  findValueFlowTemplate,
} from "@corvane/client-sdk/valueFlows/templates.ts";
import type { ValueFlowDefinition } from "@corvane/client-sdk/valueFlows/records.ts";
import { recordSamples } from "../../../platform/control-plane/valueFlows/metrics.ts";
import { publishedTable } from "../../../platform/control-plane/valueFlows/store.ts";
import { tour } from "../tour.ts";

const DAY_MS = 86_400_000;

tour("valueFlows", async (app) => {
  const { plane, workspace } = app;
  const own = workspace.id;
  const templates = ["purchase", "support", "sales"].map((key) => findValueFlowTemplate(key, "zh-CN"));
  let published = "";
  let definition = "";
  for (const template of templates) {
    // The lookup may find no template for a key; such an entry is skipped.
    if (!template) continue;
    const document = buildValueFlowTemplateDocument(template);
    const draft = await app.invoke<ValueFlowDefinition>("valueFlows.create", own, {
      name: document.name,
      description: document.description,
      timeZone: document.timeZone,
    });
    const [stage] = document.stages;
    const saved = await app.invoke<ValueFlowDefinition>("valueFlows.update", own, draft.id, draft.version, {
      ...document,
      bindings: [{ stageId: stage?.id ?? "", key: "负责部门", value: "华东大区销售部" }],
    });
    // Keeps the id of the first draft only, which is the one the design stop opens.
    definition ||= draft.id;
    // The purchase flow stays a draft. Each later publish overwrites the id, so the last template
    // published is the one used for samples and launches.
    if (template.key === "purchase") continue;
    ({ id: published } = await app.invoke("valueFlows.publish", own, draft.id, saved.version));
  }
  const flow = publishedTable.get(plane, { workspaceId: own, tenantId: workspace.tenantId }, published);
  const [metric] = flow.metrics;
  for (let day = 0; day < 28; day += 1) {
    // Shifts the clock back so that each sample lands on its own day. Spread copies only own
    // enumerable properties, so naming sql carries it over in either case.
    const past = { ...plane, sql: plane.sql, now: () => Date.now() - day * DAY_MS };
    // Values run from 20,000 to 79,999: day 1 gives 27,919, and day 8 gives 63,352 % 60,000 =
    // 3,352, hence 23,352.
    recordSamples(past, flow, { [metric?.name ?? ""]: 20_000 + ((day * 7919) % 60_000) });
  }
  const titles = ["杭州云帆科技年度采购合同", "Alexandria Montgomery-Whitfield, renewal", "北京展会赞助"];
  let instance = { id: "", version: 0 };
  for (const [index, businessObjectTitle] of titles.entries()) {
    // Each launch replaces the previous instance, so the one kept is the last title, which the
    // instance stop waits for as a heading.
    instance = await app.invoke("valueFlows.launch", own, published, {
      businessObjectTitle,
      businessObjectKey: `SO-10${index}`,
    });
  }
  const note = "预算 80 万元，预计第三季度上线。";
  const sent = "报价单 Q-2026-118 已发送给采购负责人。";
  const [operation] = flow.operations;
  await app.invoke(
    "valueFlows.completeOperation",
    own,
    instance.id,
    instance.version,
    operation?.id ?? "",
    note,
  );
  // The result of completing the operation is not kept, so the version is worked out as the
  // launched one plus one.
  await app.invoke("valueFlows.advance", own, instance.id, instance.version + 1, { 客户预算: "800000" });
  return [
    {
      name: "instance",
      route: `/value-streams?instance=${instance.id}`,
      async prepare(page) {
        await page.getByRole("heading", { name: "北京展会赞助" }).waitFor();
        // Lets the stop be prepared again on the same data: once the note is there, nothing is
        // left to complete. The heading is awaited first because isVisible answers at once without
        // waiting.
        if (await page.getByText(sent).isVisible()) return;
        await page
          .getByRole("button", { name: /^(完成|Complete): / })
          .first()
          .click();
        const dialog = page.getByRole("dialog");
        await dialog.getByRole("textbox").fill(sent);
        await dialog.getByRole("button", { name: /^(完成|Complete)$/ }).click();
        await dialog.waitFor({ state: "hidden" });
        await page.getByText(sent).waitFor();
      },
    },
    {
      name: "metrics",
      route: "/value-streams?section=dashboard",
      prepare: (page) => page.locator(".recharts-bar").first().waitFor(),
    },
    {
      name: "design",
      route: `/value-streams?view=settings&step=stages&flow=${definition}`,
      prepare: (page) => page.getByRole("heading", { name: "比价" }).waitFor(),
    },
    {
      name: "launch",
      route: `/value-streams?launch=${published}`,
      prepare: (page) => page.getByRole("dialog").waitFor(),
    },
  ];
});
