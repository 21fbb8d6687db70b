import { operation } from "../operation.ts";

export interface BuiltinSkillPreferencesRecord {
  readonly version: number;
  readonly disabledRuntimeNames: readonly string[];
  readonly pinnedSkillKeys?: readonly string[];
}

export const builtinSkillOperations = {
  getBuiltinSkillPreferencesV1: operation(
    "GET /v1/workspaces/{workspaceId}/skills/builtin-preferences",
    "workspaceId",
  ).returns<BuiltinSkillPreferencesRecord>(),
};
