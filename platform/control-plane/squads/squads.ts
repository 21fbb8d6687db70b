/*
 * Connects squads to the control plane: it binds the squad operations to their handlers, says how
 * changes are audited, and provides the services through which other modules ask about squads.
 * Most handlers resolve the squad with requireSquad, which answers 404 if the caller may not see
 * it, and pass it on to a view or a write. Where a caller sends a tag for an edit, the same tag
 * serves the check and the write.
 */
import { createReadStream } from "node:fs";
import { squadOperations } from "@corvane/client-sdk/controlPlane/operations/squads.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { entityTagVersion } from "@corvane/client-sdk/validation/schemas.ts";
import { requireInvokable, workerNotFound } from "../agents/access.ts";
import { listVisible as listVisibleWorkers } from "../agents/directory.ts";
import { squadAccess, type SquadAccess } from "../agents/services.ts";
import { viewOf as workerView } from "../agents/views.ts";
import { contentPath } from "../files/contentStore.ts";
import { requireReadableFile } from "../files/fileStore.ts";
import { fileReferences } from "../files/owners.ts";
import { organizationUsers } from "../memberships/services.ts";
import { controlPlaneModule, StreamedResponse, type ControlPlane } from "../module.ts";
import { provide } from "../services.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { workSquads } from "../workItems/services.ts";
import { activeMembers, allowedActions, mayEnlist, requireSquad } from "./access.ts";
import { isActive, listVisible, queryDirectory } from "./directory.ts";
import { archiveSquad, createSquad, restoreSquad, setHumanMember, setMember, updateSquad } from "./edits.ts";
import { generateLeader } from "./leaderGeneration.ts";
import { recordUse, squadMigrations, squadTable, type StoredSquad } from "./store.ts";
import { memberDetail, viewOf } from "./views.ts";
import { routeWork } from "./workRouting.ts";

/**
 * Counts only members that take work: an entry in the squad isn't enough if its status or its
 * worker's lifecycle is other than ACTIVE, or if the worker is no longer shared.
 */
const hasWorker = (plane: ControlPlane, squad: StoredSquad, workerId: string): boolean =>
  activeMembers(plane, squad).some((each) => each.workerId === workerId);

const createSquadAccess = (plane: ControlPlane): SquadAccess => ({
  // Makes no access check, unlike list, requireWorker and reaches, so whoever calls it has to
  // decide what the member may see.
  find: (scope, id) => squadTable.find(plane, scope, id),
  // Archived squads are left out, but workerIds holds every stored member, including those that
  // hasWorker would turn down.
  list: (member) =>
    listVisible(plane, member)
      .filter(isActive)
      .map(({ id, name, leaderId, members }) => ({
        id,
        name,
        leaderId,
        workerIds: members.map(({ workerId }) => workerId),
      })),
  requireWorker(member, squadId, version, workerId) {
    // The version is put in quotes to get the form of a tag, 7 becoming "7", so that requireSquad
    // also checks that the squad is still at it.
    const squad = requireSquad(plane, member, squadId, "USE", `"${version}"`);
    if (!hasWorker(plane, squad, workerId)) throw workerNotFound();
  },
  // Seeing a squad isn't enough: somebody listed among its people without a grant has VIEW but not
  // USE, and so reaches no worker through it.
  reaches: (member, workerId) =>
    listVisible(plane, member).some(
      (squad) => allowedActions(plane, member, squad).includes("USE") && hasWorker(plane, squad, workerId),
    ),
});

const auditSquad = (change: string) => ({ action: `squad.${change}`, targetType: "squad" });
/**
 * Shared by the audits of operations that name an existing squad. createSquadV1 goes without,
 * since its call carries no squad id.
 */
const ofSquad = {
  target: "squadId",
  name: (plane: ControlPlane, scope: WorkspaceScope, id: string) => squadTable.find(plane, scope, id)?.name,
};

/**
 * As a user of organizations, the module reports only squads that aren't archived. An archived
 * squad therefore doesn't count for its organization, which is why restoreSquad has to look
 * whether that still exists.
 */
