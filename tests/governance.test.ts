/*
 * Proves that a freeze reaches work already under way. The scripted provider makes the agent run a
 * long shell command, which is allowed once; the freeze must then fail the session with its reason
 * and end the process. A file in the workbench folder shows that the command has begun, and the
 * list of processes that it is over.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import type { WorkbenchPermissionRequest } from "@corvane/client-sdk/workbench/agent.ts";
import { expect } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { processesWith } from "./support/application.ts";
import { journey } from "./support/journey.ts";
import { connectProvider, openWorkbenchFolder, until } from "./support/workbench.ts";

// Its own, since other runs may be on this machine.
const sleep = `sleep 987.${process.pid}`;

journey("a freeze ends the command that a conversation is running, and says why", async ({ app }) => {
  using provider = await startScriptedProvider(() => ({
    tool: "run_command",
    input: { command: `touch started.txt; ${sleep}; echo late > late.txt` },
  }));
  await connectProvider(app, provider);
  const { folder, run, untilState, history } = await openWorkbenchFolder(app);
  const { id } = await run("Wait for it");
  // An empty array gives false and the wait goes on; the first one with a request is handed on
  // whole.
  const [{ requestId, options }] = await until("the agent asks", async () => {
    const asked = await app.invoke<[WorkbenchPermissionRequest]>("workbench.permissions", id);
    return asked.length > 0 && asked;
  });
  const optionId = options.find(({ kind }) => kind === "allow_once")?.id;
  await app.invoke("workbench.resolvePermission", { sessionId: id, requestId, optionId });
  // The shell makes this file just before it sleeps, so the freeze falls into the middle of the
  // command.
  await until("the command runs", () => existsSync(path.join(folder.directory, "started.txt")));

  const { id: workspaceId } = app.workspace;
  await app.invoke("governance.changeIncident", workspaceId, "freeze", "Strange e-mails");
  await untilState(id, "failed");
  expect((await history(id)).at(-1)).toMatchObject({
    kind: "error",
    message: expect.stringContaining("MODEL_CALL_FROZEN"),
  });
  await until("the command has ended", () => processesWith(sleep).length === 0);
  await app.invoke("governance.changeIncident", workspaceId, "resolve", "Solved");
});
