/*
 * Creates, copies and edits workers together with what hangs on them: references, supervisor,
 * reports, placed servers and grants. Creation and editing take the same path: bring the
 * configuration into its stored form, check the name and references, write the record, then note
 * placements and set reports. Each runs in one transaction, so that these parts change together.
 * Later steps need the worker's id and read it again where an earlier write matters.
 */
import { WORKSPACE_GRANT } from "@corvane/client-sdk/agents/permissions.ts";
import type { AgentConfiguration, WorkerKind } from "@corvane/client-sdk/agents/workers.ts";
import type { WorkerChange, WorkerCreation } from "@corvane/client-sdk/controlPlane/operations/agents.ts";
import { requireWorkspacePicture } from "../files/pictures.ts";
import { isBindableServer, keepPlaced, placeServers, requireBindableServer } from "../mcpServers/services.ts";
import { RULES_MODEL } from "../models/rulesChat.ts";
import { ApiError, requireVersion, type ControlPlane } from "../module.ts";
import { allowedActions, mayManage, requireWorker } from "./access.ts";
import { requireAssignableCategory } from "./categories.ts";
import { setShared, writeGrants } from "./permissions.ts";
import { requireOrganization, type Member } from "./services.ts";
import {
  activeReportsOf,
  findWorker,
  isNameTaken,
  searchFields,
  supervisorsOf,
  VERSION_CONFLICT,
  workers,
  type StoredConfiguration,
  type Worker,
  type WorkerFields,
} from "./store.ts";
import { maySetRuntime } from "./workerHost.ts";
import { chooseModelProvider } from "./workerModels.ts";

const MAX_NAME_LENGTH = 100;

/**
 * The worker serves as its own scope here. The cast relies on the worker still existing, so call
 * this only for one just read or written.
 */
export const reload = (plane: ControlPlane, worker: Pick<Worker, "id" | "tenantId" | "workspaceId">) =>
  findWorker(plane, worker, worker.id) as Worker;

export function requireFreeName(
  plane: ControlPlane,
  member: Member,
  kind: WorkerKind,
  name: string,
  id?: string,
) {
  // Edits pass the worker's own id, since they check the name even when it stays the same.
  if (isNameTaken(plane, member, kind, name, id)) throw new ApiError(409, "WORKER_NAME_CONFLICT");
}

/**
 * The chain begins with the supervisor itself, so a worker can't supervise itself either. If A
 * supervises B and B supervises C, putting A under C looks through C, B and A, finds A and
 * refuses.
 */
export const wouldCycle = (plane: ControlPlane, reportId: string, supervisor: Worker): boolean =>
  [supervisor, ...supervisorsOf(plane, supervisor)].some(({ id }) => id === reportId);

const supervisorCycle = () => new ApiError(409, "DIGITAL_EMPLOYEE_SUPERVISOR_CYCLE");

/** Whoever uses an employee has its reports work too, so only those who manage it can give it one. */
export function requireSupervisor(plane: ControlPlane, member: Member, id: string, reportId = ""): Worker {
  const supervisor = findWorker(plane, member, id);
  // A missing worker, one of another kind and one that the member may not update all get the same
  // error.
  if (
    supervisor?.workerKind !== "DIGITAL_EMPLOYEE" ||
    !allowedActions(plane, member, supervisor).includes("UPDATE")
  ) {
    throw new ApiError(422, "DIGITAL_EMPLOYEE_SUPERVISOR_INVALID");
  }
  if (wouldCycle(plane, reportId, supervisor)) throw supervisorCycle();
  return supervisor;
}

/**
 * There is no tag, because setReports has no version of the report from its caller.
 */
export const setSupervisor = (plane: ControlPlane, report: Worker, supervisorWorkerId: string | null): void =>
  void workers.update(
    plane,
    report,
    { id: report.id, tag: null, eventType: "AgentUpdated" },
    { supervisorWorkerId },
  );

/** Whoever may use an employee may use its reports, so only those who manage a worker can make it one. */
function setReports(plane: ControlPlane, member: Member, employee: Worker, ids: readonly string[]): void {
  // The ids are the complete new list. With A and B as current reports and B and C given, A is
  // released, B is left alone without a new check, and C is checked and attached. Archived reports
  // aren't in the current list, so they keep their supervisor.
  const current = activeReportsOf(plane, employee.id);
  for (const report of current.filter(({ id }) => !ids.includes(id))) setSupervisor(plane, report, null);
  // The set drops repeated ids, which would otherwise be attached twice, as current isn't read
  // again.
  for (const id of new Set(ids)) {
    if (current.some((report) => report.id === id)) continue;
    const report = findWorker(plane, member, id);
    if (report?.lifecycle !== "ACTIVE" || !mayManage(plane, member, report)) {
      throw new ApiError(422, "DIGITAL_EMPLOYEE_DIRECT_REPORTS_INVALID");
    }
    // Refuses the employee itself and anyone above it as a report.
    if (wouldCycle(plane, id, employee)) throw supervisorCycle();
    setSupervisor(plane, report, employee.id);
  }
}

