/*
 * Takes agents through two journeys on a signed-in desktop, with a scripted provider giving the
 * model's answers. The first calls the application's requests directly: it seeds an agent, starts
 * a test of it and reads the stored result. The second works through the pages, from creating an
 * employee and editing its knowledge to a test run that stops for a question. Both also search the
 * requests the provider received, since a scripted answer can't show what the model was told.
 */
import type { AgentRunStart } from "@corvane/client-sdk/agents/activity.ts";
import { expect } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { seedWorkforce } from "./support/agents.ts";
import { openExecutions } from "./support/executions.ts";
import { journey } from "./support/journey.ts";
import { connectProvider } from "./support/workbench.ts";

journey("an agent that a page created is tested on this desktop, with its instructions", async ({ app }) => {
  using provider = await startScriptedProvider(() => "The payment terms are sound.");
  await connectProvider(app, provider);
  const { id } = app.workspace;
  // Neither step needs the other, so they run side by side. Both have to be done before the test
  // starts, which uses the agent's id and `untilState`.
  const [{ agent }, { untilState }] = await Promise.all([seedWorkforce(app), openExecutions(app)]);
  const task = "Review the contract.";
  const { attemptId } = (await app.invoke("agents.startTest", id, agent, 3, task, task)) as AgentRunStart;
  // `startTest` answers with the attempt's id, not its outcome, so the result is loaded only after
  // the attempt has succeeded.
  await untilState(attemptId, "SUCCEEDED");
  expect(await app.invoke("agents.loadTest", id, attemptId, 0)).toMatchObject({
    resultSummary: "The payment terms are sound.",
  });
  // The task doesn't contain this phrase, so it must have come from the seeded agent's side.
  expect(JSON.stringify(provider.requests)).toContain("name your sources");
  expect(await app.invoke("agents.load", id, agent)).toMatchObject({
    selectedAgent: { runCount: 1, onlineState: "ONLINE", skillIds: [expect.any(String)] },
    selectedStatistics: { succeeded: 1 },
  });
});

journey(
  "an employee is created, given knowledge and tested, and its question is answered",
  async ({ app }) => {
    // The reply depends on the conversation and not on a count of calls: without a tool message it
    // asks for the supplier, and once the user's answer has come back as one it gives the final
    // text.
    using provider = await startScriptedProvider(({ messages }) =>
      messages.some(({ role }) => role === "tool")
        ? "Pay within sixty days."
        : { tool: "request_user_input", input: { questions: [{ question: "Which supplier?" }] } },
    );
    await connectProvider(app, provider);
    const { page } = app;
    // A locator is resolved at each use, so this one serves the different dialogs that open one
    // after another.
    const dialog = page.getByRole("dialog");
    // By keyboard, since a toast may lie over the button.
    const press = (name: string) =>
      page.getByRole("button", { name, exact: true, disabled: false }).last().press("Enter");
    const openTab = (name: string) => page.getByRole("tab", { name }).click();

    await app.open("/digital-employees?create=1");
    await dialog.getByLabel("名称").fill("Ming");
    await dialog.getByLabel("指令").fill("Name your sources.");
    await press("创建");

    await openTab("知识");
    await press("上传");
    const buffer = Buffer.from("# Invoices\nInvoices are paid within thirty days.");
    // The wait is set up before the press, as the chooser's event would be missed if nobody
    // listened yet.
    const [chooser] = await Promise.all([page.waitForEvent("filechooser"), press("选择文件")]);
    await chooser.setFiles({ name: "handbook.md", mimeType: "", buffer });
    // This label was pressed before, to begin the upload. `press` takes the last enabled match, so
    // a button of the same name earlier in the page isn't hit.
    await press("上传");
    // The row matches only when its status says ready, which keeps the search below from running
    // on a file still being processed.
    const handbook = page.getByRole("row", { name: /handbook\.md.*就绪/ });
    await handbook.waitFor();
    await press("检索测试");
    await dialog.getByLabel("问题").fill("invoices");
    await page.keyboard.press("Enter");
    await dialog.getByRole("article").getByRole("button", { name: "handbook.md" }).click();
    await page.locator("mark", { hasText: "Invoices are paid within thirty days." }).waitFor();
    await press("返回");
    await dialog.getByRole("article").waitFor();
    await page.keyboard.press("Escape");

    await handbook.click();
    await press("编辑分段");
    await dialog.getByRole("textbox", { name: "编辑分段" }).fill("Invoices are paid within sixty days.");
    await press("保存");
    await page.getByText("分段已保存").waitFor();
    // Until it has gone, Escape is its own.
    await dialog.getByRole("textbox", { name: "编辑分段" }).waitFor({ state: "detached" });
    await page.keyboard.press("Escape");

    await openExecutions(app);
    await press("测试");
    await dialog.getByLabel("描述一个任务").fill("When are invoices paid?");
    await press("运行");
    await dialog.getByLabel("你的回答").fill("Acme");
    await press("发送回答");
    await dialog.getByText("Pay within sixty days.").waitFor();
    // These cover the instructions, the edited knowledge and the user's answer. The scripted reply
    // says "Pay within sixty days.", so it can't be what satisfies "paid within sixty days".
    const sent = JSON.stringify(provider.requests);
    for (const text of ["Name your sources.", "paid within sixty days", "Acme"]) expect(sent).toContain(text);

    await page.keyboard.press("Escape");
    await openTab("概览");
    // One run that succeeded makes a rate of 100%.
    await page.getByText("100%").waitFor();
    await page.getByText(/^1 次运行 ·/).waitFor();
  },
);
