/*
 * Describes the HTTP operations on squads: their settings, members, lifecycle and the generation
 * of a leader. The path prefix and name tuple of the workspace come from the agents' operations,
 * and squad paths build on them. Body schemas also yield the exported types, so that callers and
 * checks agree. Operations on an existing squad mostly carry its entity tag, including those that
 * change a member, because members count towards the squad's version.
 */
import * as z from "zod/mini";
import type { DirectoryQuery } from "../../agents/directory.ts";
import { WORKER_VISIBILITIES, type AgentRecord } from "../../agents/workers.ts";
import {
  LEADER_GENERATION_MODES,
  MAX_SQUAD_MEMBERS,
  SQUAD_MEMBER_ROLES,
  SQUAD_MEMBER_STATUSES,
  SQUAD_TEXT_LIMITS as LIMITS,
  type Squad,
  type SquadCandidate,
  type SquadDirectoryPage,
  type SquadLeaderProposal,
  type SquadMemberDetail,
} from "../../squads/records.ts";
import { list, normalizedUuid, trimmed } from "../../validation/schemas.ts";
import { squadRoutingStrategies } from "../../workbench/squads.ts";
import { body, entityTag, operation, query } from "../operation.ts";
import { WORKSPACE, workspace } from "./agents.ts";

/**
 * Also the stem of the command :generate-leader, which belongs to the collection since no squad
 * need exist yet.
 */
const SQUADS = `${WORKSPACE}/squads` as const;
const SQUAD = `${SQUADS}/{squadId}` as const;
/**
 * The names follow the placeholders of SQUAD; member operations add workerId or actorId after
 * them.
 */
const squad = [...workspace, "squadId"] as const;

/**
 * Two minutes, for the one operation here that generates a proposal.
 */
const LEADER_GENERATION_TIMEOUT_MS = 120_000;

/**
 * Creating and updating share this schema, so even a PATCH must send every required field, not
 * just the changed ones.
 */
const settingsSchema = z.lazy(() =>
  z.object({
    name: trimmed(LIMITS.name),
    description: trimmed(LIMITS.description, false),
    instructions: trimmed(LIMITS.instructions, false),
    leaderId: normalizedUuid,
    routingStrategy: z.enum(squadRoutingStrategies),
    visibility: z.enum(WORKER_VISIBILITIES),
    organizationId: z.optional(normalizedUuid),
    clearOrganization: z.optional(z.boolean()),
    avatarObjectId: z.optional(normalizedUuid),
  }),
);

/**
 * A missing responsibility takes the default instead of failing. Leaving it out therefore doesn't
 * ask to keep the earlier text.
 */
const membershipFields = () => ({
  status: z.enum(SQUAD_MEMBER_STATUSES),
  responsibility: z._default(trimmed(LIMITS.responsibility, false), ""),
});

const memberSchema = z.lazy(() => z.object({ ...membershipFields(), role: z.enum(SQUAD_MEMBER_ROLES) }));
/**
 * Has no role: a role in the input is dropped, as z.object strips unknown keys.
 */
const humanMemberSchema = z.lazy(() => z.object(membershipFields()));

/**
 * Names no leader and no squad, as the result is only a proposal. Provider and model must both be
 * given.
 */
const generationSchema = z.lazy(() =>
  z.object({
    mode: z.enum(LEADER_GENERATION_MODES),
    requirement: trimmed(LIMITS.instructions, false),
    memberIds: list(normalizedUuid, MAX_SQUAD_MEMBERS),
    locale: trimmed(32),
    provider: trimmed(80),
    modelId: trimmed(200),
  }),
);

export type SquadSettings = z.infer<typeof settingsSchema>;
/**
 * The type after parsing, in which the default has been applied: responsibility is a required
 * string here.
 */
export type SquadMemberChange = z.infer<typeof memberSchema>;
/**
 * As with workers, responsibility is required in this type although the input may omit it.
 */
export type SquadHumanMemberChange = z.infer<typeof humanMemberSchema>;
export type LeaderGeneration = z.infer<typeof generationSchema>;

/** Every write raises the squad's version by exactly one. Saving its permissions does not. */
export const squadOperations = {
  /** The active ones that the caller may see, by name. */
  listSquadsV1: operation(`GET ${SQUADS}`, ...workspace).returns<readonly Squad[]>(),
  querySquadDirectoryV1: operation(
    `GET ${WORKSPACE}/squad-directory`,
    ...workspace,
    query<DirectoryQuery>(),
  ).returns<SquadDirectoryPage>(),
  listSquadCandidatesV1: operation(`GET ${WORKSPACE}/squad-candidates`, ...workspace).returns<
    readonly SquadCandidate[]
  >(),
  getSquadV1: operation(`GET ${SQUAD}`, ...squad).returns<Squad>(),
  createSquadV1: operation(`POST ${SQUADS}`, ...workspace, body(settingsSchema))
    .creates()
    .returns<Squad>(),
  /** A new leader joins the squad, and the old one stays as a member. */
  updateSquadV1: operation(`PATCH ${SQUAD}`, ...squad, entityTag, body(settingsSchema)).returns<Squad>(),
  archiveSquadV1: operation(`POST ${SQUAD}:archive`, ...squad, entityTag),
  restoreSquadV1: operation(`POST ${SQUAD}:restore`, ...squad, entityTag),
  deleteSquadV1: operation(`DELETE ${SQUAD}`, ...squad, entityTag),

  getSquadMemberV1: operation(
    `GET ${SQUAD}/members/{workerId}`,
    ...squad,
    "workerId",
    entityTag,
  ).returns<SquadMemberDetail>(),
  /** Responds with the picture's bytes, so the host fetches it without this client. */
  getSquadMemberAvatarV1: operation(
    `GET ${WORKSPACE}/files/squad-member-avatar/{squadId}/{workerId}`,
    ...squad,
    "workerId",
  ).returns<never>(),
  setSquadMemberV1: operation(
    `PUT ${SQUAD}/members/{workerId}`,
    ...squad,
    "workerId",
    entityTag,
    body(memberSchema),
  ),
  setSquadHumanMemberV1: operation(
    `PUT ${SQUAD}/human-members/{actorId}`,
    ...squad,
    "actorId",
    entityTag,
    body(humanMemberSchema),
  ),
  generateSquadLeaderV1: operation(`POST ${SQUADS}:generate-leader`, ...workspace, body(generationSchema))
    .timeout(LEADER_GENERATION_TIMEOUT_MS)
    .returns<SquadLeaderProposal>(),

  /** An active member, for those who may use the squad. The tag is the squad's. */
  getWorkbenchSquadMemberV1: operation(
    `GET ${SQUAD}/workbench-members/{workerId}`,
    ...squad,
    "workerId",
    entityTag,
  ).returns<AgentRecord>(),
  /** Leaves the version alone. */
  recordSquadConversationUseV1: operation(`POST ${SQUAD}/conversation-uses`, ...squad, entityTag),
};
