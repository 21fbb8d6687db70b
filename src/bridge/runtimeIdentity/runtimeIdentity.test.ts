/*
 * Checks the guard between host and page: an exact snapshot passes, while one with an extra field
 * makes the call fail.
 */
import { expect, test, vi } from "vitest";
import { runtimeIdentityBridge } from "./runtimeIdentity.ts";

test("a snapshot that carries anything more never reaches the page", async () => {
  const snapshot = { state: "STOPPED", platform: "macos", processBootId: crypto.randomUUID() };
  const invoke = vi
    .fn()
    .mockResolvedValueOnce(snapshot)
    .mockResolvedValue({ ...snapshot, credential: "secret" });
  // Creating the bridge calls no subscribe, so this context can do without one.
  const bridge = runtimeIdentityBridge.create({ frame: { invoke } } as never);
  expect(await bridge.snapshot()).toEqual(snapshot);
  await expect(bridge.repair("w1")).rejects.toThrow("IPC_RESPONSE_INVALID");
  expect(invoke).toHaveBeenLastCalledWith("runtimeIdentity:repair", { workspaceId: "w1" });
});
