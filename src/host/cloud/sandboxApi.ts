/*
 * Sends a cloud sandbox's lease, preparation and attachment requests to the control plane and
 * turns the answers into checked values or errors with fixed codes. The requests share one private
 * sender, which builds the address from the operation and the identity and adds the bearer token.
 * The public methods differ in their time limits and in how they judge an answer. Acquiring and
 * renewing a lease use the same parser, so that a malformed lease is refused in both places. An
 * instance remembers neither a lease nor an identity: callers hand them in with each call.
 */
import { setTimeout as delay } from "node:timers/promises";
import {
  CLOUD_SANDBOX_LEASE_NOT_FOUND,
  parseCloudSandboxPreparation,
  type CloudSandboxLease,
  type CloudSandboxPreparation,
} from "@corvane/client-sdk/cloud/sandbox.ts";
import type { Operation } from "@corvane/client-sdk/controlPlane/operation.ts";
import {
  cloudSandboxOperations as operations,
  type AttachmentRegistration,
  type LeaseRequest,
} from "@corvane/client-sdk/controlPlane/operations/cloudSandbox.ts";
import { operationPath } from "@corvane/client-sdk/controlPlane/request.ts";
import { failureField, failureText } from "@corvane/client-sdk/errors/failures.ts";
import { isDateString, isOneOf, isRecord, isString, textOf } from "@corvane/client-sdk/validation/values.ts";
import type { CloudIdentity } from "../../main/cloud/sessions/context.ts";
import type { CloudTaskOperation } from "../../shared/cloud/requests.ts";
import { leaseInvalid } from "./leaseUrls.ts";

const SHORT_TIMEOUT_MS = 10_000;
const LONG_TIMEOUT_MS = 150_000;
/**
 * Pauses after the first and the second failed try, which makes three tries at most.
 */
const HEARTBEAT_RETRY_DELAYS_MS = [250, 750];
const MIN_TOKEN_LENGTH = 16;
const LEASE = "WORKBENCH_CLOUD_SANDBOX_LEASE";
const HEARTBEAT = "WORKBENCH_CLOUD_SANDBOX_HEARTBEAT";

const PREPARATION_OPERATIONS = {
  prepare: operations.prepareCloudSandboxV1,
  heartbeat: operations.keepCloudSandboxPreparationV1,
  release: operations.releaseCloudSandboxPreparationV1,
};

/**
 * Takes 2 to 120 characters. Only a code of this shape is copied into an error's message, which
 * keeps free text from the server out of it.
 */
const isServerCode = textOf(/^[A-Z][A-Z0-9_]{1,119}$/);
const isTraceId = textOf(/^[0-9a-f]{32}$/i);

/** An unread body would hold its connection. */
export const discardBody = (response: Response): void => void response.body?.cancel().catch(() => undefined);

/**
 * A body that isn't JSON, or is JSON but no record, gives an empty object. Callers can then
 * destructure it at once, and find a missing field as undefined in their own checks.
 */
export async function readRecord(response: Response) {
  const value: unknown = await response.json().catch(() => undefined);
  return isRecord(value) ? value : {};
}

async function readLease(response: Response): Promise<CloudSandboxLease> {
  const fields = await readRecord(response);
  // A field that is missing and one that isn't a string both become an empty string, so that one
  // truthiness check below covers both.
  const text = (name: string) => (isString(fields[name]) ? fields[name] : "");
  const { state, desktopState, retryAfterSeconds: wait, workingDirectory = null } = fields;
  if (!isOneOf(state, ["READY", "QUEUED"])) throw leaseInvalid();
  // A desktop state other than the two listed, a missing one included, counts as READY. The wait
  // becomes whole seconds from zero up: 2.9 gives 2, and -3 or the string "5" gives 0.
  const lease: CloudSandboxLease = {
    state,
    desktopState: isOneOf(desktopState, ["STARTING", "FAILED"]) ? desktopState : "READY",
    requestId: text("requestId"),
    leaseId: text("leaseId"),
    instanceId: text("instanceId"),
    baseUrl: text("baseUrl"),
    accessToken: text("accessToken"),
    desktopUrl: text("desktopUrl"),
    mcpPath: text("mcpPath"),
    expiresAt: text("expiresAt"),
    retryAfterSeconds: Number.isFinite(wait) ? Math.max(0, Math.floor(wait as number)) : 0,
    ...(workingDirectory !== null && { workingDirectory: text("workingDirectory") }),
  };
  // The fields that are needed to reach a sandbox. They may be empty while the request is still
  // queued.
  const isGranted =
    ["leaseId", "instanceId", "baseUrl", "desktopUrl", "mcpPath"].every(text) &&
    lease.accessToken.length >= MIN_TOKEN_LENGTH;
  // A queued answer needs a valid expiry too, because acquireReady takes its deadline from it. An
  // unparsable date would make that deadline NaN, and the wait would never end.
  if (!lease.requestId || !isDateString(lease.expiresAt) || (state === "READY" && !isGranted))
    throw leaseInvalid();
  return lease;
}

