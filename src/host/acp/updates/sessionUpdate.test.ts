/*
 * Runs whole session updates through the parser and compares the resulting events or error codes.
 * The helpers build protocol messages, and the shared constants are valid samples that the failure
 * cases break in one spot each. A first table covers single updates, then come a tool call's life
 * and delivered files, and a last table lists what must be refused.
 */
import { expect, test } from "vitest";
import type { CloudFile } from "../../../main/agentRuntime/sessionUpdate.ts";
import { parseSessionUpdate, type ToolCalls } from "./sessionUpdate.ts";

/** Reads the updates of one session; the events are those that its queue would get. */
function read(updates: readonly unknown[], delivered: readonly [string, CloudFile][] = []) {
  // The parser keeps tool calls in this map between updates. A new map for each `read` stops one
  // case from seeing another's calls.
  const toolCalls: ToolCalls = new Map();
  const files = new Map(delivered);
  // An update without an event gives undefined, which becomes an empty list and so vanishes from
  // the result.
  return updates.flatMap((update) => parseSessionUpdate(update, toolCalls, files) ?? []);
}

/**
 * Puts extensions on an update; with no second argument the message has `_meta` alone, without
 * even a `sessionUpdate`.
 */
const extended = (corvane: object, update: object = {}) => ({ ...update, _meta: { corvane } });
const chunk = (content: unknown, more: object = {}) => ({
  sessionUpdate: "agent_message_chunk",
  content,
  ...more,
});
/**
 * `words` is unknown so that cases can pass a number where text belongs.
 */
const text = (words: unknown) => ({ type: "text", text: words });
/**
 * `more` is spread last in this and the next helpers, so a case can replace a default such as the
 * id or the title.
 */
const call = (more: object) => ({ sessionUpdate: "tool_call", toolCallId: "a", title: "Read", ...more });
/**
 * Shares the id "a" with `call`, so that an update finds the call begun before it in the same
 * `read`.
 */
const update = (more: object) => ({ sessionUpdate: "tool_call_update", toolCallId: "a", ...more });
const link = (more: object) => ({ type: "resource_link", uri: "file:///a/b.md", name: "b.md", ...more });

/**
 * The figures agree with each other: 600 used and 400 remaining make 1000, which is 60 and 40
 * percent. The failure cases rely on this when they change one of them.
 */
const usage = {
  usedTokens: 600,
  limitTokens: 1000,
  remainingTokens: 400,
  usedPercent: 60,
  remainingPercent: 40,
  estimated: false,
};
/**
 * The parts add up to the 600 used tokens: four times 100 and once 200. With 199 for skills they
 * make 599 and the usage is refused.
 */
const breakdown = {
  systemPromptTokens: 100,
  toolsAndAgentsTokens: 100,
  conversationTokens: 100,
  connectorsAndMcpTokens: 100,
  skillsTokens: 200,
};
/**
 * Holds every required field and leaves out `operationId`, which is optional.
 */
const compaction = {
  beforeUsage: usage,
  afterUsage: usage,
  automatic: true,
  reactive: false,
  midTurn: false,
  fallback: false,
  attempts: 1,
  checkpointOperations: 0,
};
/**
 * Has none of the optional run and node ids. The nested payload shows that deep values survive the
 * copy.
 */
const runtime = {
  eventId: "e",
  sequence: 1,
  occurredAt: "2026-01-02T03:04:05Z",
  sessionId: "any",
  mode: "LOOP",
  type: "step",
  payload: { deep: [1] },
};
const activity = { id: "x", phase: "thinking", status: "in_progress" };
/**
 * The blanks around the name are there to be trimmed; the expected event has "Reviewer".
 */
const actor = { id: "r", name: " Reviewer ", type: "AGENT" };

