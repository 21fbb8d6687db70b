/**
 * `npm run node -- tests/torture/workbench.ts [TURNS] [SEED]`: the host, the agent runtime and the model
 * provider are killed in rotation, each at a random moment of a turn. Every acknowledged message must still
 * be there, no session may stay busy, and no process may be left.
 */
import "../support/build.ts";
import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import { setTimeout as delay } from "node:timers/promises";
import {
  END_OF_ANSWER,
  startScriptedProvider,
  streamHeaders,
  words,
  type ChatRequest,
  type Reply,
} from "../../platform/agent-runtime/testing/scriptedProvider.ts";
import { createRandom } from "../../src/host/testing/random.ts";
import {
  TRANSIENT_WORKBENCH_SESSION_STATES,
  type StoredWorkbenchSession,
} from "@corvane/client-sdk/workbench/sessions.ts";
import { killProcesses, processesWith } from "../support/application.ts";
import { startSignedInApplication } from "../support/signedInApplication.ts";
import { agentRuntimePids, connectProvider, openWorkbenchFolder, until } from "../support/workbench.ts";

/**
 * The victim follows `turn % 3` and the wait for the acknowledgement follows `turn % 2`, so six
 * turns cover each pair: the host is killed after an acknowledgement in turn 0 and without that
 * wait in turn 3.
 */
const VICTIMS = ["host", "runtime", "provider"] as const;
/** About as long as an undisturbed turn. */
const MAX_KILL_DELAY_MS = 600;

/** In the page: a user who allows each step at once. */
const ALLOW_EVERYTHING = `corvaneDesktop.workbench.onChanged(async ({ sessionId, areas }) => {
  const { permissions, resolvePermission } = corvaneDesktop.workbench;
  const [request] = areas.includes("permissions") ? await permissions(sessionId) : [];
  const optionId = request?.options.find(({ kind }) => kind === "allow_once").id;
  if (request) await resolvePermission({ sessionId, requestId: request.requestId, optionId }).catch(() => {});
}), 0`;

/** Runs a command that leaves a process in the background, then streams an answer. */
const script =
  (background: string) =>
  ({ messages }: ChatRequest): Reply => {
    // The last message alone decides the reply: a prompt is answered with a command to run, and
    // the result of that command with streamed text. One undisturbed turn thus takes two requests.
    if (messages.at(-1)?.role !== "tool") {
      return { tool: "run_command", input: { command: `${background} > /dev/null 2>&1 &` } };
    }
    return async (response) => {
      response.writeHead(200, streamHeaders);
      // Twenty pieces with 15 ms after each make the answer last at least 300 ms, long enough for
      // a kill to fall in its middle. The loop stops once the connection is gone.
      for (let count = 0; count < 20 && !response.destroyed; count += 1) {
        response.write(words("More words. "));
        await delay(15);
      }
      response.end(END_OF_ANSWER);
    };
  };

export async function killDuringTurns({ turns, seed }: { turns: number; seed: number }) {
  const { below } = createRandom(seed);
  // The process id is part of the duration, so the command line can be told from that of another
  // run at the same time.
  const background = `sleep 987.${process.pid}`;
  using provider = await startScriptedProvider(script(background));
  await using app = await startSignedInApplication();
  await connectProvider(app, provider);
  const { folder, run, history, untilState } = await openWorkbenchFolder(app);
  const list = () => app.invoke<StoredWorkbenchSession[]>("workbench.list", folder.workspaceId);
  // `more` takes functions and not lists, because the processes must be looked up anew on each
  // try.
  const noProcessLeft = (...more: (() => number[])[]) =>
    until("no process is left", () =>
      [() => processesWith(background), ...more].every((find) => !find().length),
    );
  // Prompts by session id, in the order they were acknowledged. Only `run` calls that succeeded
  // get in here.
  const acknowledged = new Map<string, string[]>();
  await app.page.evaluate(ALLOW_EVERYTHING);

  async function kill(victim: (typeof VICTIMS)[number]): Promise<void> {
    if (victim === "provider") return provider.dropConnections();
    if (victim === "runtime") return killProcesses(agentRuntimePids(app));
    await app.quit("SIGKILL");
    // This comes before the restart, while whatever is found can only belong to the killed host.
    await noProcessLeft(() => app.instance.leftovers());
    await app.restart();
    // The listener went with the old page. Without a new one, the next permission request would
    // stay unanswered and its turn would hang.
    await app.page.evaluate(ALLOW_EVERYTHING);
  }

  async function verify(): Promise<void> {
    await until("no session is busy", async () =>
      (await list()).every(({ state }) => !TRANSIENT_WORKBENCH_SESSION_STATES.has(state)),
    );
    for (const [id, prompts] of acknowledged) {
      const stored = (await history(id)).flatMap((entry) =>
        entry.kind === "user-message" ? entry.text : [],
      );
      // A prompt may be stored although its acknowledgement never came, so unknown texts are left
      // out first. With tasks 0 and 4 acknowledged, a history of 0, 2, 4 passes, while 0, 4, 4 or
      // 4, 0 fails.
      assert.deepEqual(
        stored.filter((text) => prompts.includes(text)),
        prompts,
      );
    }
    await noProcessLeft();
    assert.ok(agentRuntimePids(app).length <= 1, "More than one runtime is running");
  }

  for (let turn = 0; turn < turns; turn += 1) {
    const known = [...acknowledged.keys()];
    // `undefined` means a new conversation. The first turn always gets one, since nothing can be
    // picked from an empty `known`.
    const resumeSessionId = below(4) === 0 ? undefined : known[below(known.length)];
    const id = resumeSessionId ?? randomUUID();
    const prompt = `Task number ${turn}`;
    const target = resumeSessionId ? { resumeSessionId } : { sessionId: id };
    // Both outcomes are handled here, so `submitted` never rejects and can be awaited twice. A
    // refused prompt just isn't recorded.
    const submitted = run(prompt, target).then(
      () => acknowledged.set(id, [...(acknowledged.get(id) ?? []), prompt]),
      () => undefined,
    );
    // Half of the kills come after the acknowledgement, however slow the machine is.
    if (turn % 2 === 0) await submitted;
    // Half of the delays stay below 60 ms, so the short first steps of a turn are hit often too.
    await delay(below(2) === 0 ? below(MAX_KILL_DELAY_MS) : below(MAX_KILL_DELAY_MS / 10));
    await kill(VICTIMS[turn % VICTIMS.length] ?? "host");
    // On odd turns the submission may still be open. It must settle before `verify` reads
    // `acknowledged`.
    await submitted;
    await verify();
  }

  // Whatever they went through, all conversations go on.
  for (const id of acknowledged.keys()) {
    await run("One more", { resumeSessionId: id });
    await untilState(id, "completed");
    // Earlier commands may have been cut off by a kill, so only the last one has to be complete.
    const command = (await history(id)).findLast((entry) => entry.kind === "tool");
    assert.equal(command?.toolCall.status, "completed", "The command that leaves a process did not run");
  }
  await app.quit();
  await noProcessLeft(() => app.instance.leftovers());
  return { acknowledged: [...acknowledged.values()].flat().length, conversations: acknowledged.size };
}

if (import.meta.main) {
  const [turns = 100, seed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
  console.log(`${turns} turns, seed ${seed}`);
  console.log(await killDuringTurns({ turns, seed }));
}
