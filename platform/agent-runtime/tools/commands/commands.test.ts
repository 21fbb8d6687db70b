import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { expect, onTestFinished, test } from "vitest";
import { powerShellErrors } from "../../../../src/host/testing/powerShell.ts";
import { permit, startConversation } from "../../testing/conversation.ts";
import { windowsScript } from "./shell.ts";

const isAlive = (pid: number): boolean => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

async function untilDead(pid: number): Promise<void> {
  while (isAlive(pid)) await new Promise((resolve) => setTimeout(resolve, 20));
}

const DAEMON = `
  const options = { detached: true, stdio: "ignore", env: process.platform === "linux" ? {} : process.env };
  const { pid } = require("child_process").spawn(process.execPath, ["-e", "setInterval(() => 0, 1e6)"], options);
  require("fs").writeFileSync("daemon", String(pid));
  process.exit();`;
/** Writes process ids to files and doesn't stop when it is asked to; a part of it has left the group and dropped its environment. */
const STUBBORN = `trap "" TERM; echo $$ > outer; '${process.execPath}' -e '${DAEMON}'; sh -c 'echo $$ > inner; echo up$((1 + 1)); while :; do sleep 0.1; done' & wait`;

const pidsIn = (cwd: string): Promise<number[]> =>
  Promise.all(
    ["outer", "inner", "daemon"].map(async (file) => Number(await readFile(path.join(cwd, file), "utf8"))),
  );

test("commands run when the user agrees, and their output is reported", async () => {
  const { prompt, runtime, toolResults } = await startConversation(
    [
      {
        tool: "run_command",
        input: { command: "echo out; echo err >&2; echo $CORVANE_SESSION_HOME; exit 3" },
      },
      { tool: "run_command", input: { command: "seq 100000 & wait" } },
      { tool: "run_command", input: { command: "sleep 60", seconds: 1 } },
      "Done.",
    ],
    { answer: permit("allow_once"), environment: { CORVANE_SESSION_HOME: "secret" } },
  );
  await prompt("Run it", { requester: { locale: "en" } });
  const [first, long = "", slow] = toolResults();
  expect(first?.split("\n").toSorted()).toEqual(["", "", "(It ended with 3.)", "err", "out"]);
  expect(slow).toBe("(Stopped after 1 seconds.)");
  expect(long).toMatch(/^1\n2\n/);
  expect(long).toMatch(/99999\n100000\n$/);
  // What is left out of a long output can be read from its file.
  const file = /All of it is in (.*)\)/.exec(long)?.[1] ?? "";
  expect((await readFile(file, "utf8")).split("\n")).toHaveLength(100_001);
  expect(runtime.requests.map(({ params }) => (params.toolCall as ValueRecord).title)).toContain(
    "Run seq 100000 & wait",
  );
});

test.each([
  ["never", { tool: "run_command", input: { command: "touch made" } }, 0],
  ["on-request", { tool: "run_command", input: { command: "touch made" } }, 1],
  ["always", { tool: "write_file", input: { path: "made", content: "" } }, 1],
])("what the user doesn't allow isn't done (%s)", async (approval, reply, asked) => {
  const { prompt, runtime, toolResults } = await startConversation(
    [reply, { tool: "list_files", input: {} }, "Then not."],
    { answer: permit("reject_once") },
  );
  await prompt("Make it", { approval });
  expect(toolResults()).toEqual([expect.stringMatching(/permission|didn't allow/), "(The folder is empty.)"]);
  expect(runtime.requests).toHaveLength(asked);
});

test("the files that a command changes become outputs of the session", async () => {
  const command =
    "mkdir out .cache; echo 1 > out/report.csv; echo 1 > .cache/x; echo more >> changed; rm gone";
  const { cwd, prompt, runtime } = await startConversation(
    [{ tool: "run_command", input: { command } }, "Done."],
    {
      answer: permit("allow_once"),
    },
  );
  for (const name of ["changed", "gone", "untouched"]) await writeFile(path.join(cwd, name), "old");
  await prompt("Run it");
  expect(runtime.extensions("resourceDelta")).toMatchObject([
    { processes: [{ status: "running" }] },
    {
      processes: [{ status: "completed", exitCode: 0 }],
      files: [
        { path: "changed", change: "modified" },
        { path: "out/report.csv", change: "generated" },
        { path: "gone", change: "deleted" },
      ],
    },
  ]);
});

test("a folder that is gone costs only the tools that need it", async () => {
  const { cwd, prompt, toolResults } = await startConversation(
    [{ tool: "run_command", input: { command: "pwd" } }, { tool: "list_files", input: {} }, "It is gone."],
    { answer: permit("allow_once") },
  );
  await rm(cwd, { recursive: true });
  expect(await prompt("Where are we?")).toEqual({ stopReason: "end_turn" });
  expect(toolResults()).toEqual([expect.stringContaining("ENOENT"), expect.stringContaining("ENOENT")]);
});

test("a cancelled command leaves nothing running, not even what won't stop", async () => {
  const { cwd, prompt, runtime, session } = await startConversation(
    [{ tool: "run_command", input: { command: STUBBORN } }],
    { answer: permit("allow_once") },
  );
  const working = prompt("Run it");
  await runtime.until(() => JSON.stringify(runtime.updates).includes("up2"));
  const pids = await pidsIn(cwd);
  runtime.notify("session/cancel", { sessionId: session });
  expect(await working).toEqual({ stopReason: "cancelled" });
  await Promise.all(pids.map(untilDead));
});

test.each(["SIGKILL", "SIGTERM", "its owner's end"])("tools never outlive the runtime (%s)", async (end) => {
  const owner = spawn("sleep", ["600"]);
  onTestFinished(() => void owner.kill());
  const { cwd, prompt, runtime } = await startConversation(
    [{ tool: "run_command", input: { command: STUBBORN } }],
    { answer: permit("allow_once"), environment: { CORVANE_DESKTOP_OWNER_PID: String(owner.pid) } },
  );
  void prompt("Run it").catch(() => undefined);
  await runtime.until(() => JSON.stringify(runtime.updates).includes("up2"));
  const pids = await pidsIn(cwd);
  const ended = once(runtime.child, "exit");
  if (end.startsWith("SIG")) runtime.child.kill(end as NodeJS.Signals);
  else owner.kill();
  await ended;
  await Promise.all(pids.map(untilDead));
});

test.each([
  "cd site\nnpm test # all",
  "$env:MODE='1'; & 'C:\\Node\\node.exe' 'C:\\tool.mjs' list",
  "ls |\n  sort",
])("on Windows %j stays a command of its own", async (command) =>
  expect(await powerShellErrors(windowsScript(command))).toEqual([]),
);
