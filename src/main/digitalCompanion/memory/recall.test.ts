import { digitalPartnerAvatars } from "@corvane/client-sdk/agents/digitalPartner.ts";
import {
  companionTranscriptRows,
  type CompanionTranscriptRow,
} from "@corvane/client-sdk/digitalCompanion/memory/transcript.ts";
import { expect, test } from "vitest";
import type { CompanionFrame } from "../frame.ts";
import type { CompanionScope } from "../ports.ts";
import type { StoredDigitalCompanion } from "../record.ts";
import { createCompanionRecall } from "./recall.ts";

const record = {
  avatar: digitalPartnerAvatars[0],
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

function recall(
  rows: readonly CompanionTranscriptRow[],
  query: string,
  within?: { readonly sessionId: string; readonly history: readonly { readonly kind: string }[] },
): Promise<string> {
  const memoryTranscript = async (_workspaceId: string, _excluded: unknown, hidden: ReadonlySet<string>) =>
    within && hidden.has(within.sessionId) ? [] : rows;
  const scope = { tenantId: "t", actorId: "a", workspaceId: "w", locale: "en-US", verify: async () => {} };
  const frame = {
    now: () => new Date(),
    scope: async () => scope,
    recallableFacts: async () => [],
    workbench: async () => ({ workbench: { memoryTranscript, history: async () => within?.history } }),
    store: {
      readMarkdown: async () => ({ facts: [], documents: [], documentHits: [], exactIds: [] }),
      searchTranscript: async () => rows,
    },
  } as unknown as CompanionFrame;
  const context = scope as unknown as CompanionScope;
  return createCompanionRecall(frame).runtimeContext(context, { record }, query, within);
}

/** An answered conversation; each message is a minute later than the one before. */
function talk(id: string, at: number, said: readonly string[], answer = "Noted"): CompanionTranscriptRow[] {
  const entries = said.flatMap((text, turn) => [
    { sequence: 2 * turn + 1, at: (at + turn) * 60_000, kind: "user-message", text } as const,
    { sequence: 2 * turn + 2, at: (at + turn) * 60_000, kind: "agent-message", text: answer } as const,
  ]);
  return companionTranscriptRows(id, entries, new Set(), "1");
}

test("what was said after an answer is told with it, and takes the answer away only from what is forgotten", async () => {
  const ask = (later: string) =>
    recall(
      talk("s", 1, ["The Berger offer costs 8,400", later]).slice(0, 1),
      "What does the Berger offer cost?",
    );
  expect(await ask("Make it 7,900")).toContain('"thenUserSaid":["Make it 7,900"]');
  const told = await ask("My yellow bicycle rides well");
  expect(told).toContain("8,400");
  expect(told).not.toContain("bicycle");
});

test("a conversation is told of its own earlier messages only once these are summarised", async () => {
  const rows = talk("s", 1, ["The Berger offer costs 8,400"]);
  const ask = (...kinds: readonly string[]) =>
    recall(rows, "What does the Berger offer cost?", {
      sessionId: "s",
      history: kinds.map((kind) => ({ kind })),
    });
  expect(await ask("user-message")).not.toContain("8,400");
  expect(await ask("user-message", "compaction")).toContain("8,400");
});

test("a date that was changed in another conversation is told, though many speak of the old one in the question's words", async () => {
  const texts = [
    "an invitation to",
    "a poster for",
    "a menu for",
    "a letter about",
    "a song for",
    "a speech at",
  ];
  const earlier = texts.map((text) => `Write ${text} the summer party on June 12`);
  const said = [
    ...earlier,
    "The hall is taken: the party moves to June 19",
    "My yellow bicycle rides to the party",
    "Make it July 3",
  ];
  const rows = said.flatMap((text, at) => talk(`s${at}`, at, [text], "Here it is. ".repeat(100)));
  // Whose party it is, only the answer tells.
  rows.push(...talk("other", said.length, ["The party is on May 2"], "Bo's party, then."));
  const told = await recall(rows.toReversed(), "When is the summer party?");
  expect(told).toContain("June 12");
  expect(told).toContain("moves to June 19");
  expect(told).toContain("Bo's party");
  expect(told).not.toMatch(/bicycle|July 3/);
});
