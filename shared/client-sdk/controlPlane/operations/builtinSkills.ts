import * as z from "zod/mini";
import { line, list } from "../../validation/schemas.ts";
import { body, entityTag, operation } from "../operation.ts";

const PREFERENCES = "/v1/workspaces/{workspaceId}/skills/builtin-preferences";

export interface BuiltinSkillPreferencesRecord {
  readonly version: number;
  readonly disabledRuntimeNames: readonly string[];
  readonly pinnedSkillKeys?: readonly string[];
}

const preferencesSchema = z.lazy(() =>
  z.object({
    disabledRuntimeNames: list(line(80).check(z.regex(/^[a-z0-9]+(?:-[a-z0-9]+)*$/)), 100),
    pinnedSkillKeys: z.optional(list(line(300), 500)),
  }),
);

export const builtinSkillOperations = {
  getBuiltinSkillPreferencesV1: operation(
    `GET ${PREFERENCES}`,
    "workspaceId",
  ).returns<BuiltinSkillPreferencesRecord>(),
  updateBuiltinSkillPreferencesV1: operation(
    `PUT ${PREFERENCES}`,
    "workspaceId",
    entityTag,
    body(preferencesSchema),
  )
    .role("VIEWER")
    .returns<BuiltinSkillPreferencesRecord>(),
  listBuiltinSkillAvatarsV1: operation(
    "GET /v1/tenants/{tenantId}/workspaces/{workspaceId}/builtin-skill-avatars",
    "tenantId",
    "workspaceId",
  ).returns<readonly { readonly catalogSkillId: string; readonly avatarDataUrl: string }[]>(),
};
