/*
 * Tells the model which skills there are, gives it their instructions, and puts a personal skill's
 * files on disk. Skills come from two sides: built-in ones, which the session's settings
 * determine, and those of the host's libraries. Listing and reading cover both sides, while
 * materializing takes personal skills alone. A host skill is first found by name and must pass
 * requireEnabled before it is read or materialized.
 */
import * as z from "zod/mini";
import { pathsForAgents, SKILL_MANIFEST } from "@corvane/client-sdk/skills/files.ts";
import { CORVANE_MATERIALIZE_PERSONAL_SKILL_METHOD } from "@corvane/client-sdk/skills/workbenchSkills.ts";
import { withoutCopies } from "@corvane/client-sdk/skills/purposes.ts";
import { listedText } from "@corvane/client-sdk/text/shorten.ts";
import type { Turn } from "../../sessions/turn.ts";
import { callHost } from "../callHost.ts";
import { count, optional, text } from "../input.ts";
import { defineTool } from "../tool.ts";
import { automaticSkills, readableSkills } from "./builtinSkills.ts";
import {
  choosesSkill,
  cutOffNotes,
  findHostSkill,
  listHostSkills,
  qualifiedName,
  readHostSkill,
  requireEnabled,
  SKILL_LIBRARIES,
} from "./hostSkills.ts";

export const skillName = () => text("The skill's name, as it is listed.");

/**
 * One of these grounds is enough for skill_list and skill_read to be offered. A library's
 * capability counts even if the library turns out to be empty; skill_list then says that there are
 * no skills.
 */
export const hasSkills = ({ session, prompt }: Turn): boolean =>
  readableSkills(session).length > 0 ||
  choosesSkill(prompt) ||
  Boolean(session.role?.delegate.skills?.length) ||
  SKILL_LIBRARIES.some(({ capability }) => session.hasCapability(capability, 1));

export const skillList = defineTool({
  name: "skill_list",
  kind: "read",
  isReadOnly: true,
  description: "Lists skills that are switched off, too, and gives all purposes whole.",
  fields: {},
  title: (_, translate) => translate("skillList"),
  async run(_, context) {
    const { session, locale } = context.turn;
    const builtin = automaticSkills(session.settings).map(
      (skill) => `${skill.name}: ${skill.describe(locale)}`,
    );
    const skills = withoutCopies(await listHostSkills(context));
    // A skill without the enabled field counts as switched on. One that is switched off is listed
    // by name, without its purpose.
    const hosted = skills.map((skill) =>
      skill.enabled === false
        ? `${qualifiedName(skill)} (switched off)`
        : `${qualifiedName(skill)}: ${listedText(skill.description, skills)}`,
    );
    return { text: [...hosted, ...builtin, ...cutOffNotes(skills)].join("\n") || "There are no skills." };
  },
});

export const skillRead = defineTool({
  name: "skill_read",
  kind: "read",
  isReadOnly: true,
  description:
    "Reads a skill's instructions, or another of its text files. Follow the instructions as far as they fit the user's task.",
  fields: {
    name: skillName(),
    resource: optional(text(`A path inside the skill; ${SKILL_MANIFEST} unless given.`)),
    offset: optional(count("Where to go on in a long file.")),
  },
  title: ({ name }, translate) =>
    translate("skillRead", { name: name.replace(/^(?:personal|workspace|assigned):/, "") }),
  async run({ name, resource, offset }, context) {
    const { session, locale } = context.turn;
    // Built-in skills are tried first and by their exact name, so one of them wins over a host
    // skill with the same bare name. Their instructions are returned whole: resource and offset
    // have no effect here.
    const builtin = readableSkills(session).find((each) => each.name === name);
    if (builtin) return { text: builtin.instructions, shown: builtin.describe(locale) };
    const skill = requireEnabled(await findHostSkill(context, name));
    // With || an empty resource means the manifest too, as if it hadn't been given.
    return {
      text: await readHostSkill(context, skill, resource || SKILL_MANIFEST, offset),
      shown: resource || skill.description,
    };
  },
});

const materializationSchema = z.lazy(() =>
  z.object({
    rootPath: z.string(),
    workDirectory: z.string(),
    files: z.optional(z.array(z.object({ path: z.string() }))),
  }),
);

/**
 * Being marked read-only keeps it available in mode PLAN, where toolsFor drops the tools that
 * aren't.
 */
export const skillMaterialize = defineTool({
  name: "skill_materialize",
  kind: "other",
  isReadOnly: true,
  description:
    "Puts a personal skill's files on disk for this conversation, so that you can run its scripts and use its assets.",
  fields: { name: skillName() },
  title: ({ name }, translate) => translate("skillMaterialize", { name: name.replace(/^personal:/, "") }),
  async run({ name }, context) {
    const { id, version } = requireEnabled(await findHostSkill(context, name, "personal"));
    // Ties the files to the version just found, as the id alone would not.
    const params = { skillId: id, expectedVersion: version };
    const {
      rootPath,
      workDirectory,
      files = [],
    } = await callHost(context, CORVANE_MATERIALIZE_PERSONAL_SKILL_METHOD, params, materializationSchema);
    // The host may leave out files; the list is then empty and the answer still names both
    // folders.
    const paths = pathsForAgents(files.map(({ path }) => path)).join("\n");
    return {
      text: `Skill folder (read-only): ${rootPath}\nFolder for temporary files: ${workDirectory}\nResults belong in the working folder.\n\n${paths}`,
      shown: paths,
    };
  },
});