// An undefined event means that the update is skipped without an error. The user's message has a
// malformed actor and a null message id, and neither may fail it or show up. The context's use and
// the compaction arrive without a `sessionUpdate`, so the extension alone must be enough. In the
// compaction case the usage beside it is 1, which would be refused if it were read.
test.each<[what: string, update: unknown, event: object | undefined]>([
  [
    "an answer in pieces, of an agent that was asked for help",
    extended({ actor, messagePhase: "candidate" }, chunk(text("Hi"), { messageId: "m" })),
    {
      kind: "agent-message",
      messageId: "m",
      actor: { ...actor, name: "Reviewer" },
      messagePhase: "candidate",
      text: "Hi",
    },
  ],
  [
    "a user's message, whose author nobody else can name",
    extended({ actor: 1 }, { sessionUpdate: "user_message_chunk", content: text(""), messageId: null }),
    { kind: "user-message", text: "" },
  ],
  ["a summary of what was told before", extended({ messageKind: "progress_summary" }, chunk(1)), undefined],
  [
    "an activity",
    extended({ activity }, chunk(text(""), { messageId: "corvane-activity:x" })),
    { kind: "activity", activity },
  ],
  [
    "a plan made without the model",
    extended(
      { planFallback: true },
      { sessionUpdate: "plan", entries: [{ content: "Look", priority: "high", status: "pending", more: 1 }] },
    ),
    { kind: "plan", entries: [{ content: "Look", priority: "high", status: "pending" }], fallback: true },
  ],
  [
    "the context's use, whatever else the update is",
    extended({ contextUsage: { ...usage, breakdown, baselineTokens: 5 } }),
    { kind: "context-usage", contextUsage: { ...usage, breakdown } },
  ],
  [
    "a compaction, which goes before the use beside it",
    extended({ contextCompaction: compaction, contextUsage: 1 }),
    { kind: "context-compacted", compaction },
  ],
  ["a run's event", extended({ runtime: { ...runtime, actor: 1 } }), { kind: "runtime", event: runtime }],
  ["what later versions tell", { sessionUpdate: "current_mode_update" }, undefined],
  ["the end of a tool call that never began", update({ status: "completed" }), undefined],
])("%s", (_what, given, event) => {
  // Strict equality makes sure that fields left out are absent and not undefined, and that extra
  // input such as `more` on a plan entry isn't passed on.
  expect(read([given])).toStrictEqual(event ? [event] : []);
});

test("a tool call is emitted whole with each of its updates, until it has ended", () => {
  // Written in upper case because the expected attempt id is the lower-case form. The squad's ids
  // use the same text and are expected unchanged.
  const attempt = "0B8F9C1E-2D3A-4B5C-8D6E-7F8A9B0C1D2E";
  const squad = {
    squadId: attempt,
    leaderId: attempt,
    leaderName: "Lead",
    strategy: "PARALLEL",
    memberIds: [],
  };
  const files = [{ op: "upsert", id: "f", path: "b.md", change: "created" }];
  // Four updates go in and three events come out: the call has completed by the third, so the
  // later "failed" must neither emit anything nor change the status.
  const events = read([
    extended(
      { awaitingUserInput: true, squadRouting: squad },
      call({ status: null, rawInput: { path: "b" } }),
    ),
    extended(
      { awaitingUserInput: false, squadRouting: { ...squad, leaderName: "Other" }, toolName: "read" },
      update({
        content: [
          { type: "content", content: text("one") },
          { type: "content", content: { type: "image" } },
          { type: "diff" },
        ],
      }),
    ),
    extended(
      { executionAttemptId: attempt, resourceDelta: { version: 1, files } },
      update({ status: "completed", title: null, rawOutput: null }),
    ),
    update({ status: "failed" }),
  ]);
  // The null status becomes "in_progress" and the missing kind "other". The second update sends
  // another leader and `awaitingUserInput: false`, yet the values of the first are expected to
  // stay.
  const begun = {
    id: "a",
    title: "Read",
    kind: "other",
    status: "in_progress",
    awaitingUserInput: true,
    squadRouting: squad,
    input: { path: "b" },
  };
  // Of the three content items only the text is kept; the image and the diff add nothing.
  const answered = { ...begun, name: "read", content: ["one"] };
  // Each event repeats the whole call and not just the change. In the last one a null title leaves
  // "Read" in place, while a null output is kept as null. The resource delta stands beside the
  // call, because it belongs to that one update.
  expect(events).toStrictEqual([
    { kind: "tool-call", toolCall: begun },
    { kind: "tool-call-update", toolCall: answered },
    {
      kind: "tool-call-update",
      toolCall: {
        ...answered,
        status: "completed",
        executionAttemptId: attempt.toLowerCase(),
        output: null,
      },
      resourceDelta: { version: 1, files },
    },
  ]);
});

test("a file that an agent hands over is known by where it was delivered to", () => {
  const cloudFile = { id: "f", sha256: "0" };
  // The first source is no file URI and must be dropped without costing the link; the second is
  // kept.
  const links = [
    link({ mimeType: "text/markdown", size: 3, _meta: { corvane: { sourceUri: "https://a/b.md" } } }),
    link({ uri: "file:///c.md", _meta: { corvane: { sourceUri: "file:///from/c.md" } } }),
  ];
  // The delivered file is keyed by the link's `uri`, not by its source, so only the second
  // attachment gets the cloud file.
  expect(
    read(
      links.map((content) => chunk(content)),
      [["file:///c.md", cloudFile]],
    ),
  ).toStrictEqual([
    {
      kind: "agent-message",
      text: "",
      attachments: [{ uri: "file:///a/b.md", name: "b.md", mediaType: "text/markdown", size: 3 }],
    },
    {
      kind: "agent-message",
      text: "",
      attachments: [{ uri: "file:///c.md", name: "b.md", sourceUri: "file:///from/c.md", cloudFile }],
    },
  ]);
});

