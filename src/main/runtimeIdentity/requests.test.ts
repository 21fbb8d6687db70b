import { expect, test, vi } from "vitest";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { createDesktopShell } from "../desktopShell.ts";

test("pages get the checked snapshot, and repair only the current workspace", async () => {
  const state = testSignedInState(["current", "other"]);
  const repair = vi.fn(async () => "repaired");
  const { ipc } = createDesktopShell({
    identity: { status: async () => state } as never,
    runtimeIdentity: { snapshot: () => "unchecked", checkStorage: async () => "checked", repair } as never,
  });
  expect(await ipc.invoke("runtimeIdentity:snapshot")).toBe("checked");
  await expect(ipc.invoke("runtimeIdentity:repair", { workspaceId: "other" })).rejects.toThrow(
    "DESKTOP_RUNTIME_IDENTITY_SCOPE_REQUIRED",
  );
  expect(await ipc.invoke("runtimeIdentity:repair", { workspaceId: "current" })).toBe("repaired");
  expect(repair.mock.calls).toEqual([[state]]);
});
