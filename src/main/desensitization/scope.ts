/*
 * Works out for which user, tenant and workspace a redaction call is made, and sends control plane
 * requests that count only while this stays the same. `resolve` reads the identity's state anew
 * and remembers the scope it served last; when that changes or the session ends, it calls `leave`.
 * `verify` resolves again and compares, and `request` does so before and after each call, so an
 * answer that arrives after a switch is dropped. `policyElsewhere` stands apart and asks about a
 * workspace that is no longer the current one.
 */
import { hash } from "node:crypto";
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { CallOptions } from "@corvane/client-sdk/controlPlane/operation.ts";
import {
  desensitizationOperationError,
  desensitizationResponseError,
} from "@corvane/client-sdk/desensitization/errors.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopAuthService } from "../identity/auth/authService.ts";
import { canUseWorkbenchWorkspace, currentWorkbenchAccess } from "../identity/ownerAccess.ts";

/** Whose files, where. Everything that depends on the signed-in user is kept apart by its key. */
export interface DesensitizationScope {
  readonly actorId: string;
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly locale: string;
  /**
   * Hash of the control plane's origin, the user, the tenant and the workspace. The locale isn't
   * in it, so `verify` compares that separately.
   */
  readonly key: string;
}

export type RedactionIdentity = Pick<DesktopAuthService, "status" | "loadAccessToken">;

type Call<Result> = (
  client: ControlPlaneClient,
  workspaceId: string,
  bearer: string,
  options: CallOptions,
) => Promise<Result>;

/** Names the owner's files. */
export const desensitizationScopeKey = (
  origin: string,
  { actorId, tenantId, workspaceId }: WorkbenchOwnerScope,
): string => hash("sha256", JSON.stringify([origin, actorId, tenantId, workspaceId]));

/**
 * Leaves the locale out: another language is still the same owner and the same files.
 */
export const sameScope = (
  left: Pick<DesensitizationScope, "key" | "workspaceId">,
  right: Pick<DesensitizationScope, "key" | "workspaceId">,
): boolean => left.key === right.key && left.workspaceId === right.workspaceId;

export const scopeText = ({ key, workspaceId }: DesensitizationScope): string =>
  JSON.stringify([key, workspaceId]);

export const processCancelled = () => new Error("DESENSITIZATION_PROCESS_CANCELLED");

const REQUEST_TIMEOUT_MS = 30_000;
/**
 * Counted in UTF-16 units of the decoded text, not in bytes: 100,663,296.
 */
const MAX_RESPONSE_LENGTH = 96 * 1024 * 1024;

/** For responses that hold rules. */
export async function parseBounded(body: Blob): Promise<unknown> {
  // One UTF-16 unit takes at most 3 bytes in UTF-8, so a body above 288 MiB is surely too long and
  // is refused without being decoded. One of 200 MiB is decoded first: with 2-byte characters it
  // has about 100 Mi units and fails, with 3-byte ones about 67 Mi and passes.
  const text = body.size <= 3 * MAX_RESPONSE_LENGTH ? await body.text() : undefined;
  if (text === undefined || text.length > MAX_RESPONSE_LENGTH) {
    throw new Error("DESENSITIZATION_RESPONSE_INVALID");
  }
  return text === "" ? undefined : (JSON.parse(text) as unknown);
}

/** Resolves the scope anew for each call, and sends what it has to ask the control plane. */
export class ScopeService {
  readonly #origin: string;
  readonly #identity: RedactionIdentity;
  readonly #client: ControlPlaneClient;
  readonly #leave: (spareReadId?: string) => void;
  /**
   * Text of the scope served last, or undefined before the first one and after the session has
   * ended.
   */
  #active: string | undefined;

  /** `leave` drops what belongs to the scope that was served last, except for one read. */
  constructor(
    apiUrl: string,
    identity: RedactionIdentity,
    client: ControlPlaneClient,
    leave: (spareReadId?: string) => void,
  ) {
    // Only the origin goes into the keys, so another path in the URL still leads to the same
    // files.
    this.#origin = new URL(apiUrl).origin;
    this.#identity = identity;
    this.#client = client;
    this.#leave = leave;
  }

