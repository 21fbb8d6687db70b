import type { Turn } from "../../sessions/turn.ts";
import { text } from "../input.ts";
import { defineTool, ToolFailure } from "../tool.ts";
import { automaticSkills } from "./builtinSkills.ts";

export const hasSkills = ({ session }: Turn): boolean => automaticSkills(session.settings).length > 0;

export const skillList = defineTool({
  name: "skill_list",
  kind: "read",
  isReadOnly: true,
  description:
    "Lists your skills: proven instructions for particular kinds of work. Look here before a larger task, and read the skill that fits.",
  fields: {},
  title: (_, words) => words("skillList"),
  async run(_, { turn }) {
    const skills = automaticSkills(turn.session.settings);
    return { text: skills.map((skill) => `${skill.name}: ${skill.describe(turn.locale)}`).join("\n") };
  },
});

export const skillRead = defineTool({
  name: "skill_read",
  kind: "read",
  isReadOnly: true,
  description: "Reads a skill's instructions. Follow them as far as they fit the user's task.",
  fields: { name: text("The skill's name, as skill_list gives it.") },
  title: ({ name }, words) => words("skillRead", { name }),
  async run({ name }, { turn }) {
    const skill = automaticSkills(turn.session.settings).find((each) => each.name === name);
    if (!skill) throw new ToolFailure("TOOL_SKILL_UNAVAILABLE", `There is no skill ${name}. Use skill_list.`);
    return { text: skill.instructions, shown: skill.describe(turn.locale) };
  },
});
