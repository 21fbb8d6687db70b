/*
 * Tells agents from people in a squad and builds the command that writes either kind's membership.
 * Callers hand over a member, or a bare id, together with the terms to change.
 */
import type { SquadCommand } from "@corvane/client-sdk/squads/commands.ts";
import type { Squad, SquadHumanMember, SquadMember } from "@corvane/client-sdk/squads/records.ts";

export type Membership = SquadMember | SquadHumanMember;
export type MemberCommandType = "SET_MEMBER" | "SET_HUMAN_MEMBER";

type Terms = Pick<SquadMember, "role" | "status" | "responsibility">;

/**
 * The presence of the key decides, not its value.
 */
export const isWorker = (member: Membership): member is SquadMember => "workerId" in member;

/** The command that gives an agent or a person these terms; the others stay, or start from their defaults. */
export function membershipCommand(
  { id: squadId, version }: Squad,
  member: (Pick<SquadMember, "workerId"> | Pick<SquadHumanMember, "actorId">) & Partial<Terms>,
  change?: Partial<Terms>,
): SquadCommand<MemberCommandType> {
  // Later spreads win, and defaults fill what is still `undefined`: a `LEADER` changed with `{
  // status: "PAUSED" }` stays leader, while an explicit `role: undefined` would make it `MEMBER`.
  const { role = "MEMBER", status = "ACTIVE", responsibility = "" } = { ...member, ...change };
  const terms = { squadId, version, status, responsibility };
  // People have no role, so it is dropped for them.
  return "workerId" in member
    ? { type: "SET_MEMBER", ...terms, agentId: member.workerId, role }
    : { type: "SET_HUMAN_MEMBER", ...terms, actorId: member.actorId };
}
