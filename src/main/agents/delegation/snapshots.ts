/*
 * Turns workers into delegates, the frozen descriptions that a turn works with. Ids are read from
 * the control plane with the caller's rights, or as reports of a root employee when an invocation
 * is given, and each worker is combined with its model, prices, skills and instructions. Digital
 * employees that may delegate also get one level of direct reports. Names are first searched for
 * and reduced to ids, which then go the same way. The limits, errors and the snapshot of a single
 * worker are shared with the squads.
 */
import { employeeOrchestrationInstructions } from "@corvane/client-sdk/agents/orchestrations.ts";
import { parameterInstructions } from "@corvane/client-sdk/agents/parameters.ts";
import { parseAgent, type Agent, type InvocationContext } from "@corvane/client-sdk/agents/workers.ts";
import type {
  AvailableModelProviderRecord,
  ModelPrices,
} from "@corvane/client-sdk/controlPlane/operations/models.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { isUuid, ownValue, present } from "@corvane/client-sdk/validation/values.ts";
import { employeeNameSearches, placeOfName } from "@corvane/client-sdk/workbench/mentions.ts";
import type { AgentDelegate } from "../../agentRuntime/delegates.ts";
import { requireUuid, strongEtag, type AgentServiceScope, type AgentsContext } from "../context.ts";
import type { agentDirectory } from "../directory.ts";
import { chooseInvocationModel } from "../runs/invocationModel.ts";
import type { assignedSkills } from "../skills/assignedSkills.ts";

/**
 * More ids than this are refused, whereas surplus names are cut off.
 */
const MAX_RESOLVED_IDS = 4;
/**
 * A search with more hits than fit on this one page counts as ambiguous, so a smaller page makes
 * more names resolve to nobody.
 */
const NAME_SEARCH_PAGE_SIZE = 10;
/**
 * Counts reports without their head. A squad, whose memberships include the leader, allows one
 * more.
 */
export const MAX_TEAM_SIZE = 20;

export type SnapshotSources = Pick<ReturnType<typeof assignedSkills>, "resolveSkillSummaries"> &
  Pick<ReturnType<typeof agentDirectory>, "loadDigitalEmployeePage">;

type EmployeeInvocation = NonNullable<AgentDelegate["employeeInvocation"]>;
export interface ModelCatalogue {
  readonly providers: readonly AvailableModelProviderRecord[];
  readonly prices: ModelPrices;
}

/**
 * Providers and prices are needed together, so the failure of either read rejects the whole
 * catalogue. The cause is kept in the error.
 */
export async function loadModelCatalogue(
  client: AgentsContext["client"],
  { tenantId, workspaceId, bearer }: AgentServiceScope,
): Promise<ModelCatalogue> {
  try {
    const [providers, prices] = await Promise.all([
      client.listAvailableModelsV1(tenantId, workspaceId, bearer),
      client.listModelPricesV1(tenantId, workspaceId, bearer),
    ]);
    return { providers, prices };
  } catch (cause) {
    throw new Error("WORKBENCH_MODEL_CATALOG_UNAVAILABLE", { cause });
  }
}

/**
 * The same error serves for absent, inactive, unnamed and forbidden records, so it doesn't tell
 * the caller which of these applied.
 */
export const scopeDenied = () => new Error("DESKTOP_AGENT_DELEGATION_SCOPE_DENIED");
export const teamLimit = () => new Error("DESKTOP_AGENT_DELEGATION_TEAM_LIMIT");

/**
 * Accepts one to four ids and throws otherwise. Callers run it before they resolve a scope, so bad
 * input costs no request.
 */
export function requireDelegateIds(ids: readonly string[]): void {
  if (ids.length < 1 || ids.length > MAX_RESOLVED_IDS)
    throw new Error("DESKTOP_AGENT_DELEGATION_INPUT_INVALID");
  requireUuid(...ids);
}

/** To those who may not see it, a record doesn't exist. */
export function denyMissing(failure: unknown): never {
  // Only a 404 becomes a denial. Any other failure goes on unchanged, so a broken connection
  // doesn't look like a missing permission.
  throw failureField(failure, "status") === 404 ? scopeDenied() : failure;
}

/**
 * A name of nothing but spaces counts as none.
 */
export const isActiveAndNamed = ({ lifecycle, name }: { lifecycle: string; name: string }): boolean =>
  lifecycle === "ACTIVE" && name.trim() !== "";

