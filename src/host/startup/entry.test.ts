/*
 * Checks which system the services are told they run on: an unpackaged build heeds the override,
 * and an unknown name such as plan9 falls back to the default.
 */
import { expect, test } from "vitest";
import { servicePlatform } from "./entry.ts";

test.each([
  [false, "linux", undefined, "darwin"],
  [false, "linux", "win32", "win32"],
  [false, "linux", "plan9", "darwin"],
  [false, "win32", undefined, "win32"],
  [true, "linux", "win32", "linux"],
] as const)("packaged %s on %s with %s, services see %s", (packaged, platform, chosen, expected) => {
  expect(servicePlatform({ packaged, platform }, { CORVANE_DEV_PLATFORM: chosen })).toBe(expected);
});
