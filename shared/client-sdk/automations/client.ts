import type { WorkspaceApi } from "../controlPlane/workspaceApi.ts";
import { failureCode } from "../errors/failures.ts";
import { inlineContentUrl } from "../files/fileAddresses.ts";
import { availableWorkbenchModelOptions } from "../modelProviders/options.ts";
import { isUuid } from "../validation/values.ts";
import type { AutomationExecutorKind } from "./definition.ts";
import { extractAutomationProfile, stripAutomationProfile } from "./profile.ts";
import type {
  Automation,
  AutomationCreationOptions,
  AutomationDetail,
  AutomationExecutor,
  AutomationExecutorOption,
  AutomationPage,
  AutomationPageQuery,
  AutomationRecord,
} from "./records.ts";

const MAX_PROJECTS = 100;

export const toAutomation = (record: AutomationRecord): Automation => ({
  ...record,
  runbook: stripAutomationProfile(record.description),
  profile: extractAutomationProfile(record.description),
});

export async function loadAutomationPageWithClient(
  api: WorkspaceApi,
  query: AutomationPageQuery,
): Promise<AutomationPage> {
  const { items, total, ...page } = await api.pageAutomationsV1(query);
  return {
    ...page,
    total,
    totalPages: Math.max(1, Math.ceil(total / page.pageSize)),
    items: items.map(toAutomation),
  };
}

export async function loadAutopilotDetailWithClient(
  api: WorkspaceApi,
  automationId: string,
): Promise<AutomationDetail> {
  const [record, runs] = await Promise.all([
    api.getAutomationV1(automationId),
    api.listAutomationRunsV1(automationId, undefined),
  ]);
  const hasWebhook = record.triggers.some(({ kind }) => kind === "WEBHOOK");
  const isOwn = record.allowedActions.includes("UPDATE");
  const deliveries = hasWebhook && isOwn ? await api.listAutomationWebhookDeliveriesV1(automationId) : [];
  return { automation: toAutomation(record), runs, deliveries };
}

async function loadExecutors(api: WorkspaceApi): Promise<AutomationExecutorOption[]> {
  const [workers, squads] = await Promise.all([api.listWorkerSummariesV1(), api.listSquadsV1()]);
  return [
    ...workers
      .filter(({ allowedActions }) => allowedActions.includes("USE"))
      .map(({ id, name, workerKind, roleTitle }) => ({
        kind: "AGENT" as const,
        id,
        source: workerKind,
        name,
        ...(roleTitle && { roleTitle }),
      })),
    ...squads
      .filter(({ allowedActions }) => allowedActions.includes("USE"))
      .map(({ id, name }) => ({ kind: "SQUAD" as const, id, source: "SQUAD" as const, name })),
  ];
}

/** Executors are left out unless they are asked for, since a workspace may have thousands. */
export async function loadAutomationCreationOptionsWithClient(
  api: WorkspaceApi,
  { workspaceId, actorId }: { readonly workspaceId: string; readonly actorId: string },
  includeExecutors = false,
): Promise<AutomationCreationOptions> {
  const [providers, members, projects, devices, executors] = await Promise.all([
    api.listAvailableModelsV1(),
    api.listWorkspaceMembersV1(),
    api.listProjectsV1("", "", MAX_PROJECTS),
    api.listRunnerDevicesV1(),
    includeExecutors ? loadExecutors(api) : [],
  ]);
  const models = availableWorkbenchModelOptions(providers);
  return {
    executors,
    models: [...models.filter(({ isDefault }) => isDefault), ...models.filter(({ isDefault }) => !isDefault)],
    subscribers: members
      .filter((member) => member.actorId !== actorId)
      .map(({ actorId: id, displayName: name, avatarObjectId }) => ({
        id,
        name,
        ...(avatarObjectId && { avatarUrl: inlineContentUrl(workspaceId, avatarObjectId) }),
      })),
    projects: projects.items.map(({ id, name }) => ({ id, name })),
    runtimes: devices
      .filter(({ ownerActorId }) => ownerActorId === actorId)
      .map(({ id, deviceName, remark, status }) => ({
        id,
        name: remark || deviceName,
        online: status === "ONLINE",
      })),
  };
}

/** Whichever list it belongs to. */
export async function loadAutomationExecutorWithClient(
  api: WorkspaceApi,
  kind: AutomationExecutorKind,
  id: string,
): Promise<AutomationExecutor> {
  if (kind === "ORCHESTRATION") {
    await api.getOrchestrationEntryInputV1(id);
    return { kind, id, source: kind, name: "" };
  }
  if (kind === "SQUAD") return { kind, id, source: kind, name: (await api.getSquadV1(id)).name };
  try {
    const { name, workerKind } = await api.getWorkerV1(id);
    return { kind, id, source: workerKind, name };
  } catch (failure) {
    if (failureCode(failure) !== "WORKER_NOT_FOUND") throw failure;
    const { currentRelease } = await api.getAgentAssetOverviewV1(id);
    if (!currentRelease) throw failure;
    return { kind, id, source: "AUTOMATION", name: "" };
  }
}

/** The identifier in a response; none when it isn't valid. */
export const automationIdentifier = (value: unknown): string | undefined =>
  isUuid(value) ? value : undefined;
