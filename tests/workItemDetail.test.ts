/*
 * Takes one work item's page through the life of an agent run, with scripted replies in place of a
 * real model. The replies are used up in order, one for each model request, so the order of the
 * clicks has to match the order of the queue. Once the run has succeeded, changes made outside the
 * page have to appear on it without a reload, up to the deletion of the item itself.
 */
import type { WorkItemDetail } from "@corvane/client-sdk/workItems/records.ts";
import { expect } from "vitest";
import { startScriptedProvider, type Reply } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { createComment } from "../platform/control-plane/workItems/collaboration/comments.ts";
import { openExecutions } from "./support/executions.ts";
import { journey } from "./support/journey.ts";
import { addMember } from "./support/members.ts";
import { connectProvider } from "./support/workbench.ts";
import { openWorkItems } from "./support/workItems.ts";

journey("a run is started, stopped, retried, answered and approved on the item's page", async ({ app }) => {
  const { page } = app;
  // The first reply only signals that the request has arrived and writes no response, so the run
  // is still waiting for the model when it is stopped.
  const asked = Promise.withResolvers<void>();
  const replies: Reply[] = [
    () => asked.resolve(),
    { tool: "request_user_input", input: { questions: [{ question: "Which year?" }] } },
    { tool: "run_command", input: { command: "echo 2026 > report.txt" } },
    "The report is ready.",
  ];
  using provider = await startScriptedProvider(() => replies.shift() ?? "Done.");
  await connectProvider(app, provider);
  await openExecutions(app);
  const { create, createAgent, callerOf, invoke } = openWorkItems(app);
  await createAgent("Analyst");
  const { id } = create({ title: "Annual report" });
  await app.open(`/issues/${id}`);
  const detail = page.locator("[data-notification-work-item]");
  const click = (name: string) => detail.getByRole("button", { name, exact: true }).click();

  // Typed key by key so that the list of candidates opens on the @. The hint that names the agent
  // is awaited before sending, since it shows that the mention was taken as an assignment.
  await detail.getByRole("textbox", { name: "评论" }).pressSequentially("@Ana");
  await page.getByRole("option", { name: "Analyst" }).click();
  await page.keyboard.type("write it");
  await detail.getByText("交给 Analyst 处理").waitFor();
  await click("发送");
  // Stopping earlier could leave the first reply unused, and the retry would then hang on it
  // instead of getting the question.
  await asked.promise;
  await click("停止");
  await click("重试");

  await detail.getByRole("textbox", { name: "你的回答" }).fill("2026");
  await click("发送回答");
  await detail
    .locator("[data-slot=execution-approval] [data-slot=command]", { hasText: "echo 2026" })
    .waitFor();
  // Until its end has been in view, a click on the card only scrolls on.
  await detail.locator("[data-option=ONCE]").scrollIntoViewIfNeeded();
  await detail.locator("[data-read] [data-option=ONCE]").click();
  const result = detail.getByRole("article", { name: "Analyst" });
  await result.getByText("The report is ready.").waitFor();
  await result.getByText("report.txt").waitFor();
  // JSON.stringify escapes line breaks, so `.*` can reach across messages: the last request has to
  // hold the first instruction and, after it, the year.
  expect(JSON.stringify(provider.requests.at(-1)?.messages)).toMatch(/write it.*2026/);
  await detail.locator('[data-slot="execution"][data-state="SUCCEEDED"]').waitFor();

  const colleague = addMember(app.plane, app.workspace.id, "chen@example.com", "Chen");
  const blocks = [{ kind: "PARAGRAPH" as const, text: "Looks right to me." }];
  createComment(app.plane, callerOf(colleague), id, undefined, { blocks, mentions: [], attachmentIds: [] });
  await detail.getByText("Looks right to me.").waitFor();
  const child = create({ title: "Appendix", parentId: id }, colleague);
  await detail.getByText("Appendix").waitFor();
  await invoke("update", child.id, child.version, { title: "Tables" });
  await detail.getByText("Tables").waitFor();

  // Deleted elsewhere, the item must not trap its tab.
  await invoke("delete", id, (await invoke<WorkItemDetail>("get", id)).version);
  // The page still shows the deleted item, so the way out is the button in the alert.
  await page.getByRole("alert").getByRole("button", { name: "我的工作" }).click();
  await page.getByRole("heading", { name: "我的工作" }).waitFor();
});