/** Checks only what differs from the current worker, so that an edit never fails over what it leaves alone. */
function requireValidReferences(
  plane: ControlPlane,
  member: Member,
  change: WorkerChange,
  current?: Worker,
): void {
  // Gives undefined both for a field the change doesn't mention and for one that repeats the
  // stored value. For a new worker there is no current one, so every given reference is checked.
  const changed = (field: "avatarObjectId" | "categoryId" | "organizationId" | "supervisorWorkerId") =>
    change[field] === current?.[field] ? undefined : change[field];
  const [avatarId, categoryId] = [changed("avatarObjectId"), changed("categoryId")];
  const [organizationId, supervisorId] = [changed("organizationId"), changed("supervisorWorkerId")];
  if (avatarId) requireWorkspacePicture(plane, member, avatarId);
  if (categoryId) requireAssignableCategory(plane, member, categoryId);
  if (organizationId) requireOrganization(plane, member, organizationId);
  if (supervisorId) requireSupervisor(plane, member, supervisorId, current?.id);
  // Unlike the references above, the runtime is put to the check on every call, with the current
  // worker alongside.
  if (!maySetRuntime(plane, member, change.configuration?.runtimeId, current))
    throw new ApiError(422, "WORKER_RUNTIME_NOT_AVAILABLE");
  for (const serverId of change.configuration?.toolServerReferences ?? []) {
    // Servers that the worker already has aren't checked again, so an edit passes even if this
    // member couldn't bind them.
    if (!current?.configuration.toolServerReferences.includes(serverId))
      requireBindableServer(plane, member, serverId);
  }
}

/** The built-in model is offered only while a workspace has no other, so choosing it means its default. */
export const toStored = (
  { actorId }: Member,
  { visibility: _visibility, model, variableAuthors: released, ...configuration }: AgentConfiguration,
  current?: StoredConfiguration,
): StoredConfiguration => ({
  ...configuration,
  model: model === RULES_MODEL ? undefined : model,
  variableAuthors: Object.fromEntries(
    Object.entries(configuration.environmentReferences).map(([name, reference]) => {
      // A variable keeps its author while its reference stays the same. If U1 set it to "a" and U2
      // saves "a" again, U1 remains its author. If U2 saves "b", the author is the one given in
      // the input or, without one, U2.
      const isKept = reference === current?.environmentReferences[name];
      return [name, (isKept ? current.variableAuthors : released)?.[name] ?? actorId];
    }),
  ),
});

/** Notes which private servers their owner has put into the worker, and which were taken out. */
export function notePlacements(
  plane: ControlPlane,
  member: Member,
  workerId: string,
  serverIds: readonly string[],
  former: readonly string[] = [],
): void {
  // Gets the full list, while placeServers gets just the additions. Going from A and B to B and C
  // passes B and C here, and C alone below.
  keepPlaced(plane, workerId, serverIds);
  placeServers(
    plane,
    member,
    workerId,
    serverIds.filter((id) => !former.includes(id)),
  );
}

function insert(plane: ControlPlane, member: Member, fields: WorkerFields, isShared: boolean): Worker {
  // The record comes first, since placements and grants need its id. It is read again at the end
  // because the grants are written after create has returned.
  const created = workers.create(plane, member, "AgentCreated", fields);
  notePlacements(plane, member, created.id, fields.configuration.toolServerReferences);
  writeGrants(plane, member, created.id, 0, isShared ? [WORKSPACE_GRANT] : []);
  return reload(plane, created);
}

export const createWorker = (
  plane: ControlPlane,
  member: Member,
  kind: WorkerKind,
  input: WorkerCreation,
): Worker =>
  plane.transaction(() => {
    const isEmployee = kind === "DIGITAL_EMPLOYEE";
    const { name, roleTitle = "", responsibilities = "", directReportWorkerIds } = input;
    const configuration = toStored(member, input.configuration);
    requireFreeName(plane, member, kind, name);
    requireValidReferences(plane, member, input);
    // The search fields derive from the name, role title and description, so whoever writes one of
    // these must write them as well. For any kind but an employee, delegation is DISABLED whatever
    // the input says.
    const fields: WorkerFields = {
      name,
      workerKind: kind,
      lifecycle: "ACTIVE",
      ownerId: member.actorId,
      roleTitle,
      responsibilities,
      delegationPolicy: isEmployee ? (input.delegationPolicy ?? "DIRECT_REPORTS") : "DISABLED",
      supervisorWorkerId: input.supervisorWorkerId ?? null,
      organizationId: input.organizationId ?? null,
      categoryId: input.categoryId ?? null,
      avatarObjectId: input.avatarObjectId ?? null,
      configuration,
      modelProvider: chooseModelProvider(plane, member, configuration, undefined),
      budget: null,
      releaseNumber: 0,
      ...searchFields(name, roleTitle, configuration.description),
    };
    const worker = insert(plane, member, fields, input.configuration.visibility === "WORKSPACE");
    // Reports point to their supervisor's id, so they can be set only once the worker exists. For
    // other kinds the list is ignored.
    if (isEmployee && directReportWorkerIds) setReports(plane, member, worker, directReportWorkerIds);
    return worker;
  });

