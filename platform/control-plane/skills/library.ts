import type { SkillLayer } from "@corvane/client-sdk/skills/records.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { skillStore, type Author, type StoredSkill } from "./store.ts";

/** A personal skill exists only for its owner, and a worker's skill only through its worker. */
export const isReadableBy = ({ actorId }: Pick<Author, "actorId">, skill: StoredSkill): boolean =>
  skill.ownerWorkerId === undefined && (skill.layer !== "PERSONAL" || skill.ownerActorId === actorId);

export const managesHub = ({ role }: WorkspaceCaller): boolean => role === "OWNER" || role === "ADMIN";

export function requireWritableLayer(caller: WorkspaceCaller, layer: SkillLayer): void {
  if (layer !== "PERSONAL" && !managesHub(caller))
    throw new ApiError(403, "KNOWLEDGE_SKILL_HUB_OWNER_REQUIRED");
}

/** The personal and workspace skills, as far as a member may read and change them. */
export function skillLibrary(plane: ControlPlane) {
  const store = skillStore(plane, "KNOWLEDGE");

  function readable(caller: Author, id: string): StoredSkill {
    const skill = store.find(caller, id);
    if (!skill || !isReadableBy(caller, skill)) throw new ApiError(404, "KNOWLEDGE_NOT_FOUND");
    return skill;
  }

  return {
    store,
    readable,
    writable: (caller: WorkspaceCaller, id: string): StoredSkill => {
      const skill = readable(caller, id);
      requireWritableLayer(caller, skill.layer);
      return skill;
    },
    ofLayer: (caller: Author, layer: SkillLayer) =>
      store.list(caller, { layer, ownerActorId: caller.actorId }),
  };
}
