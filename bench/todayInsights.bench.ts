/**
 * The insights of a conversation of 1,000 turns, which the home page reads each time it opens: how long the host is
 * held up, the first time and when nothing has changed.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { createInsightStore } from "../src/host/todayHome/insightStore.ts";
import { SqliteJsonlWorkbenchSessionStore } from "../src/host/workbench/store/workbenchSessionStore.ts";
import { runWithWorkbenchAccess } from "../src/main/identity/ownerAccess.ts";
import { createDesktopTodayInsightsService } from "../src/main/todayHome/insights.ts";
import { DesktopWorkbench } from "../src/main/workbench/desktopWorkbench.ts";
import { createFakeRuntime } from "../src/main/workbench/testing/fakeRuntime.ts";
import { conversation } from "../src/shared/testing/conversations.ts";
import { median, report } from "./report.ts";
import { longestTurn, timed } from "./support/longestTurn.ts";

const TURNS = 1000;
const ROUNDS = 5;
const MAX_TASK_MS = 50;

/**
 * Four ids in the form of UUIDs that differ in the last digit alone.
 */
const [tenantId, actorId, workspaceId, id] = [1, 2, 3, 4].map(
  (digit) => `00000000-0000-4000-8000-00000000000${digit}`,
) as [string, string, string, string];
const ownerScope = { tenantId, actorId, workspaceId };

const ANSWER = [
  "## 结论\n\n区域活动**先按移到二季度**算，一季度支出会少 64 万元。",
  "- 财务要求周五 17:00 之前提交预算表\n- 华东、华南两场都改到四月",
  "Nothing else changes for the team, and the plans stay as they were agreed on in March.",
].join("\n\n");

/**
 * Five entries a turn: a question, three finished tool calls and a final answer. The turn's number
 * stands before each of the four copies of the answer, so no two turns have the same text.
 */
function* entriesOf(turn: number): Generator<object> {
  yield { kind: "user-message", messageId: `u${turn}`, text: `第 ${turn} 个问题：区域活动怎么安排？` };
  for (let call = 0; call < 3; call += 1) {
    const toolCall = { id: `${turn}-${call}`, title: "Read the plan", kind: "read", status: "completed" };
    yield { kind: "tool", toolCall: { ...toolCall, output: "one line of the plan\n".repeat(20) } };
  }
  const text = `${turn}. ${ANSWER}\n\n`.repeat(4);
  yield { kind: "agent-message", messageId: `a${turn}`, messagePhase: "final_answer", text };
}

/**
 * 5,000 entries in all, numbered from 1 without gaps. The question of turn 2 is at 10, so it has
 * sequence 11 and a time 10 ms after the first.
 */
const history = Array.from({ length: TURNS }, (_, turn) => [...entriesOf(turn)])
  .flat()
  .map(
    (entry, at) => ({ ...entry, sequence: at + 1, at: Date.UTC(2026, 0, 1) + at }) as StructuredHistoryEntry,
  );

const folder = mkdtempSync(path.join(tmpdir(), "corvane-insights-"));
const sessions = new SqliteJsonlWorkbenchSessionStore(path.join(folder, "sessions"));
// Saved once and only read from then on, so every round works on the same history.
await sessions.save(conversation({ id, workspaceId, ownerScope, state: "completed", history }));

const directories = {
  authorizeDirectory: async (directory: string) => directory,
  approve() {},
  async forgetProject() {},
};
/**
 * Read when open() is called, so each round sets it first.
 */
let root = "";
/**
 * Builds a new workbench, insight store and service. Only the session store is shared between
 * rounds.
 */
const open = () => {
  const workbench = new DesktopWorkbench(createFakeRuntime().cli, directories, sessions);
  return createDesktopTodayInsightsService({
    identity: {
      // Answers with the owner's own ids, so the benchmark needs no control plane to grant access.
      authorizeAgentWorkspace: async () => ({ tenantId, actorId, bearer: "", currentRole: "MEMBER" }),
    },
    companion: async () => ({
      todayInsightHistory: (_workspaceId, sessionId) => workbench.history(sessionId),
    }),
    store: createInsightStore(root),
  });
};

const [first, again, times]: number[][] = [[], [], []];
for (let round = 0; round < ROUNDS; round += 1) {
  // A folder of its own leaves the round without stored insights, so its first read has to work
  // them all out.
  root = path.join(folder, `insights-${round}`);
  const service = open();
  // The read runs in the owner's access context. One batch is expected for each turn, and any
  // other number stops the benchmark, so that an incomplete read can't pass for a fast one.
  const read = async () => {
    const { length } = await runWithWorkbenchAccess({ owner: ownerScope, loginSessionId: "login" }, () =>
      service.latest(workspaceId, id, "zh-CN"),
    );
    if (length !== TURNS) throw new Error(`${length} batches`);
  };
  // The order matters: the first read meets an empty store, and the two after it use the same
  // service with nothing changed.
  first?.push(await longestTurn(read));
  again?.push(await longestTurn(read));
  // Elapsed time of the whole read, waiting included, where the two above take the longest single
  // turn in processor time.
  times?.push(await timed(read));
}
report("the host held up by the first insights of 1,000 turns", median(first ?? []), "ms", MAX_TASK_MS);
report("the host held up by reading them again", median(again ?? []), "ms", MAX_TASK_MS);
report("all of it, when nothing has changed", median(times ?? []), "ms", 500);
// The store is closed before the folder that holds its files is removed.
await sessions.close();
rmSync(folder, { recursive: true });
