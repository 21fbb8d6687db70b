import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import { workspaceScope, type ScopeIdentity, type WorkspaceScope } from "../identity/workspaceScope.ts";

const ID_INVALID = "DESKTOP_SKILL_ID_INVALID";

export interface SkillServiceScope extends WorkspaceScope {
  readonly locale: string;
}

/** `bearer` replaces the session's token. */
export function skillScope(identity: ScopeIdentity) {
  const scopeOf = workspaceScope(identity, {
    invalid: ID_INVALID,
    denied: "DESKTOP_SKILL_WORKSPACE_SCOPE_DENIED",
  });
  return async (workspaceId: string, bearer?: string): Promise<SkillServiceScope> => {
    const scope = await scopeOf(workspaceId);
    return { ...scope, bearer: bearer ?? scope.bearer, locale: scope.state.locale };
  };
}

/** What every part of the service works with. */
export interface SkillServiceContext {
  readonly client: ControlPlaneClient;
  readonly scope: ReturnType<typeof skillScope>;
}

export function requireSkillIds(...ids: readonly string[]): void {
  if (!ids.every(isUuid)) throw new Error(ID_INVALID);
}

/** Checks the id and the version that a change names, and returns the version's entity tag. */
export function skillTag(id: string, version: number): string {
  requireSkillIds(id);
  return strongVersion(version, "DESKTOP_SKILL_VERSION_INVALID");
}
