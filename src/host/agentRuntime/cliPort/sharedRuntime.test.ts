/*
 * Runs the port against a real runtime process that plays scripted turns, and checks how sessions
 * sharing that process affect each other. A script is written to a temporary folder, a host is
 * pointed at it, and each session is opened through the port; the tests then send prompts and read
 * the agent's words from the session's events. The cases cover the death of the process, contexts
 * that are restored or deleted, a refused load, a turn that ignores its abort, and the death of
 * the application itself.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, readdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { runWithWorkbenchAccess } from "../../../main/identity/ownerAccess.ts";
import { conversation } from "../../../shared/testing/conversations.ts";
import type { AcpStdioSession } from "../../acp/session.ts";
import { take } from "../../acp/testing/fakeAgent.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { ShellAgentRuntimeHost } from "../runtimeHost/agentRuntimeHost.ts";
import { authorize, createPort, owner } from "./testing/cliPort.ts";

const RUNTIME = path.join(import.meta.dirname, "../../../../platform/agent-runtime/main.ts");

const typed = { turnContext: { userText: "Go" } };

/** The real runtime, which plays these turns in every session. */
async function startScript(...turns: readonly object[][]) {
  const folder = await temporaryFolder();
  const script = path.join(folder, "script.json");
  // Each inner array answers one prompt of a session: with two of them, the first prompt plays the
  // first and the second prompt the second.
  await writeFile(script, JSON.stringify({ "session/prompt": turns }));
  const runtimeHost = new ShellAgentRuntimeHost({
    nodePath: process.execPath,
    runtimePath: RUNTIME,
    cwd: folder,
    environment: { CORVANE_AGENT_RUNTIME_SCRIPT: script, CORVANE_SESSION_HOME: folder, HOME: folder },
  });
  // Registered before the port is created, so the process is stopped even if a later step or the
  // test itself fails.
  onTestFinished(() => runtimeHost.stop());
  const application = {
    version: "1.2.3",
    platform: process.platform,
    environment: {},
    home: folder,
    userData: folder,
  };
  const port = await createPort({ application, runtimeHost, agenticRuntimePath: RUNTIME });
  return {
    port,
    folder,
    // Authorizes anew for each session, because an authorization that one open has spent is
    // refused by the next.
    open: async (loadSessionId?: string) =>
      port.open({ verifiedCli: await authorize(port), readers: "user", cwd: folder, loadSessionId }),
  };
}

async function said(session: AcpStdioSession, count: number): Promise<unknown[]> {
  // An event without text yields false instead of being dropped, so an event of another kind fails
  // the comparison.
  return (await take(session, count)).map((event) => "text" in event && event.text);
}

test("a runtime that dies ends every conversation with its reason; each goes on in the next one", async () => {
  const { open } = await startScript(
    [{ say: "Hello" }],
    [{ complain: "Out of memory" }, { wait: 100 }, { exit: 9 }],
  );
  const sessions = [await open(), await open()] as const;
  for (const session of sessions) {
    expect(await session.prompt("1", typed)).toMatchObject({ stopReason: "end_turn", updatesThrough: 1 });
    expect(await said(session, 1)).toEqual(["Hello"]);
  }
  // Both prompts are sent before either is awaited, and allSettled keeps both outcomes;
  // Promise.all would report the first rejection alone.
  const turns = await Promise.allSettled(sessions.map((session) => session.prompt("2", typed)));
  const reason = expect.objectContaining({
    message: expect.stringContaining("WORKBENCH_ACP_PROCESS_EXIT_9: Out of memory"),
  });
  expect(turns).toEqual(Array(2).fill({ status: "rejected", reason }));

  // The old process has exited, so a new one loads this id and its script starts from the first
  // turn again, hence "Hello".
  const again = await open(sessions[1].sessionId);
  expect(again.sessionId).toBe(sessions[1].sessionId);
  await again.prompt("1", typed);
  expect(await said(again, 1)).toEqual(["Hello"]);
});

test("the runtime takes over a memory that was rebuilt for it", async () => {
  const { port, folder, open } = await startScript([{ say: "Go on" }]);
  const history = [{ sequence: 1, at: 1, kind: "user-message", text: "做周报" }] as const;
  const stored = conversation({ ownerScope: owner, directory: folder, history });
  // The restoration compares the stored owner with the one in force, so it has to run inside this
  // access.
  const session = await runWithWorkbenchAccess({ owner, loginSessionId: "login" }, async () =>
    open(await port.restoreSessionContext(stored)),
  );
  expect(session.sessionId).toMatch(/^recovered-/);
  await session.prompt("继续", typed);
  expect(await said(session, 1)).toEqual(["Go on"]);
});

