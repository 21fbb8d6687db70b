import type { WorkerKind } from "@corvane/client-sdk/agents/workers.ts";
import { employeeMcpActions } from "@corvane/client-sdk/connectors/employeeMcp.ts";
import { withRouteParameters, workspaceHref } from "@corvane/client-sdk/navigation/routes.ts";
import { isRealtimeExecutionLifecycleEvent, payloadString } from "@corvane/client-sdk/realtime/events.ts";
import type { AgentsScreen } from "@corvane/product-ui/agents/context.ts";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { lazy, Suspense } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import { attachmentDownloadFailureMessage } from "../attachments/downloads.ts";
import { connectorActions } from "../connectors/actions.ts";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { onScopeEvents, onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useNavigation, useRoute } from "../shell/context.ts";

const PendingInput = lazy(async () => ({ default: (await import("./PendingInput.tsx")).PendingInput }));
const SourceFile = lazy(async () => ({ default: (await import("./SourceFile.tsx")).SourceFile }));

type Agents = DesktopBridgeApi["agents"];

type InWorkspace = {
  readonly [Name in keyof Agents]: Agents[Name] extends (
    workspaceId: string,
    ...rest: infer Rest
  ) => infer Result
    ? (...rest: Rest) => Result
    : never;
};

/** Every request of the group takes the workspace first. */
const inWorkspace = (agents: Agents, workspaceId: string) =>
  new Proxy({} as InWorkspace, {
    get:
      (_, name: keyof Agents) =>
      (...rest: unknown[]) =>
        (agents[name] as (...values: unknown[]) => unknown)(workspaceId, ...rest),
  });

/** Binds the agents screens to the bridge, the window and realtime events. */
export function useAgentsScreenValue(kind: WorkerKind): AgentsScreen {
  const t = useTranslate();
  const { agents, skills, workItems } = useBridge();
  const { id, slug, role } = useWorkspace();
  const { navigate } = useNavigation();
  const { route } = useRoute();
  return {
    api: inWorkspace(agents, id),
    kind,
    role,
    navigate: (target) => void navigate(target),
    openExecution: (attemptId) =>
      void navigate(withRouteParameters(`/runs/${attemptId}`, { returnHref: workspaceHref(slug, route) })),
    onChanges: (types, workerId) =>
      onWorkspaceEvents(
        id,
        (event) =>
          types.includes(event.aggregateType) &&
          (workerId === undefined || payloadString(event, "workerId") === workerId) &&
          (event.aggregateType !== "execution" || isRealtimeExecutionLifecycleEvent(event.eventType)),
      ),
    onExecutionChanges: (attemptId) => onScopeEvents(id, { type: "execution", id: attemptId }),
    downloadSkill: (skill) => skills.downloadDigitalEmployee(id, skill.agentId, skill.id, skill.version),
    mcpConnectors: (agentId) => connectorActions(skills, id, agentId),
    employeeMcp: (employeeId) => employeeMcpActions((request) => skills.employeeMcp(id, employeeId, request)),
    downloadSource: ({ fileId, displayName }) =>
      void workItems.saveAttachment(id, fileId, displayName).then(
        (isSaved) => isSaved && productToast.success(t("attachment.downloadSucceeded")),
        (failure: unknown) => productToast.error(attachmentDownloadFailureMessage(failure, t)),
      ),
    renderSourceFile: (source) => (
      <Suspense>
        <SourceFile source={source} />
      </Suspense>
    ),
    renderPendingInput: (messages, workItemId) => (
      <Suspense>
        <PendingInput messages={messages} workItemId={workItemId} />
      </Suspense>
    ),
  };
}
