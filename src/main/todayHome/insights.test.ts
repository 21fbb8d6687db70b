/*
 * Runs the insights service on a real store in a temporary folder, with a fixed identity and
 * clock. The history is a plain array that the tests extend or edit between calls, and the points
 * returned afterwards show which batches were kept, made again or imported from an older file.
 */
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { expect, test } from "vitest";
import { createInsightStore } from "../../host/todayHome/insightStore.ts";
import { temporaryFolder } from "../../host/testing/temporaryFolder.ts";
import { createDesktopTodayInsightsService } from "./insights.ts";

/**
 * Four different UUIDs, ending in 1 to 4, because the service refuses a scope with any other kind
 * of id.
 */
const [tenantId, actorId, workspaceId, sessionId] = [1, 2, 3, 4].map(
  (digit) => `00000000-0000-4000-8000-00000000000${digit}`,
) as [string, string, string, string];

async function setUp() {
  const history: StructuredHistoryEntry[] = [];
  const root = await temporaryFolder();
  const service = createDesktopTodayInsightsService({
    identity: {
      authorizeAgentWorkspace: async () => ({ tenantId, actorId, bearer: "", currentRole: "MEMBER" }),
    },
    // Hands out the same array each time, so later changes reach the next call.
    companion: async () => ({ todayInsightHistory: async () => history }),
    store: createInsightStore(root),
    now: () => Date.parse("2026-05-04T08:00:00Z"),
  });
  // Sequences start at 1, so history[2] has sequence 3. `more` is spread last and can override the
  // time 0.
  const say = (kind: "user-message" | "agent-message", text: string, more = {}) =>
    history.push({ kind, text, sequence: history.length + 1, at: 0, ...more });
  // One inner list for each batch, newest answer first.
  const texts = async () =>
    (await service.latest(workspaceId, sessionId, "zh-CN")).map(({ insights }) =>
      insights.map(({ text }) => text),
    );
  return { history, root, service, say, texts };
}

test("each answer's points lead to the messages that say them, and change with them", async () => {
  const { history, service, say, texts } = await setUp();
  say("user-message", "区域活动怎么安排？");
  // Commentary takes sequence 2 but is no answer, so it never gets a batch.
  say("agent-message", "我先看看预算。下一步再说。", { messagePhase: "commentary" });
  say(
    "agent-message",
    "## 安排\n\n两场都可以。\n\n- 区域活动**先按移到二季度**算\n- 财务要求周五 17:00 之前提交预算表\n\n| 一季度 | 246 万元 |\n\n```\n决定 = 1\n```\n要我起草答复吗？",
    { at: Date.parse("2026-05-01T00:00:00Z") },
  );
  const batch = await service.generate(workspaceId, sessionId, "zh-CN");
  // The answer's own time is used, not the fixed clock.
  expect(batch).toMatchObject({ throughSequence: 3, generatedAt: "2026-05-01T00:00:00.000Z" });
  // Only the two list items become points, without their bold marks. Heading, plain sentence,
  // table row, code and closing question give none.
  expect(batch.insights).toEqual([
    { kind: "decision", text: "区域活动先按移到二季度算", sequence: 3 },
    { kind: "deadline", text: "财务要求周五 17:00 之前提交预算表", sequence: 3 },
  ]);
  say("user-message", "把晚报改到六点");
  // The last message is now the user's, so there is nothing to make points from.
  await expect(service.generate(workspaceId, sessionId, "zh-CN")).rejects.toThrow("TODAY_INSIGHT_NO_ANSWER");
  say("agent-message", "晚报改为每天 18:00。");
  // The new answer yields no points but still has a batch, which comes first.
  expect(await texts()).toEqual([[], batch.insights.map(({ text }) => text)]);

  const answer = history[2] as Extract<StructuredHistoryEntry, { kind: "agent-message" }>;
  // The sequence stays 3, so the changed text replaces that batch instead of adding one.
  history[2] = { ...answer, text: "活动改到三季度。" };
  expect(await texts()).toEqual([[], ["活动改到三季度。"]]);
});

test("insights of an earlier release stay until their answer changes", async () => {
  const { root, say, texts } = await setUp();
  const folder = path.join(root, tenantId, actorId, workspaceId, sessionId);
  await mkdir(folder, { recursive: true });
  const old = (throughSequence: number, locale: string) => ({
    version: 1,
    batch: {
      status: "GENERATED",
      sessionId,
      locale,
      throughSequence,
      generatedAt: "2025-01-01T00:00:00Z",
      insights: [{ kind: "theme", text: "旧的要点", sequence: 1 }],
    },
  });
  // The file name says zh-CN but the batch inside says en-US, so it is not imported.
  await writeFile(path.join(folder, "zh-CN.json"), JSON.stringify(old(99, "en-US")));
  say("user-message", "你好");
  say("agent-message", "会议改到周三。");
  expect(await texts()).toEqual([["会议改到周三。"]]);
  // No message has sequence 99, so nothing replaces this batch, and it sorts before the answer
  // with sequence 2.
  await writeFile(path.join(folder, "zh-CN.json"), JSON.stringify(old(99, "zh-CN")));
  expect(await texts()).toEqual([["旧的要点"], ["会议改到周三。"]]);
  // A broken file is passed over; the two batches already stored remain.
  await writeFile(path.join(folder, "zh-CN.json"), "{");
  expect(await texts()).toHaveLength(2);
});
