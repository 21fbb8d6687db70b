/*
 * Checks which facts reach the partner's context when many noticed habits compete with a few
 * explicit wishes. It builds both kinds, lets newer facts replace two of the wishes, and looks for
 * their texts in the finished context.
 */
import { digitalPartnerAvatars } from "@corvane/client-sdk/agents/digitalPartner.ts";
import type { DigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import { createPartnerRuntimeContext } from "@corvane/client-sdk/digitalCompanion/partnerContext.ts";
import { expect, test } from "vitest";
import { answersTo, factsToTell } from "./chosenFacts.ts";

/**
 * Fixed, so that ages do not depend on the day of the run.
 */
const NOW = new Date("2026-05-04T08:00:00.000Z");

/** `day` is the one on which it was said. */
const memory = (id: string, content: string, day: number, rest: Partial<DigitalCompanionMemory> = {}) => {
  // Day 40 is `NOW`; day 1 lies 39 days before it, on 26 March 2026.
  const at = new Date(NOW.getTime() + (day - 40) * 86_400_000).toISOString();
  const times = { learnedAt: at, updatedAt: at, lastConfirmedAt: at };
  const noticed = { source: "model", status: "active", kind: "preference", confidence: 0.9 } as const;
  return {
    id,
    content,
    summary: content,
    pinned: false,
    ...noticed,
    ...times,
    ...rest,
  } as DigitalCompanionMemory;
};

test("after a month of habits, all that was asked for is told, each with what has been said against it since", async () => {
  // Overrides the noticed defaults, as `rest` is spread last.
  const wish = { source: "explicit", confidence: 1, kind: "context" } as const;
  const wishes = Array.from({ length: 10 }, (_, index) =>
    memory(
      `wish-${index}-4f0c-4b60-9a51-0305e82c3301`,
      `Wish ${index}: offers name our partner in district ${index}, with phone and mail`,
      1,
      wish,
    ),
  );
  // The first two wishes are replaced below: one stays among the facts, the other is forgotten.
  const [changed, forgotten, ...others] = wishes as [DigitalCompanionMemory, DigitalCompanionMemory];
  const newer = memory("newer", "Offers name nobody in district 0 any more", 3, {
    kind: "context",
    replaces: true,
  });
  const anew = memory("anew", "The partner in district 1 has a new phone", 4, {
    kind: "context",
    replaces: true,
  });
  const habits = Array.from({ length: 60 }, (_, index) =>
    memory(
      `habit-${index}-4f0c-4b60-9a51-0305e82c3301`,
      `Likes blue slides with a summary for customer ${index}`,
      10,
    ),
  );
  const facts = [...habits, anew, newer, { ...changed, supersededById: "newer" }, ...others];
  // The forgotten wish appears only here, not among the 71 facts to choose from.
  const memories = [...facts, { ...forgotten, forgotten: true as const, supersededById: "anew" }];
  const answers = await answersTo(facts, "Make slides for a customer", NOW);
  expect(answers).toHaveLength(8);
  const [avatar] = digitalPartnerAvatars;
  const told = createPartnerRuntimeContext(
    { avatar, mission: "Help me with offers and customers", name: "Kim", personality: "calm" },
    { memories: await factsToTell(answers, facts, memories, NOW), prompt: "", now: NOW },
  );
  // Ten facts must be told although only eight answers were chosen.
  const missing = [newer, anew, ...others].filter(({ content }) => !told.includes(content));
  expect(missing).toEqual([]);
  const places = [newer, changed].map(({ content }) => told.indexOf(content));
  // The replaced wish may be missing; if it is told, the newer fact must come first.
  expect(places[1] === -1 || Number(places[0]) < Number(places[1])).toBe(true);
  // The wishes must not crowd out the habits altogether.
  expect(told).toContain("blue slides");
});
