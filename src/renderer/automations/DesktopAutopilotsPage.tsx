import type { AutopilotCommandResult } from "@corvane/client-sdk/automations/commands.ts";
import { desktopAutopilotCommand } from "@corvane/client-sdk/automations/formCommand.ts";
import { canCreateAutomation, type AutomationsData } from "@corvane/client-sdk/automations/records.ts";
import { restoreAutomationListQuery } from "@corvane/client-sdk/automations/savedListQuery.ts";
import { AUTOMATION_CONFIGURATION_CHANGED } from "@corvane/client-sdk/automations/signals.ts";
import {
  AUTOMATIONS,
  AutomationsContext,
  type AutomationForm,
  type AutomationsScreen,
} from "@corvane/product-ui/automations/context.ts";
import { ProductAutopilotDetailPage } from "@corvane/product-ui/automations/ProductAutopilotDetailPage.tsx";
import { ProductAutopilotsPage } from "@corvane/product-ui/automations/ProductAutopilotsPage.tsx";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useLocale, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useEffect, useEffectEvent, useRef } from "react";
import {
  localAutomationConversationRunKey,
  localAutomationConversationSessionId,
} from "../../shared/automations/localConversations.ts";
import type { WorkbenchChangeNotification } from "../../shared/workbench/notifications.ts";
import { attachmentDownloadFailureMessage } from "../attachments/downloads.ts";
import { useAccount, useBridge, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { useActorSource } from "../quickCreate/useActorSource.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useNavigation, useRoute, useShell, useTabTitle } from "../shell/context.ts";
import { useCloudSandbox } from "../workbench/useCloudSandbox.ts";

const MAX_TAB_LENGTH = 128;
const RUNNING_STATES: readonly string[] = ["starting", "running", "recovering", "stopping"];

/** Sends a form, and does what its result asks for unless the page has gone. */
function useSubmit(): AutomationsScreen["submit"] {
  const { autopilots } = useWorkspaceBridge();
  const { slug } = useWorkspace();
  const locale = useLocale();
  const { navigate } = useNavigation();
  const isGone = useRef(false);
  useEffect(() => {
    isGone.current = false;
    return () => void (isGone.current = true);
  }, []);
  return async (fields: AutomationForm): Promise<AutopilotCommandResult | undefined> => {
    const form = new FormData();
    for (const [name, value] of Object.entries(fields)) form.set(name, value);
    const result = await autopilots.execute(locale, desktopAutopilotCommand(form, slug));
    const changesDirectory = fields.command === "create" || fields.command === "update";
    if (result.kind === "success" && changesDirectory)
      dispatchEvent(new Event(AUTOMATION_CONFIGURATION_CHANGED));
    if (isGone.current) return undefined;
    const { workspaceConversation } = result;
    if (workspaceConversation) await navigate(`/work/${encodeURIComponent(workspaceConversation.sessionId)}`);
    return result;
  };
}

/** How the runs' conversations stand decides which links they show. */
function useEndedConversations(detail: AutomationsData["detail"], onEnded: () => void): void {
  const { workbench } = useBridge();
  const { id } = useWorkspace();
  const check = useEffectEvent(
    ({ workspaceId, sessionId, areas, sessionState }: WorkbenchChangeNotification) => {
      const { automation, runs } = detail ?? {};
      const keys = runs?.flatMap((run) => localAutomationConversationRunKey(run) ?? []) ?? [];
      if (!automation || keys.length === 0 || workspaceId !== id || !areas.includes("session")) return;
      const isKnown = [automation.id, ...keys].map(localAutomationConversationSessionId).includes(sessionId);
      if (isKnown && sessionState && !RUNNING_STATES.includes(sessionState)) onEnded();
    },
  );
  useEffect(() => workbench.onChanged((change) => check(change)), [workbench]);
}

interface AutomationDetailProps extends Pick<AutomationsScreen, "onChanges"> {
  readonly automationId: string;
}

function AutomationDetail({ automationId, onChanges }: AutomationDetailProps) {
  const { autopilots } = useWorkspaceBridge();
  const { navigate } = useNavigation();
  const { query, embedded } = useRoute();
  const state = useQuery({
    key: [AUTOMATIONS, "detail", automationId],
    load: () => autopilots.load(automationId),
    invalidateOn: [onChanges],
  });
  useEndedConversations(state.data?.detail, state.refetch);
  useTabTitle(state.data?.detail?.automation.title);
  const toList = () => void navigate("/autopilots");
  return (
    <ProductAutopilotDetailPage
      state={state}
      initialTab={query.get("tab")?.slice(0, MAX_TAB_LENGTH)}
      onBack={embedded ? undefined : toList}
      onDeleted={toList}
    />
  );
}

export function DesktopAutopilotsPage() {
  const t = useTranslate();
  const { shell, directories } = useBridge();
  const { autopilots, workItems } = useWorkspaceBridge();
  const { actorId } = useAccount();
  const { id, tenantId, role } = useWorkspace();
  const { navigate } = useNavigation();
  const { applicationInfo } = useShell();
  const [root, automationId] = useRoute().segments;
  const submit = useSubmit();
  const actors = useActorSource();
  const { isRefused: isCloudRefused } = useCloudSandbox();
  const listKey = `automation-list:${actorId}:${id}`;
  const onChanges = onWorkspaceEvents(id, ["automation", "automation_run"]);
  const screen: AutomationsScreen = {
    api: autopilots,
    submit,
    actors,
    isCloudRefused,
    pickDirectory: directories.pick,
    createDirectory: directories.createManaged,
    saveFile: ({ uri, name }) =>
      void workItems.saveAttachment(uri, name).then(
        (isSaved) => isSaved && productToast.success(t("attachment.downloadSucceeded")),
        (failure: unknown) => productToast.error(attachmentDownloadFailureMessage(failure, t)),
      ),
    navigate: (route) => void navigate(route),
    openDocumentation: () => void shell.openDocumentation(),
    onChanges,
    startAddress: (automation) =>
      `${applicationInfo?.apiUrl ?? ""}/v1/tenants/${tenantId}/workspaces/${id}/automations/${automation}/runs`,
    takeListQuery: () => restoreAutomationListQuery(listKey, () => sessionStorage),
    keepListQuery: (query) => sessionStorage.setItem(listKey, JSON.stringify(query)),
  };
  return (
    <AutomationsContext value={screen}>
      {root === "autopilots" && automationId ? (
        <AutomationDetail key={automationId} automationId={automationId} onChanges={onChanges} />
      ) : (
        <ProductAutopilotsPage canCreate={canCreateAutomation(role)} />
      )}
    </AutomationsContext>
  );
}
