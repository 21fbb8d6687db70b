/*
 * Turns the types and ids of participants into names and pictures, and checks whom a caller may
 * bring into a room. Appearances are for showing and fall back to a given name, while
 * requireCandidate is for adding and throws where somebody can't be found.
 */
import type { ParticipantTarget, ParticipantType } from "@corvane/client-sdk/groupChats/records.ts";
import { agentDirectory, findWorker, squadAccess } from "../agents/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { requireLauncher } from "../orchestrations/services.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { findAppearance } from "../workspaces/membership.ts";

export interface ActorAppearance {
  readonly name: string;
  readonly avatarObjectId?: string | undefined;
  /** Tells agents from digital employees. */
  readonly type?: ParticipantType | undefined;
}

const participantNotFound = () => new ApiError(404, "GROUPCHAT_PARTICIPANT_NOT_FOUND");

/** How people and workers look now; the fallback stands for those who are gone. Remembers what it has read. */
export function createAppearances(plane: ControlPlane, scope: WorkspaceScope) {
  // Holds misses as well, so somebody who is gone is looked up once and not for each of their
  // messages.
  const known = new Map<string, ActorAppearance | undefined>();

  function find(type: string, id: string): ActorAppearance | undefined {
    if (type === "MEMBER") {
      const member = findAppearance(plane, scope.workspaceId, id);
      return member && { name: member.displayName, avatarObjectId: member.avatarId ?? undefined, type };
    }
    if (type !== "AGENT" && type !== "DIGITAL_EMPLOYEE") return undefined;
    const worker = findWorker(plane, scope, id);
    return (
      worker && {
        name: worker.name,
        avatarObjectId: worker.avatarObjectId ?? undefined,
        type: worker.workerKind,
      }
    );
  }

  // The fallback isn't remembered with the miss. Two old messages of the same sender can therefore
  // each show the name that was stored with them.
  return (type: string, id: string, fallback: string): ActorAppearance => {
    const key = `${type}:${id}`;
    if (!known.has(key)) known.set(key, find(type, id));
    return known.get(key) ?? { name: fallback };
  };
}

export type Appearances = ReturnType<typeof createAppearances>;

/** Throws unless the caller may bring them into a room. */
export function requireCandidate(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { type, id }: ParticipantTarget,
): ParticipantTarget & { readonly name: string } {
  switch (type) {
    case "MEMBER": {
      const member = findAppearance(plane, caller.workspaceId, id);
      if (!member) throw participantNotFound();
      return { type, id, name: member.displayName };
    }
    case "AGENT":
    case "DIGITAL_EMPLOYEE": {
      const worker = plane.service(agentDirectory).require(caller, id, "USE");
      // The type comes from the worker and not from the request: whoever asks for an AGENT with
      // the id of a digital employee gets DIGITAL_EMPLOYEE back. Store what is returned, not what
      // was asked.
      return { type: worker.workerKind, id, name: worker.name };
    }
    case "SQUAD": {
      // Where no module provides squads the list is empty, which ends in the same 404 as an
      // unknown squad.
      const squad = plane
        .services(squadAccess)
        .flatMap((squads) => squads.list(caller))
        .find((each) => each.id === id);
      if (!squad) throw participantNotFound();
      return { type, id, name: squad.name };
    }
    case "ORCHESTRATION": {
      // The form itself isn't used here. If the list lacks the orchestration, its name stays empty
      // instead of causing a failure.
      const launcher = requireLauncher(plane);
      launcher.entryForm(caller, id);
      return { type, id, name: launcher.list(caller).find((each) => each.id === id)?.name ?? "" };
    }
  }
}
