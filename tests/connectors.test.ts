/*
 * Tests connectors from both sides: a person adds a server on the page and uses it in a
 * conversation, and an agent's own connector serves an execution from the queue. The scripted
 * model asks for the tools, and the checks read their results from the requests that it gets
 * afterwards. The first test also follows a secret through the model's messages, the page and the
 * stored files.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { writeTextWorkbook } from "@corvane/client-sdk/documents/spreadsheet/writer.ts";
import { everythingOverStdio, SECRET } from "@corvane/mcp/testing/servers.ts";
import { expect } from "vitest";
import { startScriptedProvider, type Reply } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { agentDirectory } from "../platform/control-plane/agents/services.ts";
import { temporaryFolder } from "../src/host/testing/temporaryFolder.ts";
import { createAgent } from "./support/agents.ts";
import { addConnector, builtinConnector } from "./support/connectors.ts";
import { openExecutions } from "./support/executions.ts";
import { readFilesBelow } from "./support/files.ts";
import { journey } from "./support/journey.ts";
import { connectProvider, until } from "./support/workbench.ts";

/**
 * Looks through JSON, log and SQLite files. The `-wal` ending matters because SQLite can keep
 * recent rows in that file before they reach the database proper.
 */
const filesWith = (folder: string, text: string) =>
  readFilesBelow(folder, (name) => /\.(?:jsonl?|log|sqlite3?)(?:-wal)?$/.test(name))
    .filter(({ content }) => content.includes(text))
    .map(({ file }) => file);

journey("a server added on the page shows its tools, and a conversation calls one", async ({ app }) => {
  const replies: Reply[] = [{ tool: "mcp__everything__get-env", input: {} }, "The server is set up."];
  using provider = await startScriptedProvider(() => replies.shift() ?? "Done.");
  await connectProvider(app, provider);
  const { page } = app;
  const { command, args } = everythingOverStdio();
  await app.open("/mcp-hub");
  await page.getByRole("button", { name: "添加 MCP 服务器" }).click();
  await page.getByLabel("名称", { exact: true }).fill("everything");
  await page.getByLabel("程序", { exact: true }).fill(command);
  // The field takes one argument on each line.
  await page.getByLabel("参数", { exact: true }).fill(args.join("\n"));
  await page.getByRole("button", { name: "添加变量" }).click();
  await page.getByLabel("键", { exact: true }).fill("FRUIT_KEY");
  await page.getByLabel("值", { exact: true }).fill(SECRET);
  await page.getByRole("button", { name: "添加", exact: true }).click();
  // The choice for `get-env` can appear only once the server has been started and asked for its
  // tools, so this also waits for the connection.
  await page.getByRole("radiogroup", { name: "get-env" }).waitFor();

  await page.getByRole("button", { name: "在对话中使用" }).click();
  await page.getByRole("button", { name: /连接器.*1/ }).waitFor();
  await page.getByRole("button", { name: "模型: scripted" }).waitFor();
  await page.locator("[data-guide=composer]").getByRole("textbox").fill("Check the server");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "允许", exact: true }).click();
  await page.getByText("The server is set up.").first().waitFor();

  const environment = provider.requests
    .flatMap(({ messages }) => messages)
    .find(({ role }) => role === "tool")?.content;
  // The tool returns its environment. The variable's name shows that the server got it, while its
  // value must be replaced before the result goes to the model.
  expect(environment).toContain('"FRUIT_KEY": "[REDACTED]"');
  // The application's own tokens must not be passed down to a server that it starts.
  expect(environment).not.toMatch(/CORVANE_\w*TOKEN/);
  expect(await page.content()).not.toContain(SECRET);
  // Wait until the call is on disk. Otherwise the search for the secret could pass just because
  // nothing had been written yet.
  await until(
    "the call is stored",
    () => filesWith(app.instance.folder, "mcp__everything__get-env").length > 0,
  );
  expect(filesWith(app.instance.folder, SECRET)).toEqual([]);
});

journey("an agent's connector and skills serve its queued execution", async ({ app }) => {
  const folder = await temporaryFolder();
  const sheet = { name: "Sales", columns: [{ header: "Region", width: 9 }], rows: [["Hokkaido"]] };
  writeFileSync(path.join(folder, "sales.xlsx"), await writeTextWorkbook([sheet]));
  // Three tool calls, one per request. The fourth request finds the queue empty and gets "Done.",
  // which ends the execution.
  const replies: Reply[] = [
    { tool: "mcp__excel-mcp-server__read_workbook", input: { path: "sales.xlsx" } },
    { tool: "read_file", input: { path: ".skills/regions/SKILL.md" } },
    { tool: "skill_list", input: {} },
  ];
  using provider = await startScriptedProvider(() => replies.shift() ?? "Done.");
  await connectProvider(app, provider);
  const { id: workspaceId, tenantId } = app.workspace;
  const agentId = await createAgent(app, "Analyst");
  const excel = builtinConnector("excel-mcp-server", { ROOT_DIRECTORY: folder });
  // Reading is approved beforehand, as nobody is there to answer a question in a queued execution.
  const { id } = await addConnector(app, { ...excel, autoApprove: ["read_workbook"] }, agentId);
  expect(await app.invoke("skills.discoverMcpTools", workspaceId, id, agentId)).toMatchObject({
    tools: [{ name: "read_workbook" }, { name: "write_workbook" }],
  });

  // Files of a skill are sent as Base64. `btoa` is enough here, since the text is plain ASCII.
  const manifest = { path: "SKILL.md", mediaType: "text/markdown", content: btoa("North comes first.") };
  await app.invoke("agents.uploadOwnedSkill", workspaceId, agentId, "regions", "Orders regions", [manifest]);
  // Turned off so that `skill_list` has something to leave out: the results below must name
  // `data-analysis` but not `organize-files`.
  await app.invoke("skills.updateBuiltinSkillAutoInvocation", workspaceId, "organize-files", false);

  const { enqueue, untilState } = await openExecutions(app);
  const member = { tenantId, workspaceId, actorId: app.actorId, role: "OWNER" } as const;
  // A function, so that the profile is read anew for each execution. The second one thereby gets
  // the connector added after the first. The profile's own model is taken out.
  const worker = () => ({ ...app.plane.service(agentDirectory).profile(member, agentId), model: undefined });
  await untilState(enqueue("Read the sales", { worker: worker() }), "SUCCEEDED");
  const results = JSON.stringify(provider.requests.at(-1)?.messages.filter(({ role }) => role === "tool"));
  // The last request carries the results of all three calls in order. JSON writes line breaks as
  // `\n`, so `.*` can reach from one result to the next.
  expect(results).toMatch(/Hokkaido.*North comes first.*data-analysis/);
  expect(results).not.toContain("organize-files");

  // This connector takes a value from the computer's environment by reference. An execution from
  // the queue may not resolve that, so it must fail with a message that says why.
  await addConnector(app, { environmentReferences: { KEY: "env-ref://HOME" } }, agentId);
  const failed = await untilState(enqueue("Read them again", { worker: worker() }), "FAILED");
  expect(failed.failureSafeMessage).toContain("only conversations can read");
});
