import type { AvailableCommand } from "../workbench/agent.ts";
import type { SkillRow } from "./pageModels.ts";
import { withoutCopies } from "./purposes.ts";

/** The slash commands of a catalog's enabled skills, for a conversation whose runtime cannot be queried. */
export const workbenchSkillCatalogCommands = (skills: readonly SkillRow[]): AvailableCommand[] =>
  withoutCopies(
    skills.filter(({ layer, enabled, marketStatus }) => enabled && layer !== "builtin" && !marketStatus),
  ).map(({ name, description, layer }) => ({
    name,
    description,
    source: layer === "personal" ? "personal-skill" : "skill",
    inputHint: "task",
    skillLayer: layer,
    invocation: `${layer}:${name}`,
  }));
