export interface BuiltinSkill {
  /** What the agent runtime calls it: words of lower-case letters and digits, joined by dashes. */
  readonly runtimeName: string;
  readonly lifecycle: "active" | "retired";
  readonly callable: boolean;
}

/** The skills that come with the agent runtime: it has none yet. */
export const BUILTIN_SKILL_CATALOG: readonly BuiltinSkill[] = [];
