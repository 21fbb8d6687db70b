/*
 * Builds the object through which the agents screens reach bridge calls, navigation, realtime
 * events and lazily imported components. The members are closures over the workspace, account and
 * route of one render, so a member kept from an earlier render still carries that render's slug
 * and route. A failed source download ends in a toast here, while `downloadSkill` and `keyFilesOf`
 * leave their failures to the caller.
 */
import type { WorkerKind } from "@corvane/client-sdk/agents/workers.ts";
import { employeeMcpActions } from "@corvane/client-sdk/connectors/employeeMcp.ts";
import {
  attachmentEvidenceLocatorFromCitation,
  attachmentEvidencePreviewHref,
  storeAttachmentEvidenceTarget,
} from "@corvane/client-sdk/files/evidence.ts";
import { withRouteParameters, workspaceHref } from "@corvane/client-sdk/navigation/routes.ts";
import { keyFilesIn } from "@corvane/client-sdk/skills/keyFiles.ts";
import { isRealtimeExecutionLifecycleEvent, payloadString } from "@corvane/client-sdk/realtime/events.ts";
import type { AgentsScreen } from "@corvane/product-ui/agents/context.ts";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useLocale, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { loadPublishedOrchestrations } from "@corvane/product-ui/orchestrations/publishedOrchestrations.ts";
import { lazyScreen } from "@corvane/product-ui/start/lazyScreen.tsx";
import { attachmentDownloadFailureMessage } from "../attachments/downloads.ts";
import { connectorActions } from "../connectors/actions.ts";
import { useAccount, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onScopeEvents, onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useNavigation, useRoute } from "../shell/context.ts";

const EmployeeAutomation = lazyScreen(
  async () => (await import("./EmployeeAutomation.tsx")).EmployeeAutomation,
  null,
);
const PendingInput = lazyScreen(async () => (await import("./PendingInput.tsx")).PendingInput, null);
const SourceFile = lazyScreen(async () => (await import("./SourceFile.tsx")).SourceFile, null);
const UncountedModels = lazyScreen(
  async () => (await import("../modelProviders/UncountedModels.tsx")).UncountedModels,
  null,
);

/** Binds the agents screens to the bridge, the window and realtime events. */
export function useAgentsScreenValue(kind: WorkerKind): AgentsScreen {
  const t = useTranslate();
  const locale = useLocale();
  const { agents, orchestrations, skills, workItems } = useWorkspaceBridge();
  const { id, slug, role } = useWorkspace();
  const { actorId } = useAccount();
  const { navigate, openNewTab } = useNavigation();
  const { route } = useRoute();
  // The draft prefix holds both the account and the workspace id, so drafts kept under it stay
  // apart when either one changes.
  return {
    api: agents,
    kind,
    role,
    draftPrefix: `worker:${actorId}:${id}`,
    navigate: (target) => void navigate(target),
    // The current route travels along as `returnHref`, which gives the run's page an address to
    // lead back to.
    openExecution: (attemptId) =>
      void navigate(withRouteParameters(`/runs/${attemptId}`, { returnHref: workspaceHref(slug, route) })),
    // An event passes only if all three tests hold. Without a worker id, events of any worker
    // pass; with one, the payload must name that worker. Execution events must also be lifecycle
    // ones, so the rest of a running execution's traffic is filtered out.
    onChanges: (types, workerId) =>
      onWorkspaceEvents(
        id,
        (event) =>
          types.includes(event.aggregateType) &&
          (workerId === undefined || payloadString(event, "workerId") === workerId) &&
          (event.aggregateType !== "execution" || isRealtimeExecutionLifecycleEvent(event.eventType)),
      ),
    onExecutionChanges: (attemptId) => onScopeEvents(id, { type: "execution", id: attemptId }),
    downloadSkill: (skill) => skills.downloadDigitalEmployee(skill.agentId, skill.id, skill.version),
    keyFilesOf: async (skillId) => keyFilesIn(await skills.get(skillId)),
    mcpConnectors: (agentId) => connectorActions(skills, agentId),
    employeeMcp: (employeeId) => employeeMcpActions((request) => skills.employeeMcp(employeeId, request)),
    loadOrchestrations: () => loadPublishedOrchestrations(orchestrations, locale),
    // A false result shows no toast, as nothing was saved and nothing failed. The failure handler
    // is the second argument of `then`, so it sees a rejected save but not an error thrown by the
    // success handler.
    downloadSource: ({ fileId, displayName }) =>
      void workItems.saveAttachment(fileId, displayName).then(
        (isSaved) => isSaved && productToast.success(t("attachment.downloadSucceeded")),
        (failure: unknown) => productToast.error(attachmentDownloadFailureMessage(failure, t)),
      ),
    // Returns undefined when the hit yields no locator, so a caller knows beforehand whether there
    // is a passage to open. Otherwise nothing is stored or opened until the returned function is
    // called.
    passageOpener(hit) {
      const { fileId, sourceName, content: excerpt } = hit;
      const target = attachmentEvidenceLocatorFromCitation({ ...hit, excerpt });
      if (!target) return undefined;
      return () => {
        // Stored first, so the target is already in place when the new tab starts.
        storeAttachmentEvidenceTarget(sessionStorage, slug, fileId, target);
        const origin = workspaceHref(slug, route);
        void openNewTab(attachmentEvidencePreviewHref(slug, fileId, sourceName, origin, target));
      };
    },
    renderAutomation: (automationId, onLeave) => (
      <EmployeeAutomation automationId={automationId} onLeave={onLeave} />
    ),
    // Without a worker the prop is left out altogether, not passed as undefined.
    renderUncountedModels: (worker) => <UncountedModels {...(worker && { worker })} />,
    renderSourceFile: (source) => <SourceFile source={source} />,
    renderPendingInput: (messages, workItemId) => (
      <PendingInput messages={messages} workItemId={workItemId} />
    ),
  };
}
