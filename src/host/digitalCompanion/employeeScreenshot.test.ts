/*
 * Runs captureEmployeeScreenshot against a fake screen whose platform, permission and picture
 * bytes are picked per case, so no real display is touched. The mocks' call records show how far a
 * refused capture got.
 */
import { expect, test, vi } from "vitest";
import { captureEmployeeScreenshot } from "./employeeScreenshot.ts";

const screen = (platform: NodeJS.Platform, permitted: boolean, picture = [1, 2, 3]) => ({
  platform,
  isPermitted: vi.fn<() => Promise<boolean>>(async () => permitted),
  capture: vi.fn<() => Promise<Uint8Array>>(async () => Uint8Array.from(picture)),
});

test("the screen is looked at only where the user has allowed it", async () => {
  const elsewhere = screen("linux", true);
  await expect(captureEmployeeScreenshot(elsewhere)).rejects.toThrow("EMPLOYEE_SCREEN_UNAVAILABLE");
  expect(elsewhere.isPermitted).not.toHaveBeenCalled();
  const refused = screen("darwin", false);
  await expect(captureEmployeeScreenshot(refused)).rejects.toThrow("EMPLOYEE_SCREEN_PERMISSION_REQUIRED");
  expect(refused.capture).not.toHaveBeenCalled();
  await expect(captureEmployeeScreenshot(screen("darwin", true, []))).rejects.toThrow("UNAVAILABLE");
  // The bytes 1, 2, 3 are the bits 000000 010000 001000 000011, in base64 "AQID".
  expect(await captureEmployeeScreenshot(screen("darwin", true))).toEqual({ png: "AQID" });
});
