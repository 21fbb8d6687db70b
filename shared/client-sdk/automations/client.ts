import type { WorkspaceApi } from "../controlPlane/workspaceApi.ts";
import { failureCode } from "../errors/failures.ts";
import { inlineContentUrl } from "../files/fileAddresses.ts";
import { availableWorkbenchModelOptions } from "../modelProviders/options.ts";
import { isUuid } from "../validation/values.ts";
import { collectWorkItemPages } from "../workItems/relations.ts";
import type { QuickExecutorInput } from "./commands.ts";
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

const PROJECTS_PER_PAGE = 100;

/** Title and runbook stay with the automation, where they can change. */
export interface QuickAutomationExecutor extends Omit<QuickExecutorInput, "title" | "runbook"> {
  readonly generatedName: string;
  readonly generatedDescription: string;
}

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

export async function loadAutomationExecutors(api: WorkspaceApi): Promise<AutomationExecutorOption[]> {
  const [workers, squads, orchestrations] = await Promise.all([
    api.listWorkerSummariesV1(),
    api.listSquadsV1(),
    api.listExecutableOrchestrationsV1(),
  ]);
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
    ...orchestrations.map(({ id, name }) => ({
      kind: "ORCHESTRATION" as const,
      id,
      source: "ORCHESTRATION" as const,
      name,
    })),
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
    collectWorkItemPages((cursor = "") => api.listProjectsV1("", cursor, PROJECTS_PER_PAGE)),
    api.listRunnerDevicesV1(),
    includeExecutors ? loadAutomationExecutors(api) : [],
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
    projects: projects.map(({ id, name }) => ({ id, name })),
    runtimes: devices
      .filter(({ ownerActorId }) => ownerActorId === actorId)
      .map(({ id, deviceName, remark, status }) => ({
        id,
        name: remark || deviceName,
        online: status === "ONLINE",
      })),
  };
}

/** With the version that still has to be published, if the caller may do so. */
export interface LoadedAutomationExecutor extends AutomationExecutor {
  readonly unpublishedVersion?: number;
}

/** One that is only a model belongs to a single automation, so only as its `isCurrent` executor is it found. */
export async function loadAutomationExecutorWithClient(
  api: WorkspaceApi,
  kind: AutomationExecutorKind,
  id: string,
  isCurrent = false,
): Promise<LoadedAutomationExecutor> {
  if (kind === "ORCHESTRATION") {
    await api.getOrchestrationEntryInputV1(id);
    return { kind, id, source: kind, name: "" };
  }
  if (kind === "SQUAD") return { kind, id, source: kind, name: (await api.getSquadV1(id)).name };
  try {
    const { name, workerKind, releaseNumber, version, allowedActions } = await api.getWorkerV1(id);
    const isUnpublished = releaseNumber === 0 && allowedActions.includes("UPDATE");
    return { kind, id, source: workerKind, name, ...(isUnpublished && { unpublishedVersion: version }) };
  } catch (failure) {
    if (!isCurrent || failureCode(failure) !== "WORKER_NOT_FOUND") throw failure;
    const { currentRelease, name } = await api.getAgentAssetOverviewV1(id);
    if (!currentRelease) throw failure;
    return { kind, id, source: "AUTOMATION", name };
  }
}

/**
 * Gives an agent or employee its first release. Somebody else's is used as its owner has left it, and what a
 * squad or an orchestration needs is published with it.
 */
export async function ensurePublishedAutomationExecutorWithClient(
  api: WorkspaceApi,
  { unpublishedVersion, ...executor }: LoadedAutomationExecutor,
  changeSummary: string,
): Promise<AutomationExecutor> {
  if (unpublishedVersion !== undefined)
    await api.publishAgentReleaseV1(executor.id, {
      changeSummary,
      expectedWorkerVersion: unpublishedVersion,
    });
  return executor;
}

/** An executor that is only a model. The same key gets the same one. */
export const ensureQuickAutomationExecutorWithClient = (
  api: WorkspaceApi,
  { generatedName, generatedDescription, modelProvider, modelId, idempotencyKey }: QuickAutomationExecutor,
): Promise<AutomationExecutor> =>
  api.createAutomationExecutorV1({
    name: generatedName,
    description: generatedDescription,
    modelProvider,
    modelId,
    idempotencyKey,
  });

/** The identifier in a response; none when it isn't valid. */
export const automationIdentifier = (value: unknown): string | undefined =>
  isUuid(value) ? value : undefined;
