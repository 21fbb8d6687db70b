/*
 * Holds conversations with scripted model replies and checks what the client is told, what reaches
 * the disk and what the model is sent next. Most replies are raw event streams, so that a test
 * controls line ends, split tags and broken JSON byte by byte.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import {
  MAX_MODEL_RESPONSE_BYTES,
  RESPONSE_TOO_LARGE,
} from "@corvane/client-sdk/agentRuntime/modelGateway.ts";
import { expect, test } from "vitest";
import { startConversation } from "../testing/conversation.ts";
import { streamHeaders, words, type Reply } from "../testing/model.ts";

const raw =
  (body: string): Reply =>
  (response) =>
    response.writeHead(200, streamHeaders).end(body);

/**
 * The fixed index 0 makes successive chunks continue one call, since ResponseReader joins pieces
 * by index.
 */
const callChunk = (call: object) => ({ choices: [{ delta: { tool_calls: [{ index: 0, ...call }] } }] });
/** Spreads the JSON over several `data:` lines that end in CR. */
const event = (chunk: object) =>
  `${JSON.stringify(chunk, null, 1).replaceAll(/^/gm, "data: ").replaceAll("\n", "\r")}\r\r`;

test("any legal event stream is read whole, and opaque tool call fields go back to the same model", async () => {
  const extra_content = { provider: { signature: "opaque" } };
  const chunks = [
    callChunk({
      id: "1",
      extra_content,
      function: { name: "write_file", arguments: '{"path":"a","content":"start ' },
    }),
    callChunk({ function: { arguments: "middle " } }),
    callChunk({ function: { arguments: 'end"}' } }),
  ];
  // The stream begins with a byte order mark and ends its lines in CR alone.
  const { cwd, prompt, model, runtime, session, settings } = await startConversation([
    raw(`\ufeff${chunks.map(event).join("")}data: [DONE]\r\r`),
    "Done.",
  ]);
  await prompt("Write");
  expect(await readFile(path.join(cwd, "a"), "utf8")).toBe("start middle end");

  // The same session is loaded under the model that gave the call and then under another, which
  // must not get the fields.
  for (const [id, expected] of [
    ["test-model", true],
    ["other-model", false],
  ] as const) {
    const runtimeEnvironment = { ...settings, CORVANE_WORKSPACE_MODEL_ID: id };
    // Loading an open session closes it and resumes it from its log, so the fields have to survive
    // storage too.
    await runtime.call("session/load", {
      sessionId: session,
      cwd,
      _meta: { corvane: { runtimeEnvironment } },
    });
    await prompt("Again");
    // The slice takes off the outer braces, so that the pair is found among the other keys of a
    // call.
    expect(
      JSON.stringify(model.requests.at(-1)).includes(JSON.stringify({ extra_content }).slice(1, -1)),
    ).toBe(expected);
  }
});

// In the first row the end tag is split over two pieces. In the second, "<" is held back until "b"
// rules out a tag, and a later "<think>" is plain text. In the third, the stream ends in half a
// tag, which is released as text.
test.each([
  [["<think>Hm", ".</thi", "nk>\n\n", "Yes", "."], "Hm.", "Yes."],
  [["<", "b>Yes</b> <think>"], "", "<b>Yes</b> <think>"],
  [["<thi"], "", "<thi"],
])("thoughts in front of an answer are no part of it: %j", async (pieces, thought, answer) => {
  const { prompt, runtime, model } = await startConversation([
    raw(`${pieces.map(words).join("")}data: [DONE]\n\n`),
    "Bye.",
  ]);
  await prompt("Well?");
  expect([runtime.said("agent_thought_chunk"), runtime.said()]).toEqual([thought, answer]);
  await prompt("Bye");
  // Index 2 is the answer, after the system and user messages; it goes back with its tags and
  // blank lines, exactly as it came.
  expect(model.requests.at(-1)?.messages[2]?.content).toBe(pieces.join(""));
});

// Skipping the broken event would turn "Do not delete" into "Do  delete".
test("an unparsable event discards the response instead of leaving a gap in it", async () => {
  const { prompt, runtime } = await startConversation([
    raw(`${words("Do ")}data: {"choices":[{"delta":{"content":"not\n\n${words(" delete")}data: [DONE]\n\n`),
    "Do not delete",
  ]);
  await prompt("Well?");
  expect(runtime.extensions("messagePhase")).toEqual(["discarded", "final_answer"]);
  // Text already streamed isn't taken back, so the first "Do " stays in front of the second
  // answer.
  expect(runtime.said()).toBe("Do Do not delete");
});

test.each<[string, Reply]>([
  [
    "refuses",
    (response) => response.writeHead(502).end(JSON.stringify({ error: { code: RESPONSE_TOO_LARGE } })),
  ],
  [
    "cuts off",
    (response) => {
      // The colon, the space and the padding make exactly the maximum number of bytes.
      response.writeHead(200, streamHeaders).write(`: ${"x".repeat(MAX_MODEL_RESPONSE_BYTES - 2)}`);
      // destroySoon closes the socket once the written bytes are out, so the response breaks off
      // without its regular end.
      setImmediate(() => response.socket?.destroySoon());
    },
  ],
])("an oversized response that the gateway %s is requested once", async (_, reply) => {
  const { prompt, model } = await startConversation([reply]);
  await expect(prompt("Talk")).rejects.toThrow(RESPONSE_TOO_LARGE);
  expect(model.requests).toHaveLength(1);
});

test("reasoning streams inside an analysis call, and usage has the protocol's own fields", async () => {
  const thought = { choices: [{ delta: { reasoning_content: "Hm." } }] };
  const usage = { choices: [], usage: { total_tokens: 42 } };
  const { prompt, runtime } = await startConversation([
    raw(`${event(thought)}${words("Yes.")}${event(usage)}data: [DONE]\n\n`),
  ]);
  await prompt("Well?");
  const kinds = runtime.updates.map(({ sessionUpdate }) => sessionUpdate).join(" ");
  // Joined into one string, the kinds are checked for their order and for nothing coming between
  // them.
  expect(kinds).toContain("tool_call agent_thought_chunk tool_call_update agent_message_chunk");
  expect(runtime.toolCalls).toMatchObject([{ name: "analysis", kind: "think", status: "completed" }]);
  expect(runtime.updates).toContainEqual(
    expect.objectContaining({ sessionUpdate: "usage_update", used: 42, size: 128_000 }),
  );
  expect(runtime.extensions("activity")).toMatchObject([{ status: "in_progress" }, { status: "completed" }]);
});
