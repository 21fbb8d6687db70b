import { expect, test } from "vitest";
import { isDesktopNotificationOpenRequest } from "./notificationOpen.ts";

const uuid = (version: number) => `0b5a7d1c-9d0e-${version}a11-8b22-0123456789ab`;
const moment = { type: "TODAY_MOMENT", id: uuid(7), nonce: uuid(4), actorId: uuid(4), workspaceId: uuid(4) };

test("a click leads only to a known kind of target with an id of its form", () => {
  const opens = (target: unknown, workspaceSlug = "acme-1") =>
    isDesktopNotificationOpenRequest({ workspaceSlug, target, extra: 1 });
  expect(opens(moment)).toBe(true);
  expect(opens({ ...moment, id: uuid(4) })).toBe(false);
  expect(opens({ ...moment, nonce: undefined })).toBe(false);
  expect(opens({ type: "WORKBENCH_SESSION", id: "session-1" })).toBe(true);
  expect(opens({ type: "WORK_ITEM", id: "session-1" })).toBe(false);
  expect(opens({ type: "WORK_ITEM", id: uuid(4) }, "a".repeat(63))).toBe(true);
  expect(opens({ type: "OTHER", id: uuid(4) })).toBe(false);
  for (const slug of ["a".repeat(64), "-a", "Acme", ""]) {
    expect(opens({ type: "WORK_ITEM", id: uuid(4) }, slug)).toBe(false);
  }
});
