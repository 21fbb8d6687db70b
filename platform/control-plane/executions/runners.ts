/*
 * Answers the calls of workers that run executions: claiming a lease, starting it, keeping it
 * alive, reporting on it and exchanging files. The handlers authenticate the registration first,
 * and all but the claim then require the lease by its fencing token before they touch the
 * execution. Claims and keep-alives are long polls, which check again when a matching event
 * arrives. Task tokens are a second way in, with which an execution may call the few operations
 * that modules have listed for it.
 */
import {
  modelGatewayOperations,
  modelOperations,
} from "@corvane/client-sdk/controlPlane/operations/models.ts";
import { runnerOperations } from "@corvane/client-sdk/controlPlane/operations/runner.ts";
import {
  RUNNER_PROTOCOL_INCOMPATIBLE,
  RUNNER_PROTOCOL_VERSION,
} from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { TASK_TOKEN_PREFIX } from "@corvane/client-sdk/text/redaction.ts";
import { longPoll } from "../events/longPoll.ts";
import { authorizeUpload, commitUpload, contentGrant, findFile } from "../files/fileStore.ts";
import { hashOf } from "../login/secrets.ts";
import { ApiError, byName, controlPlaneModule, type Authenticator, type ControlPlane } from "../module.ts";
import { authenticateRunner, type RunnerCredentials } from "../runtimeIdentity/authenticateRunner.ts";
import { activeLeaseCounters } from "../runtimeIdentity/services.ts";
import { provide } from "../services.ts";
import { fragment } from "../storage/fragments.ts";
import { mayTakeFrom } from "./computers.ts";
import { isInputOf } from "./inputs.ts";
import {
  applyReport,
  claimNext,
  countActiveLeases,
  recoverUnheldLeases,
  requireLease,
  start,
  tellOfStepRules,
} from "./leases.ts";
import { actAs } from "./queue.ts";
import { settleOutcome } from "./replyChecks.ts";
import { isSandboxRuntime, SANDBOX_RUNTIME } from "./sandboxRuntime.ts";
import { downtime, OUTPUT_OWNER, taskTokenOperations } from "./services.ts";
import { selectExecutions, write, type Execution } from "./store.ts";
import { renewLease } from "./transitions.ts";

/**
 * Turns a task token into the identity of the execution's requester, confined to its workspace.
 * Another kind of token, an operation that isn't listed or an unknown hash gives undefined. The
 * lookup goes by hash, so the token itself isn't compared with stored text.
 */
const authenticateTask =
  (plane: ControlPlane): Authenticator =>
  (token, operation) => {
    if (!token.startsWith(TASK_TOKEN_PREFIX)) return undefined;
    if (!plane.services(taskTokenOperations).some((allowed) => allowed.includes(operation))) return undefined;
    const record = selectExecutions(plane, fragment`token_hash = ${hashOf(token)}`)[0]?.record;
    return (
      record && { actorId: record.requesterId, sessionId: record.id, onlyWorkspaceId: record.workspaceId }
    );
  };

