/*
 * Runs the background hook on fake timers against a request that counts versions, and checks when
 * it advances, rests and stops.
 */
import { renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { useCompanionMemoryBackground } from "./useCompanionMemoryBackground.ts";

const MINUTE = 60_000;

const state = {
  version: "1",
  memoryVersion: 0,
  learningEnabled: true,
  phase: "learning",
  processedSourceCount: 0,
  totalSourceCount: 3,
  pendingSourceCount: 3,
  learnedFactCount: 0,
  failedSourceCount: 0,
  unsupportedSourceCount: 0,
  errorCode: "",
};

test("the companion learns a step at a time, with a model only, and rests when a step brings nothing", async () => {
  vi.useFakeTimers();
  let version = 1;
  const request = vi.fn(async ({ operation }: { readonly operation: string }) => {
    // The version climbs from 1 to 3 and then stands still, which the hook takes as no progress.
    if (operation === "source-sync-advance" && version < 3) version += 1;
    return { ...state, version: String(version) };
  });
  const steps = () => request.mock.calls.filter(([{ operation }]) => operation.endsWith("advance")).length;
  // `loadModels` returns this same array, so a later push makes a model available without a new
  // render.
  const models: string[] = [];
  const source = { key: "t:w:ann", request };
  const loadModels = async () => models;
  localStorage.setItem(
    "brief:profile",
    JSON.stringify({ entries: [{ text: "Likes tea" }], dismissedKeys: [] }),
  );
  const { unmount } = renderHook(() =>
    useCompanionMemoryBackground({ source, locale: "en-US", storageKey: "brief", loadModels }),
  );
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(request.mock.calls[0]?.[0]).toMatchObject({
    operation: "migrate-profile",
    profile: { entries: [{ text: "Likes tea" }] },
  });
  expect(steps()).toBe(0);
  models.push("a model");
  await vi.advanceTimersByTimeAsync(16 * MINUTE);
  // The modelless step at minute 1 rests until minute 16. Advances follow at 16:00, 16:05 and
  // 16:10, and the third brings no new version.
  expect(steps()).toBe(3);
  await vi.advanceTimersByTimeAsync(15 * MINUTE);
  // The next one comes after the rest, at 31:10.
  expect(steps()).toBe(4);
  unmount();
  await vi.advanceTimersByTimeAsync(60 * MINUTE);
  expect(steps()).toBe(4);
  vi.useRealTimers();
});
