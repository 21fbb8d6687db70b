/*
 * Shows members' computers and carries an owner's requests to them and the answers back. An opened
 * request enters a map and is announced as an event; the runner's long poll claims it, the runner
 * later posts a result, and the owner reads the state by request id. The state goes from PENDING
 * through RUNNING to COMPLETED or FAILED, except for model discovery, which is answered on opening
 * when the models are known. Owner calls are checked against the runtime's member and workspace,
 * runner calls against the registration's credentials.
 */
import {
  runnerDeviceOperations,
  type RunnerDevice,
  type RuntimeLocalSkillRequest,
  type RuntimeRequestTask,
} from "@corvane/client-sdk/controlPlane/operations/runnerDevices.ts";
import { MAX_CLAIM_WAIT_MS } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { appendEvent } from "../events/eventLog.ts";
import { longPoll } from "../events/longPoll.ts";
import { newId } from "../ids.ts";
import { listOfferings, mayUse } from "../models/offerings.ts";
import { RULES_MODEL } from "../models/rulesChat.ts";
import { ApiError, controlPlaneModule, type WorkspaceCaller } from "../module.ts";
import { listRuntimes } from "../runtimes/services.ts";
import { authenticateRunner } from "./authenticateRunner.ts";
import { findOwnRuntime } from "./ownRuntime.ts";
import { runtimeRegistry, type RuntimeRegistration } from "./services.ts";

/** Longer than any client waits for the result. */
const REQUEST_LIFETIME_MS = 2 * 60_000;
/**
 * Written by open and matched by the long poll's filter; if the two differed, a new request would
 * not wake a waiting runner.
 */
const REQUEST_AGGREGATE = "runtime_request";

/**
 * Readiness shrinks to two states, so REGISTERING and DRAINING also show as OFFLINE. Paths of
 * executables reach only the owner, and other viewers get an empty one. The remark is blank here
 * because a registration holds none; the listing fills it in.
 */
export const runnerDeviceOf = (runtime: RuntimeRegistration, viewerId: string): RunnerDevice => ({
  id: runtime.logicalRuntimeId,
  tenantId: runtime.tenantId,
  workspaceId: runtime.workspaceId,
  ownerActorId: runtime.actorId,
  deviceName: runtime.displayName,
  remark: "",
  version: runtime.runnerVersion,
  timezone: "",
  totalSlots: runtime.totalSlots,
  availableSlots: runtime.availableSlots,
  status: runtime.readiness === "READY" ? "ONLINE" : "OFFLINE",
  detectedTools: runtime.tools.map(({ protocolFamily, executablePath, version = "", health, models }) => ({
    protocol: protocolFamily,
    executablePath: runtime.actorId === viewerId ? executablePath : "",
    version,
    health,
    models,
  })),
  credentialGeneration: runtime.credentialGeneration,
  registeredAt: new Date(runtime.registeredAt).toISOString(),
  lastHeartbeatAt:
    runtime.lastHeartbeatAt === null ? undefined : new Date(runtime.lastHeartbeatAt).toISOString(),
  versionNumber: runtime.resourceVersion,
});

/**
 * The runtime is a snapshot from the time of opening. Later checks compare only its
 * logicalRuntimeId, so a request outlives a new registration of the same computer.
 */
interface OpenRequest {
  readonly runtime: RuntimeRegistration;
  readonly task: RuntimeRequestTask;
  state: RuntimeLocalSkillRequest;
}

