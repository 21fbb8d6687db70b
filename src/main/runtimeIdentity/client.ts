/*
 * Registers this machine's runtime with the control plane, keeps the registration alive and queues
 * executions under it. Public methods check their input and build a `Route`, send it through
 * `#request`, and mostly parse the answer against a schema before returning it. Registration runs
 * in order: a challenge, a proof that yields the credential in its holder, then heartbeats that
 * present this credential through `#requestAs`. Transport and HTTP failures become a
 * `RuntimeIdentityRequestError` with a retry flag, while rejected input throws before anything is
 * sent.
 */
import type { Operation } from "@corvane/client-sdk/controlPlane/operation.ts";
import { runnerOperations } from "@corvane/client-sdk/controlPlane/operations/runner.ts";
import {
  logicalRuntimeOperations,
  registrationOperations,
} from "@corvane/client-sdk/controlPlane/operations/runtimeIdentity.ts";
import { operationPath } from "@corvane/client-sdk/controlPlane/request.ts";
import { RUNNER_PROTOCOL_VERSION } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { PROTOCOL_VERSION } from "@corvane/client-sdk/runtimeIdentity/canonical.ts";
import type { RuntimeRegistrationMetadata } from "@corvane/client-sdk/runtimeIdentity/metadata.ts";
import {
  challengeSchema,
  directExecutionResultSchema,
  executionLocationPolicySchema,
  heartbeatAckSchema,
  proofResultSchema,
  readiness,
  registrationSnapshotSchema,
  registrationViewSchema,
  type DirectExecutionResult,
  type ExecutionLocationRollout,
  type RegistrationHeartbeatAck,
  type RuntimeIdentityChallenge,
  type RuntimeRegistrationSnapshotView,
  type RuntimeRegistrationView,
} from "@corvane/client-sdk/runtimeIdentity/records.ts";
import {
  assertionRequestSchema,
  forceRevokeRequestSchema,
  proofSchema,
  type OriginAssertionRequest,
  type RegistrationProof,
  type RuntimeIdentityChallengeInput,
} from "@corvane/client-sdk/runtimeIdentity/requests.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { integer, sha256Hex, uuid } from "@corvane/client-sdk/validation/schemas.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import { parseBareTransportUrl } from "../shell/endpoints.ts";
import type { NormalizedDirectExecution } from "./directExecution.ts";
import {
  problemCode,
  runtimeIdentityAuthenticationFailureCode,
  RuntimeIdentityRequestError,
} from "./errors.ts";
import { validateMetadata } from "./metadata.ts";
import type { AccessTokenSource, MachineIdentity } from "./ports.ts";
import { requireResourceVersion } from "./readiness.ts";
import { sameScope, validateScope, type RuntimeIdentityScope } from "./scope.ts";
import { OriginAssertionSecret, RuntimeRegistrationSecret } from "./secrets.ts";

/**
 * The proof and the metadata in one object. Both parts are checked, but not every field is sent.
 */
export type RegistrationProofInput = RegistrationProof & RuntimeRegistrationMetadata;

export interface RuntimeIdentityClientOptions {
  readonly fetch?: ((url: string, init: RequestInit) => Promise<Response>) | undefined;
  /** At most one heartbeat interval, so that a silent server cannot hold the supervisor's queue longer. */
  readonly requestTimeoutMs?: number;
}

interface Route {
  readonly method: string;
  readonly path: string;
  /** With "machine" the registration's own headers authenticate, and no session token is sent. */
  readonly authentication: "session" | "machine";
}

interface Exchange {
  readonly body?: object;
  readonly headers?: Readonly<Record<string, string>>;
}

/**
 * Validates the scope before it enters the path. `ids` is spread last, so a field of the same name
 * replaces the scope's own, as when the heartbeat passes a whole summary. An operation with public
 * access needs no session, so it is sent as "machine" and the caller must add the registration's
 * headers.
 */
const routeOf = (operation: Operation, scope: RuntimeIdentityScope, ids?: object): Route => ({
  method: operation.method,
  path: operationPath(operation, { ...validateScope(scope), ...ids }),
  authentication: operation.access === "public" ? "machine" : "session",
});

