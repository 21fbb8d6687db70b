/*
 * Drives a real runtime process with a script and checks what reaches the client. The four prompts
 * of one session take the four plays in turn, so their order matters: each expectation fits only
 * the play whose turn it is.
 */
import { once } from "node:events";
import { expect, test } from "vitest";
import { startRuntime, temporaryFolder } from "../testing/runtime.ts";

test("a script sends messages and requests, floods, hangs, breaks the protocol and exits", async () => {
  const runtime = await startRuntime({
    script: {
      "session/prompt": [
        [
          { say: "Hello" },
          { request: "corvane/session/run_agent", params: { agentId: "a" } },
          { say: "$answer" },
        ],
        [{ flood: 500 }, { answer: { stopReason: "refusal" } }],
        [{ silent: true }],
        [{ write: "no message\n" }, { complain: "broken" }, { exit: 7 }],
      ],
      "session/set_config_option": [[{ fail: "NOT_TODAY" }]],
    },
    answer: (method, params) => ({ method, params }),
  });
  const home = await temporaryFolder();
  const session = await runtime.open(home, { CORVANE_SESSION_HOME: home });

  expect(await runtime.prompt(session, "1")).toEqual({ stopReason: "end_turn" });
  expect(runtime.said()).toBe(
    `Hello${JSON.stringify({
      result: { method: "corvane/session/run_agent", params: { sessionId: session, agentId: "a" } },
    })}`,
  );
  await expect(runtime.call("session/set_config_option", { sessionId: session })).rejects.toThrow(
    "NOT_TODAY",
  );

  // The next expectation covers the flood's text alone, so what the first prompt left is dropped.
  runtime.updates.length = 0;
  expect(await runtime.prompt(session, "2")).toEqual({ stopReason: "refusal" });
  expect(runtime.said()).toBe(Array.from({ length: 500 }, (_, index) => `${index}\n`).join(""));

  const silent = runtime.prompt(session, "3");
  runtime.notify("session/cancel", { sessionId: session });
  expect(await silent).toEqual({ stopReason: "cancelled" });

  // The listener is set before the prompt that ends the process. "close" comes only after the
  // child's streams have ended, so stderr is complete when it is compared.
  const ended = once(runtime.child, "close");
  void runtime.prompt(session, "4");
  expect(await ended).toEqual([7, null]);
  expect(runtime.stderr).toBe("broken");
});
