/*
 * Sends a single prompt to the model gateway on behalf of a workspace, and supplies the checks
 * that belong around it. A caller gets a scope, may confirm that redaction is off, chooses a
 * model, renews the scope and then calls `ask`. `completionText` afterwards extracts the reply
 * from the parsed response. `ask` checks neither redaction nor the login, so that order is the
 * caller's duty.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { modelGatewayUrl } from "@corvane/client-sdk/controlPlane/operations/models.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import {
  availableWorkbenchModelOptions,
  type WorkbenchModelOption,
} from "@corvane/client-sdk/modelProviders/options.ts";
import { isRecord, isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { identityChanged, workbenchAccessOf } from "../../identity/ownerAccess.ts";
import { workspaceScope, type ScopeIdentity, type WorkspaceScope } from "../../identity/workspaceScope.ts";

export type UtilityClient = Pick<
  ControlPlaneClient,
  "manageFileDesensitizationGovernanceV1" | "listAvailableModelsV1" | "resolveModelPurposeV1"
>;

const DENIED = "WORKBENCH_OWNER_SCOPE_DENIED";

interface ModelChoice {
  readonly provider: string;
  readonly model: string;
}

const PROVIDER_PATTERN = /^[a-z0-9_-]{1,64}$/i;
/**
 * The order is the preference: the first entry that the model supports is used.
 */
const CHEAP_EFFORTS = ["none", "minimal", "low"];

/**
 * Anything that is not a record becomes an empty one, so nested reads of an unknown response give
 * undefined and do not throw.
 */
const asRecord = (value: unknown): ValueRecord => (isRecord(value) ? value : {});

/** The reply's text, if the model finished it normally and neither refused nor asked for tools. */
export function completionText(completion: unknown): string | undefined {
  const { choices } = asRecord(completion);
  const choice = asRecord(Array.isArray(choices) ? choices[0] : undefined);
  const { content, refusal, tool_calls: toolCalls } = asRecord(choice["message"]);
  // A missing, null or empty `tool_calls` means no tools. A value of another type counts as tool
  // use, so the reply is rejected when in doubt.
  const usesTools = Array.isArray(toolCalls) ? toolCalls.length > 0 : (toolCalls ?? null) !== null;
  return choice["finish_reason"] === "stop" && !usesTools && !refusal && isString(content)
    ? content
    : undefined;
}

/** Single questions to a workspace's model, without an agent session and without tools. */
export class UtilityModel {
  readonly #client: UtilityClient;
  readonly #scopeOf: (workspaceId: string) => Promise<WorkspaceScope>;
  readonly #baseUrl: string;

  constructor(client: UtilityClient, identity: ScopeIdentity, baseUrl: string) {
    this.#client = client;
    // Being denied and being signed out give the same error code, so callers cannot tell them
    // apart by it.
    this.#scopeOf = workspaceScope(identity, { denied: DENIED, signedOut: DENIED, isForAll: true });
    this.#baseUrl = baseUrl;
  }

  async scope(workspaceId: string): Promise<WorkspaceScope> {
    const scope = await this.#scopeOf(workspaceId);
    // Only a session's own owner may ask about it.
    workbenchAccessOf(scope);
    return scope;
  }

  /** The scope with a fresh token, or nothing once another login has taken its place. */
  async renew(scope: WorkspaceScope): Promise<WorkspaceScope | undefined> {
    try {
      // The `await` is needed here, because a promise returned without it would reject outside
      // this `try`.
      return await scope.renew();
    } catch (failure) {
      if (failureCode(failure) === identityChanged().message) return undefined;
      throw failure;
    }
  }

  /** A session's text goes to a model only while redaction is known to be off for it. */
  async isContextUnprotected({ workspaceId, bearer }: WorkspaceScope, sessionId: string): Promise<boolean> {
    const request = { operation: "resolve", contextId: `session:${sessionId}` } as const;
    const governance = await this.#client.manageFileDesensitizationGovernanceV1(workspaceId, request, bearer);
    // Only an explicit false will do. A missing preference or an unexpected response shape counts
    // as protected.
    return asRecord(asRecord(governance)["preference"])["enabled"] === false;
  }

  /** The wanted model, or else the workspace's utility model, provided that the workspace offers it. */
  async choose(
    { tenantId, workspaceId, bearer }: WorkspaceScope,
    wanted: ModelChoice | undefined,
  ): Promise<WorkbenchModelOption | undefined> {
    // With a wanted model no purpose is looked up, and `Promise.all` passes the plain value
    // through. The list of offered models is fetched in both cases, as even a wanted model must be
    // on it.
    const [{ provider, model }, providers] = await Promise.all([
      wanted ?? this.#client.resolveModelPurposeV1(tenantId, workspaceId, "WORKSPACE_UTILITY", bearer),
      this.#client.listAvailableModelsV1(tenantId, workspaceId, bearer),
    ]);
    // The provider becomes part of the gateway URL, so it is limited to 1 to 64 letters, digits,
    // underscores and hyphens.
    if (!PROVIDER_PATTERN.test(provider)) return undefined;
    return availableWorkbenchModelOptions(providers).find(
      (option) => option.provider === provider && option.model === model,
    );
  }

  /**
   * The caller must check `ok`, since an HTTP error status still resolves. A redirect rejects
   * instead of being followed.
   */
  ask(
    { tenantId, workspaceId, bearer }: WorkspaceScope,
    { provider, model, reasoningEfforts }: WorkbenchModelOption,
    prompt: string,
    signal: AbortSignal,
    outputLimit?: Readonly<Record<string, number | undefined>>,
  ): Promise<Response> {
    // Efforts of `high`, `low` and `none` give `none`. If no cheap effort is supported this is
    // undefined, and `JSON.stringify` then leaves `reasoning_effort` out of the body.
    const effort = CHEAP_EFFORTS.find((each) => reasoningEfforts.includes(each));
    // DeepSeek gets an extra `thinking` switch, but only when an effort was found: `none` disables
    // it, `minimal` and `low` enable it.
    const switchesThinking = effort !== undefined && provider.toUpperCase() === "DEEPSEEK";
    return fetch(modelGatewayUrl(this.#baseUrl, { tenantId, workspaceId, provider }), {
      method: "POST",
      cache: "no-store",
      redirect: "error",
      signal,
      headers: {
        Authorization: `Bearer ${bearer}`,
        "Content-Type": "application/json",
        Accept: "application/json",
      },
      body: JSON.stringify({
        model,
        stream: false,
        messages: [{ role: "user", content: prompt }],
        ...outputLimit,
        reasoning_effort: effort,
        ...(switchesThinking && { thinking: { type: effort === "none" ? "disabled" : "enabled" } }),
      }),
    });
  }
}