const registrationRoute = (operation: Operation, scope: RuntimeIdentityScope, id: string) =>
  routeOf(operation, validateScope(scope), {
    registrationId: parse(uuid, id, "RUNTIME_REGISTRATION_ID_INVALID"),
  });

/**
 * The control plane gets the version as a quoted entity tag: 7 becomes `"7"`.
 */
const ifMatch = (version: number) => ({
  "If-Match": strongVersion(version, "RUNTIME_REGISTRATION_VERSION_INVALID"),
});

/**
 * The runtime identity interface of the control plane. Unlike the general client it classifies every
 * failure for the supervisor's retries, and returns secrets only inside their holders.
 */
export class RuntimeIdentityClient {
  readonly #baseUrl: string;
  readonly #accessTokens: AccessTokenSource;
  readonly #fetch: RuntimeIdentityClientOptions["fetch"];
  readonly #timeoutMs: number;

  constructor(baseUrl: string, accessTokens: AccessTokenSource, options: RuntimeIdentityClientOptions = {}) {
    const url = parseBareTransportUrl(baseUrl);
    if (!url) throw new Error("RUNTIME_IDENTITY_API_URL_INVALID");
    this.#baseUrl = url.href.replace(/\/$/, "");
    this.#accessTokens = accessTokens;
    this.#fetch = options.fetch;
    this.#timeoutMs = parse(
      integer(1),
      options.requestTimeoutMs ?? 30_000,
      "RUNTIME_IDENTITY_REQUEST_TIMEOUT_INVALID",
    );
  }

  async issueChallenge(
    scope: RuntimeIdentityScope,
    { scopedKeyId, intendedAction, logicalRuntimeId }: RuntimeIdentityChallengeInput,
  ): Promise<RuntimeIdentityChallenge> {
    const route = routeOf(registrationOperations.issueRuntimeIdentityChallengeV2, scope);
    parse(sha256Hex, scopedKeyId, "RUNTIME_IDENTITY_SCOPED_KEY_INVALID");
    // An origin attestation must name its runtime, and any other action must not, even with a
    // valid id.
    if (intendedAction === "ISSUE_ORIGIN_ATTESTATION")
      parse(uuid, logicalRuntimeId, "DESKTOP_ORIGIN_RUNTIME_INVALID");
    else if (logicalRuntimeId !== undefined) throw new Error("RUNTIME_IDENTITY_CLIENT_TARGET_FORBIDDEN");
    // An undefined `logicalRuntimeId` disappears in `JSON.stringify`, so the server sees no such
    // field.
    const response = await this.#request(route, { body: { scopedKeyId, intendedAction, logicalRuntimeId } });
    const challenge = parse(challengeSchema, response, "RUNTIME_IDENTITY_CHALLENGE_INVALID");
    // A well-formed challenge for another action is refused too, since its proof would serve the
    // wrong purpose.
    if (challenge.intendedAction !== intendedAction) throw new Error("RUNTIME_IDENTITY_CHALLENGE_INVALID");
    return challenge;
  }

  async proveRegistration(
    scope: RuntimeIdentityScope,
    input: RegistrationProofInput,
  ): Promise<RuntimeRegistrationSecret> {
    const route = routeOf(registrationOperations.proveRuntimeRegistrationV2, scope);
    parse(proofSchema, input, "RUNTIME_REGISTRATION_PROOF_INVALID");
    validateMetadata(input);
    // Slots and tools are validated with the rest but left out of the proof. The heartbeat, which
    // removes only the display name, announces them.
    const { availableSlots: _slots, tools: _tools, ...body } = input;
    const response = await this.#request(route, { body });
    const invalid = "RUNTIME_REGISTRATION_RESPONSE_INVALID";
    // Checked before the full schema, so that a known readiness other than REGISTERING gets its
    // own error. A new registration becomes ready only through a heartbeat. A response that is no
    // object falls through to the schema below.
    if (isRecord(response) && parse(readiness, response["readiness"], invalid) !== "REGISTERING") {
      throw new Error("RUNTIME_REGISTRATION_READY_WITHOUT_HEARTBEAT");
    }
    const { credential, ...summary } = parse(proofResultSchema, response, invalid);
    // The credential leaves the summary here and is kept only in the holder.
    return new RuntimeRegistrationSecret({ ...scope, ...summary }, credential);
  }

  async heartbeat(
    scope: RuntimeIdentityScope,
    registration: RuntimeRegistrationSecret,
    { machineInstallationId }: MachineIdentity,
    metadata: RuntimeRegistrationMetadata,
  ): Promise<RegistrationHeartbeatAck> {
    const { summary } = registration;
    const route = routeOf(registrationOperations.heartbeatRuntimeRegistrationV2, scope, summary);
    // The path above may have been filled from the summary's own tenant and workspace. This
    // comparison stops a registration of another scope before its credential is sent.
    if (!sameScope(summary, scope) || !machineInstallationId) {
      throw new Error("RUNTIME_REGISTRATION_HEARTBEAT_SCOPE_INVALID");
    }
    const { displayName: _name, ...announced } = validateMetadata(metadata);
    const body = {
      machineInstallationId,
      processBootId: summary.processBootId,
      credentialGeneration: summary.credentialGeneration,
      expectedResourceVersion: requireResourceVersion(summary),
      protocolVersion: PROTOCOL_VERSION,
      ...announced,
    };
    const response = await this.#requestAs(registration, route, body);
    return parse(heartbeatAckSchema, response, "RUNTIME_REGISTRATION_HEARTBEAT_INVALID");
  }

  /** Ends the leases of a registration whose worker is gone. Drain it before, or it may be given a new one. */
  async endLostLeases(scope: RuntimeIdentityScope, registration: RuntimeRegistrationSecret): Promise<void> {
    const runnerId = registration.summary.logicalRuntimeId;
    const route = routeOf(runnerOperations.claimExecutionLeaseV2, scope, { runnerId });
    // The empty list says that the runner holds no lease any more, and a wait of 0 asks for an
    // answer at once.
    const body = { protocolVersion: RUNNER_PROTOCOL_VERSION, waitMs: 0, heldLeaseIds: [] };
    // The answer is dropped, but an error status or a body that is not JSON still throws.
    await this.#requestAs(registration, route, body);
  }

  async registrationSnapshot(
    scope: RuntimeIdentityScope,
    registrationId: string,
  ): Promise<RuntimeRegistrationSnapshotView> {
    const route = registrationRoute(
      logicalRuntimeOperations.getRuntimeRegistrationSnapshotV2,
      scope,
      registrationId,
    );
    const response = await this.#request(route);
    return parse(registrationSnapshotSchema, response, "RUNTIME_REGISTRATION_SNAPSHOT_INVALID");
  }

  async executionLocationRollout(scope: RuntimeIdentityScope): Promise<ExecutionLocationRollout> {
    const response = await this.#request(
      routeOf(logicalRuntimeOperations.getExecutionLocationPolicyV2, scope),
    );
    const { mode, rollout } = parse(
      executionLocationPolicySchema,
      response,
      "EXECUTION_LOCATION_POLICY_RESPONSE_INVALID",
    );
    return { mode, ...rollout };
  }

  async issueOriginAssertion(
    scope: RuntimeIdentityScope,
    input: OriginAssertionRequest,
  ): Promise<OriginAssertionSecret> {
    const route = routeOf(registrationOperations.issueOriginAssertionV2, scope);
    const body = parse(assertionRequestSchema, input, "DESKTOP_ORIGIN_PROOF_INVALID");
    // The raw response goes straight into the holder, so the token is in no other returned value.
    return new OriginAssertionSecret(await this.#request(route, { body }));
  }

  async drain(
    scope: RuntimeIdentityScope,
    registrationId: string,
    expectedResourceVersion: number,
  ): Promise<RuntimeRegistrationView> {
    const route = registrationRoute(registrationOperations.drainRuntimeRegistrationV2, scope, registrationId);
    // The expected version travels as a precondition, so the caller must pass the one it last saw.
    const response = await this.#request(route, { headers: ifMatch(expectedResourceVersion) });
    return parse(registrationViewSchema, response, "RUNTIME_REGISTRATION_VIEW_INVALID");
  }

  async forceRevoke(
    scope: RuntimeIdentityScope,
    registrationId: string,
    expectedResourceVersion: number,
    reasonCode: string,
  ): Promise<RuntimeRegistrationView> {
    const route = registrationRoute(
      registrationOperations.forceRevokeRuntimeRegistrationV2,
      scope,
      registrationId,
    );
    // The registration is named twice, in the path and as a confirmation in the body. A bad
    // version or reason throws before the request is sent.
    const response = await this.#request(route, {
      headers: ifMatch(expectedResourceVersion),
      body: parse(
        forceRevokeRequestSchema,
        { confirmationRegistrationId: registrationId, reasonCode },
        "RUNTIME_REGISTRATION_REVOKE_REASON_INVALID",
      ),
    });
    return parse(registrationViewSchema, response, "RUNTIME_REGISTRATION_VIEW_INVALID");
  }

  async enqueueDirect(
    scope: RuntimeIdentityScope,
    { workerId, idempotencyKey, request, agentInvocation }: NormalizedDirectExecution,
    assertion: OriginAssertionSecret,
  ): Promise<DirectExecutionResult> {
    // Only the tenant appears in the path, although the whole scope is validated.
    const path = `/v2/tenants/${validateScope(scope).tenantId}/executions`;
    // The token is handed out only inside this callback, which builds and sends the body itself.
    const response = await assertion.useToken((assertionToken) => {
      const originAssertion = { id: assertion.assertionId, assertionToken };
      const body = { workerId, idempotencyKey, originAssertion, request, agentInvocation };
      return this.#request({ method: "POST", path, authentication: "session" }, { body });
    });
    return parse(directExecutionResultSchema, response, "DESKTOP_EXECUTION_RESPONSE_INVALID");
  }

  /**
   * Sends a request with the registration's own headers. The route should be a "machine" one,
   * because a "session" route would add the access token as well.
   */
  #requestAs(registration: RuntimeRegistrationSecret, route: Route, body: object): Promise<unknown> {
    return registration.useCredential((credential) =>
      this.#request(route, {
        body,
        headers: {
          "X-Corvane-Registration-Id": registration.summary.registrationId,
          "X-Corvane-Registration-Credential": credential,
        },
      }),
    );
  }

  async #request(route: Route, exchange: Exchange = {}): Promise<unknown> {
    // This catch covers loading the token as well as the network. A recognized authentication
    // failure becomes a final 401, though no server sent it. Anything else, a timeout included,
    // becomes status 0 and may be retried.
    const response = await this.#send(route, exchange).catch((error: unknown) => {
      const code = runtimeIdentityAuthenticationFailureCode(error);
      throw code
        ? new RuntimeIdentityRequestError(code, 401, false)
        : new RuntimeIdentityRequestError("RUNTIME_IDENTITY_NETWORK_FAILED", 0, true);
    });
    const { ok, status } = response;
    // A body that cannot be read as JSON becomes undefined, so an error status still gets a code
    // from its number. A JSON `null` is a value and is left to the caller's schema.
    const value: unknown = await response.json().catch(() => undefined);
    if (!ok) {
      const code = problemCode(value) ?? `RUNTIME_IDENTITY_HTTP_${status}`;
      // Server errors and rate limits may pass: 503 and 429 are retried, 404 is not.
      throw new RuntimeIdentityRequestError(code, status, status >= 500 || status === 429);
    }
    if (value === undefined)
      throw new RuntimeIdentityRequestError("RUNTIME_IDENTITY_RESPONSE_INVALID", status, false);
    return value;
  }

  async #send({ method, path, authentication }: Route, { body, headers }: Exchange): Promise<Response> {
    // Loaded anew for each session request, so the token source decides whether to renew it.
    const token = authentication === "machine" ? undefined : await this.#accessTokens.load();
    // A redirect rejects instead of carrying the credentials elsewhere. The time limit starts only
    // after the token is loaded, and covers the wait for the answer. The headers of the exchange
    // come last and replace defaults of the same name.
    return (this.#fetch ?? fetch)(this.#baseUrl + path, {
      method,
      headers: {
        Accept: "application/json",
        ...(token !== undefined && { Authorization: `Bearer ${token}` }),
        ...(body && { "Content-Type": "application/json" }),
        ...headers,
      },
      ...(body && { body: JSON.stringify(body) }),
      cache: "no-store",
      redirect: "error",
      signal: AbortSignal.timeout(this.#timeoutMs),
    });
  }
}
