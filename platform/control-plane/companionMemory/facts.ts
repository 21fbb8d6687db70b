import { createHash } from "node:crypto";
import {
  parseDigitalCompanionMemory,
  type DigitalCompanionMemory,
} from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import {
  applyMemoryRetention,
  boundedMemories,
  canonicalCompanionMemories,
  MAX_MEMORIES,
} from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import { isForgotten, memoryVisibleToScope } from "@corvane/client-sdk/digitalCompanion/memory/rules.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { announceTodayChange, memberAudience, type TodayMember } from "../todayHome/changes.ts";
import { briefSources, withdrawBriefSources } from "../todayHome/services.ts";

/** Facts belong to a member in a tenant. Those of an account, without a workspace, stand in every list. */

export const factsMigration = `
  CREATE TABLE companion_memory (
    tenant_id TEXT NOT NULL,
    actor_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    version INTEGER NOT NULL DEFAULT 0,
    learning_enabled INTEGER NOT NULL DEFAULT 1,
    policy_version INTEGER NOT NULL DEFAULT 0,
    library_version INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (tenant_id, actor_id)
  ) STRICT;
  CREATE TABLE companion_facts (
    tenant_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    id TEXT NOT NULL,
    workspace_id TEXT,
    fact TEXT NOT NULL,
    changed_in INTEGER NOT NULL,
    PRIMARY KEY (tenant_id, actor_id, id),
    FOREIGN KEY (tenant_id, actor_id) REFERENCES companion_memory ON DELETE CASCADE,
    FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
  ) STRICT`;

export type Member = TodayMember;
type Memories = readonly DigitalCompanionMemory[];

export interface StoredFact {
  readonly memory: DigitalCompanionMemory;
  /** As it is stored: the revision is made of it. */
  readonly text: string;
  /** The version of the memory in which it last changed. */
  readonly changedIn: number;
}

export interface MemoryHead {
  /** Of the facts in all of the member's workspaces. */
  readonly version: number;
  readonly learningEnabled: boolean;
  readonly policyVersion: number;
  readonly libraryVersion: number;
}

const MEMORIES_INVALID = "COMPANION_MEMORIES_INVALID";

export function readHead({ sql }: ControlPlane, { tenantId, actorId }: Member): MemoryHead {
  const row = sql.get`SELECT version, learning_enabled, policy_version, library_version FROM companion_memory
    WHERE tenant_id = ${tenantId} AND actor_id = ${actorId}`;
  return {
    version: Number(row?.["version"] ?? 0),
    learningEnabled: row?.["learning_enabled"] !== 0,
    policyVersion: Number(row?.["policy_version"] ?? 0),
    libraryVersion: Number(row?.["library_version"] ?? 0),
  };
}

/** Call it inside the transaction of a change, for a member who may have no row yet. */
export const makeHead = ({ sql }: ControlPlane, { tenantId, actorId }: Member) =>
  sql.run`INSERT OR IGNORE INTO companion_memory (tenant_id, actor_id) VALUES (${tenantId}, ${actorId})`;

/** For the workspace's desktops. In others, each use of the memory synchronises it first. */
export const announceMemoryChange = (plane: ControlPlane, member: Member) =>
  announceTodayChange(plane, memberAudience(member), "memory");

function storedFacts({ sql }: ControlPlane, { tenantId, workspaceId, actorId }: Member): StoredFact[] {
  return sql.all`SELECT fact, changed_in FROM companion_facts
    WHERE tenant_id = ${tenantId} AND actor_id = ${actorId}
      AND (workspace_id IS NULL OR workspace_id = ${workspaceId})
    ORDER BY rowid`.map((row) => ({
    memory: JSON.parse(row["fact"] as string) as DigitalCompanionMemory,
    text: row["fact"] as string,
    changedIn: row["changed_in"] as number,
  }));
}