/** Members' computers, and what their owners ask of them. Requests are short-lived and kept in memory. */
export const runnerDevices = controlPlaneModule({
  name: "runner devices",
  operations: runnerDeviceOperations,
  handlers: (plane) => {
    const requests = new Map<string, OpenRequest>();

    /** A device's files are its owner's alone. */
    function ownRuntime(caller: WorkspaceCaller, runtimeId: string): RuntimeRegistration {
      const runtime = findOwnRuntime(plane, caller, runtimeId);
      // A computer of another member and an unknown id give the same answer.
      if (!runtime) throw new ApiError(404, "RUNTIME_NOT_FOUND");
      return runtime;
    }

    function open(
      runtime: RuntimeRegistration,
      asked: Omit<RuntimeRequestTask, "id">,
      models?: readonly string[],
    ) {
      if (runtime.readiness !== "READY") throw new ApiError(409, "RUNTIME_OFFLINE");
      const id = newId();
      // Any list, even an empty one, completes the request at once; only a missing list leaves it
      // for the runner.
      const state: RuntimeLocalSkillRequest = models
        ? { id, status: "COMPLETED", models }
        : { id, status: "PENDING" };
      requests.set(id, { runtime, task: { id, ...asked }, state });
      // Runs whatever the state, so a finished result also disappears after two minutes. Without
      // unref the timer would hold the process open.
      setTimeout(() => requests.delete(id), REQUEST_LIFETIME_MS).unref();
      // Appended after the request is in the map, so that a poll woken by it can find the request.
      // It is addressed to the runtime's owner.
      appendEvent(
        plane,
        { tenantId: runtime.tenantId, workspaceId: runtime.workspaceId, targetUserId: runtime.actorId },
        {
          aggregateType: REQUEST_AGGREGATE,
          aggregateId: id,
          aggregateVersion: 1,
          eventType: "RuntimeRequestOpened",
        },
      );
      return state;
    }

    // The rules model stands in only when there are no chat offerings at all. If offerings exist
    // but the caller may use none, the list is empty.
    function gatewayModels(caller: WorkspaceCaller): string[] {
      const offerings = listOfferings(plane, caller, "CHAT");
      if (offerings.length === 0) return [RULES_MODEL];
      return offerings.filter((offering) => mayUse(offering, caller)).map(({ name }) => name);
    }

    function requestOf({ logicalRuntimeId }: RuntimeRegistration, id: string): OpenRequest {
      const request = requests.get(id);
      // A missing request has no runtime id to match, so it fails the same comparison as a request
      // of another runtime.
      if (request?.runtime.logicalRuntimeId !== logicalRuntimeId)
        throw new ApiError(404, "RUNTIME_REQUEST_NOT_FOUND");
      return request;
    }

    // A map iterates in insertion order, so the oldest pending request goes first. Finding and
    // marking it happen without an await between them, so two polls can't take the same one.
    function claim({ logicalRuntimeId }: RuntimeRegistration): RuntimeRequestTask | undefined {
      const request = requests
        .values()
        .find(
          ({ runtime, state }) => runtime.logicalRuntimeId === logicalRuntimeId && state.status === "PENDING",
        );
      if (request) request.state = { ...request.state, status: "RUNNING" };
      return request?.task;
    }

    return {
      listRunnerDevicesV1: (caller) =>
        listRuntimes(plane, caller).flatMap(({ id, remark }) => {
          // Runtimes without a registration are left out, as flatMap drops the empty array.
          const runtime = plane.service(runtimeRegistry).latest(id);
          return runtime ? { ...runnerDeviceOf(runtime, caller.actorId), remark } : [];
        }),

      requestRuntimeLocalSkillListV1: (caller, _tenantId, _workspaceId, runtimeId, asked) =>
        open(ownRuntime(caller, runtimeId), asked),

      requestRuntimeLocalSkillImportV1: (caller, _tenantId, _workspaceId, runtimeId, asked) =>
        open(ownRuntime(caller, runtimeId), asked),

      /** A tool reports its models with every heartbeat. Our own agent has none: it uses its owner's, through the gateway. */
      requestRuntimeModelDiscoveryV1(caller, _tenantId, _workspaceId, runtimeId, asked) {
        const runtime = ownRuntime(caller, runtimeId);
        const tool = runtime.tools.find(({ protocolFamily }) => protocolFamily === asked.protocolFamily);
        if (!tool) throw new ApiError(404, "RUNTIME_TOOL_NOT_FOUND");
        return open(runtime, asked, tool.protocolFamily === "CV_AGENT" ? gatewayModels(caller) : tool.models);
      },

      getRuntimeLocalSkillRequestV1: (caller, _tenantId, _workspaceId, runtimeId, requestId) =>
        requestOf(ownRuntime(caller, runtimeId), requestId).state,

      async claimRuntimeRequestV2({ signal }, ...credentials) {
        // Checked before the wait so that bad credentials fail at once, and again at each claim,
        // because the registration may change while the poll is open.
        authenticateRunner(plane, credentials);
        const task = await longPoll(
          plane,
          { waitMs: MAX_CLAIM_WAIT_MS, signal },
          ({ aggregateType }) => aggregateType === REQUEST_AGGREGATE,
          () => claim(authenticateRunner(plane, credentials)),
        );
        return { task };
      },

      completeRuntimeRequestV2(_caller, tenantId, runnerId, registrationId, credential, id, result) {
        const request = requestOf(
          authenticateRunner(plane, [tenantId, runnerId, registrationId, credential]),
          id,
        );
        // The id and status follow the spread, so the runner's result can't replace them. Any
        // errorMessage means FAILED, even an empty string, since only undefined counts as success.
        request.state = { ...result, id, status: result.errorMessage === undefined ? "COMPLETED" : "FAILED" };
      },
    };
  },
});
