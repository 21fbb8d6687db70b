/*
 * Checks that malformed input is dropped item by item instead of failing the whole list.
 */
import { expect, test } from "vitest";
import {
  normalizeProductPersonalInvitationIds,
  parseProductPersonalInvitations,
} from "./personalInvitations.ts";

const invitation = {
  id: "i1",
  workspaceId: "w1",
  workspaceName: "Design",
  role: "MEMBER",
  expiresAt: "2030-01-01T00:00:00Z",
};

test("a list gives the invitations in it, without what belongs to none", () => {
  // Each entry spoils one field of a valid invitation, so each check is tested alone.
  const broken = [{ id: "a b" }, { workspaceName: " " }, { role: 1 }, { expiresAt: "soon" }];
  expect(
    parseProductPersonalInvitations([
      { ...invitation, inviterName: null, secret: "s" },
      ...broken.map((fields) => ({ ...invitation, ...fields })),
      null,
    ]),
  ).toEqual([invitation]);
});

test("ids are deduplicated, and invalid ones dropped", () => {
  // Trimming comes before deduplication: " b " and "b" become one, in first place.
  expect(normalizeProductPersonalInvitationIds([" b ", "a", "b", "", "a/c"])).toEqual(["b", "a"]);
});
