/** A skill that ships with the agent runtime, which holds its instructions. */
export interface BuiltinSkill<Name extends string = string, Stem extends string = string> {
  readonly id: string;
  /** Dash-separated words of lower-case letters and digits; also the skill's slash command. */
  readonly runtimeName: Name;
  readonly nameKey: `skills.builtinCatalog.${Stem}.name`;
  readonly descriptionKey: `skills.builtinCatalog.${Stem}.description`;
  readonly releaseVersion: number;
  readonly releasedAt: string;
  readonly source: "bundled-runtime";
  readonly owner: string;
  readonly maintenanceTeam: string;
  readonly defaultAutoInvocation: boolean;
  readonly lifecycle: "active" | "retired";
  /**
   * Not enough alone: `callableBuiltinSkillNames` also requires the lifecycle "active".
   */
  readonly callable: boolean;
  readonly category?: string;
}

/**
 * The overrides are spread last, so they win over the defaults, even over the derived id and keys.
 * "data-analysis" with the stem "dataAnalysis" gives the id "builtin:data-analysis" and the name
 * key "skills.builtinCatalog.dataAnalysis.name".
 */
export const builtinSkillCatalogEntry = <Name extends string, Stem extends string>(
  runtimeName: Name,
  stem: Stem,
  overrides: Partial<BuiltinSkill<Name, Stem>> = {},
): BuiltinSkill<Name, Stem> => ({
  id: `builtin:${runtimeName}`,
  runtimeName,
  nameKey: `skills.builtinCatalog.${stem}.name`,
  descriptionKey: `skills.builtinCatalog.${stem}.description`,
  releaseVersion: 1,
  releasedAt: "2026-07-25T00:03:33.000Z",
  source: "bundled-runtime",
  owner: "Corvane",
  maintenanceTeam: "Corvane Agent Runtime",
  defaultAutoInvocation: true,
  lifecycle: "active",
  callable: true,
  ...overrides,
});

/**
 * The literal names survive in the types here, so adding an entry extends `BuiltinSkillName` by
 * itself.
 */
export const BUILTIN_SKILL_CATALOG = [
  builtinSkillCatalogEntry("data-analysis", "dataAnalysis"),
  builtinSkillCatalogEntry("meeting-minutes", "meetingMinutes"),
  builtinSkillCatalogEntry("organize-files", "organizeFiles"),
] as const;

export type BuiltinSkillName = (typeof BUILTIN_SKILL_CATALOG)[number]["runtimeName"];

/**
 * Sorted by name, so the order of the catalog doesn't show in the result.
 */
export const callableBuiltinSkillNames = (
  catalog: readonly Pick<BuiltinSkill, "runtimeName" | "lifecycle" | "callable">[] = BUILTIN_SKILL_CATALOG,
): string[] =>
  catalog
    .filter((skill) => skill.lifecycle === "active" && skill.callable)
    .map(({ runtimeName }) => runtimeName)
    .toSorted();

/**
 * Narrower than its type: a retired or uncallable entry stays in `BuiltinSkillName` but gives
 * false here. The comparison is exact, so "Data-Analysis" gives false too.
 */
export const isBuiltinSkillCommandName = (name: string): name is BuiltinSkillName =>
  callableBuiltinSkillNames().includes(name);
