/*
 * Defines what is kept of a squad and the table that holds it. The fields form a record that is
 * read and written through squadTable, whereas the usage figures are columns of their own, read by
 * usageOf and written by recordUse. Recording a use therefore touches neither the record's fields
 * nor its version, and tags that callers hold stay valid.
 */
import type { WorkerKind } from "@corvane/client-sdk/agents/workers.ts";
import type { SquadMemberStatus } from "@corvane/client-sdk/squads/records.ts";
import type { SquadRoutingStrategy } from "@corvane/client-sdk/workbench/squads.ts";
import { VERSION_CONFLICT } from "../agents/services.ts";
import type { ControlPlane } from "../module.ts";
import { recordTable, type StoredRecord } from "../storage/records.ts";

export interface StoredMember {
  readonly workerId: string;
  /** As they were when it joined, to show once the worker is gone. */
  readonly name: string;
  readonly workerKind: WorkerKind;
  readonly status: SquadMemberStatus;
  readonly responsibility: string;
  /** Added by somebody who manages the worker. Any other takes part only while it is shared with the workspace. */
  readonly sponsored: boolean;
}

export interface StoredHumanMember {
  readonly actorId: string;
  readonly status: SquadMemberStatus;
  readonly responsibility: string;
}

/** Visibility is not stored: it follows from the squad's grants. */
export interface SquadFields {
  readonly name: string;
  /**
   * The folded name that requireFreeName searches by, so it has to change together with name.
   */
  readonly nameKey: string;
  readonly sortName: string;
  readonly searchText: string;
  readonly description: string;
  readonly instructions: string;
  /**
   * Also the workerId of an entry in members; setMember refuses to remove that entry.
   */
  readonly leaderId: string;
  readonly routingStrategy: SquadRoutingStrategy;
  /**
   * Starts at 1 and rises with changes to the leader, the strategy or a worker's membership, but
   * not with changes to the people.
   */
  readonly routingPolicyVersion: number;
  readonly organizationId: string | null;
  readonly avatarObjectId: string | null;
  readonly ownerId: string;
  /**
   * Null while the squad is in use, otherwise the ISO time of archiving.
   */
  readonly archivedAt: string | null;
  readonly members: readonly StoredMember[];
  readonly humanMembers: readonly StoredHumanMember[];
}

export type StoredSquad = StoredRecord<SquadFields>;

export const squadTable = recordTable<SquadFields>({
  name: "squads",
  aggregateType: "squad",
  notFoundCode: "SQUAD_NOT_FOUND",
  conflictCode: VERSION_CONFLICT,
});

/**
 * The trigger ties the policies to the row itself, so no code that deletes a squad has to remember
 * them.
 */
export const squadMigrations = {
  "create-squads": `${squadTable.createTable()};
    ALTER TABLE squads ADD use_count INTEGER NOT NULL DEFAULT 0;
    ALTER TABLE squads ADD last_used_at TEXT;
    CREATE TRIGGER policy_of_deleted_squad AFTER DELETE ON squads BEGIN
      DELETE FROM resource_policies WHERE resource_id = OLD.id;
    END`,
};

/**
 * A squad not used yet gives 0 and undefined.
 */
export function usageOf({ sql }: ControlPlane, { workspaceId, id }: StoredSquad) {
  const row = sql.get`SELECT use_count, last_used_at FROM squads WHERE workspace_id = ${workspaceId} AND id = ${id}`;
  return {
    useCount: Number(row?.["use_count"]),
    lastUsedAt: (row?.["last_used_at"] ?? undefined) as string | undefined,
  };
}

export function recordUse({ sql, now }: ControlPlane, { workspaceId, id }: StoredSquad): void {
  // Adding within the statement means no use is lost between a read and a write.
  sql.run`UPDATE squads SET use_count = use_count + 1, last_used_at = ${new Date(now()).toISOString()}
    WHERE workspace_id = ${workspaceId} AND id = ${id}`;
}
