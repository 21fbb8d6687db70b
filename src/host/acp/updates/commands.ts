/*
 * Checks the commands that an agent runtime offers, and builds a command of the same shape from a
 * stored personal skill. Offered commands are read one at a time, so a fault in one is dropped
 * with it, while a fault in the list itself is refused. A personal skill that doesn't qualify
 * gives undefined instead of an error.
 */
import {
  hasControlCharacter,
  isCount,
  isOneOf,
  isRecord,
  isUuid,
  present,
} from "@corvane/client-sdk/validation/values.ts";
import {
  workbenchCommandSources,
  workbenchSkillLayers,
  type AvailableCommand,
} from "@corvane/client-sdk/workbench/agent.ts";
import { readProtocolString, refuse } from "../readers.ts";
import { corvaneExtensions } from "./extensions.ts";
import { given } from "./given.ts";

const INVALID = "WORKBENCH_ACP_COMMANDS_INVALID";
const MAXIMUM_COMMANDS = 200;
/**
 * Allows 1 to 256 characters without spaces; a dot, colon or at sign can't come first.
 */
const NAME = /^[A-Za-z0-9_-][A-Za-z0-9._:@-]{0,255}$/;

/** Skills come in layers, and personal ones from no other. */
function hasItsLayer({ source, skillLayer }: AvailableCommand): boolean {
  // A personal skill must name the personal layer. Of the other sources only "skill" may name a
  // layer, and not that one.
  if (source === "personal-skill") return skillLayer === "personal";
  return skillLayer === undefined || (source === "skill" && skillLayer !== "personal");
}

/**
 * An input without a hint passes undefined on to the reader and is refused, so `input: {}` costs
 * the command. A missing or null input only leaves the hint out.
 */
const readHint = (input: unknown) =>
  readProtocolString(isRecord(input) ? input["hint"] : undefined, 512, INVALID);

function parseCommand(value: unknown): AvailableCommand {
  if (!isRecord(value)) return refuse(INVALID);
  const { name } = value;
  const { source, skillLayer } = corvaneExtensions(value["_meta"]);
  if (typeof name !== "string" || !NAME.test(name)) return refuse(INVALID);
  if (!isOneOf(source, workbenchCommandSources)) return refuse(INVALID);
  if (skillLayer !== undefined && !isOneOf(skillLayer, workbenchSkillLayers)) return refuse(INVALID);
  const description = readProtocolString(value["description"], 2048, INVALID);
  const command = present({
    name,
    description,
    source,
    inputHint: given(value["input"], readHint),
    skillLayer,
  });
  return hasItsLayer(command) ? command : refuse(INVALID);
}

/** Reads the commands that the agent runtime offers; one that can't be read costs only itself. */
export function parseAvailableCommands(value: unknown): readonly AvailableCommand[] {
  if (!Array.isArray(value) || value.length > MAXIMUM_COMMANDS) return refuse(INVALID);
  const commands = new Map<string, AvailableCommand>();
  for (const item of value) {
    try {
      const command = parseCommand(item);
      // The first command of a name wins, and the map keeps the order in which names arrived.
      if (!commands.has(command.name)) commands.set(command.name, command);
    } catch {
      // The others serve as well.
    }
  }
  return [...commands.values()];
}

export interface PersonalSkill {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly version: number;
}

/** The command for a skill of the user's own, if its name can stand in a message. */
export function personalSkillWorkbenchCommand(skill: PersonalSkill): AvailableCommand | undefined {
  const name = skill.name.trim();
  const description = skill.description.trim();
  // The limit applies after trimming. Unlike NAME, this lets inner spaces and letters of any
  // script through.
  const isName = name !== "" && name.length <= 120 && !hasControlCharacter(name);
  if (!isName || description.length > 2048 || !isUuid(skill.id) || !isCount(skill.version)) return undefined;
  return {
    name,
    description,
    source: "personal-skill",
    inputHint: "task",
    skillLayer: "personal",
    invocation: `personal:${name}`,
  };
}
