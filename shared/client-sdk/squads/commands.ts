/*
 * Describes what can be asked of squads and what each request answers, as types alone. One map
 * ties every command's name to its fields; the union of commands is derived from it, and a second
 * map gives the answers of those that return something. Commands on an existing squad carry its id
 * and a version, which creating a squad and the two steps for a generated leader don't ask for.
 */
import type { AgentAvatarInput, AgentMutation } from "../agents/inputs.ts";
import type { OwnedSkillUploadFile } from "../agents/ownedSkills.ts";
import type { PermissionGrant } from "../agents/permissions.ts";
import type { WorkerVisibility } from "../agents/workers.ts";
import type { SquadRoutingStrategy } from "../workbench/squads.ts";
import type { LeaderGenerationMode, SquadLeaderProposal, SquadMember, SquadMemberStatus } from "./records.ts";

export const MAX_SKILL_DRAFTS = 20;

export interface SquadInput {
  readonly name: string;
  readonly description: string;
  readonly instructions: string;
  readonly leaderId: string;
  readonly routingStrategy: SquadRoutingStrategy;
  readonly visibility: WorkerVisibility;
  /** An update without one clears it. */
  readonly organizationId?: string | undefined;
  /** For a new squad only. */
  readonly permissionGrants?: readonly PermissionGrant[] | undefined;
  readonly avatar?: AgentAvatarInput | undefined;
}

export interface SquadSkillDraft {
  readonly name: string;
  readonly description: string;
  readonly files: readonly OwnedSkillUploadFile[];
}

export interface LeaderGenerationRequest {
  readonly mode: LeaderGenerationMode;
  readonly requirement: string;
  readonly memberIds: readonly string[];
  readonly provider: string;
  readonly modelId: string;
}

interface SquadVersion {
  readonly squadId: string;
  readonly version: number;
}

interface Membership extends SquadVersion {
  readonly status: SquadMemberStatus;
  readonly responsibility: string;
}

/** Each command's fields besides its `type`. */
export interface SquadCommands {
  CREATE: {
    readonly input: SquadInput;
    readonly memberIds: readonly string[];
    readonly humanMemberIds: readonly string[];
  };
  /**
   * Takes a whole input, not a patch: name, description, instructions and the other required
   * fields must be sent even if only one changes.
   */
  UPDATE: SquadVersion & { readonly input: SquadInput };
  SET_MEMBER: Membership & { readonly agentId: string; readonly role: SquadMember["role"] };
  SET_HUMAN_MEMBER: Membership & { readonly actorId: string };
  CREATE_AGENT: SquadVersion & {
    readonly input: AgentMutation;
    readonly responsibility: string;
    readonly skillDrafts: readonly SquadSkillDraft[];
  };
  ARCHIVE: SquadVersion;
  RESTORE: SquadVersion;
  DELETE: SquadVersion;
  GENERATE_LEADER: LeaderGenerationRequest & { readonly locale: string };
  /**
   * Takes the fields of a proposal, the type that GENERATE_LEADER answers with, at the command's
   * top level.
   */
  CREATE_GENERATED_LEADER: SquadLeaderProposal & { readonly model: string; readonly organizationId?: string };
}

export type SquadCommandType = keyof SquadCommands;

/**
 * Builds one member per name and joins them, so checking `type` narrows to that command's own
 * fields. `SquadCommand<"ARCHIVE">` has just `type`, `squadId` and `version`.
 */
export type SquadCommand<Type extends SquadCommandType = SquadCommandType> = {
  [Each in Type]: { readonly type: Each } & SquadCommands[Each];
}[Type];

/**
 * A command that is to answer something needs an entry here under the same key; without one its
 * result is void.
 */
interface Results {
  CREATE: string;
  /**
   * The agent's id comes even when `skillUploadFailed` is true.
   */
  CREATE_AGENT: { readonly agentId: string; readonly skillUploadFailed: boolean };
  GENERATE_LEADER: { readonly ok: true; readonly leader: SquadLeaderProposal };
  CREATE_GENERATED_LEADER: { readonly ok: true; readonly agent: Readonly<Record<"id" | "name", string>> };
}

/**
 * Resolved separately for each name in a union: "CREATE" gives string, "DELETE" void, and both
 * together `string | void`.
 */
export type SquadCommandResult<Type extends SquadCommandType = SquadCommandType> = Type extends keyof Results
  ? Results[Type]
  : void;
