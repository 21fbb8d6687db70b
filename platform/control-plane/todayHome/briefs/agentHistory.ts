/*
 * Holds a member's consent to use conversations of other agents in briefs, together with the
 * conversations themselves. Each consent write raises the version and empties the conversations; a
 * sync must name the current version to store new ones. Turning the consent off also clears what
 * was already made from them, in stored editions and in checkpoints.
 */
import type { TodayBriefAgentHistory } from "@corvane/client-sdk/todayHome/brief/agentHistory.ts";
import { requireVersion, type ControlPlane } from "../../module.ts";
import { announceTodayChange, memberAudience, type TodayMember } from "../changes.ts";
import { forgetCheckpoints } from "./executions.ts";
import { withdrawBriefSources, type BriefSourceWithdrawal } from "../services.ts";

export const agentHistoryMigration = `
  CREATE TABLE today_brief_agent_history (
    workspace_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    enabled INTEGER NOT NULL,
    version INTEGER NOT NULL,
    conversations TEXT NOT NULL,
    PRIMARY KEY (workspace_id, actor_id),
    FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
  ) STRICT`;

export function readAgentHistory(
  { sql }: ControlPlane,
  { workspaceId, actorId }: TodayMember,
): TodayBriefAgentHistory {
  const row = sql.get`SELECT enabled, version, conversations FROM today_brief_agent_history
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}`;
  // Version 0 stands for a member who has never decided, so the first consent is written against 0
  // and stored as 1.
  if (!row) return { enabled: false, version: 0, conversations: "[]" };
  const { version, conversations } = row as unknown as TodayBriefAgentHistory;
  return { enabled: row["enabled"] === 1, version, conversations };
}

/** What has come from other programs names its origin. */
const otherAgentsSources: BriefSourceWithdrawal["change"] = {
  mentions: ['"origin":'],
  // Conversations and memories without an origin are the member's own and stay.
  withdrawnOf: ({ conversations, memories }) => [
    ...conversations.flatMap(({ id, origin }) => (origin === undefined ? [] : `conversation:${id}`)),
    ...memories.flatMap(({ id, origin }) => (origin === undefined ? [] : `memory:${id}`)),
  ],
};

export const writeAgentConsent = (
  plane: ControlPlane,
  caller: TodayMember,
  tag: string,
  enabled: boolean,
): TodayBriefAgentHistory =>
  plane.transaction(() => {
    const { workspaceId, actorId } = caller;
    const { version } = readAgentHistory(plane, caller);
    // Read and compared in the same transaction as the write, so two writers can't both build on
    // one version.
    requireVersion(tag, version);
    // Withdrawn conversations go; those of an earlier consent don't come back with a new one.
    plane.sql.run`INSERT OR REPLACE INTO today_brief_agent_history
      VALUES (${workspaceId}, ${actorId}, ${Number(enabled)}, ${version + 1}, '[]')`;
    if (!enabled) {
      plane.service(withdrawBriefSources)(caller, otherAgentsSources);
      // The search for an origin key misses a checkpoint that quotes a conversation in plain
      // prose, so all of the member's checkpoints in this workspace go.
      forgetCheckpoints(plane, caller);
    }
    announceTodayChange(plane, memberAudience(caller), "settings");
    return readAgentHistory(plane, caller);
  });

/** A desktop that has read the conversations under an earlier consent stores nothing. */
export const syncAgentConversations = (
  plane: ControlPlane,
  caller: TodayMember,
  { version, conversations }: Pick<TodayBriefAgentHistory, "version" | "conversations">,
): TodayBriefAgentHistory =>
  plane.transaction(() => {
    const { workspaceId, actorId } = caller;
    // With consent off or another version, no row matches and nothing is written. The caller sees
    // this from the returned state, not from an error.
    plane.sql.run`UPDATE today_brief_agent_history SET conversations = ${conversations}
      WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND enabled = 1 AND version = ${version}`;
    return readAgentHistory(plane, caller);
  });
