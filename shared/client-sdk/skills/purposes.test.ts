/*
 * Checks that skill descriptions are fitted into one common length budget, and that a workspace
 * skill gives way to the personal one it duplicates.
 */
import { expect, test } from "vitest";
import { skillPurposes, withoutCopies } from "./purposes.ts";

test("all skills' purposes share the room, and only the longest are cut", () => {
  const skill = (name: string, length: number) => ({ name, description: "x".repeat(length) });
  const lengths = (...skills: ReturnType<typeof skill>[]) =>
    skillPurposes(skills).map(({ length }) => length);
  expect(lengths(skill("a", 2000), skill("b", 2000))).toEqual([2003, 2003]);
  // The names take 1,690 of the 12,000 characters and the short purposes 7,600, which leaves 271
  // for each long one. The bound is above 12,000 because the separators aren't budgeted.
  const many = Array.from({ length: 200 }, (_, index) => skill(`skill-${index}`, index < 10 ? 2000 : 40));
  const purposes = skillPurposes(many);
  expect(purposes.join("").length).toBeLessThan(12_500);
  expect(purposes.filter((purpose) => purpose.endsWith("…"))).toHaveLength(10);
  // These names alone take 24,000 characters, so the share is negative and the minimum of 30
  // applies.
  const small = Array.from({ length: 200 }, (_, index) => skill(`${index}`.padEnd(120, "-"), 500));
  expect(skillPurposes(small).every((purpose) => purpose.includes(": xxxxxxxxxx"))).toBe(true);
});

test("a skill that is in both libraries counts once, as the user's own", () => {
  const skill = (id: string, layer: string, name: string, sourceMarketSkillId?: string) => ({
    id,
    layer,
    name,
    sourceMarketSkillId,
  });
  const skills = [
    skill("1", "personal", "Francs"),
    skill("2", "personal", "my-offers", "B"),
    skill("a", "workspace", "francs"),
    skill("b", "workspace", "offers"),
    skill("c", "workspace", "minutes"),
    skill("d", "assigned", "francs"),
  ];
  // "a" goes by its name in another case, "b" by its source id; "d" stays, as its layer isn't the
  // workspace's.
  expect(withoutCopies(skills).map(({ id }) => id)).toEqual(["1", "2", "c", "d"]);
});