  /** Only the current workspace is served. */
  async resolve(workspaceId?: string, spareReadId?: string): Promise<DesensitizationScope> {
    const state = await this.#identity.status();
    if (!state.authenticated) {
      // Clearing `#active` afterwards keeps later calls without a session from calling `leave`
      // again.
      if (this.#active !== undefined) this.#leave();
      this.#active = undefined;
      throw new Error("DESENSITIZATION_SESSION_REQUIRED");
    }
    const id = workspaceId ?? state.currentWorkspaceId;
    const workspace = state.workspaces.find((each) => each.id === id);
    // Thrown before `#active` is touched, so asking for another workspace doesn't drop what
    // belongs to the current one.
    if (!workspace || id !== state.currentWorkspaceId) throw new Error("DESENSITIZATION_SCOPE_DENIED");
    const { actorId, locale } = state;
    const owner = { actorId, tenantId: workspace.tenantId, workspaceId: workspace.id };
    const scope = {
      ...owner,
      locale,
      key: desensitizationScopeKey(this.#origin, owner),
    };
    const active = scopeText(scope);
    // The first scope replaces nothing, so nothing is left. A new locale alone doesn't count
    // either, since the text doesn't hold it.
    if (this.#active !== undefined && this.#active !== active) this.#leave(spareReadId);
    this.#active = active;
    return scope;
  }

  /**
   * The policy of a workspace that the user has left while its work goes on there. Nothing for the current one,
   * and for any that this work does not belong to.
   */
  async policyElsewhere(
    workspaceId: string | undefined,
    contextId: string | undefined,
  ): Promise<{ readonly enabled: boolean } | undefined> {
    // If no workspace is named, the one that the running work was started for is used.
    const id = workspaceId ?? currentWorkbenchAccess()?.owner.workspaceId;
    if (id === undefined) return undefined;
    const state = await this.#identity.status();
    const isElsewhere =
      state.authenticated && id !== state.currentWorkspaceId && canUseWorkbenchWorkspace(state, id);
    if (!isElsewhere) return undefined;
    if (contextId === undefined) return { enabled: false };
    try {
      const bearer = await this.#identity.loadAccessToken();
      const request = { operation: "resolve" as const, contextId };
      const options = { timeoutMs: REQUEST_TIMEOUT_MS };
      const resolved = await this.#client.manageFileDesensitizationGovernanceV1(id, request, bearer, options);
      // Only an explicit `false` means off; an answer without the setting counts as on.
      return { enabled: valueAt(resolved, "preference", "enabled") !== false };
    } catch (failure) {
      throw desensitizationOperationError(failure);
    }
  }

  /** Call after each wait: the account, the workspace or the language may have changed. */
  async verify(scope: DesensitizationScope): Promise<void> {
    // Throws by itself if the session has ended or the workspace is no longer the current one. The
    // comparison below then catches another user, tenant or language.
    const now = await this.resolve(scope.workspaceId);
    if (!sameScope(now, scope) || now.locale !== scope.locale) {
      throw new Error("DESENSITIZATION_SCOPE_CHANGED");
    }
  }

  async request<Result>(
    scope: DesensitizationScope,
    call: Call<Result>,
    signal?: AbortSignal,
  ): Promise<Result> {
    try {
      // Loaded before `verify`, so that a switch during this wait is noticed before the token is
      // used.
      const bearer = await this.#identity.loadAccessToken();
      await this.verify(scope);
      const options = { signal, timeoutMs: REQUEST_TIMEOUT_MS };
      const result = await call(this.#client, scope.workspaceId, bearer, options);
      await this.verify(scope);
      return result;
    } catch (failure) {
      // Once the caller has cancelled, whatever failed is reported as the cancellation.
      if (signal?.aborted) throw processCancelled();
      const status = failureField(failure, "status");
      // Without the response's text: it may quote a rule.
      if (typeof status === "number")
        console.warn("[desensitization] 服务端返回非 2xx", JSON.stringify({ status }));
      // A 503 becomes a response error. A failure without a status, such as a lost connection,
      // becomes an operation error.
      throw typeof status === "number" && status >= 300
        ? desensitizationResponseError(failure)
        : desensitizationOperationError(failure);
    }
  }
}
