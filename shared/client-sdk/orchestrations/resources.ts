/*
 * Gathers what a graph's panels need from five requests that go out together, then reshapes the
 * answers into options. Workers are split by kind into agents and digital employees; both lists
 * and the squads pass the same filter on the "USE" action, while members are listed whatever they
 * allow. The workspace id serves only for avatar addresses, as the list requests take none.
 */
import type { Locale } from "@corvane/localization/locales.ts";
import type { WorkspaceApi } from "../controlPlane/workspaceApi.ts";
import { inlineContentUrl } from "../files/fileAddresses.ts";
import { availableWorkbenchModelOptions } from "../modelProviders/options.ts";
import { present } from "../validation/values.ts";
import type { OrchestrationActorOption, OrchestrationResources } from "./productRecords.ts";

interface Actor {
  readonly id: string;
  readonly name: string;
  readonly roleTitle?: string | null | undefined;
  readonly activeExecutions?: number;
  readonly allowedActions: readonly string[];
}

/**
 * An empty or null role title becomes undefined, and `isBusy` is true or undefined, never false: 2
 * active executions give true, 0 or a missing count gives undefined.
 */
const usable = (actors: readonly Actor[]): OrchestrationActorOption[] =>
  actors
    .filter(({ allowedActions }) => allowedActions.includes("USE"))
    .map(({ id, name, roleTitle, activeExecutions = 0 }) =>
      present({ id, name, roleTitle: roleTitle || undefined, isBusy: activeExecutions > 0 || undefined }),
    );

/** What the panels of a graph offer to choose from. */
export async function loadOrchestrationResources(
  api: WorkspaceApi,
  workspaceId: string,
  locale: Locale,
): Promise<OrchestrationResources> {
  // The names stand in the order of the requests. If one request fails, the whole load rejects.
  const [members, workers, squads, providers, componentCatalog] = await Promise.all([
    api.listWorkspaceMembersV1(),
    api.listWorkerSummariesV1(),
    api.listSquadsV1(),
    api.listAvailableModelsV1(),
    api.loadOrchestrationComponentCatalog(locale),
  ]);
  // Any other kind of worker lands among the agents.
  const isEmployee = ({ workerKind }: (typeof workers)[number]) => workerKind === "DIGITAL_EMPLOYEE";
  return {
    members: members.map(({ actorId: id, displayName: name, role, avatarObjectId }) =>
      present({
        id,
        name,
        role,
        avatarUrl: avatarObjectId ? inlineContentUrl(workspaceId, avatarObjectId) : undefined,
      }),
    ),
    agents: usable(workers.filter((worker) => !isEmployee(worker))),
    digitalEmployees: usable(workers.filter(isEmployee)),
    squads: usable(squads),
    modelOptions: availableWorkbenchModelOptions(providers),
    componentCatalog,
  };
}
