import { digitalPartnerWordSearch } from "@corvane/client-sdk/digitalCompanion/memory/matching.ts";
import type { Member } from "../agents/services.ts";
import { withoutEnding } from "../documents/text/words.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { activeMembers, requireSquad } from "./access.ts";

type ActiveMember = ReturnType<typeof activeMembers>[number];

/** Which of a text's words stand in another, also as parts of longer ones. Those of any sentence don't count. */
const wordSearch = (text: string) => digitalPartnerWordSearch(text.replace(/\p{L}+/gu, withoutEnding));

/**
 * The member whose part and profile share the most words with the task's title, or else with the task, or else with all
 * that has led to it, if any does.
 */
export function bestMatch<Candidate extends Pick<ActiveMember, "responsibility"> & Partial<ActiveMember>>(
  members: readonly Candidate[],
  task: string,
  withBackground = task,
): Candidate[] {
  const searches = [task.trim().split("\n", 1).join(""), task, withBackground].map(wordSearch);
  return members
    .map((member) => {
      const { name, roleTitle, responsibilities, configuration } = member.worker ?? {};
      const profile = [member.responsibility, name, roleTitle, responsibilities, configuration?.description];
      const [title = 0, own = 0, all = 0] = searches.map((search) => search(profile.join("\n")).length);
      return { member, title, own, all };
    })
    .filter(({ all }) => all > 0)
    .sort((one, other) => other.title - one.title || other.own - one.own || other.all - one.all)
    .slice(0, 1)
    .map(({ member }) => member);
}

/**
 * Who works on a work item that is given to the squad. A leader with a part of their own does it like any member, after
 * the others where they take turns. What nobody takes falls to the leader.
 */
export function routeWork(
  plane: ControlPlane,
  caller: Member,
  squadId: string,
  task = "",
  withBackground = task,
) {
  const squad = requireSquad(plane, caller, squadId, "USE");
  const active = activeMembers(plane, squad);
  const leader = active.find(({ workerId }) => workerId === squad.leaderId);
  if (!leader) throw new ApiError(422, "WORK_ASSIGNEE_UNAVAILABLE");
  // Their profile speaks of all that the squad does, so only their part says what is theirs.
  const { worker: _profile, ...leadersPart } = leader;
  const members = [
    ...active.filter((member) => member !== leader),
    ...(leader.responsibility.trim() === "" ? [] : [leadersPart]),
  ];
  const chosen =
    squad.routingStrategy === "CAPABILITY_MATCH" ? bestMatch(members, task, withBackground) : members;
  return {
    name: squad.name,
    instructions: squad.instructions,
    inSequence: squad.routingStrategy === "SEQUENTIAL",
    members: (chosen.length > 0 ? chosen : [leader]).map(({ workerId, responsibility }) => ({
      workerId,
      role: responsibility,
    })),
  };
}
