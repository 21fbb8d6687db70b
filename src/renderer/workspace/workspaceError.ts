/*
 * Maps the codes of failed workspace requests to translation keys. `errorMessage` does the lookup,
 * and the two tables differ in what they say about an unknown failure.
 */
import type { Translate } from "@corvane/localization";
import { errorMessage, type ErrorTable } from "@corvane/product-ui/data/errorMessage.ts";

/**
 * Several codes may share a sentence: a workspace that is out of scope and one that isn't found
 * are both "gone" to the user. A code without a row gets `fallback`.
 */
export const workspaceErrors: ErrorTable = {
  DESKTOP_WORKSPACE_NAME_INVALID: "desktop.workspace.error.name",
  DESKTOP_WORKSPACE_SLUG_INVALID: "desktop.workspace.error.slug",
  WORKSPACE_SLUG_TAKEN: "desktop.workspace.error.slugTaken",
  DESKTOP_WORKSPACE_PREFIX_INVALID: "desktop.workspace.error.prefix",
  DESKTOP_WORKSPACE_DESCRIPTION_INVALID: "desktop.workspace.error.description",
  DESKTOP_WORKSPACE_CONTEXT_INVALID: "desktop.workspace.error.context",
  DESKTOP_WORKSPACE_MANAGE_DENIED: "desktop.workspace.error.manageDenied",
  DESKTOP_WORKSPACE_LAST_OWNER_REQUIRED: "desktop.workspace.error.ownerCannotLeave",
  DESKTOP_WORKSPACE_DELETE_DENIED: "desktop.workspace.error.deleteDenied",
  DESKTOP_WORKSPACE_SCOPE_DENIED: "desktop.workspace.error.gone",
  WORKSPACE_NOT_FOUND: "desktop.workspace.error.gone",
  WORKSPACE_DISABLED: "desktop.workspace.error.disabled",
  WORKSPACE_CREATE_DENIED: "desktop.workspace.error.createDenied",
  WORKSPACE_ROLE_DENIED: "desktop.workspace.error.manageDenied",
  VERSION_CONFLICT: "desktop.workspace.error.changed",
  DESKTOP_RUNTIME_IDENTITY_DRAIN_FAILED: "desktop.workspace.error.busy",
  DESKTOP_HOST_DISCONNECT_FAILED: "desktop.workspace.error.busy",
  fallback: "desktop.workspace.error.operationFailed",
};

/**
 * The spread comes first, so the later `fallback` replaces the general one while the known codes
 * keep their sentences.
 */
export const switchErrors: ErrorTable = { ...workspaceErrors, fallback: "desktop.workspace.switchFailed" };

export const workspaceError = (error: unknown, translate: Translate): string =>
  errorMessage(error, workspaceErrors, translate);
