/*
 * Runs a session against a real child process instead of a fake transport, to cover what only a
 * process shows: exit codes, signals and error output. The child is a small Node script that
 * answers each request line with a response line. Each start spawns it and completes the handshake
 * before the test goes on.
 */
import { spawn } from "node:child_process";
import { expect, test, vi } from "vitest";
import { agentCapabilities, options, take, TestSession } from "../testing/fakeAgent.ts";

/** Repeats every prompt in its own words; "fall" makes it fall over. */
const program = `
  const say = (message) => process.stdout.write(JSON.stringify({ jsonrpc: "2.0", ...message }) + "\\n");
  const answers = {
    initialize: () => (${JSON.stringify(agentCapabilities())}),
    "session/new": () => ({ sessionId: "s" }),
    "session/close": () => ({}),
    "session/prompt": ({ prompt: [{ text }] }) => {
      if (text === "fall") {
        console.error("Ouch");
        process.exit(3);
      }
      const update = { sessionUpdate: "agent_message_chunk", content: { type: "text", text } };
      say({ method: "session/update", params: { sessionId: "s", update } });
      return { stopReason: "end_turn" };
    },
  };
  require("node:readline").createInterface({ input: process.stdin }).on("line", (line) => {
    const { id, method, params } = JSON.parse(line);
    say({ id, result: answers[method](params) });
  });
`;

async function start() {
  // Outside Windows the child leads a process group of its own, so a signal can reach it together
  // with whatever it starts.
  const child = spawn(process.execPath, ["-e", program], { detached: process.platform !== "win32" });
  const ended = vi.fn();
  const session = new TestSession(child, ended, undefined, options);
  await session.initialize("/work");
  return { child, session, ended };
}

test("a session runs over an agent process of its own, which goes when it is closed", async () => {
  const { child, session, ended } = await start();
  // The script sends its echo before the response, so one update already belongs to the turn when
  // the prompt resolves.
  expect(await session.prompt("你好")).toEqual({ stopReason: "end_turn", updatesThrough: 1 });
  expect(await take(session, 1)).toEqual([{ kind: "agent-message", text: "你好" }]);
  await session.close();
  // A code of 0 shows that the script ran out by itself after the close, without being killed.
  expect(child.exitCode).toBe(0);
  expect(ended).toHaveBeenCalledOnce();
});

test("a crashed agent process reports why; an aborted one is gone", async () => {
  const fallen = await start();
  // The message joins the exit code with the trimmed error output: code 3 and "Ouch".
  await expect(fallen.session.prompt("fall")).rejects.toThrow(
    new Error("WORKBENCH_ACP_PROCESS_EXIT_3: Ouch"),
  );
  const { child, session } = await start();
  await session.abort();
  // An abort sends no close request; the process ends by signal.
  expect(child.signalCode).toBe("SIGTERM");
});