export const squads = controlPlaneModule({
  name: "squads",
  dependsOn: ["agents"],
  operations: squadOperations,
  migrations: squadMigrations,
  provides: [
    provide(squadAccess, createSquadAccess),
    provide(
      workSquads,
      (plane) =>
        (...asked) =>
          routeWork(plane, ...asked),
    ),
    provide(
      organizationUsers,
      (plane) => (scope, organizationId) =>
        squadTable.count(plane, scope, { where: { organizationId, archivedAt: null } }) > 0,
    ),
    provide(fileReferences, ({ sql }) => ({
      // Covers archived squads too, so their picture still counts as used and is there after a
      // restore.
      isInUse: ({ id }) =>
        sql.get`SELECT 1 FROM squads WHERE data ->> 'avatarObjectId' = ${id}` !== undefined,
    })),
  ],
  audits: {
    createSquadV1: auditSquad("created"),
    updateSquadV1: {
      ...auditSquad("updated"),
      ...ofSquad,
      shows: ["name", "instructions"],
      state: squadTable.find,
    },
    archiveSquadV1: { ...auditSquad("archived"), ...ofSquad },
    restoreSquadV1: { ...auditSquad("restored"), ...ofSquad },
    deleteSquadV1: { ...auditSquad("deleted"), ...ofSquad, riskLevel: "MEDIUM" },
    setSquadMemberV1: { ...auditSquad("member-changed"), ...ofSquad },
    setSquadHumanMemberV1: { ...auditSquad("member-changed"), ...ofSquad },
  },
  // The tenant and workspace arguments go unused, as the caller already carries its workspace.
  handlers: (plane) => ({
    // Active squads only; archived ones are listed in the DISABLED segment of the directory.
    listSquadsV1: (caller) =>
      listVisible(plane, caller)
        .filter(isActive)
        .map((squad) => viewOf(plane, caller, squad)),
    querySquadDirectoryV1: (caller, _tenant, _workspace, query) => queryDirectory(plane, caller, query),
    getSquadMemberAvatarV1: (caller, _tenant, _workspace, id, workerId) => {
      // The right to view the squad is checked first, and the picture is then taken from the
      // squad's view as this caller gets it.
      const { members } = viewOf(plane, caller, requireSquad(plane, caller, id, "VIEW"));
      const { avatarObjectId } = members.find((each) => each.workerId === workerId.toLowerCase()) ?? {};
      const file = requireReadableFile(plane, caller, avatarObjectId ?? "");
      // nosniff keeps a browser from treating the file as another type than the stored one.
      const headers = { "Content-Type": file.mediaType, "X-Content-Type-Options": "nosniff" };
      return new StreamedResponse(200, headers, createReadStream(contentPath(plane, file.id)));
    },
    // Applies the same mayEnlist test as enlist, so a worker listed here isn't later refused as
    // not shareable. Lifecycle is reported and not filtered. One running execution is enough for
    // BUSY; with none the worker is ONLINE.
    listSquadCandidatesV1: (caller) =>
      listVisibleWorkers(plane, caller)
        .filter((worker) => mayEnlist(plane, caller, worker))
        .map(({ id, name, workerKind, lifecycle, roleTitle, avatarObjectId, activeExecutions }) => ({
          id,
          name,
          workerKind,
          lifecycle,
          roleTitle,
          avatarObjectId: avatarObjectId ?? undefined,
          onlineState: activeExecutions > 0 ? ("BUSY" as const) : ("ONLINE" as const),
          activeExecutions,
        })),
    getSquadV1: (caller, _tenant, _workspace, id) =>
      viewOf(plane, caller, requireSquad(plane, caller, id, "VIEW")),
    createSquadV1: (caller, _tenant, _workspace, settings) =>
      viewOf(plane, caller, createSquad(plane, caller, settings)),
    updateSquadV1: (caller, _tenant, _workspace, id, tag, settings) =>
      viewOf(plane, caller, updateSquad(plane, caller, id, tag, settings)),
    archiveSquadV1: (caller, _tenant, _workspace, id, tag) => archiveSquad(plane, caller, id, tag),
    restoreSquadV1: (caller, _tenant, _workspace, id, tag) => restoreSquad(plane, caller, id, tag),
    deleteSquadV1(caller, _tenant, _workspace, id, tag) {
      // DELETE belongs to the owner and administrators, whether or not the squad is archived; a
      // grant to manage it doesn't include this.
      const squad = requireSquad(plane, caller, id, "DELETE", tag);
      squadTable.remove(plane, caller, { id: squad.id, tag, eventType: "SquadDeleted" });
    },

    getSquadMemberV1: (caller, _tenant, _workspace, id, workerId, tag) =>
      memberDetail(plane, caller, requireSquad(plane, caller, id, "VIEW", tag), workerId),
    // Members are matched by exact comparison, so an id in capitals would miss its entry and be
    // handled as a new worker.
    setSquadMemberV1: (caller, _tenant, _workspace, id, workerId, tag, change) =>
      setMember(plane, caller, id, workerId.toLowerCase(), tag, change),
    setSquadHumanMemberV1: (caller, _tenant, _workspace, id, actorId, tag, change) =>
      setHumanMember(plane, caller, id, actorId.toLowerCase(), tag, change),
    generateSquadLeaderV1: (caller, _tenant, _workspace, request) => generateLeader(plane, caller, request),

    getWorkbenchSquadMemberV1(caller, _tenant, _workspace, squadId, workerId, tag) {
      // A tag that can't be parsed is passed on as version -1; this handler doesn't reject it
      // itself.
      const invocation = { squadId, squadVersion: tryParse(entityTagVersion, tag) ?? -1 };
      return workerView(plane, caller, requireInvokable(plane, caller, workerId, invocation));
    },
    // Needs USE, so a use of an archived squad isn't counted.
    recordSquadConversationUseV1: (caller, _tenant, _workspace, id, tag) =>
      recordUse(plane, requireSquad(plane, caller, id, "USE", tag)),
  }),
});
