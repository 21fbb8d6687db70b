/*
 * Turns a squad from the control plane into the one the desktop shows, using two local facts:
 * which squads are in use and what state the agents are in. Both functions are pure: they copy
 * what they change and leave the given squad as it was.
 */
import type { AgentStatus } from "@corvane/client-sdk/agents/pageData.ts";
import {
  isActiveWorkbenchSquadMembership,
  type Squad,
  type SquadAction,
} from "@corvane/client-sdk/squads/records.ts";
import { isSameId } from "@corvane/client-sdk/validation/values.ts";

/** The commands that are refused while a conversation on this desktop is using the squad. */
export const ACTIVE_SQUAD_MUTATIONS: readonly string[] = [
  "UPDATE",
  "SET_MEMBER",
  "SET_HUMAN_MEMBER",
  "CREATE_AGENT",
  "ARCHIVE",
];

const isLockedAction = (action: SquadAction) =>
  action === "MANAGE_MEMBERS" || ACTIVE_SQUAD_MUTATIONS.includes(action);

export const projectActiveSquadLocks = (squad: Squad, activeIds: readonly string[]): Squad =>
  activeIds.some((id) => isSameId(id, squad.id))
    ? { ...squad, allowedActions: squad.allowedActions.filter((action) => !isLockedAction(action)) }
    : squad;

export function projectSquadMemberPresence(squad: Squad, statuses: readonly AgentStatus[]): Squad {
  const states = new Map(statuses.map(({ id, onlineState }) => [id, onlineState]));
  return {
    ...squad,
    members: squad.members.map((member) => {
      const state = states.get(member.workerId);
      // A member with no known state or no active membership keeps the presence it came with, so
      // an empty status list changes nothing.
      if (state === undefined || !isActiveWorkbenchSquadMembership(member)) return member;
      return { ...member, presence: state === "BUSY" ? "WORKING" : state === "ONLINE" ? "IDLE" : "OFFLINE" };
    }),
  };
}
