/*
 * Runs the disabled service behind the real gateway and desktop shell, against a test control
 * plane. The steps build on each other: the first workspace must be current for the file and batch
 * calls, and entering the second one at the end changes the context key and shuts the first out.
 */
import { expect, test } from "vitest";
import { createDesktopShell } from "../desktopShell.ts";
import { testDesktops } from "../identity/auth/testing/desktops.ts";
import { createDisabledDesensitizationService } from "./disabledService.ts";
import * as gateway from "./gateway.ts";

test("redaction is off alike for services, pages and the control plane", async () => {
  const { client, plane, signedIn } = await testDesktops();
  const identity = await signedIn("ann@example.com");
  const enter = async (slug: string) => {
    const state = await identity.createWorkspace({ name: slug, slug, workItemPrefix: "AB" });
    return state.authenticated ? state.currentWorkspaceId! : "";
  };
  const workspaceId = await enter("first");
  const desensitization = createDisabledDesensitizationService(client, identity, plane.baseUrl());
  gateway.configureDesensitizationPreparation(desensitization);
  const { ipc } = createDesktopShell({ identity, desensitization });
  // The first workspace's id stays bound here, which the last assertion relies on.
  const invoke = (action: string, payload: object) =>
    ipc.invoke(`productSettings:desensitization-${action}`, { workspaceId, ...payload });

  const file = { fileName: "a.txt", mediaType: "text/plain", bytes: new Uint8Array([1]) };
  // A source package needs at least two inputs, hence the copy. `toBe` shows that the very same
  // object comes back.
  expect(await gateway.prepareDevelopmentSourceFiles(workspaceId, "task:1", [file, { ...file }])).toBe(file);
  expect(await gateway.canStreamUnmodifiedAttachment(workspaceId)).toBe(true);
  await expect(gateway.prepareDesensitizationFiles(workspaceId, [file], true)).rejects.toThrow(
    "TENANT_DISABLED",
  );

  const batch = { purpose: "upload", totalFiles: 1 };
  expect(await invoke("begin-file-batch", batch)).toBeUndefined();
  // `toThrow` looks for a substring, so the code's prefix can be left out.
  await expect(invoke("begin-file-batch", { ...batch, enabled: true })).rejects.toThrow("TENANT_DISABLED");
  expect(
    await invoke("governance", { request: { operation: "resolve", contextId: "task:1" } }),
  ).toMatchObject({
    preference: { enabled: false },
  });

  const key = await gateway.desensitizationContextKey();
  await enter("second");
  expect(await gateway.desensitizationContextKey()).not.toBe(key);
  // Demands no redaction, so only the stale workspace can cause this failure.
  await expect(invoke("begin-file-batch", batch)).rejects.toThrow("DESENSITIZATION_SCOPE_DENIED");
});
