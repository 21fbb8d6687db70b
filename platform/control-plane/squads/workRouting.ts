import type { Member } from "../agents/services.ts";
import { indexTerms, queryTerms } from "../documents/text/terms.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { activeMembers, requireSquad } from "./access.ts";

type ActiveMember = ReturnType<typeof activeMembers>[number];

/** The member whose part and profile share the most words with the task, if any does. */
function bestMatch(members: readonly ActiveMember[], task: string): ActiveMember[] {
  const wanted = queryTerms(task);
  return members
    .map((member) => {
      const { name, roleTitle, responsibilities, configuration } = member.worker;
      const profile = [member.responsibility, name, roleTitle, responsibilities, configuration.description];
      const terms = new Set(indexTerms(profile.join("\n")));
      return { member, score: wanted.filter((term) => terms.has(term)).length };
    })
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score)
    .slice(0, 1)
    .map(({ member }) => member);
}

/** Who works on a work item that is given to the squad. What no member takes falls to the leader. */
export function routeWork(plane: ControlPlane, caller: Member, squadId: string, task = "") {
  const squad = requireSquad(plane, caller, squadId, "USE");
  const active = activeMembers(plane, squad);
  const leader = active.find(({ workerId }) => workerId === squad.leaderId);
  if (!leader) throw new ApiError(422, "WORK_ASSIGNEE_UNAVAILABLE");
  const others = active.filter((member) => member !== leader);
  const chosen = squad.routingStrategy === "CAPABILITY_MATCH" ? bestMatch(others, task) : others;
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
