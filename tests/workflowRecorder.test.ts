import { expect } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { journey } from "./support/journey.ts";
import { connectProvider } from "./support/workbench.ts";
import { proposal, recorderOf } from "./tour/seeds/recordings.ts";

journey("an agent studies a recording, and its corrected proposal becomes a skill", async ({ app }) => {
  const { page } = app;
  const timelines: string[] = [];
  using provider = await startScriptedProvider(({ messages }) => {
    const results = messages.filter(({ role }) => role === "tool");
    if (results.length === 0) return { tool: "run_command", input: { command: "echo 1 > 1.txt" } };
    if (results.length === 2) {
      timelines.push(results[1]?.content ?? "");
      return `The proposal:\n${JSON.stringify(proposal)}`;
    }
    const [path = ""] = /[^\s"'`(<\\]+\/recording-timeline\.md/.exec(JSON.stringify(messages)) ?? [];
    return { tool: "read_file", input: { path } };
  });
  await connectProvider(app, provider);
  const { record } = recorderOf(app);
  await record("差旅报销", "", "password: hunter2secret");

  await app.open("/skills/recorder");
  await page.getByRole("tab", { name: "2 分析" }).click();
  await page.getByRole("switch").click();
  const picker = page.context().waitForEvent("page");
  await page.getByRole("button", { name: "分析录制" }).click();
  await (await picker).locator("button[type=submit]").click();
  const permission = page.locator("[data-slot=permission-card]");
  await permission.waitFor();
  // The analysis goes on without the page that has started it.
  await page.reload();
  await permission.getByRole("button", { name: "允许", exact: true }).click();
  await page.getByRole("button", { name: "填写行程" }).click();
  expect(timelines).toEqual([expect.stringContaining("点击“新建报销单”")]);
  expect(timelines[0]).not.toContain("hunter2secret");

  await page.getByLabel("怎么做").fill("填写这次出差的往返行程。");
  await page.getByRole("button", { name: "发布为我的技能" }).click();
  await page.getByRole("button", { name: "打开技能" }).click();
  await page.getByText("填写这次出差的往返行程。").waitFor();
});
