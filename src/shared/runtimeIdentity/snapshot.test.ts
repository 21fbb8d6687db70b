/*
 * Checks the snapshot guard by laying single variations over one valid record.
 */
import { expect, test } from "vitest";
import { isDesktopRuntimeIdentitySnapshot } from "./snapshot.ts";

const id = "0b5a7d1c-9d0e-4a11-8b22-0123456789ab";
/**
 * Holds just the three required fields, so it must pass by itself; the empty case below shows
 * that.
 */
const snapshot = { state: "READY", platform: "macos", processBootId: id };

test("a snapshot with anything that it may not have is refused as a whole", () => {
  const accepted = [
    {},
    { workspaceId: id, readiness: "REVOKED", credentialGeneration: 0, failureCode: "AB" },
    { retryAt: "2026-01-01T00:00:00.000Z", registrationId: undefined },
  ];
  // Each entry spoils one thing, so a case that gets through points to one rule.
  const refused = [
    { credential: "x" },
    { processBootId: undefined },
    { platform: "linux" },
    { workspaceId: "w1" },
    { credentialGeneration: -1 },
    { failureCode: "A" },
    { failureCode: "Ab" },
    { retryAt: "soon" },
  ];
  // The later spread wins, so `processBootId: undefined` overrides the valid id.
  const accepts = (fields: object) => isDesktopRuntimeIdentitySnapshot({ ...snapshot, ...fields });
  expect(accepted.filter((fields) => !accepts(fields))).toEqual([]);
  expect(refused.filter(accepts)).toEqual([]);
});
