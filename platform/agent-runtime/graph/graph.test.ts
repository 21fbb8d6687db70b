/*
 * Runs whole conversations against a scripted model to check how graphs are scheduled, reported,
 * refused and stopped; the last test calls the scheduler directly. The replies are used up in
 * order by the main conversation and its nodes alike, so a script is right only if the order of
 * the requests is known.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { expect, test } from "vitest";
import { permit, startConversation } from "../testing/conversation.ts";
import { streamHeaders, words, type Reply } from "../testing/model.ts";
import { runNodes } from "./schedule.ts";

/**
 * With one node at a time, the order of the model requests is fixed, as the scripted replies need.
 */
const ONE_BY_ONE = { mode: "GRAPH", graph: { maxParallelNodes: 1 } };

const node = (id: string, ...dependsOn: string[]) => ({ id, title: id, task: `Do ${id}`, dependsOn });
const graph = (...nodes: object[]) => ({ tool: "run_graph", input: { nodes } });
/**
 * Compares statuses by position, in the order in which the nodes were given, not in which they
 * ran.
 */
const withStatuses = (...statuses: string[]) => ({
  mode: "GRAPH",
  payload: { graph: { nodes: statuses.map((status) => ({ status })) } },
});

// "sum" is listed first but must wait for "write". The replies therefore serve the main
// conversation, "write" twice, "sum" twice, "broken" once, and the main conversation again;
// "after" never asks.
test("nodes work in the folder and build on results; a failure blocks only what depends on it", async () => {
  const refused: Reply = (response) => response.writeHead(400).end("{}");
  const { prompt, runtime, model, cwd, toolResults } = await startConversation([
    graph(node("sum", "write"), node("write"), node("broken"), node("after", "broken")),
    { tool: "write_file", input: { path: "a.txt", content: "3" } },
    "Wrote 3.",
    (response) => {
      // An answer cut off for its length is continued by the next reply, and both parts must end
      // up joined as "The sum is 3."
      const end = { choices: [{ delta: {}, finish_reason: "length" }] };
      response.writeHead(200, streamHeaders).end(`${words("The sum ")}data: ${JSON.stringify(end)}\n\n`);
    },
    "is 3.",
    refused,
    "Half of it is done.",
  ]);
  expect(await prompt("Add up", ONE_BY_ONE)).toEqual({ stopReason: "end_turn" });
  expect(await readFile(path.join(cwd, "a.txt"), "utf8")).toBe("3");
  // Request 0 is the main conversation's, 1 and 2 belong to "write", so 3 is the first of "sum"
  // and must carry the result of "write".
  expect(model.requests[3]?.messages.at(-1)?.content).toMatch(/^Do sum.*Wrote 3\.$/s);
  expect(toolResults()[0]).toMatch(/sum \(completed\)\nThe sum is 3.*broken \(failed\).*after \(blocked\)$/s);
  expect(runtime.extensions("runtime").at(-1)).toMatchObject(
    withStatuses("completed", "completed", "failed", "blocked"),
  );
  // A file shows as soon as the model begins to write it.
  expect([...new Set(runtime.extensions("toolName"))]).toEqual(["run_graph", "write_file"]);
  // The words of the nodes stay out of the conversation; only the main answer is said.
  expect(runtime.said()).toBe("Half of it is done.");
});

test.each([
  ["cycle", [node("a", "b"), node("b", "a")]],
  ["no node b", [node("a", "b")]],
  ["same id", [node("a"), node("a")]],
])("a graph is refused: %s", async (problem, nodes) => {
  const { prompt, toolResults, runtime } = await startConversation([graph(...nodes), "Sorry."]);
  await prompt("Go", ONE_BY_ONE);
  expect(toolResults()).toEqual([expect.stringContaining(problem)]);
  // No progress was reported, so the graph was turned down before any node began.
  expect(runtime.extensions("runtime")).toEqual([]);
});

test("a stop ends the nodes at work and starts no other", async () => {
  const asked = Promise.withResolvers();
  // The second reply only signals that node "a" has asked and never answers, which keeps the node
  // at work until the stop arrives.
  const { prompt, runtime, session, model } = await startConversation([
    graph(node("a"), node("b")),
    asked.resolve,
  ]);
  const working = prompt("Go", ONE_BY_ONE);
  await asked.promise;
  runtime.notify("session/cancel", { sessionId: session });
  expect(await working).toEqual({ stopReason: "cancelled" });
  expect(runtime.extensions("runtime").at(-1)).toMatchObject(withStatuses("cancelled", "cancelled"));
  // One request from the main conversation and one from "a"; "b" made none.
  expect(model.requests).toHaveLength(2);
});

test("a node needs the user's permissions, and their refusals end the whole turn", async () => {
  const command = { tool: "run_command", input: { command: "true" } };
  // All three commands go to node "a". Its refusal must also keep "b" from starting, though "b"
  // doesn't depend on it.
  const { prompt, runtime } = await startConversation(
    [graph(node("a"), node("b")), command, command, command],
    { answer: permit("reject_once") },
  );
  expect(await prompt("Go", ONE_BY_ONE)).toEqual({ stopReason: "refusal" });
  expect(runtime.extensions("runtime").at(-1)).toMatchObject(withStatuses("failed", "cancelled"));
});

test("who has refused a step again and again reads which one, and what they can do", async () => {
  const command = { tool: "run_command", input: { command: "rm notes.txt" } };
  const { prompt, runtime } = await startConversation([command, command, command], {
    answer: permit("reject_once"),
  });
  expect(await prompt("Go", { requester: { locale: "en-US" } })).toEqual({ stopReason: "refusal" });
  const said = runtime.updates.findLast(({ sessionUpdate }) => sessionUpdate === "agent_message_chunk");
  expect(valueAt(said, "content", "text")).toMatch(/rm notes\.txt.*allow it/);
});

test("independent nodes run side by side, up to the limit", async () => {
  let running = 0;
  const peaks: number[] = [];
  await runNodes([node("a"), node("b"), node("c"), node("d", "a", "b", "c")], {
    maxParallel: 2,
    signal: new AbortController().signal,
    // The count rises as soon as a node is started. Waiting for setImmediate keeps it at work long
    // enough for others to start beside it.
    async run() {
      peaks.push(++running);
      await new Promise(setImmediate);
      running -= 1;
      return "completed";
    },
    onStatus() {},
  });
  // "a" starts alone (1), "b" joins it (2), "c" takes the place of the first to finish (2), and
  // "d" runs alone after all three (1).
  expect(peaks).toEqual([1, 2, 2, 1]);
});