/**
 * Makes a rejection handler that itself always throws, so the awaited value after it is still a
 * response. With the lease prefix, a TimeoutError becomes WORKBENCH_CLOUD_SANDBOX_LEASE_TIMEOUT;
 * the original failure stays attached as the cause.
 */
const unanswered = (prefix: string) => (cause: unknown) => {
  const isTimeout =
    isOneOf(failureField(cause, "name"), ["AbortError", "TimeoutError"]) ||
    /timeout/i.test(failureText(cause));
  throw new Error(`${prefix}_${isTimeout ? "TIMEOUT" : "UNAVAILABLE"}`, { cause });
};

/** The control plane's sandbox requests. No server body, token or address enters a failure's message. */
export class CloudSandboxApi {
  readonly baseUrl: URL;
  readonly fetch: typeof fetch;

  constructor(baseUrl: URL, fetchImpl: typeof fetch) {
    this.baseUrl = baseUrl;
    this.fetch = fetchImpl;
  }

  /** Throws at once for a token that can't be sent, so that this isn't taken for a network failure. */
  #send(
    operation: Operation,
    identity: CloudIdentity,
    { body, ...values }: { body?: object; leaseId?: string; preparationId?: string },
    signal: AbortSignal,
  ): Promise<Response> {
    const { accessToken } = identity;
    // This method must not become async. As it is, the throw happens before there is a promise,
    // and so bypasses the callers' rejection handlers; from an async method it would come out as
    // UNAVAILABLE.
    if (!accessToken.trim() || /[\r\n]/.test(accessToken)) throw new Error("DESKTOP_AUTH_REQUIRED");
    // A redirect rejects the request instead of being followed, so that an answer comes from the
    // address built here.
    return this.fetch(new URL(operationPath(operation, { ...identity, ...values }), this.baseUrl), {
      method: operation.method,
      headers: {
        Authorization: `Bearer ${accessToken}`,
        ...(body && { "Content-Type": "application/json" }),
      },
      body: body && JSON.stringify(body),
      cache: "no-store",
      redirect: "error",
      signal,
    });
  }

  /**
   * Resolves to false for an error status, an unreadable body or another compatibility, but
   * rejects when the request itself fails or times out.
   */
  async isAvailable(identity: CloudIdentity): Promise<boolean> {
    const signal = AbortSignal.timeout(SHORT_TIMEOUT_MS);
    const response = await this.#send(operations.getCloudSandboxCapabilityV1, identity, {}, signal);
    const { enabled, available, compatibility } = await readRecord(response);
    return response.ok && enabled === true && available === true && compatibility === "MANAGED_V1";
  }

  /** Waits out a queue, until the earliest expiry that it has named. */
  async acquireReady(identity: CloudIdentity, purpose: LeaseRequest["purpose"], taskReference: string) {
    // The deadline only ever moves closer. If one answer names 12:00:30 and the next 12:01:00, it
    // stays at 12:00:30.
    for (let deadline = Infinity; ;) {
      const response = await this.#send(
        operations.acquireCloudSandboxLeaseV1,
        identity,
        { body: { purpose, taskReference } },
        AbortSignal.timeout(LONG_TIMEOUT_MS),
      ).catch(unanswered(LEASE));
      if (!response.ok) {
        const { code, traceId } = await readRecord(response);
        // Parts that are absent or of the wrong shape drop out. Status 503 with the code BUSY and
        // no trace id gives "WORKBENCH_CLOUD_SANDBOX_LEASE_FAILED:503:BUSY".
        const details = [response.status, isServerCode(code) && code, isTraceId(traceId) && traceId];
        throw new Error([`${LEASE}_FAILED`, ...details].filter(Boolean).join(":"));
      }
      const lease = await readLease(response);
      if (lease.state === "READY") return lease;
      deadline = Math.min(deadline, Date.parse(lease.expiresAt));
      if (Date.now() >= deadline) throw new Error("CLOUD_SANDBOX_CAPACITY_TIMEOUT");
      // Waits at least a second, since a wait of 0 would otherwise repeat the request without
      // pause. The timer doesn't keep the process alive.
      await delay(Math.max(1, lease.retryAfterSeconds) * 1000, undefined, { ref: false });
    }
  }

  /**
   * The default signal is made anew for each call. A caller that passes its own signal replaces
   * the time limit with it.
   */
  async heartbeat(identity: CloudIdentity, leaseId: string, signal = AbortSignal.timeout(LONG_TIMEOUT_MS)) {
    const response = await this.#send(
      operations.renewCloudSandboxLeaseV1,
      identity,
      { leaseId },
      signal,
    ).catch(unanswered(HEARTBEAT));
    if (!response.ok) {
      const { code } = await readRecord(response);
      // Status and code must both match. A 404 without that code is reported as a failed
      // heartbeat, not as a lost lease.
      const isGone = response.status === 404 && code === CLOUD_SANDBOX_LEASE_NOT_FOUND;
      throw new Error(isGone ? `${LEASE}_NOT_FOUND` : `${HEARTBEAT}_FAILED:${response.status}`);
    }
    const lease = await readLease(response);
    if (lease.state !== "READY") throw leaseInvalid();
    return lease;
  }

  /**
   * Retries after any failure. The last try stands outside the loop, so that its failure reaches
   * the caller.
   */
  async heartbeatWithRetry(identity: CloudIdentity, leaseId: string): Promise<CloudSandboxLease> {
    for (const wait of HEARTBEAT_RETRY_DELAYS_MS) {
      try {
        return await this.heartbeat(identity, leaseId);
      } catch {
        await delay(wait);
      }
    }
    return this.heartbeat(identity, leaseId);
  }

  async release(identity: CloudIdentity, leaseId: string): Promise<void> {
    const signal = AbortSignal.timeout(SHORT_TIMEOUT_MS);
    const response = await this.#send(operations.releaseCloudSandboxLeaseV1, identity, { leaseId }, signal);
    discardBody(response);
    // A 404 counts as released, since there is no such lease left to give back.
    if (!response.ok && response.status !== 404)
      throw new Error(`WORKBENCH_CLOUD_SANDBOX_RELEASE_FAILED:${response.status}`);
  }

  /**
   * Hands back the raw response: reading its body and judging its status is the caller's part.
   */
  registerAttachment(
    identity: CloudIdentity,
    leaseId: string,
    body: AttachmentRegistration,
    signal: AbortSignal,
  ) {
    return this.#send(operations.registerCloudSandboxAttachmentV1, identity, { leaseId, body }, signal);
  }

  async prepare(
    identity: CloudIdentity,
    preparationId: string,
    operation: CloudTaskOperation,
  ): Promise<CloudSandboxPreparation | undefined> {
    const signal = AbortSignal.timeout(LONG_TIMEOUT_MS);
    const response = await this.#send(PREPARATION_OPERATIONS[operation], identity, { preparationId }, signal);
    // Read before the status is checked, so that the body is consumed on failure too.
    const status = await readRecord(response);
    if (!response.ok)
      throw new Error(
        `CLOUD_SANDBOX_PREPARATION_${response.status === 409 ? "STATE_CONFLICT" : "UNAVAILABLE"}`,
      );
    return operation === "release" ? undefined : parseCloudSandboxPreparation(status, preparationId);
  }
}