/** Only those who may read an agent's instructions may copy it. */
export function copyAgent(
  plane: ControlPlane,
  member: Member,
  sourceId: string,
  sourceVersion: number,
): Worker {
  const { id } = requireWorker(plane, member, sourceId, "MANAGE_PERMISSIONS", "AGENT");
  const source = workers.get(plane, member, id);
  // The version is put in quotes to take the form of a tag. The copy is refused if the source has
  // changed since the caller saw it.
  requireVersion(`"${sourceVersion}"`, source.version, VERSION_CONFLICT);
  // Takes off an earlier number, so that a copy of "Bot (2)" is tried as "Bot (2)" and then "Bot
  // (3)", not as "Bot (2) (2)".
  const base = source.name.replace(/ \(\d+\)$/, "");
  let name: string;
  let number = 1;
  do {
    const suffix = ` (${(number += 1)})`;
    // The base gives way to the suffix: " (2)" takes 4 characters and leaves 96. The cut can split
    // a surrogate pair, and toWellFormed replaces the half that is left.
    name = base.slice(0, MAX_NAME_LENGTH - suffix.length).toWellFormed() + suffix;
  } while (isNameTaken(plane, member, "AGENT", name));
  const { runtimeId } = source.configuration;
  // Whatever isn't named below comes along from the source, its budget included. The search fields
  // must follow the spread, or the copy would be found under the source's name.
  const fields: WorkerFields = {
    ...source,
    // Somebody else's computer and own connectors stay with the original.
    configuration: {
      ...source.configuration,
      runtimeId: maySetRuntime(plane, member, runtimeId) ? runtimeId : undefined,
      toolServerReferences: source.configuration.toolServerReferences.filter((serverId) =>
        isBindableServer(plane, member, serverId),
      ),
    },
    name,
    lifecycle: "ACTIVE",
    ownerId: member.actorId,
    supervisorWorkerId: null,
    releaseNumber: 0,
    ...searchFields(name, source.roleTitle, source.configuration.description),
  };
  // The copy is open to the workspace if the source is.
  return plane.transaction(() => insert(plane, member, fields, reload(plane, source).shared > 0));
}

/**
 * Tells three cases apart: a value sets the field, null empties it and undefined means that the
 * change doesn't mention it. A value wins over the clear flag.
 */
const orCleared = (value: string | undefined, clear: boolean | undefined) =>
  value ?? (clear ? null : undefined);

export const updateWorker = (
  plane: ControlPlane,
  member: Member,
  kind: WorkerKind | undefined,
  id: string,
  tag: string,
  change: WorkerChange,
): Worker =>
  plane.transaction(() => {
    const current = requireWorker(plane, member, id, "UPDATE", kind);
    requireVersion(tag, current.version, VERSION_CONFLICT);
    const isEmployee = current.workerKind === "DIGITAL_EMPLOYEE";
    // Falls back to the current values because the name check and the search fields need complete
    // ones, even if only one of them changes.
    const { name = current.name, roleTitle = current.roleTitle } = change;
    const configuration = change.configuration
      ? toStored(member, change.configuration, current.configuration)
      : current.configuration;
    requireFreeName(plane, member, current.workerKind, name, current.id);
    requireValidReferences(plane, member, change, current);
    workers.update(
      plane,
      member,
      { id: current.id, tag, eventType: "AgentUpdated" },
      {
        name,
        roleTitle,
        responsibilities: change.responsibilities,
        delegationPolicy: isEmployee ? change.delegationPolicy : undefined,
        supervisorWorkerId: orCleared(change.supervisorWorkerId, change.clearSupervisor),
        organizationId: orCleared(change.organizationId, change.clearOrganization),
        categoryId: orCleared(change.categoryId, change.clearCategory),
        avatarObjectId: orCleared(change.avatarObjectId, change.clearAvatar),
        configuration,
        modelProvider: chooseModelProvider(plane, member, configuration, current),
        ...searchFields(name, roleTitle, configuration.description),
      },
    );
    // current was read before the update, so these are the servers from before this edit.
    const { toolServerReferences: former } = current.configuration;
    notePlacements(plane, member, current.id, configuration.toolServerReferences, former);
    if (isEmployee && change.directReportWorkerIds) {
      // Read again because this same edit may have given the employee another supervisor, and the
      // cycle check follows the stored chain.
      setReports(plane, member, reload(plane, current), change.directReportWorkerIds);
    }
    // Stays undefined when the change has no configuration, which leaves the sharing as it is. The
    // comparison with 0 binds first, so grants are touched only when the sharing really changes.
    const isShared = change.configuration && change.configuration.visibility === "WORKSPACE";
    if (isShared !== undefined && isShared !== current.shared > 0)
      setShared(plane, member, current.id, isShared);
    return reload(plane, current);
  });
