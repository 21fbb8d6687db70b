/*
 * Keeps a member's choices about built-in skills, one record per member and workspace, and passes
 * them on to executions. The handlers read and replace the record under a version check, while the
 * provided service turns the requester's choices into environment variables. Both fall back to the
 * same defaults for a member without a record.
 */
import { builtinSkillOperations } from "@corvane/client-sdk/controlPlane/operations/builtinSkills.ts";
import { callableBuiltinSkillNames } from "@corvane/client-sdk/skills/builtinSkills.ts";
import { executionResources } from "../executions/services.ts";
import { controlPlaneModule, requireVersion, type WorkspaceCaller } from "../module.ts";
import { provide } from "../services.ts";
import { recordTable } from "../storage/records.ts";

const CONFLICT = "KNOWLEDGE_VERSION_CONFLICT";

/** One for each member who has changed something, with the member's id. */
const preferences = recordTable<{
  disabledRuntimeNames: readonly string[];
  pinnedSkillKeys: readonly string[];
}>({
  name: "builtin_skill_preferences",
  aggregateType: "skill_preferences",
  notFoundCode: "KNOWLEDGE_NOT_FOUND",
  conflictCode: CONFLICT,
  // The record's id is the member's id, so it names the user whom the event is about.
  event: ({ id }) => ({ targetUserId: id }),
});

/**
 * Version 0 means that there is no record yet. The update below relies on this, so a stored record
 * must never carry it.
 */
const DEFAULTS = { version: 0, disabledRuntimeNames: [], pinnedSkillKeys: [] };

/** Which built-in skills a member's agent may choose by itself in a workspace, and the member's pinned skills. */
export const builtinSkills = controlPlaneModule({
  name: "built-in skills",
  operations: builtinSkillOperations,
  migrations: { "create-builtin-skill-preferences": preferences.createTable() },
  provides: [
    provide(executionResources, (plane) => (execution) => {
      // The choices are those of the member who requested the execution.
      const { disabledRuntimeNames } = preferences.find(plane, execution, execution.requesterId) ?? DEFAULTS;
      return {
        runtimeEnvironment: {
          CORVANE_CALLABLE_BUILTIN_SKILLS: JSON.stringify(callableBuiltinSkillNames()),
          CORVANE_DISABLED_BUILTIN_SKILLS: JSON.stringify(disabledRuntimeNames),
        },
      };
    }),
  ],
  handlers: (plane) => {
    function read(caller: WorkspaceCaller) {
      const { version, disabledRuntimeNames, pinnedSkillKeys } =
        preferences.find(plane, caller, caller.actorId) ?? DEFAULTS;
      return { version, disabledRuntimeNames, pinnedSkillKeys };
    }

    return {
      getBuiltinSkillPreferencesV1: read,

      updateBuiltinSkillPreferencesV1(caller, _workspaceId, tag, { disabledRuntimeNames, pinnedSkillKeys }) {
        const current = read(caller);
        // A first change is checked against version 0, a later one against the stored version.
        requireVersion(tag, current.version, CONFLICT);
        // Leaving out pinnedSkillKeys keeps the present pins, while an empty list clears them. The
        // disabled names are replaced in either case.
        const fields = { disabledRuntimeNames, pinnedSkillKeys: pinnedSkillKeys ?? current.pinnedSkillKeys };
        const write = { id: caller.actorId, tag, eventType: "SkillPreferencesChanged" };
        if (current.version === 0) preferences.create(plane, caller, write.eventType, fields, write.id);
        else preferences.update(plane, caller, write, fields);
        // Read again, so that the answer carries the new version, which the next change has to
        // name.
        return read(caller);
      },

      // Built-in skills keep their default pictures here.
      listBuiltinSkillAvatarsV1: () => [],
    };
  },
});
