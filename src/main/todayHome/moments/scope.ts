import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { CallOptions } from "@corvane/client-sdk/controlPlane/operation.ts";
import type { WorkspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { sameLogicalSession } from "../../identity/auth/records.ts";
import {
  identityChanged,
  sameWorkbenchAccess,
  workbenchAccessOf,
  type WorkbenchAccessContext,
} from "../../identity/ownerAccess.ts";
import type { IdentityPort } from "../../identity/ports.ts";
import { workspaceScope, type ScopeIdentity } from "../../identity/workspaceScope.ts";
import { SETTINGS_SCOPE } from "../../productSettings/core.ts";

export type MomentsIdentity = ScopeIdentity & Pick<IdentityPort, "localSessionIdentity">;

/** Whose work it is, and in which login it was asked for. */
export type MomentWorkScope = WorkbenchAccessContext;

/** For all requests of one call together. */
const DEADLINE_MS = 6000;

/** The control plane for one call. Pass `options` with every request. */
export interface MomentsCall {
  readonly api: WorkspaceApi;
  readonly options: Required<Pick<CallOptions, "signal">>;
}

/** Each method of the client sends one request, so a check before the method is one before the request. */
const checkedApi = (api: WorkspaceApi, check: () => Promise<void>): WorkspaceApi =>
  new Proxy(api, {
    get(target, name) {
      const method = Reflect.get(target, name) as ((...values: unknown[]) => Promise<unknown>) | undefined;
      return method && ((...values: unknown[]) => check().then(() => method(...values)));
    },
  });

export function momentScopes(client: ControlPlaneClient, identity: MomentsIdentity) {
  const scopeOf = workspaceScope(identity, SETTINGS_SCOPE, client);

  const startCall = (api: WorkspaceApi): MomentsCall => ({
    api,
    options: { signal: AbortSignal.timeout(DEADLINE_MS) },
  });

  async function freeze(workspaceId: string): Promise<MomentWorkScope> {
    const login = await identity.localSessionIdentity?.();
    if (!login) throw new Error("TODAY_MOMENTS_WORK_HOST_UNAVAILABLE");
    const scope = await scopeOf(workspaceId);
    if (!sameLogicalSession(login, scope)) throw identityChanged();
    return workbenchAccessOf(scope);
  }

  async function isCurrent(scope: MomentWorkScope): Promise<boolean> {
    try {
      return sameWorkbenchAccess(scope, await freeze(scope.owner.workspaceId));
    } catch {
      return false;
    }
  }

  async function verify(scope: MomentWorkScope): Promise<void> {
    if (!(await isCurrent(scope))) throw identityChanged();
  }

  /** Runs requests for this login only; their result is dropped when the login ends meanwhile. */
  async function inScope<Result>(
    scope: MomentWorkScope,
    run: (call: MomentsCall) => Promise<Result>,
  ): Promise<Result> {
    const { api } = await scopeOf(scope.owner.workspaceId);
    const result = await run(startCall(checkedApi(api, () => verify(scope))));
    await verify(scope);
    return result;
  }

  return {
    freeze,
    isCurrent,
    verify,
    inScope,
    bound: async <Result>(workspaceId: string, run: (call: MomentsCall) => Promise<Result>) =>
      inScope(await freeze(workspaceId), run),
    /** For what harms nobody when the user signs out during it. */
    plain: async <Result>(workspaceId: string, run: (call: MomentsCall) => Promise<Result>) =>
      run(startCall((await scopeOf(workspaceId)).api)),
  };
}

export type MomentScopes = ReturnType<typeof momentScopes>;
