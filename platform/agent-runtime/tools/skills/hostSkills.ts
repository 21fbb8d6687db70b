import * as z from "zod/mini";
import { otherSkillFiles, SKILL_MANIFEST } from "@corvane/client-sdk/skills/files.ts";
import {
  MAX_LISTED_SKILLS,
  CORVANE_LIST_PERSONAL_SKILLS_METHOD,
  CORVANE_LIST_WORKSPACE_SKILLS_METHOD,
  CORVANE_READ_ASSIGNED_SKILL_METHOD,
  CORVANE_READ_PERSONAL_SKILL_METHOD,
  CORVANE_READ_WORKSPACE_SKILL_METHOD,
  workbenchSkillChunkSchema,
  workbenchSkillSummarySchema,
  type WorkbenchSkillSummary,
} from "@corvane/client-sdk/skills/workbenchSkills.ts";
import { calledCommand } from "@corvane/client-sdk/text/wordEdges.ts";
import { LIBRARY_SKILL_COMMAND, type Prompt } from "../../sessions/prompt.ts";
import type { Session } from "../../sessions/session.ts";
import type { Turn } from "../../sessions/turn.ts";
import { callHost, HostFailure, type HostContext } from "../callHost.ts";
import { ToolFailure, type ToolContext } from "../tool.ts";

/** The user's and the workspace's skills. They are fetched when a tool needs them, never when a session starts. */

export type HostSkill = Omit<WorkbenchSkillSummary, "layer"> & { readonly layer: keyof typeof READ_METHODS };

const READ_WINDOW_CHARS = 40_000;

export const SKILL_LIBRARIES = [
  { layer: "personal", capability: "personalSkillLibrary", method: CORVANE_LIST_PERSONAL_SKILLS_METHOD },
  { layer: "workspace", capability: "workspaceSkillLibrary", method: CORVANE_LIST_WORKSPACE_SKILLS_METHOD },
] as const;
type Library = (typeof SKILL_LIBRARIES)[number];

const READ_METHODS = {
  personal: CORVANE_READ_PERSONAL_SKILL_METHOD,
  workspace: CORVANE_READ_WORKSPACE_SKILL_METHOD,
  assigned: CORVANE_READ_ASSIGNED_SKILL_METHOD,
} as const;

const listSchema = z.lazy(() => z.object({ skills: z.array(workbenchSkillSummarySchema) }));

/** As the user's slash command has it. */
export const qualifiedName = ({ layer, name }: HostSkill): string => `${layer}:${name}`;

/** So that the model doesn't tell the user that a skill beyond the end of a list doesn't exist. */
export const cutOffNotes = (skills: readonly HostSkill[]): string[] =>
  SKILL_LIBRARIES.filter(
    ({ layer }) => skills.filter((skill) => skill.layer === layer).length >= MAX_LISTED_SKILLS,
  ).map(
    ({ layer }) =>
      `[Only the first ${MAX_LISTED_SKILLS} ${layer} skills by name can be used; there may be more.]`,
  );

/** Those that the session has. */
export const librariesOf = (session: Session) =>
  SKILL_LIBRARIES.filter(({ capability }) => session.hasCapability(capability));

const requestList = async (
  context: HostContext,
  { method }: Library,
  isUrgent = false,
): Promise<HostSkill[]> => (await callHost(context, method, { isUrgent }, listSchema)).skills;

/** The host keeps the user's own skills out of a conversation that others read. An urgent list may be an earlier one. */
export const listLibrary = (
  context: HostContext,
  library: Library,
  isUrgent?: boolean,
): Promise<HostSkill[]> =>
  requestList(context, library, isUrgent).catch((failure: unknown) => {
    if (failure instanceof HostFailure && failure.code === "TOOL_OTHERS_READ") return [];
    throw failure;
  });

export const assignedSkills = ({ role }: Session): HostSkill[] | undefined =>
  role && (role.delegate.skills ?? []).map((skill) => ({ ...skill, layer: "assigned" }));

/** Whether the user's message names a skill of a library, as "/personal:NAME". */
export const choosesSkill = ({ userText }: Prompt): boolean => LIBRARY_SKILL_COMMAND.test(userText);

const chosenOf = (skills: readonly HostSkill[], { userText }: Prompt): HostSkill[] =>
  skills.filter((skill) => new RegExp(calledCommand(qualifiedName(skill)), "iu").test(userText));