/** Never the conversation's model. */
function ownModel(catalogue: ModelCatalogue, worker: Agent) {
  try {
    // Provider and model are taken out of the choice and put under coordinationModel. Left in,
    // they would overwrite the worker's own two fields when the result is spread into the
    // delegate.
    const { provider, model, ...chosen } = chooseInvocationModel(catalogue.providers, worker);
    const prices = ownValue(catalogue.prices[provider] ?? {}, model);
    return { ...chosen, coordinationModel: { provider, model }, prices };
  } catch {
    // No usable model isn't an error at this point. A squad refuses a leader without one later,
    // while a single worker is accepted.
    return undefined;
  }
}

function normalizedMcpServerIds(references: readonly string[]): string[] {
  // Trimming and lower case come before the set, so one id written in two ways is kept once.
  // Sorting makes the list independent of the order of the references.
  const ids = references.map((reference) => reference.trim().toLowerCase());
  return [...new Set(ids.filter(isUuid))].toSorted();
}

/** One worker without its reports. */
export async function snapshotWorker(
  sources: SnapshotSources,
  scope: AgentServiceScope,
  catalogue: ModelCatalogue,
  worker: Agent,
  invocation: InvocationContext | undefined,
): Promise<AgentDelegate> {
  const { id, name, ownerId, workerKind, description, roleTitle, responsibilities, allowedActions, budget } =
    worker;
  // Whoever may update a worker may read its instructions and parameters. Others get an empty
  // text, and with the USE permission the hint that a formal run is preferred.
  const seesInstructions = allowedActions.includes("UPDATE");
  // The effort belongs under settings, so it is split off before the rest is spread into the
  // delegate.
  const { reasoningEffort, ...own } = ownModel(catalogue, worker) ?? {};
  return present({
    id,
    name,
    ownerId,
    workerKind,
    description,
    instructions: seesInstructions
      ? [worker.instructions, parameterInstructions(workerKind, worker.parameters)]
          .filter(Boolean)
          .join("\n\n")
      : "",
    roleTitle,
    responsibilities,
    provider: worker.provider,
    model: worker.model ?? "",
    ...own,
    settings: { reasoningEffort, commandVariables: worker.commandVariables ?? {} },
    mcpServerIds: normalizedMcpServerIds(worker.toolServerReferences),
    runtimeId: worker.runtimeId,
    configurationVersion: worker.version,
    skills: await sources.resolveSkillSummaries(scope, id, workerKind, invocation),
    repliesAreJudged: worker.repliesAreJudged,
    prefersFormalRun: (allowedActions.includes("USE") && !seesInstructions) || undefined,
    runBudget: budget && { maxDurationMs: budget.latencyBudgetMillis },
  });
}

