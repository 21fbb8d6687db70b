/*
 * Turns an import request into one stored skill. The routes are tried in a fixed order: an
 * explicit target, an unedited skill from the same recording, a skill of the same name, where
 * resolution decides, and at last a new skill. A workspace skill has a hub listing too, which is
 * written in a separate call, so importSkill must run inside a transaction, as importSkillV1 runs
 * it.
 */
import type { SkillImportRequest } from "@corvane/client-sdk/controlPlane/operations/skills.ts";
import { MAX_SKILL_NAME_LENGTH, toSkillName } from "@corvane/client-sdk/skills/manifest.ts";
import type { SkillChange } from "@corvane/client-sdk/skills/records.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { hubCategories, hubListings } from "./hub.ts";
import { requireWritableLayer, skillLibrary } from "./library.ts";
import { isSameName, type StoredSkill } from "./store.ts";

/**
 * Compares without case, like isSameName, so that the name check in store.create accepts the
 * result. With "report" taken, "Report" becomes "Report-2", and "Report-3" if that is taken too. A
 * name at the maximum length loses its last characters to make room for the suffix.
 */
function freeName(name: string, taken: readonly StoredSkill[]): string {
  const names = new Set(taken.map((skill) => skill.name.toLowerCase()));
  let candidate = name;
  for (let copy = 2; names.has(candidate.toLowerCase()); copy += 1) {
    candidate = `${name.slice(0, MAX_SKILL_NAME_LENGTH - `-${copy}`.length)}-${copy}`;
  }
  return candidate;
}

/** Edits by hand, which a recording that is imported again must not overwrite. */
const EDITS: readonly SkillChange[] = ["UPDATED", "FILE_SAVED", "FILE_DELETED"];

/** Creates a skill, or replaces the files of the one that the request or its name points to. */
export function importSkill(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  request: SkillImportRequest,
): StoredSkill {
  const { store, ofLayer, writable } = skillLibrary(plane);
  const { layer, categoryId, targetSkillId, recordingId, name, description, files, resolution } = request;
  requireWritableLayer(caller, layer);

  if (targetSkillId !== undefined) {
    const target = writable(caller, targetSkillId);
    // The wrong package must not overwrite a skill. A bundle's name is cleaned, a typed one is not.
    if (![target.name, toSkillName(target.name)].some((each) => isSameName(each, name))) {
      throw new ApiError(409, `DESKTOP_SKILL_REPLACE_NAME_MISMATCH:${toSkillName(name)}`);
    }
    // The name is left out on purpose: the skill keeps its own spelling, which may differ from the
    // cleaned one in the bundle.
    return store.update(caller, target.id, `"${request.expectedVersion}"`, { description }, files);
  }

  const others = ofLayer(caller, layer);
  const recorded =
    recordingId === undefined
      ? undefined
      : others.find(
          (skill) =>
            skill.recordingId === recordingId &&
            !store.revisions(skill).some(({ change }) => EDITS.includes(change)),
        );
  if (recorded) {
    // If the skill stayed in this list, it would clash with itself and gain a "-2" when imported
    // again.
    const taken = others.filter((skill) => skill !== recorded);
    return store.update(caller, recorded.id, null, { name: freeName(name, taken), description }, files);
  }
  const existing = others.find((skill) => isSameName(skill.name, name));
  if (existing && resolution === "FAIL") throw new ApiError(409, "KNOWLEDGE_IMPORT_CONFLICT");
  if (existing && resolution === "SKIP") return existing;
  if (categoryId !== undefined) hubCategories.get(plane, caller, categoryId);

  if (existing && resolution === "REPLACE") {
    const { id } = existing;
    if (layer === "WORKSPACE" && categoryId !== undefined) {
      hubListings.update(
        plane,
        caller,
        { id, tag: null, eventType: "SkillHubCategoryAssigned" },
        { categoryId },
      );
    }
    // Again no name: "pdf tools" replaces the files of "PDF Tools", which stays "PDF Tools".
    return store.update(caller, id, null, { description }, files);
  }
  const fields = {
    layer,
    ownerActorId: caller.actorId,
    name: freeName(name, others),
    description,
    recordingId,
  };
  const skill = store.create(caller, fields, files);
  // The listing shares the id of the skill, by which the replacing branch and deleteSkillV1 find
  // it again.
  if (layer === "WORKSPACE") hubListings.create(plane, caller, "SkillPublished", { categoryId }, skill.id);
  return skill;
}
