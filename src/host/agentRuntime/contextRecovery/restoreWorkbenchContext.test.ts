/*
 * Runs restoreWorkbenchContext on real temporary folders and looks at the session id it gives and
 * the logs it leaves. setUp makes a separate home, legacy root and claim root for each call, and
 * the small builders make history entries and log lines. Their times are plain milliseconds since
 * the epoch, so a test decides by two numbers whether a log event came before or after a request.
 * A log has to be placed before restore is called; events() then reads the rebuilt one back.
 */
import { createHash } from "node:crypto";
import { mkdir, readdir, readFile, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { workbenchOwnerKey } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { expect, test } from "vitest";
import { conversation } from "../../../shared/testing/conversations.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { claimRootLegacySession } from "../../workbench/store/legacy/claims.ts";
import { restoreWorkbenchContext } from "./restoreWorkbenchContext.ts";
import { runtimePath } from "./runtimeLogs.ts";

const REQUIRED = "WORKBENCH_CONTEXT_RECOVERY_REQUIRED";
const owner = { tenantId: "t1", workspaceId: "w1", actorId: "a1" };

/**
 * Names agent-1 as the agent session, the same id under which log() and created() write, so a
 * restore finds such a log unless a test says otherwise.
 */
const session = (fields: Partial<StoredWorkbenchSession>) =>
  conversation({ ownerScope: owner, agenticSessionId: "agent-1", ...fields });

/**
 * The sequence gives the place in the history, while the time is what gets compared with the
 * events of a log.
 */
const asked = (sequence: number, at: number, text = "做周报"): StructuredHistoryEntry => ({
  sequence,
  at,
  kind: "user-message",
  text,
});
const answered = (sequence: number, at: number): StructuredHistoryEntry => ({
  sequence,
  at,
  kind: "agent-message",
  text: "好的",
});

const event = (type: string, at: number, data: object = {}) =>
  `${JSON.stringify({ type, at: new Date(at).toISOString(), data })}\n`;
/**
 * The opening line isn't a task, so its time 0 doesn't make a log look as if it reached back to
 * the start.
 */
const created = (id = "agent-1", cwd = "/work") => event("session.created", 0, { sessionId: id, cwd });

async function setUp() {
  const home = await temporaryFolder();
  // Lies outside the home, so a log placed here can be reached only through the legacy roots.
  const legacy = path.join(await temporaryFolder(), "sessions");
  const claims = await temporaryFolder();
  const sessions = path.join(home, "sessions");
  const place = async (file: string, text: string) => {
    await mkdir(path.dirname(file), { recursive: true });
    await writeFile(file, text);
  };
  return {
    home,
    legacy,
    claims,
    sessions,
    place,
    // Writes to the very place where a conversation in /work expects its log; elsewhere the log
    // would be found but not used.
    log: (text: string) => place(runtimePath(sessions, "/work", "agent-1"), text),
    restore: (restored: StoredWorkbenchSession) =>
      restoreWorkbenchContext({
        session: restored,
        owner,
        privateHome: home,
        legacySessionRoots: [legacy],
        legacyClaimRoots: [claims],
      }),
    // Reads only logs of conversations in /work. The last newline is trimmed because the split
    // would otherwise end in an empty string, which JSON.parse refuses.
    events: async (id: string): Promise<ValueRecord[]> =>
      (await readFile(runtimePath(sessions, "/work", id), "utf8"))
        .trimEnd()
        .split("\n")
        .map((line) => JSON.parse(line) as ValueRecord),
  };
}

test("a log that covers the conversation is bound to it, and to nobody else", async () => {
  const { restore, log } = await setUp();
  // The last line has no newline and is dropped as torn, though it isn't valid JSON. The turn at
  // 100 comes before the answer at 110 and after the request at 90, so both the start and the last
  // request are covered.
  await log(created() + event("turn.started", 100) + `{"torn":`);
  const history = [asked(1, 90), answered(2, 110)];
  expect(await restore(session({ history }))).toBe("agent-1");
  // The second call meets the binding that the first one has left, and must accept it.
  expect(await restore(session({ history }))).toBe("agent-1");
  // The owner is the same, but the log is bound to the first conversation by now.
  await expect(restore(session({ id: "another", history }))).rejects.toThrow("WORKBENCH_OWNER_SCOPE_DENIED");
  // Here the conversation itself names another actor than the one who restores it.
  const foreign = session({ ownerScope: { ...owner, actorId: "a2" }, history });
  await expect(restore(foreign)).rejects.toThrow("WORKBENCH_OWNER_SCOPE_DENIED");
});

test("a conversation without a log gets one that holds what was said, the same each time", async () => {
  const { restore, events } = await setUp();
  const file = { id: "f", mediaType: "text/plain", size: 1 };
  const actor = { id: "x", name: "小李", type: "AGENT" } as const;
  const tool = { id: "t", title: "Ask", kind: "other", status: "completed" } as const;
  const plan = (content: string) => [{ content, priority: "low", status: "pending" }] as const;
  const history: StructuredHistoryEntry[] = [
    {
      ...asked(1, 10),
      attachments: [
        { ...file, name: "a.txt" },
        { ...file, name: "b.txt" },
      ],
    } as StructuredHistoryEntry,
    { ...answered(2, 20), actor },
    { sequence: 3, at: 30, kind: "thought", text: "…" },
    { sequence: 4, at: 40, kind: "plan", entries: plan("first") },
    { sequence: 5, at: 50, kind: "plan", entries: plan("last") },
    { sequence: 6, at: 60, kind: "tool", toolCall: { ...tool, awaitingUserInput: true, input: { q: 1 } } },
  ];
  // No log was placed for agent-1, so there is nothing to load and the memory comes from the
  // history.
  const stored = session({ history });
  const id = await restore(stored);
  expect(id).toMatch(/^recovered-[0-9a-f]{48}$/);
  expect(await restore(stored)).toBe(id);
  // A conversation that already points to its rebuilt log keeps it: the log is marked as recovered
  // through sequence 6, which is past the last request at 1.
  expect(await restore({ ...stored, agenticSessionId: id })).toBe(id);

  const [first, recovered, ...rest] = await events(id);
  expect(first).toMatchObject({ type: "session.created", data: { sessionId: id, cwd: "/work" } });
  // The time is the conversation's last update, 2 milliseconds after the epoch in the fixture. The
  // digest leaves out the thought, and sequence 6 is that of the last entry kept.
  expect(recovered).toEqual({
    type: "workbench.context.recovered",
    at: "1970-01-01T00:00:00.002Z",
    data: {
      version: 1,
      workbenchSessionId: "s1",
      ownerKey: workbenchOwnerKey(owner),
      sourceSessionId: "agent-1",
      sourceSha256: createHash("sha256")
        .update(JSON.stringify(history.filter(({ kind }) => kind !== "thought")))
        .digest("hex"),
      throughSequence: 6,
    },
  });
  const task = "做周报\n历史附件名称（须重新核对可用性）：a.txt、b.txt";
  // The three pieces of evidence are the two plans and the tool call. The thought has no line.
  expect(rest.map(({ type }) => type)).toEqual([
    "turn.started",
    "turn.finished",
    ...Array<string>(3).fill("workbench.history.evidence"),
    "conversation.compacted",
    "workbench.context.recovery_ready",
  ]);
  expect(rest[0]?.data).toEqual({ task, recoverySourceSequence: 1 });
  expect(rest[1]?.data).toEqual({ message: "好的", participant: actor, recoverySourceSequence: 2 });
  // The compaction is the last line but one, before the closing hash. A dot doesn't match a
  // newline, so the pattern also fixes the summary at four lines, the last of them with the newer
  // plan. Two messages and the open question are retained, while the plans appear only in the
  // summary.
  expect(rest.at(-2)?.data).toEqual({
    summary: expect.stringMatching(
      /^原运行时.*\n历史助手.*\n.*已脱敏.*\n最后保存的计划（状态可能过时）：.*last.*$/,
    ),
    retainedHistory: [
      `User: ${task}`,
      "Assistant: @小李 [AGENT:x]: 好的",
      `Assistant: 请用户补充以下信息后继续：{"q":1}`,
    ],
    retainedObservations: [],
    retainedObservationSteps: [],
  });
});

test("what was pasted, and what was stopped, is known as such after a recovery, too", async () => {
  const { restore, events } = await setUp();
  // The stop at sequence 2 marks message 1 as stopped and message 3 as the one that follows a
  // stop.
  const history: StructuredHistoryEntry[] = [
    { ...asked(1, 10, "Answer this: Dear Ann"), userText: "Answer this:" } as StructuredHistoryEntry,
    { sequence: 2, at: 20, kind: "user-stopped", elapsedMillis: 5 },
    asked(3, 30),
  ];
  const all = await events(await restore(session({ history })));
  expect(all.flatMap(({ type, data }) => (type === "turn.started" ? data : []))).toEqual([
    { task: "Answer this: Dear Ann", userText: "Answer this:", recoverySourceSequence: 1 },
    { task: "做周报", followsStop: true, recoverySourceSequence: 3 },
  ]);
  // Only the first message carries the note; the request after the stop stands as it was said.
  expect(all.at(-2)?.["data"]).toMatchObject({
    retainedHistory: [
      expect.stringMatching(/^User: Answer this: Dear Ann\n.*no longer wanted/),
      "User: 做周报",
    ],
  });
});

// The message id makes the third entry a correction, so it becomes turn.steered and not a new
// order. The commentary before it ends its turn with a stop reason, which leaves the first order
// open.
test("an order that was interrupted stays open behind its correction after a recovery, too", async () => {
  const { restore, events } = await setUp();
  const history = [
    asked(1, 10, "Write to Zhao"),
    { ...answered(2, 20), messagePhase: "commentary" },
    { ...asked(3, 30, "No, to Meier"), messageId: "workbench:steer:1" },
  ] as StructuredHistoryEntry[];
  // Skips the opening line and the mark of the rebuild, and takes the three events of the history.
  const turns = (await events(await restore(session({ history })))).slice(2, 5);
  expect(turns).toMatchObject([
    { type: "turn.started", data: { task: "Write to Zhao" } },
    { type: "turn.finished", data: { stopReason: "error" } },
    { type: "turn.steered", data: { task: "No, to Meier" } },
  ]);
});

// The last column counts the turn events in the rebuilt log. In the first case the log starts at
// 100, after the answer at 20; in the second its last turn at 5 is older than the request at 10.
// In the third, the request at 40 is newer than the reset at 25, and the history is cut at the
// last request before that reset, sequence 3, so entries 3, 4 and 5 remain.
test.each([
  ["began after the first answer", event("turn.started", 100), [asked(1, 10), answered(2, 20)], 2],
  ["never heard the last request", event("turn.started", 5), [asked(1, 10)], 1],
  [
    "was told to forget",
    event("turn.started", 5) + event("conversation.context_reset", 25),
    [asked(1, 10), answered(2, 15), asked(3, 20), answered(4, 30), asked(5, 40)],
    3,
  ],
])("an agent that %s gets its context rebuilt", async (_, text, history, messages) => {
  const { restore, log, events } = await setUp();
  await log(created() + text);
  const id = await restore(session({ history }));
  const kept = (await events(id)).filter(({ type }) => String(type).startsWith("turn."));
  expect(kept).toHaveLength(messages);
});

// The turn at 100 covers the request at 90, so the changed directory is the only reason for the
// rebuild.
test("in another directory, where the agent wouldn't find its log, its context is rebuilt", async () => {
  const { restore, log, sessions } = await setUp();
  await log(created() + event("turn.started", 100));
  const id = await restore(session({ directory: "/moved", history: [asked(1, 90)] }));
  expect(await readFile(runtimePath(sessions, "/moved", id), "utf8")).toContain("做周报");
});

test("a log of an older release is taken over by whoever has claimed its conversation", async () => {
  const { restore, legacy, claims, sessions, place } = await setUp();
  const text = created() + event("task.started", 5);
  await place(path.join(legacy, "bucket/agent-1.jsonl"), text);
  await place(path.join(legacy, "bucket/outputs/agent-1/sub/report.md"), "# 周报");
  const stored = session({ history: [asked(1, 4), answered(2, 6)] });
  // Without a claim the old log isn't even looked at, and the history is used instead.
  expect(await restore(stored)).toMatch(/^recovered-/);

  claimRootLegacySession(claims, stored.id, owner, () => undefined);
  // The stored conversation still names agent-1, and the task at 5 lies between the request at 4
  // and the answer at 6, so the claimed log now covers it.
  expect(await restore(stored)).toBe("agent-1");
  const own = runtimePath(sessions, "/work", "agent-1");
  // The log is copied byte for byte, and the outputs go to the folder beside the new one.
  expect(await readFile(own, "utf8")).toBe(text);
  expect(await readFile(path.join(own, "../outputs/agent-1/sub/report.md"), "utf8")).toBe("# 周报");
});

// Cutting the newline off the only line leaves a log without any complete line, so no session ever
// begins. The last case announces a rebuild but lacks the closing line with the hash.
test.each([
  ["not a log", "no\n"],
  ["of another session", created("agent-2")],
  ["torn from the start", created().trimEnd()],
  ["said to be whole without being rebuilt", created() + event("workbench.context.recovery_ready", 0)],
  [
    "rebuilt in part",
    created() +
      event("workbench.context.recovered", 0, {
        workbenchSessionId: "s1",
        ownerKey: workbenchOwnerKey(owner),
        throughSequence: 1,
      }),
  ],
])("a log that is %s is refused", async (_, text) => {
  const { restore, log } = await setUp();
  await log(text);
  // The history has a message and could be retold, yet a damaged log isn't quietly replaced by it.
  await expect(restore(session({ history: [asked(1, 1)] }))).rejects.toThrow(REQUIRED);
});

test("links, doubles and conversations without a word are refused, and leave nothing behind", async () => {
  const { restore, home, sessions, place, log } = await setUp();
  await expect(restore(session({ history: [] }))).rejects.toThrow(REQUIRED);
  const history = [asked(1, 1)];
  const id = await restore(session({ history }));
  const names = await readdir(path.dirname(runtimePath(sessions, "/work", id)));
  // Just the log and its binding remain; the pending file that was written first is gone.
  expect(names.toSorted()).toEqual([`${id}.jsonl`, `${id}.jsonl.workbench-binding.json`]);

  await log(created());
  // The same session id now has two logs under one root, and neither is preferred.
  await place(path.join(sessions, "agent-1.jsonl"), created());
  await expect(restore(session({ history }))).rejects.toThrow(REQUIRED);

  const linked = await setUp();
  // The link leads to a real folder and is refused all the same.
  await symlink(home, linked.sessions);
  await expect(linked.restore(session({ history }))).rejects.toThrow(REQUIRED);
});