/** Personal skills come first. A sub-agent has only those assigned to it, and what the user has chosen for its task. */
export async function listHostSkills(context: ToolContext, only?: HostSkill["layer"]): Promise<HostSkill[]> {
  const { session, prompt } = context.turn;
  const assigned = assignedSkills(session);
  if (assigned && !choosesSkill(prompt)) return assigned;
  const libraries = librariesOf(assigned ? session.root : session).filter(
    ({ layer }) => (only ?? layer) === layer,
  );
  const list = only ? requestList : listLibrary;
  const skills = (await Promise.all(libraries.map((library) => list(context, library)))).flat();
  return assigned ? [...assigned, ...chosenOf(skills, prompt)] : skills;
}

/** By its name, with or without the layer. */
export async function findHostSkill(
  context: ToolContext,
  given: string,
  only?: HostSkill["layer"],
): Promise<HostSkill> {
  const wanted = given.trim().replace(/^\//, "").toLowerCase();
  const skills = await listHostSkills(context, only);
  const found = skills.find((skill) =>
    [qualifiedName(skill), skill.name].some((name) => name.toLowerCase() === wanted),
  );
  if (found) return found;
  // Where they are kept out, the refusal says why.
  if (!only) await listHostSkills(context, "personal");
  const lines = [`There is no skill ${given}. Use skill_list.`, ...cutOffNotes(skills)];
  throw new ToolFailure("TOOL_SKILL_UNAVAILABLE", lines.join("\n"));
}

export function requireEnabled(skill: HostSkill): HostSkill {
  if (skill.enabled !== false) return skill;
  throw new ToolFailure(
    "TOOL_SKILL_UNAVAILABLE",
    `The user has switched off the skill ${skill.name}. Tell them so.`,
  );
}

const MAX_NAMED_FILES = 100;

/** Only what is on disk can be read if it is no text, such as a template of an office program. */
function filesNote(files: readonly string[], layer: HostSkill["layer"], isOnDisk: boolean): string | false {
  const others = otherSkillFiles(files, MAX_NAMED_FILES);
  const binaries =
    layer === "personal"
      ? " (others than texts once skill_materialize has put them on disk)"
      : isOnDisk
        ? ""
        : " (only texts can be read)";
  return (
    others !== "" && `The skill also has these files. Read those that bear on the task${binaries}: ${others}`
  );
}

/** One window of a text file, with what the model needs in order to go on. */
export async function readHostSkill(
  context: HostContext,
  { id, version, layer, newerSource }: HostSkill,
  resource: string,
  offset = 0,
): Promise<string> {
  const params = { skillId: id, expectedVersion: version, resource, offset, maxChars: READ_WINDOW_CHARS };
  const window = await callHost(context, READ_METHODS[layer], params, workbenchSkillChunkSchema);
  const directory = window.cloudSkillDirectory ?? window.localSkillDirectory;
  const notes = [
    window.hasMore && `The file goes on: read it again with offset ${window.nextOffset}.`,
    resource === SKILL_MANIFEST &&
      !window.hasMore &&
      filesNote(window.files ?? [], layer, directory !== undefined),
    resource === SKILL_MANIFEST &&
      newerSource !== undefined &&
      `This is a copy of the workspace's skill ${newerSource}, which has changed since. Read workspace:${newerSource}, too, and tell the user where it matters that the two differ: they can update theirs on the page “Skills”.`,
    directory && `The skill's files are in ${directory}.`,
    window.runtimePreparation,
  ];
  return [window.content, ...notes.filter(Boolean).map((note) => `[${note}]`)].join("\n\n");
}

/** What the message's chosen skills say, for an agent that works in the background and can't read them. */
export async function chosenSkillTexts(turn: Turn, signal: AbortSignal): Promise<string[]> {
  if (!choosesSkill(turn.prompt)) return [];
  const context = { turn, signal };
  const lists = librariesOf(turn.session.root).map((library) => listLibrary(context, library));
  const chosen = chosenOf((await Promise.all(lists)).flat(), turn.prompt);
  const texts = chosen.map((skill) => readHostSkill(context, requireEnabled(skill), SKILL_MANIFEST));
  return (await Promise.all(texts)).map(
    (text, index) =>
      `The user chose the skill ${chosen[index]?.name}. You have no tool that reads it, so here it is. Follow it:\n${text}`,
  );
}