/** Freezes mentioned agents and digital employees for one turn. Every call reads the control plane again. */
export function workerSnapshots({ client, target }: AgentsContext, sources: SnapshotSources) {
  // With an invocation the ids are read as reports below its root, without one as workers in the
  // caller's own right. Delegates come back in the order of the ids, and the failure of one
  // rejects them all.
  async function resolve(
    workspaceId: string,
    workerIds: readonly string[],
    invocation?: EmployeeInvocation,
  ): Promise<AgentDelegate[]> {
    requireDelegateIds(workerIds);
    const scope = await target(workspaceId);
    const { path, bearer } = scope;
    // The root's version goes along as an etag, which ties the reads of its reports to the
    // configuration that the turn began with.
    const below = ({ rootWorkerId, rootVersion }: EmployeeInvocation, workerId: string) =>
      [...path, rootWorkerId, workerId, strongEtag(rootVersion), bearer] as const;
    // Started once and not awaited, so all workers share a single read that runs beside theirs.
    const catalogue = loadModelCatalogue(client, scope);
    // Without a model of its own, a worker runs as an execution.
    const optional = catalogue.catch(() => ({ providers: [], prices: {} }));

    async function snapshot(worker: Agent, employeeInvocation: EmployeeInvocation | undefined) {
      // A team's limit in money would count nothing without prices.
      const models = await (employeeInvocation ? catalogue : optional);
      const delegate = await snapshotWorker(sources, scope, models, worker, employeeInvocation);
      const { workerKind, parameters } = worker;
      // Taken from the worker's parameters and not from the delegate, because the delegate's
      // instructions may already have been emptied for this caller.
      const orchestrations =
        workerKind === "DIGITAL_EMPLOYEE" ? employeeOrchestrationInstructions(parameters) : "";
      const instructions = [delegate.instructions, orchestrations].filter(Boolean).join("\n\n");
      // The invocation stays on the delegate, since it is needed to resolve that report again
      // later. A worker that was asked for directly carries none.
      return present({ ...delegate, instructions, employeeInvocation });
    }

    async function teamOf({
      id,
      version,
      workerKind,
      delegationPolicy,
    }: Agent): Promise<Partial<AgentDelegate>> {
      if (workerKind !== "DIGITAL_EMPLOYEE" || delegationPolicy !== "DIRECT_REPORTS") return {};
      // The root stays the same all the way down. If Mia delegates to Ravi, Ravi's own reports are
      // still read under Mia's id and version.
      const root = invocation ?? { rootWorkerId: id, rootVersion: version };
      const reports = await client.listWorkbenchDigitalEmployeeReportsV1(...below(root, id));
      // Twenty reports pass and twenty-one throw, before any of them has been snapshotted.
      if (reports.length > MAX_TEAM_SIZE) throw teamLimit();
      if (reports.length === 0) return {};
      // The caller may not be allowed to see a report's own limits; those of the root hold for the whole chain.
      const delegationLimits = await client
        .getDelegationCapabilityV1(...path, id, bearer)
        .catch((failure: unknown) => {
          // A missing capability is tolerated only below a root, whose limits apply already. For
          // the root itself it is an error, as nothing else would limit the chain.
          if (!invocation || failureField(failure, "status") !== 404) throw failure;
          return undefined;
        });
      // A frozen employee is still a valid delegate, but it gets neither reports nor limits.
      if (delegationLimits?.dispatchMode === "FROZEN") return {};
      // Reports are snapshotted without a team of their own, so this goes one level deep. The next
      // level needs another resolve with the report's invocation.
      const directReports = await Promise.all(reports.map((report) => snapshot(parseAgent(report), root)));
      return present({ directReports, delegationLimits });
    }

    return Promise.all(
      workerIds.map(async (id) => {
        const read = invocation
          ? client.getWorkbenchDigitalEmployeeReportV1(...below(invocation, id))
          : client.getWorkerV1(...path, id, bearer);
        const worker = parseAgent(await read.catch(denyMissing));
        // Below a root, access comes from the team, so USE isn't asked for there. Being active and
        // having a name is required either way.
        if (!isActiveAndNamed(worker) || !(invocation || worker.allowedActions.includes("USE")))
          throw scopeDenied();
        const [delegate, team] = await Promise.all([snapshot(worker, invocation), teamOf(worker)]);
        return { ...delegate, ...team };
      }),
    );
  }

  async function findByName(
    workspaceId: string,
    name: string,
    prompt: string | undefined,
  ): Promise<string[]> {
    const search = async (query: string) => {
      const { items, total } = await sources.loadDigitalEmployeePage(workspaceId, {
        page: 1,
        pageSize: NAME_SEARCH_PAGE_SIZE,
        query,
        segment: "ALL",
        availability: "ALL",
        sort: "NAME",
      });
      // With 12 hits and a page of 10, a second match could be among the two unseen ones, so
      // nobody is returned.
      return total <= items.length ? items.filter(({ lifecycle }) => lifecycle === "ACTIVE") : [];
    };
    // A bare name must match exactly, case included, and two employees who share it resolve to
    // nobody.
    if (prompt === undefined) {
      const matches = (await search(name)).filter((item) => item.name === name);
      return matches.length === 1 ? matches.map(({ id }) => id) : [];
    }
    const found = (await Promise.all(employeeNameSearches(name).map(search))).flat();
    // One name can lead to several searches that find the same employee, so hits are first made
    // unique by id. Then only names that really stand in the prompt are kept.
    const meant = [...new Map(found.map((item) => [item.id, item])).values()].filter(
      (item) => isActiveAndNamed(item) && placeOfName(prompt, item.name) >= 0,
    );
    // "@Ada Park" doesn't mean Ada, and a name that two have means neither.
    const isIn = (one: string, other: string) => other.toLowerCase().startsWith(one.toLowerCase());
    // If Ada and Ada Park are both meant, Ada begins the other name and is dropped. Two employees
    // called Ada each begin the other's name, so both are dropped.
    return meant
      .filter((item) => !meant.some((other) => other !== item && isIn(item.name, other.name)))
      .map(({ id }) => id);
  }

  return {
    resolve,

    /**
     * A name that is missing or ambiguous resolves to nobody. With the prompt that it stands in, it may be the beginning of a
     * longer one, or end in the words behind it.
     */
    async resolveNamedDigitalEmployees(
      workspaceId: string,
      names: readonly string[],
      prompt?: string,
    ): Promise<AgentDelegate[]> {
      const found = await Promise.all(
        names.slice(0, MAX_RESOLVED_IDS).map((name) => findByName(workspaceId, name, prompt)),
      );
      // With a prompt one name can yield several ids, and two names can yield the same one. Hence
      // the ids are made unique and cut to the limit again, or resolve would refuse them.
      const ids = [...new Set(found.flat())].slice(0, MAX_RESOLVED_IDS);
      // An empty list must not reach resolve, which throws for it, while finding nobody is an
      // ordinary result here.
      return ids.length === 0 ? [] : resolve(workspaceId, ids);
    },
  };
}
