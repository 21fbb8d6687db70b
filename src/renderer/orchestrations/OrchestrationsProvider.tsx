/*
 * Supplies the shared orchestration screens with everything they need from the desktop app, as one
 * context value. The value joins bridge calls, the ids and role of the current user, navigation,
 * realtime subscriptions and a few components from other areas. The screens read all of it from
 * the context and don't have to import the desktop's own modules. It is rebuilt only when one of
 * its sources changes.
 */
import {
  OrchestrationsScreenContext,
  type OrchestrationsScreen,
} from "@corvane/product-ui/orchestrations/context.ts";
import { lazyScreen } from "@corvane/product-ui/start/lazyScreen.tsx";
import { useMemo, type ReactNode } from "react";
import { useAccount, useBridge, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { useDesktopSendBehavior } from "../productSettings/sendBehavior.ts";
import { onScopeEvents, onWorkspaceEvents } from "../realtime/invalidation.ts";
import { subscribeDesktopRealtime } from "../realtime/subscriptions.ts";
import { useNavigation } from "../shell/context.ts";
import { desktopOrchestrationEvents } from "./runEvents.ts";

/**
 * This and the components below are imported on demand, so wrapping a page in the provider doesn't
 * load the agents, attachments or model code.
 */
const FileCards = lazyScreen(
  async () => (await import("../attachments/CommentAttachments.tsx")).CommentAttachments,
  null,
);
const PendingInput = lazyScreen(async () => (await import("../agents/PendingInput.tsx")).PendingInput, null);
const SquadCreation = lazyScreen(async () => (await import("./SquadCreation.tsx")).SquadCreation, null);
const UncountedModels = lazyScreen(
  async () => (await import("../modelProviders/UncountedModels.tsx")).UncountedModels,
  null,
);
const WorkerCreation = lazyScreen(
  async () => (await import("../agents/WorkerCreation.tsx")).WorkerCreation,
  null,
);

/**
 * A hook that is passed on uncalled: the screens call it while rendering, under the rules for
 * hooks. Being defined out here, it stays the same function between renders.
 */
const useSendBehavior = () => useDesktopSendBehavior(useBridge().productSettings, useWorkspace().id);

/** Binds the screens of orchestrations, on whatever page they are shown, to the bridge and realtime events. */
export function OrchestrationsProvider({ children }: { readonly children: ReactNode }) {
  const bridge = useWorkspaceBridge();
  const { actorId } = useAccount();
  const { id: workspaceId, tenantId, role } = useWorkspace();
  const { navigate, openNewTab, openModelSettings } = useNavigation();
  // Memoized because a new object would make every reader of the context render again. Whatever
  // the value uses from this component has to be listed as a dependency, or the screens would go
  // on with an old workspace or role.
  const screen = useMemo(
    (): OrchestrationsScreen => ({
      api: bridge.orchestrations,
      connectors: bridge.skills,
      executions: bridge.runs,
      organization: bridge.memberships,
      tasks: bridge.workItems,
      requestKnowledge: (path, body) => bridge.knowledgeCenter.request(path, body),
      actorId,
      tenantId,
      workspaceId,
      role,
      // `void` drops the promise here and in the two below, so the screens can neither wait for a
      // navigation nor learn how it ended.
      navigate: (route) => void navigate(route),
      openNewTab: (route, title) => void openNewTab(route, title),
      openModelSettings: () => void openModelSettings(),
      onChanges: (filter) => onWorkspaceEvents(workspaceId, filter),
      // Covers all runs of the workspace, which is why the scope's id is the workspace's own. The
      // caller chooses the interval.
      onRunChanges: (intervalMs) =>
        onScopeEvents(
          workspaceId,
          { type: "orchestration_run_collection", id: workspaceId },
          undefined,
          intervalMs,
        ),
      // Narrower than the above: the scope is a single execution, named by its attempt.
      onExecutionChanges: (attemptId) => onScopeEvents(workspaceId, { type: "execution", id: attemptId }),
      subscribeRuns: desktopOrchestrationEvents(workspaceId),
      // A gap means that events may have been missed, so it is treated like a change and the
      // screen hears of it in the same way.
      subscribeBuilds: (orchestrationId, changed) =>
        subscribeDesktopRealtime({
          workspaceId,
          scope: { type: "orchestration_assistant", id: orchestrationId },
          onEvent: changed,
          onGap: changed,
        }),
      useSendBehavior,
      FileCards,
      PendingInput,
      SquadCreation,
      UncountedModels,
      WorkerCreation,
    }),
    [bridge, actorId, workspaceId, tenantId, role, navigate, openNewTab, openModelSettings],
  );
  return <OrchestrationsScreenContext value={screen}>{children}</OrchestrationsScreenContext>;
}
