import { isOneOf, isRecord, isTextList, isUuid } from "./values.ts";

export const squadRoutingStrategies = ["CAPABILITY_MATCH", "SEQUENTIAL", "PARALLEL"] as const;
export type SquadRoutingStrategy = (typeof squadRoutingStrategies)[number];

/** How a squad passed a tool call on, as far as people see it. */
export interface WorkbenchSquadRouting {
  readonly squadId: string;
  readonly leaderId: string;
  readonly leaderName: string;
  readonly strategy: SquadRoutingStrategy;
  readonly memberIds: readonly string[];
}

const MAXIMUM_NAME = 100;
/** Pages are told of no longer list. */
const MAXIMUM_MEMBERS = 100;

/** Reads what the agent runtime or a stored conversation tells of it; anything else gives nothing. */
export function parseWorkbenchSquadRoutingDisplaySnapshot(value: unknown): WorkbenchSquadRouting | undefined {
  if (!isRecord(value)) return undefined;
  const { squadId, leaderId, leaderName, strategy, memberIds } = value;
  if (!isUuid(squadId) || !isUuid(leaderId) || typeof leaderName !== "string") return undefined;
  if (!isOneOf(strategy, squadRoutingStrategies)) return undefined;
  if (!isTextList(memberIds) || !memberIds.every(isUuid)) return undefined;
  return {
    squadId,
    leaderId,
    leaderName: leaderName.trim().slice(0, MAXIMUM_NAME),
    strategy,
    memberIds: memberIds.slice(0, MAXIMUM_MEMBERS),
  };
}
