/*
 * Checks that a failure finds its sentence in whatever form it arrives: an error, a string, an
 * object with a code, or nothing.
 */
import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { workspaceError } from "./workspaceError.ts";

/**
 * Electron wraps an error from the main process like this, so the code has to be found inside a
 * longer message.
 */
const wrapped = (code: string) => `Error invoking remote method 'identity:update-workspace': Error: ${code}`;

test.each([
  [new Error("DESKTOP_WORKSPACE_PREFIX_INVALID"), "desktop.workspace.error.prefix"],
  [new Error(wrapped("WORKSPACE_SLUG_TAKEN")), "desktop.workspace.error.slugTaken"],
  [`Error: ${wrapped("VERSION_CONFLICT")}`, "desktop.workspace.error.changed"],
  [{ code: "DESKTOP_WORKSPACE_DELETE_DENIED" }, "desktop.workspace.error.deleteDenied"],
  [new Error(wrapped("CONTROL_PLANE_UNREACHABLE")), "common.error.networkConnection"],
  [new Error("DESKTOP_WORKSPACE_NAME_INVALID:detail"), "desktop.workspace.error.name"],
  [undefined, "desktop.workspace.error.operationFailed"],
] as const)("%s has its sentence", (failure, key) => {
  // Both sides use the same translator, so the test compares keys and survives rewording.
  const translate = createTranslator("zh-CN");
  expect(workspaceError(failure, translate)).toBe(translate(key));
});
