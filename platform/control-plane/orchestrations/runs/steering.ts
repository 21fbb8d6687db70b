import { createHash, randomBytes, timingSafeEqual } from "node:crypto";
import type { DebugRunPolicy, OrchestrationCallback } from "@corvane/client-sdk/orchestrations/runRecords.ts";
import { isRecord, isString, isTextList, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { isLoginSessionOpen } from "../../login/sessions.ts";
import { fragment } from "../../storage/fragments.ts";
import { workItemRecords } from "../../workItems/services.ts";
import { requireEditor } from "../access.ts";
import type { RunEngine } from "./engine.ts";
import { isUndecided, type LiveRun } from "./liveRun.ts";
import { requireRun, startRetry } from "./start.ts";
import { addRunEvent, findRun, loadNodes, saveContent, type StoredRun } from "./store.ts";

const notPaused = () => new ApiError(409, "ORCHESTRATION_RUN_NOT_PAUSED");
const notWaiting = () => new ApiError(409, "ORCHESTRATION_NODE_NOT_WAITING");

const isHalted = ({ run: { status } }: LiveRun) => status === "PAUSED" || status === "PAUSING";

const outcomeUnknown = { is_error: true, error: "ORCHESTRATION_EXTERNAL_OUTCOME_UNKNOWN" };

const digest = (token: string) => createHash("sha256").update(token).digest("hex");

/** What people and outside systems do to runs that are under way. */
export function createSteering(plane: ControlPlane, engine: RunEngine) {
  const steer = (caller: WorkspaceCaller, runId: string, change: (live: LiveRun) => void): StoredRun => {
    requireEditor(plane, caller);
    return engine.change(requireRun(plane, caller, runId).id, change);
  };

  /** Lets a waiting node know something that its component then looks at. */
  function tell(
    runId: string,
    matches: (wait: ValueRecord, nodeId: string) => boolean,
    change: (wait: ValueRecord) => ValueRecord,
  ): StoredRun {
    return engine.change(runId, (live) => {
      const found = live.waiting.find(({ state }) => matches(state.wait ?? {}, state.nodeId));
      if (!found) throw notWaiting();
      const { frame, state } = found;
      live.remember(frame, { ...state, wait: { ...state.wait, ...change(state.wait ?? {}) } });
    });
  }

  /** What is known of a tool's call that has no result yet. */
  const note = (runId: string, nodeId: string, attempt: number, change: ValueRecord): unknown =>
    engine.change(runId, (live) => {
      const found = live.find(nodeId, attempt);
      const { call, result } = found?.state.wait ?? {};
      if (!found || found.state.status !== "WAITING" || !isRecord(call) || result !== undefined)
        throw notWaiting();
      live.remember(found.frame, { ...found.state, wait: { ...found.state.wait, ...change } });
    });

  return {
    pause: (caller: WorkspaceCaller, runId: string) =>
      steer(caller, runId, (live) => {
        if (!isHalted(live)) live.setStatus(live.calls.size > 0 ? "PAUSING" : "PAUSED");
      }),

    resume: (caller: WorkspaceCaller, runId: string) =>
      steer(caller, runId, (live) => {
        if (!isHalted(live)) return;
        live.failUndecided();
        if (!live.isFinished) live.goOn(undefined);
      }),

    cancel: (caller: WorkspaceCaller, runId: string, reason: string) =>
      steer(caller, runId, (live) => {
        live.run = { ...live.run, cancelReason: reason };
        live.finish("CANCELLED");
      }),

    step: (caller: WorkspaceCaller, runId: string) =>
      steer(caller, runId, (live) => {
        if (!live.content.policy) throw new ApiError(409, "ORCHESTRATION_RUN_NOT_DEBUGGED");
        if (live.run.status !== "PAUSED") throw notPaused();
        if (live.undecided.length > 0) throw new ApiError(409, "ORCHESTRATION_NODE_UNDECIDED");
        live.goOn(1);
      }),

    skip: (caller: WorkspaceCaller, runId: string, nodeId: string) =>
      steer(caller, runId, (live) => {
        const found = live.find(nodeId);
        if (!found || !(found.state.status === "PAUSED" || isUndecided(found.state))) throw notPaused();
        live.skip(found.frame, found.node, found.state);
      }),

    retry(caller: WorkspaceCaller, runId: string, nodeId: string, requestId: string | undefined): StoredRun {
      const run = requireRun(plane, caller, runId);
      requireEditor(plane, caller);
      if (run.endedAt) return startRetry(plane, caller, run, nodeId, requestId);
      return engine.change(runId, (live) => {
        const found = live.find(nodeId);
        if (!found || !isUndecided(found.state)) throw notPaused();
        live.retry(found.frame, found.node);
        live.goOn(undefined);
      });
    },

    configure(
      caller: WorkspaceCaller,
      runId: string,
      { expectedRevision, ...policy }: DebugRunPolicy & { readonly expectedRevision: number },
    ): void {
      steer(caller, runId, (live) => {
        const { policyRevision } = live.run;
        if (policyRevision === undefined) throw new ApiError(409, "ORCHESTRATION_RUN_NOT_DEBUGGED");
        if (policyRevision !== expectedRevision)
          throw new ApiError(409, "ORCHESTRATION_VERSION_CONFLICT", { version: policyRevision });
        live.content = { ...live.content, policy };
        saveContent(plane, runId, live.content);
        const changed = { ...live.run, policyRevision: policyRevision + 1 };
        live.run = addRunEvent(plane, changed, { type: "DEBUG_POLICY_CHANGED" });
      });
    },

    async issueCallback(
      caller: WorkspaceCaller,
      runId: string,
      nodeId: string,
      expiresInSeconds: number,
    ): Promise<OrchestrationCallback> {
      requireEditor(plane, caller);
      requireRun(plane, caller, runId);
      const token = randomBytes(32).toString("base64url");
      const expiresAt = plane.now() + expiresInSeconds * 1000;
      const callbackKey = { digest: digest(token), expiresAt };
      tell(
        runId,
        (wait, id) => id === nodeId && Array.isArray(wait["workItemIds"]),
        () => ({ callbackKey }),
      );
      const url = `${await plane.origin}/v1/orchestration-callbacks/${runId}/${nodeId}`;
      return { url, token, expiresAt: new Date(expiresAt).toISOString() };
    },

    /** The token is all that the outside system has, so nothing is told to those without it. */
    receiveCallback(runId: string, nodeId: string, authorization: string, answer: unknown): void {
      const given = Buffer.from(digest(authorization.replace(/^Bearer /i, "")));
      const isOwn = (wait: ValueRecord) => {
        const key = wait["callbackKey"];
        if (!isRecord(key) || !isString(key["digest"]) || Number(key["expiresAt"]) < plane.now())
          return false;
        return timingSafeEqual(Buffer.from(key["digest"]), given);
      };
      const states =
        findRun(plane, runId)?.endedAt === undefined
          ? loadNodes(plane, runId, fragment`node_id = ${nodeId}`)
          : [];
      if (!states.some(({ status, wait }) => status === "WAITING" && isOwn(wait ?? {})))
        throw new ApiError(401, "ORCHESTRATION_CALLBACK_INVALID");
      tell(
        runId,
        (wait, id) => id === nodeId && isOwn(wait),
        () => ({ callback: answer ?? null, callbackKey: null }),
      );
    },

    answerTask(caller: WorkspaceCaller, workItemId: string, response: string): void {
      const records = plane.service(workItemRecords);
      const item = records.get(caller, workItemId);
      if (!item.assignees.some(({ id }) => id === caller.actorId))
        throw new ApiError(403, "WORK_AUTHORIZATION_DENIED");
      const runId = item.originType === "ORCHESTRATION_RUN" ? item.originId : undefined;
      if (!runId || item.humanDecision || !findRun(plane, runId)) throw notWaiting();
      plane.transaction(() => {
        tell(
          runId,
          ({ workItemIds }) => isTextList(workItemIds) && workItemIds.includes(workItemId),
          ({ responses }) => ({
            responses: { ...(isRecord(responses) && responses), [workItemId]: response },
          }),
        );
        records.update(caller, item, { status: "DONE" });
      });
    },

    /** Each call is for one desktop: the one that has started the run, or else the first that asks. */
    pendingCalls(caller: WorkspaceCaller, runId: string) {
      const { status, startedBy, endedAt, loginSessionId = "" } = requireRun(plane, caller, runId);
      if (startedBy !== caller.actorId) throw new ApiError(403, "ORCHESTRATION_RUN_SCOPE_DENIED");
      const { sessionId } = caller;
      const isForOther = loginSessionId !== sessionId && isLoginSessionOpen(plane, loginSessionId);
      const states =
        endedAt || isForOther ? [] : loadNodes(plane, runId, fragment`record ->> 'status' = 'WAITING'`);
      const pending = states.flatMap(({ nodeId, attempt, wait = {} }) => {
        const { call, result, takenBy } = wait;
        if (!isRecord(call) || result !== undefined) return [];
        if (takenBy !== undefined && takenBy !== sessionId) {
          // Its desktop has signed out, perhaps in the middle of the call.
          if (isString(takenBy) && !isLoginSessionOpen(plane, takenBy))
            note(runId, nodeId, attempt, { result: outcomeUnknown });
          return [];
        }
        if (takenBy === undefined) note(runId, nodeId, attempt, { takenBy: sessionId });
        const { server, tool, arguments: given } = call;
        return [
          {
            nodeId,
            attempt,
            server: server as string,
            tool: tool as string,
            arguments: given as ValueRecord,
          },
        ];
      });
      return { status, pending };
    },

    deliver(
      caller: WorkspaceCaller,
      runId: string,
      {
        nodeId,
        attempt,
        output,
      }: { readonly nodeId: string; readonly attempt: number; readonly output: ValueRecord },
    ): void {
      const { startedBy } = requireRun(plane, caller, runId);
      if (startedBy !== caller.actorId) throw new ApiError(403, "ORCHESTRATION_RUN_SCOPE_DENIED");
      note(runId, nodeId, attempt, { result: output });
    },
  };
}
