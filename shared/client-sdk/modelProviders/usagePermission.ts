/*
 * Turns unknown input into usage permissions for models and throws when it breaks their rules. The
 * parser of an affected selection and the reader of a stored setting both go through the same
 * permission parser, so one set of rules holds for all. A model without an entry in the stored
 * setting gets the shared default, while an entry that is there but malformed throws instead of
 * falling back.
 */
import { isCount, isOneOf, isRecord, isUuid, parseJson } from "../validation/values.ts";

export const MODEL_USAGE_SCOPES = ["WORKSPACE", "MEMBERS", "ADMIN_ONLY"] as const;
export const MODEL_USAGE_INTENTS = ["get", "check", "save"] as const;
export type ModelUsageIntent = (typeof MODEL_USAGE_INTENTS)[number];

/** Who may use one model. */
export interface ModelUsagePermission {
  readonly scope: (typeof MODEL_USAGE_SCOPES)[number];
  readonly memberIds: readonly string[];
  readonly version: number;
}

/** What a model has until somebody restricts it. */
export const DEFAULT_MODEL_USAGE_PERMISSION: ModelUsagePermission = {
  scope: "WORKSPACE",
  memberIds: [],
  version: 0,
};

/** The references that a proposed permission affects, less the excluded ones. */
export interface ModelReferenceAffectedSelection {
  readonly permission: ModelUsagePermission;
  readonly excludedReferenceIds: readonly string[];
}

/**
 * Ids are compared in lower case, so one UUID in two letter cases counts as a duplicate. An empty
 * array passes.
 */
const isUuidSet = (value: unknown): value is string[] =>
  Array.isArray(value) &&
  value.every(isUuid) &&
  new Set(value.map((id) => id.toLowerCase())).size === value.length;

export function parseModelUsagePermission(value: unknown): ModelUsagePermission {
  const { scope, memberIds, version } = isRecord(value) ? value : {};
  // Member ids must be there exactly when the scope is "MEMBERS": with no ids that scope gives
  // true !== false and throws, and "WORKSPACE" with one id gives false !== true and throws too. A
  // value that is no record arrives as {} and fails on its scope.
  if (
    !isOneOf(scope, MODEL_USAGE_SCOPES) ||
    !isUuidSet(memberIds) ||
    !isCount(version) ||
    (scope === "MEMBERS") !== memberIds.length > 0
  ) {
    throw new Error("MODEL_USAGE_PERMISSION_INVALID");
  }
  return { scope, memberIds: [...memberIds], version };
}

export function parseModelReferenceAffectedSelection(value: unknown): ModelReferenceAffectedSelection {
  if (!isRecord(value)) throw new Error("MODEL_REFERENCE_SELECTION_INVALID");
  const permission = parseModelUsagePermission(value["permission"]);
  const excluded = value["excludedReferenceIds"];
  if (!isUuidSet(excluded)) throw new Error("MODEL_REFERENCE_SELECTION_INVALID");
  return { permission, excludedReferenceIds: [...excluded] };
}

/** Reads a record's `modelUsagePermissions` setting, a JSON map by model. */
export function storedModelUsagePermission(setting: string | undefined, model: string): ModelUsagePermission {
  const permissions = parseJson(setting ?? "");
  // The own-property check keeps a model called "constructor" from finding an inherited member.
  return isRecord(permissions) && Object.hasOwn(permissions, model)
    ? parseModelUsagePermission(permissions[model])
    : DEFAULT_MODEL_USAGE_PERMISSION;
}
