/*
 * Checks that a profile is read back only while it is a regular file closed to other users, and
 * that writing puts a new file in place of one that fails this. The steps build on each other in
 * one temporary working directory, since the profile's name is relative to it.
 */
import { randomUUID } from "node:crypto";
import { chmodSync, readFileSync, renameSync, symlinkSync } from "node:fs";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "../../../src/host/testing/temporaryFolder.ts";
import { readProfile, writeProfile } from "./profile.ts";

test("a profile that others can read, or that lies elsewhere, doesn't count and is replaced", async () => {
  const before = process.cwd();
  process.chdir(await temporaryFolder());
  onTestFinished(() => process.chdir(before));
  const id = randomUUID();
  const place = { runnerId: id, serverUrl: "https://api.example", tenantId: id, workspaceId: id };
  const identity = { machineInstallationId: id, processBootId: id, privateKey: "key" };
  const profile = { schemaVersion: 1, ...place, desktopManaged: true, ...identity } as const;

  writeProfile(profile);
  expect(readProfile()).toEqual(profile);
  // Group and others may now read: 0o644 & 0o077 is 0o044, not zero.
  chmodSync("device.json", 0o644);
  expect(readProfile()).toBeUndefined();
  writeProfile(profile);
  expect(readProfile()).toEqual(profile);
  renameSync("device.json", "elsewhere");
  symlinkSync("elsewhere", "device.json");
  expect(readProfile()).toBeUndefined();
  writeProfile({ ...profile, privateKey: "other" });
  expect(readProfile()?.privateKey).toBe("other");
  // The rename has replaced the link itself, so the file it led to keeps the former key.
  expect(readFileSync("elsewhere", "utf8")).not.toContain("other");
});
