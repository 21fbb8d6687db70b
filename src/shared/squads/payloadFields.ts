/*
 * Turns an unknown payload into a squad command. The type picks a list of keys, the command must
 * match that list, and only the skill drafts of CREATE_AGENT are then read in depth.
 */
import {
  MAX_SKILL_DRAFTS,
  type SquadCommand,
  type SquadCommands,
  type SquadCommandType,
  type SquadSkillDraft,
} from "@corvane/client-sdk/squads/commands.ts";
import { readAgentSkillFiles } from "../agents/payloadFields.ts";
import { argument, recordReader, text } from "../ipc/fields.ts";
import { assertExactKeys, readField, readRecord, readString, refusePayload } from "../ipc/payload.ts";

const TARGET = ["squadId", "version"] as const;

/**
 * The mapped type demands an entry for each command type and rejects keys foreign to it, but it
 * does not notice a key missing from a list.
 */
const COMMAND_KEYS: { readonly [Type in SquadCommandType]: readonly (keyof SquadCommands[Type])[] } = {
  CREATE: ["input", "memberIds", "humanMemberIds"],
  UPDATE: [...TARGET, "input"],
  SET_MEMBER: [...TARGET, "agentId", "role", "status", "responsibility"],
  SET_HUMAN_MEMBER: [...TARGET, "actorId", "status", "responsibility"],
  CREATE_AGENT: [...TARGET, "input", "responsibility", "skillDrafts"],
  ARCHIVE: TARGET,
  RESTORE: TARGET,
  DELETE: TARGET,
  GENERATE_LEADER: ["mode", "requirement", "memberIds", "locale", "provider", "modelId"],
  CREATE_GENERATED_LEADER: ["name", "description", "instructions", "model"],
};

const readSkillDraft = recordReader(
  text("name"),
  text("description"),
  argument("files", readAgentSkillFiles),
);

function readSquadAgentSkillDrafts(command: unknown): SquadSkillDraft[] {
  const drafts = readField(command, "skillDrafts");
  // An empty list passes, as does one of exactly MAX_SKILL_DRAFTS.
  if (!Array.isArray(drafts) || drafts.length > MAX_SKILL_DRAFTS) refusePayload();
  return drafts.map((draft) => readSkillDraft(draft));
}

/** Checks the keys only; the service checks the values. */
export function readSquadCommand(value: unknown): SquadCommand {
  const command = readRecord(value);
  const type = readString(command, "type");
  // Looks at own keys only, so a type such as "constructor" is refused and not found on the
  // prototype.
  if (!Object.hasOwn(COMMAND_KEYS, type)) refusePayload();
  // The one optional key: it joins the expected keys only when it has a value.
  const hasOrganization = type === "CREATE_GENERATED_LEADER" && command["organizationId"] !== undefined;
  assertExactKeys(command, [
    "type",
    ...COMMAND_KEYS[type as SquadCommandType],
    ...(hasOrganization ? ["organizationId"] : []),
  ]);
  // The drafts are replaced in a copy; other commands go on as the object that was read.
  const read =
    type === "CREATE_AGENT" ? { ...command, skillDrafts: readSquadAgentSkillDrafts(command) } : command;
  return read as unknown as SquadCommand;
}
