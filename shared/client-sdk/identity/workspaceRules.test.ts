/*
 * Feeds names to the slug suggestion and the slugs to the prefix, with a fixed ending for
 * predictable results.
 */
import { expect, test } from "vitest";
import { generateWorkspacePrefix, suggestWorkspaceSlug } from "./workspaceRules.ts";

// The 39 x's are cut at 40 characters, right after a hyphen, which then has to go as well.
test.each([
  ["杭州设计团队", "hzsjtd", "HZS"],
  ["Corvane 研发部", "corvane-yfb", "CY"],
  ["  Café Noir & Söhne ", "cafe-noir-sohne", "CNS"],
  ["2026 Roadmap", "2026-roadmap", "ROA"],
  ["家", "j-k7m2p", "JK"],
  ["デザイン", "team-k7m2p", "TK"],
  ["🚀", "team-k7m2p", "TK"],
  ["x".repeat(39) + " y", "x".repeat(39), "XXX"],
  ["123", "123", "WORK"],
  ["Members", "members-k7m2p", "MK"],
])("%s gets a slug and a prefix that the host accepts", (name, slug, prefix) => {
  expect(suggestWorkspaceSlug(name, "k7m2p")).toBe(slug);
  expect(slug).toMatch(/^[a-z0-9]+(?:-[a-z0-9]+)*$/);
  expect(generateWorkspacePrefix(slug)).toBe(prefix);
  expect(prefix).toMatch(/^[A-Z][A-Z0-9]{1,9}$/);
});
