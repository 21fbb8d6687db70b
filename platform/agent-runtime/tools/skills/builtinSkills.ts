/*
 * Joins the catalog of built-in skills with their instruction texts into one list, then narrows
 * that list by a session's settings. callableSkills gives the widest choice; automaticSkills takes
 * the disabled ones out of it, and readableSkills adds back those whose skill_read call the
 * conversation has on record. invokedSkills starts from the callable ones again and looks for
 * their slash commands in a message. The functions keep no state of their own, so changed settings
 * count from the next call.
 */
import { BUILTIN_SKILL_CATALOG, type BuiltinSkillName } from "@corvane/client-sdk/skills/builtinSkills.ts";
import { calledCommand } from "@corvane/client-sdk/text/wordEdges.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { formatMessage } from "@corvane/localization/messageFormat.ts";
import { builtinSkillMessages } from "@corvane/localization/messages/builtinSkills.ts";
import type { Session } from "../../sessions/session.ts";
import type { Settings } from "../../sessions/settings.ts";

/**
 * The key type makes a catalog name without a text here a compile error. The texts mention the
 * tools run_script and update_plan by name, so a renamed tool has to be changed here, too.
 */
const INSTRUCTIONS: Readonly<Record<BuiltinSkillName, string>> = {
  "data-analysis": `1. Inspect the data first: columns, types, units, row count, period, missing values and duplicates.
2. State the question that the analysis answers. Ask the user only if the data allows very different ones.
3. Compute every figure with run_script, never in your head, and say in the report how.
4. Never change the source files. Record every row that you exclude, and why.
5. Cross-check the totals in a second way.
6. Write a Markdown report: conclusions first, then the figures as tables with units, then method and limits. Do not present correlation as cause.`,
  "meeting-minutes": `1. Read all of the notes or the transcript before you write.
2. Write a Markdown file named after the meeting's date and topic, with: date and attendees; a summary of at most five sentences; decisions; action items as a table of task, owner and due date; open questions.
3. Keep decisions apart from proposals. Where a later statement overrides an earlier one, record the later.
4. Never invent an owner, a date or a figure: mark what the source leaves open as to be confirmed.
5. Keep names, amounts and terms exactly as in the source, and leave out small talk.`,
  "organize-files": `1. List the folder with its subfolders, and open the files whose names do not tell what they are.
2. Follow the scheme that the folder already has. Otherwise choose a flat one by project, type or date, and show it with update_plan.
3. Move and rename without overwriting: on a name clash keep both files. Leave hidden files, repositories and files that others refer to by path where they are.
4. Delete nothing. Report duplicates, verified by content, for the user to decide.
5. Write a Markdown table of every old and new path, so that each move can be undone, and check that the number of files is unchanged.`,
};

export interface Skill {
  readonly name: string;
  /**
   * Takes the locale with each call, because the list is built once, when the module loads, before
   * a session's language is known.
   */
  describe(locale: Locale): string;
  readonly instructions: string;
}

export const BUILTIN_SKILLS: readonly Skill[] = BUILTIN_SKILL_CATALOG.map(
  ({ runtimeName, descriptionKey }) => ({
    name: runtimeName,
    describe: (locale) => formatMessage(builtinSkillMessages[descriptionKey], locale),
    instructions: INSTRUCTIONS[runtimeName],
  }),
);

/**
 * Names in the settings that match no built-in skill drop out silently, and the catalog's order is
 * kept. With data-analysis and meeting-minutes callable and the latter disabled, automaticSkills
 * gives data-analysis alone; once the conversation's skills hold the exact string that callFor
 * makes for meeting-minutes, readableSkills gives both.
 */
const callableSkills = ({ callableSkills: names }: Settings): Skill[] =>
  BUILTIN_SKILLS.filter(({ name }) => names.includes(name));

/** The skills that the model may choose by itself. */
export const automaticSkills = (settings: Settings): Skill[] =>
  callableSkills(settings).filter(({ name }) => !settings.disabledSkills.includes(name));

/** The call that reads one of them again. */
export const callFor = (name: string): string => `skill_read ${JSON.stringify({ name })}`;

/** Whoever has chosen one goes on with it, also once its text has given way to a summary. */
export const readableSkills = ({ settings, conversation }: Session): Skill[] => [
  ...automaticSkills(settings),
  ...callableSkills(settings).filter(({ name }) => conversation.skills.includes(callFor(name))),
];

/** The skills that a message names as slash commands. A workspace disables only their automatic use. */
export function invokedSkills(settings: Settings, message: string): Skill[] {
  // The name is turned into the source of a pattern, which the i flag lets match in either case.
  // Without a g flag, test keeps no position from one message to the next.
  return callableSkills(settings).filter(({ name }) => new RegExp(calledCommand(name), "iu").test(message));
}
