/*
 * Wires the recorder into the host as a start step. The step resolves the recorder's root, has the
 * host turn it into a member folder, and publishes one lazily loaded service both as a host
 * service and under a token. The three functions handed to that service are its link to sign-in
 * state and the workbench, which they look up at call time, so each call works with the current
 * state.
 */
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { workbenchOwnerKey } from "@corvane/client-sdk/identity/sessionScope.ts";
import { lazy, type Lazy } from "../../shared/async/lazy.ts";
import { resolveWorkflowRecorderRoot } from "../configuration/configuration.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import { serviceToken, type StartStep } from "../lifecycle/host.ts";
import { workbenchRuntime } from "../workbench/tokens.ts";
import type { DesktopWorkflowRecorderService } from "./recorderService.ts";

export const workflowRecordings = serviceToken<Lazy<DesktopWorkflowRecorderService>>(
  "IPC_CAPABILITY_UNAVAILABLE",
);

export const workflowRecorder: StartStep = {
  name: "workflow recorder",
  run(host) {
    const { service: identity } = host.use(desktopAuth);
    const place = resolveWorkflowRecorderRoot(
      host.shell.application.paths.userData,
      host.environment.CORVANE_WORKFLOW_RECORDER_ROOT,
    );
    // The callback reads recordings, which is declared further down, so it must not be called
    // before run has got past that declaration; an earlier read throws a ReferenceError.
    const root = host.memberFolder(place, async (owner) => {
      await (await recordings.load()).forget(owner);
      return [];
    });
    const recordings = lazy(async () => {
      const { DesktopWorkflowRecorderService } = await import("./recorderService.ts");
      return new DesktopWorkflowRecorderService(root, {
        /** Recording goes on without a connection, and when its user looks into another workspace. */
        async ownerKey(workspaceId) {
          const state = await identity.localStatus();
          if (!state.authenticated) throw new Error("DESKTOP_AUTH_REQUIRED");
          // Looks through all workspaces of the signed-in user instead of a currently open one.
          // The tenant comes from the workspace found, so the key fits that workspace.
          const workspace = state.workspaces.find(({ id }) => id === workspaceId);
          if (!workspace) throw new Error("WORKFLOW_RECORDER_WORKSPACE_DENIED");
          const { actorId } = state;
          return workbenchOwnerKey({ tenantId: workspace.tenantId, workspaceId, actorId });
        },
        async copiesFor(workspaceId, sessionId) {
          const { workbench } = await host.use(workbenchRuntime).load();
          const [analysis] = await workbench.listSessions(workspaceId, sessionId);
          const { analysisCopies } = await import("./analysisCopies.ts");
          // With no matching session there is no directory to look in, so the answer is an empty
          // list and the history isn't read.
          return analysis ? analysisCopies(analysis.directory, await workbench.history(sessionId)) : [];
        },
        async deleteAnalysis(sessionId) {
          const { workbench } = await host.use(workbenchRuntime).load();
          // Deleting twice succeeds. Any other failure goes on to the caller, who would otherwise
          // take the conversation for deleted.
          await workbench.deleteSession(sessionId, { withAttachments: true }).catch((failure: unknown) => {
            // The user has deleted it before.
            if (failureText(failure) !== "WORKBENCH_SESSION_NOT_FOUND") throw failure;
          });
        },
      });
    });
    host.services.workflowRecorder = recordings;
    host.provide(workflowRecordings, recordings);
  },
};