// Each row names the middle of an error code and the updates that must fail with it. Among the
// usages, a limit of 999 still matches 600 plus 399, but 600 of 999 is no longer exactly 60
// percent. An activity on a tool call fails as content, so the extension is judged before the kind
// of update. The update with the numeric id fails although no call began, whereas one with a valid
// unknown id is skipped.
test.each<[code: string, updates: unknown[]]>([
  ["UPDATE", [null, [], {}, { sessionUpdate: 1 }]],
  [
    "CONTENT",
    [
      chunk(null),
      chunk(text(1)),
      chunk({ type: "image" }),
      chunk(text("a"), { messageId: "a\tb" }),
      { sessionUpdate: "agent_thought_chunk", content: link({}) },
      extended({ messagePhase: "other" }, chunk(text("a"))),
      extended({ activity: null }),
      extended({ activity }, chunk(text("a"), { messageId: "corvane-activity:x" })),
      extended({ activity }, chunk(text(""), { messageId: "corvane-activity:y" })),
      extended({ activity }, call({ messageId: "corvane-activity:x", content: text("") })),
      extended(
        { activity: { ...activity, phase: "starting_environment" } },
        chunk(text(""), { messageId: "corvane-activity:x" }),
      ),
    ],
  ],
  [
    "ACTOR",
    [null, { ...actor, name: "  " }, { ...actor, type: "USER" }, { ...actor, more: 1 }].map((given) =>
      extended({ actor: given }, chunk(text("a"))),
    ),
  ],
  [
    "PLAN",
    [
      { sessionUpdate: "plan" },
      { sessionUpdate: "plan", entries: Array(1001).fill({}) },
      { sessionUpdate: "plan", entries: [{ content: "", priority: "high", status: "pending" }] },
      extended({ planFallback: null }, { sessionUpdate: "plan", entries: [] }),
    ],
  ],
  [
    "TOOL_CALL",
    [
      call({ toolCallId: "" }),
      call({ title: undefined }),
      call({ kind: "other thing" }),
      call({ status: "done" }),
      extended({ awaitingUserInput: 1 }, call({})),
      extended({ toolName: "1st" }, call({})),
      extended({ executionAttemptId: "0b8f9c1e-2d3a-9b5c-8d6e-7f8a9b0c1d2e" }, call({})),
      update({ toolCallId: 1 }),
    ],
  ],
  [
    "TOOL_CONTENT",
    [1, [null], [{ type: "content" }], Array(1001).fill({})].map((content) => call({ content })),
  ],
  [
    "ATTACHMENT",
    [{ name: ".." }, { name: "a/b" }, { name: "a\\b" }, { uri: "" }, { mimeType: "text" }, { size: -1 }].map(
      (more) => chunk(link(more)),
    ),
  ],
  [
    "CONTEXT_USAGE",
    [
      { ...usage, limitTokens: 999, remainingTokens: 399 },
      { ...usage, remainingTokens: 300 },
      { ...usage, breakdown: { ...breakdown, skillsTokens: 199 } },
      { ...usage, breakdown: { ...breakdown, more: 0 } },
      { ...usage, model: { provider: "OPENAI", model: "a" } },
    ].map((contextUsage) => extended({ contextUsage })),
  ],
  [
    "CONTEXT_COMPACTION",
    [
      { ...compaction, attempts: 11 },
      { ...compaction, fallback: undefined },
      { ...compaction, more: 1 },
    ].map((contextCompaction) => extended({ contextCompaction })),
  ],
  [
    "RUNTIME",
    [
      { ...runtime, occurredAt: "soon" },
      { ...runtime, mode: "OTHER" },
      { ...runtime, more: 1 },
      { ...runtime, nodeId: null },
      { ...runtime, payload: { text: "a".repeat(512_000) } },
    ].map((event) => extended({ runtime: event })),
  ],
])("an invalid update from the runtime fails with %s_INVALID", (code, updates) => {
  // Each broken update gets a `read` of its own; in a shared one the first error would hide
  // whether the others fail.
  for (const broken of updates) expect(() => read([broken])).toThrow(`WORKBENCH_ACP_${code}_INVALID`);
});
