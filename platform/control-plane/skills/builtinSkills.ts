import { builtinSkillOperations } from "@corvane/client-sdk/controlPlane/operations/builtinSkills.ts";
import { controlPlaneModule } from "../module.ts";

/** Every built-in skill is enabled in every workspace. */
export const builtinSkills = controlPlaneModule({
  name: "built-in skills",
  operations: builtinSkillOperations,
  handlers: () => ({
    getBuiltinSkillPreferencesV1: () => ({ version: 0, disabledRuntimeNames: [] }),
  }),
});