test("deleting a conversation removes all its logs and command outputs, and no others", async () => {
  const { port, folder, open } = await startScript([]);
  await runWithWorkbenchAccess({ owner, loginSessionId: "login" }, async () => {
    const ids: string[] = [];
    for (let count = 0; count < 3; count += 1) {
      const session = await open();
      ids.push(session.sessionId);
      await session.close();
    }
    // The three sessions get different roles: one is rebuilt under a new id, one is removed by its
    // own id, and one has to survive.
    const [replaced, neverResumed, other] = ids;
    const history = [{ sequence: 1, at: 1, kind: "user-message", text: "做周报" }] as const;
    const stored = conversation({
      ownerScope: owner,
      directory: folder,
      history,
      agenticSessionId: replaced,
    });
    // The conversation now has two ids, and removing it by the rebuilt one must also take the logs
    // of the replaced one.
    const rebuilt = await port.restoreSessionContext(stored);
    const list = async () =>
      (await readdir(folder, { recursive: true })).filter((file) => /\.(jsonl|txt)/.test(file));
    // The outputs go beside the first log found, so the test follows the runtime's own folder
    // layout.
    const bucket = path.dirname(path.join(folder, String((await list())[0])));
    for (const id of [...ids, rebuilt]) {
      await mkdir(path.join(bucket, "outputs", id), { recursive: true });
      await writeFile(path.join(bucket, "outputs", id, "output.txt"), "secret");
    }

    await port.removeSessionContext({ id: stored.id, agenticSessionId: rebuilt });
    await port.removeSessionContext({ id: "second", agenticSessionId: neverResumed });
    // Two paths are left, the log and the output of the surviving session, and both contain its
    // id.
    expect(await list()).toEqual(Array(2).fill(expect.stringContaining(String(other))));
  });
});

test("a conversation that the runtime refuses to go on with costs the others nothing", async () => {
  const { open } = await startScript([{ permission: "Delete" }]);
  const other = await open();
  const turn = other.prompt("Work on", typed);
  // Taking the permission request first makes sure that this turn is under way when the other load
  // is refused.
  const [asked] = await take(other, 1);
  await expect(open("gone")).rejects.toThrow("AGENTIC_SESSION_UNAVAILABLE");
  if (asked?.kind !== "permission-request") throw new Error("No permission was asked for");
  await other.resolvePermission(asked.request.requestId, "allow");
  expect(await turn).toMatchObject({ stopReason: "end_turn" });
});

test("a turn that won't be stopped ends with its runtime, within its bounds", async () => {
  const { open } = await startScript([{ say: "…" }, { silent: true }]);
  const [stuck, other] = [await open(), await open()];
  // The promise is awaited further down, but allSettled handles both rejections from now on, so
  // neither counts as unhandled in the meantime.
  const turns = Promise.allSettled([stuck.prompt("Hang", typed), other.prompt("Work on", typed)]);
  await Promise.all([said(stuck, 1), said(other, 1)]);
  await stuck.abort();
  // The message is compared whole: exit code 0, with no complaint after it.
  const reason = expect.objectContaining({ message: "WORKBENCH_ACP_PROCESS_EXIT_0" });
  expect(await turns).toEqual(Array(2).fill({ status: "rejected", reason }));
  await (await open()).close();
});

test("killing the application leaves no runtime behind", async () => {
  const application = spawn(
    process.execPath,
    [path.join(import.meta.dirname, "../runtimeHost/testing/application.ts"), RUNTIME],
    { cwd: await temporaryFolder(), stdio: ["ignore", "pipe", "inherit"] },
  );
  const pid = Number(String(await once(application.stdout, "data")));
  // Signal 0 delivers nothing; it merely tests whether the process exists.
  expect(process.kill(pid, 0)).toBe(true);
  // SIGKILL can't be caught, so the application gets no chance to stop the runtime itself.
  application.kill("SIGKILL");
  // ESRCH means that there is no such process. The end takes a moment, so the check is repeated.
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow("ESRCH"));
});
