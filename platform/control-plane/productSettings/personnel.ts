/*
 * Keeps a workspace's positions and member groups, two tables of the same shape that are told
 * apart by the kind in each call. One function carries out all actions for both kinds. Lists go
 * straight to it, while writes run inside a transaction that also records the audit entry. Input
 * is checked against the workspace's current members, and the same set filters the member ids that
 * are returned.
 */
import { personnelOperations } from "@corvane/client-sdk/controlPlane/operations/productSettings.ts";
import type {
  PersonnelEntry,
  PersonnelInput,
  PersonnelKind,
  WorkspacePersonnelCall,
} from "@corvane/client-sdk/productSettings/personnel.ts";
import { isString, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { recordAudit } from "../governance/services.ts";
import { ApiError, controlPlaneModule, type ControlPlane } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import { field, recordTable, type StoredRecord, type WorkspaceScope } from "../storage/records.ts";

/**
 * The keys are the values of a call's kind, which is used directly to pick the table.
 */
export const personnelTables = {
  positions: recordTable<PersonnelInput>({
    name: "positions",
    aggregateType: "position",
    notFoundCode: "POSITION_NOT_FOUND",
  }),
  groups: recordTable<PersonnelInput>({
    name: "member_groups",
    aggregateType: "member_group",
    notFoundCode: "MEMBER_GROUP_NOT_FOUND",
  }),
};

function memberIdsOf({ sql }: ControlPlane, { workspaceId }: WorkspaceScope): ReadonlySet<unknown> {
  const rows = sql.all`SELECT actor_id FROM memberships WHERE workspace_id = ${workspaceId}`;
  return new Set(rows.map((row) => row["actor_id"]));
}

/** People who have left the workspace are no longer in its groups. */
function toEntry(stored: StoredRecord<PersonnelInput>, members: ReadonlySet<unknown>): PersonnelEntry {
  const { id, name, code, description, enabled, memberIds, version } = stored;
  return {
    id,
    name,
    code,
    description,
    enabled,
    memberIds: memberIds?.filter((each) => members.has(each)),
    version,
  };
}

/**
 * The checks and the write that follows are separate statements, so the handler below wraps every
 * action except "list" in a transaction.
 */
function execute(plane: ControlPlane, scope: WorkspaceScope, call: WorkspacePersonnelCall) {
  const table = personnelTables[call.kind];
  const members = memberIdsOf(plane, scope);
  // Gives names such as "PositionCreated" and "MemberGroupDeleted".
  const eventType = (change: string) => `${call.kind === "positions" ? "Position" : "MemberGroup"}${change}`;

  function checked(kind: PersonnelKind, input: PersonnelInput, id?: string): PersonnelInput {
    // Positions cannot have members, so a single id is enough to refuse one. In a group, each id
    // must belong to a current member. A missing or empty list passes for both kinds.
    if (input.memberIds?.some((each) => kind === "positions" || !members.has(each))) {
      throw new ApiError(400, "PERSONNEL_MEMBER_INVALID");
    }
    // Codes are compared without regard to case, so "des" collides with "DES". An update leaves
    // out its own record and can keep its code, while a create is compared with all records of its
    // kind.
    const filter = fragment`lower(${field("code")}) = lower(${input.code}) AND id <> ${id ?? ""}`;
    if (table.count(plane, scope, { filter }) > 0) throw new ApiError(409, "PERSONNEL_CODE_TAKEN");
    return input;
  }

  if (call.action === "list") {
    // The line break between name and code prevents a match that runs from one into the other. The
    // query is lowercased as well, so "SIGN" finds "Designer".
    const text = fragment`lower(${field("name")} || char(10) || ${field("code")})`;
    const filter = call.query ? fragment`instr(${text}, lower(${call.query})) > 0` : undefined;
    const { page, pageSize, enabled } = call;
    const found = table.pageByNumber(plane, scope, { page, pageSize }, { where: { enabled }, filter });
    return { ...found, items: found.items.map((item) => toEntry(item, members)) };
  }
  if (call.action === "create") {
    return toEntry(table.create(plane, scope, eventType("Created"), checked(call.kind, call.input)), members);
  }
  // The version is sent as a quoted tag, so 3 becomes "3" with the quotes included.
  const write = { id: call.id, tag: `"${call.version}"` };
  if (call.action === "delete") {
    // A position that a membership still refers to cannot be deleted.
    const isHeld = plane.sql
      .get`SELECT 1 FROM memberships WHERE workspace_id = ${scope.workspaceId} AND position_id = ${call.id}`;
    if (isHeld) throw new ApiError(409, "POSITION_IN_USE");
    return table.remove(plane, scope, { ...write, eventType: eventType("Deleted") });
  }
  // Passing the id keeps the record from colliding with its own code.
  const input = checked(call.kind, call.input, call.id);
  return toEntry(table.update(plane, scope, { ...write, eventType: eventType("Changed") }, input), members);
}

export const personnel = controlPlaneModule({
  name: "personnel",
  operations: personnelOperations,
  migrations: {
    "create-positions": personnelTables.positions.createTable(),
    "create-groups": personnelTables.groups.createTable(),
  },
  handlers: (plane) => ({
    executeWorkspacePersonnelCallV1(caller, _tenantId, _workspaceId, call) {
      // Listing changes nothing, so it needs neither a transaction nor an audit entry.
      if (call.action === "list") return execute(plane, caller, call);
      return plane.transaction(() => {
        // Read before the action, because a deleted record could no longer supply its name. A
        // create has no id yet, and the audit takes id and name from its result instead.
        const before = "id" in call ? personnelTables[call.kind].find(plane, caller, call.id) : undefined;
        const result = execute(plane, caller, call);
        const targetType = call.kind === "positions" ? "position" : "member-group";
        // The added "d" turns "create" into "position.created" and works as well for "update" and
        // "delete". The earlier record comes first in the lookups, so a rename is logged under the
        // old name.
        recordAudit(plane, caller, {
          action: `${targetType}.${call.action}d`,
          targetType,
          targetId: [before?.id, valueAt(result, "id")].find(isString) ?? "",
          targetDisplayName: [before?.name, valueAt(result, "name")].find(isString) ?? "",
        });
        return { result };
      }).result;
    },
  }),
});