/** Replaces the workspace's list; only facts that differ count as changed. */
function store(plane: ControlPlane, member: Member, before: readonly StoredFact[], next: Memories): void {
  const { tenantId, actorId } = member;
  const old = new Map(before.map(({ memory, text }) => [memory.id, text]));
  const kept = new Set(next.map(({ id }) => id));
  makeHead(plane, member);
  const version = readHead(plane, member).version + 1;
  for (const id of old.keys()) {
    if (!kept.has(id))
      plane.sql.run`DELETE FROM companion_facts
        WHERE tenant_id = ${tenantId} AND actor_id = ${actorId} AND id = ${id}`;
  }
  for (const memory of next) {
    const text = JSON.stringify(memory);
    if (old.get(memory.id) === text) continue;
    const workspaceId = memory.scope === "account" ? null : member.workspaceId;
    plane.sql.run`INSERT INTO companion_facts (tenant_id, actor_id, id, workspace_id, fact, changed_in)
      VALUES (${tenantId}, ${actorId}, ${memory.id}, ${workspaceId}, ${text}, ${version})
      ON CONFLICT DO UPDATE SET workspace_id = excluded.workspace_id, fact = excluded.fact,
        changed_in = excluded.changed_in`;
  }
  const known = new Set(before.flatMap(({ memory }) => (isForgotten(memory) ? [] : memory.id)));
  const forgotten = next.filter((memory) => isForgotten(memory) && known.has(memory.id));
  if (forgotten.length > 0)
    plane.service(withdrawBriefSources)(
      { tenantId, actorId },
      briefSources(forgotten.map(({ id }) => `memory:${id}`)),
    );
  plane.sql.run`UPDATE companion_memory SET version = ${version}
    WHERE tenant_id = ${tenantId} AND actor_id = ${actorId}`;
  announceMemoryChange(plane, member);
}

/** What the member's companion knows in the workspace. Facts lapse here, so that all desktops see the same. */
export const readFacts = (plane: ControlPlane, member: Member): readonly StoredFact[] =>
  plane.transaction(() => {
    const facts = storedFacts(plane, member);
    const list = { memories: facts.map(({ memory }) => memory), updatedAt: "" };
    const { memories } = applyMemoryRetention(list, new Date(plane.now()));
    if (memories === list.memories) return facts;
    store(plane, member, facts, memories);
    return storedFacts(plane, member);
  });

/** Changes the list, unless `change` returns it as it was. */
export const changeFacts = (
  plane: ControlPlane,
  member: Member,
  change: (memories: Memories, facts: readonly StoredFact[]) => Memories,
): readonly StoredFact[] =>
  plane.transaction(() => {
    const facts = readFacts(plane, member);
    const memories = facts.map(({ memory }) => memory);
    const next = change(memories, facts);
    if (next === memories) return facts;
    store(plane, member, facts, next.length > MAX_MEMORIES ? boundedMemories(next) : next);
    return storedFacts(plane, member);
  });

export const revisionOf = ({ text }: StoredFact): string => createHash("sha256").update(text).digest("hex");

export const asText = (facts: readonly StoredFact[]): string =>
  `[${facts.map(({ text }) => text).join(",")}]`;

/** A desktop's whole list, which it has made from the current one. */
export function parseFacts(member: Member, text: string): DigitalCompanionMemory[] {
  const items = parseJson(text);
  if (!Array.isArray(items) || items.length > MAX_MEMORIES) throw new ApiError(400, MEMORIES_INVALID);
  try {
    const memories = canonicalCompanionMemories(items.map(parseDigitalCompanionMemory));
    if (memories.every((memory) => memoryVisibleToScope(memory, member))) return memories;
  } catch {
    // The same answer as for a fact of another workspace.
  }
  throw new ApiError(400, MEMORIES_INVALID);
}

/** A forgotten fact stays forgotten, whatever an older copy of it says. */
export function keepForgotten(memories: Memories, next: Memories): DigitalCompanionMemory[] {
  const forgotten = new Map(memories.filter(isForgotten).map((memory) => [memory.id, memory]));
  return next.map((memory) => (isForgotten(memory) ? memory : (forgotten.get(memory.id) ?? memory)));
}