/** What runtimes' workers call. */
export const runners = controlPlaneModule({
  name: "runners",
  dependsOn: ["executions"],
  operations: runnerOperations,
  authenticate: authenticateTask,
  provides: [
    provide(
      activeLeaseCounters,
      (plane) =>
        (...registration) =>
          countActiveLeases(plane, ...registration),
    ),
    provide(taskTokenOperations, () => [
      modelOperations.listAvailableModelsV1,
      modelGatewayOperations.completeChatV1,
    ]),
  ],
  handlers: (plane) => {
    /** A registration has one worker, so an earlier claim that is still waiting is abandoned. */
    const waitingClaims = new Map<string, AbortController>();

    // The third and fourth credentials, the registration's id and its secret, decide whether this
    // is the sandbox runtime. All others go through authenticateRunner.
    const authenticate = (credentials: RunnerCredentials) => {
      plane.service(downtime)();
      return isSandboxRuntime(credentials[2], credentials[3])
        ? SANDBOX_RUNTIME
        : authenticateRunner(plane, credentials);
    };

    // Uploads are made in the name of whoever asked for the execution, not of the runner.
    const requesterOf = ({ record, control }: Execution) =>
      actAs(plane, { actorId: record.requesterId, workspaceId: record.workspaceId, locale: control.locale });

    return {
      async claimExecutionLeaseV2(caller, tenantId, runnerId, id, credential, request) {
        const credentials: RunnerCredentials = [tenantId, runnerId, id, credential];
        const registration = authenticate(credentials);
        // Checked before the map is touched, so a worker with the wrong protocol doesn't abort a
        // claim that is waiting.
        if (request.protocolVersion !== RUNNER_PROTOCOL_VERSION)
          throw new ApiError(426, RUNNER_PROTOCOL_INCOMPATIBLE);
        const waiting = new AbortController();
        waitingClaims.get(id)?.abort();
        waitingClaims.set(id, waiting);
        try {
          plane.transaction(() => recoverUnheldLeases(plane, registration, request));
          // Events that report a RUNNING execution offer nothing to claim and don't wake the poll.
          // Credentials are authenticated again with each try, as they may have lost their
          // validity during the wait.
          const assignment = await longPoll(
            plane,
            { waitMs: request.waitMs, signal: AbortSignal.any([caller.signal, waiting.signal]) },
            ({ payload }) =>
              payload?.["state"] !== "RUNNING" && mayTakeFrom(plane, runnerId, payload?.["runtimeId"]),
            () => plane.transaction(() => claimNext(plane, authenticate(credentials), request)),
          );
          return assignment ? { assignment } : {};
        } finally {
          // An aborted claim gets here after its successor has put its own controller into the
          // map. Without the comparison it would remove that one, and a third claim could no
          // longer abort the second.
          if (waitingClaims.get(id) === waiting) waitingClaims.delete(id);
        }
      },

      startExecutionLeaseV2(_caller, tenantId, runnerId, id, credential, leaseId, { fencingToken, model }) {
        const registration = authenticate([tenantId, runnerId, id, credential]);
        plane.transaction(() =>
          start(plane, requireLease(plane, registration, { leaseId, fencingToken }), model),
        );
      },

      async keepExecutionLeaseAliveV2({ signal }, tenantId, runnerId, id, credential, leaseId, request) {
        const registration = authenticate([tenantId, runnerId, id, credential]);
        // Looks the lease up anew with each call, so a poll that is waiting notices when the lease
        // has passed to somebody else.
        const held = () => requireLease(plane, registration, { leaseId, fencingToken: request.fencingToken });
        // The lease is renewed once per call and before the wait, so the worker has to call again
        // before it runs out.
        const execution = plane.transaction(() => {
          const current = held();
          renewLease(plane, current);
          write(plane, current);
          return current;
        });
        // Wakes for changes to this execution or to the workspace's guardrail policy. Log changes
        // and new messages are left out, since the worker's own reports would otherwise end its
        // poll.
        const changed = await longPoll(
          plane,
          { waitMs: request.waitMs, signal },
          ({ aggregateType, aggregateId, eventType }) =>
            aggregateId === execution.record.id
              ? !["EXECUTION_LOG_CHANGED", "EXECUTION_MESSAGES_APPENDED"].includes(eventType)
              : aggregateType === "guardrail_policy" && aggregateId === execution.record.workspaceId,
          () => {
            const current = held();
            // Comes before the comparison because it may change the directives. A worker at
            // revision 3 goes on waiting while they are at 3, and gets them once they differ.
            tellOfStepRules(plane, current);
            const { directives } = current.lease;
            return directives.revision === request.revision ? undefined : directives;
          },
        );
        // If the wait ends without a change, the worker gets the directives as they were when the
        // lease was renewed.
        return changed ?? execution.lease.directives;
      },

      reportExecutionStatusV2(_caller, tenantId, runnerId, id, credential, attemptId, report) {
        const registration = authenticate([tenantId, runnerId, id, credential]);
        // settleOutcome is handed in as an argument because replyChecks.ts itself imports from
        // leases.ts, and an import the other way would close a circle.
        plane.transaction(() =>
          applyReport(
            plane,
            requireLease(plane, registration, { ...report, attemptId }),
            report,
            settleOutcome,
          ),
        );
      },

      grantExecutionInputV2: byName(runnerOperations.grantExecutionInputV2, (_caller, named, ...rest) => {
        const { tenantId, runnerId, attemptId, fileId } = named;
        const [id, credential, lease] = rest;
        requireLease(plane, authenticate([tenantId, runnerId, id, credential]), { ...lease, attemptId });
        // A file that exists but is no input of this attempt gives the same 404 as one that
        // doesn't exist.
        const file = isInputOf(plane, attemptId, fileId) ? findFile(plane, fileId) : undefined;
        if (!file) throw new ApiError(404, "FILE_NOT_FOUND");
        return contentGrant(plane, file);
      }),

      authorizeExecutionOutputV2(_caller, tenantId, runnerId, id, credential, attemptId, request) {
        const registration = authenticate([tenantId, runnerId, id, credential]);
        const execution = requireLease(plane, registration, { ...request, attemptId });
        // Only an input of this attempt can be replaced. Another id is dropped without an error,
        // and the upload goes on as one that replaces nothing.
        const isInput = request.replaces !== undefined && isInputOf(plane, attemptId, request.replaces);
        const replaces = isInput ? request.replaces : undefined;
        const owner = { type: OUTPUT_OWNER, id: attemptId };
        return authorizeUpload(plane, requesterOf(execution), owner, { ...request, replaces });
      },

      commitExecutionOutputV2: byName(runnerOperations.commitExecutionOutputV2, (_caller, named, ...rest) => {
        const { tenantId, runnerId, attemptId, uploadId } = named;
        const [id, credential, request] = rest;
        const registration = authenticate([tenantId, runnerId, id, credential]);
        const execution = requireLease(plane, registration, { ...request, attemptId });
        return plane.transaction(() => {
          const file = commitUpload(plane, requesterOf(execution), uploadId, request.sha256);
          // The owner is known only once commitUpload has returned the file. Thrown inside the
          // transaction, the error also undoes the commit of an upload that belongs to another
          // attempt.
          if (file.ownerId !== attemptId) throw new ApiError(409, "FILE_UPLOAD_INCOMPLETE");
          return file;
        });
      }),
    };
  },
});
