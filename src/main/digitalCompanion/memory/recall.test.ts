import { digitalPartnerAvatars } from "@corvane/client-sdk/agents/digitalPartner.ts";
import { companionTranscriptRows } from "@corvane/client-sdk/digitalCompanion/memory/transcript.ts";
import { expect, test } from "vitest";
import type { CompanionFrame } from "../frame.ts";
import type { CompanionScope } from "../ports.ts";
import type { StoredDigitalCompanion } from "../record.ts";
import { createCompanionRecall } from "./recall.ts";

test("what was said after an answer is told with it, and takes the answer away only from what is forgotten", async () => {
  const verify = async () => {};
  const scope = {
    tenantId: "t",
    actorId: "a",
    workspaceId: "w",
    locale: "en-US",
    verify,
  } as unknown as CompanionScope;
  const [avatar] = digitalPartnerAvatars;
  const record = {
    avatar,
    mission: "Help",
    name: "Kim",
    personality: "calm",
    archivedSessionIds: [],
    messageReferences: {},
    memories: [
      {
        id: "f",
        sourceSessionId: "other",
        sourceSequence: 1,
        content: "Rides a yellow bicycle",
        status: "active",
        forgotten: true,
      },
    ],
  } as unknown as StoredDigitalCompanion;
  const ask = async (later: string) => {
    const said = ["The Berger offer costs 8,400", later];
    const entries = said.flatMap((text, turn) => [
      { sequence: 2 * turn + 1, at: 1, kind: "user-message", text } as const,
      { sequence: 2 * turn + 2, at: 1, kind: "agent-message", text: "Noted" } as const,
    ]);
    const rows = companionTranscriptRows("s", entries, new Set(), "1");
    const frame = {
      now: () => new Date(),
      scope: async () => scope,
      recallableFacts: async () => [],
      workbench: async () => ({ workbench: { memoryTranscript: async () => rows.slice(0, 1) } }),
      store: {
        readMarkdown: async () => ({ facts: [], documents: [], documentHits: [], exactIds: [] }),
        searchTranscript: async () => rows.slice(0, 1),
      },
    } as unknown as CompanionFrame;
    return createCompanionRecall(frame).runtimeContext(scope, { record }, "What does the Berger offer cost?");
  };
  expect(await ask("Make it 7,900")).toContain('"thenUserSaid":["Make it 7,900"]');
  const told = await ask("My yellow bicycle rides well");
  expect(told).toContain("8,400");
  expect(told).not.toContain("bicycle");
});
