/*
 * Checks untyped squad input and either returns typed values or throws an error code. Each parse
 * function pairs a schema with a general code, and withCode gives single fields a more telling
 * one. The schemas are lazy, so each is built when it is first used.
 */
import { WORKER_VISIBILITIES } from "@corvane/client-sdk/agents/workers.ts";
import {
  MAX_SQUAD_MEMBERS,
  normalizeSquadRoutingStrategy,
  SQUAD_MEMBER_STATUSES,
  SQUAD_TEXT_LIMITS as LIMITS,
} from "@corvane/client-sdk/squads/records.ts";
import { parse, withCode } from "@corvane/client-sdk/validation/parse.ts";
import {
  boundedString,
  emptyAsAbsent,
  filled,
  list,
  trimmed,
  uuid,
  withFallback,
} from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";

export const ID_INVALID = "DESKTOP_SQUAD_ID_INVALID";
const TEXT_INVALID = "DESKTOP_SQUAD_TEXT_INVALID";

export const requireId = (value: unknown): string => parse(uuid, value, ID_INVALID);

/** Without repeats, and in lower case like the ids that the control plane stores. */
export function requireIds(value: unknown): string[] {
  // The limit counts entries before repeats are dropped, so 201 copies of one id are refused.
  // Entries stay unknown here, so that a malformed one fails below with ID_INVALID instead.
  const ids = parse(list(z.unknown(), MAX_SQUAD_MEMBERS), value, "DESKTOP_SQUAD_MEMBERS_INVALID");
  return [...new Set(ids.map((id) => requireId(id).toLowerCase()))];
}

const optionalId = () => withCode(emptyAsAbsent(uuid), ID_INVALID);

const inputSchema = z.lazy(() =>
  z.object({
    name: filled(LIMITS.name),
    description: boundedString(LIMITS.description),
    instructions: boundedString(LIMITS.instructions),
    leaderId: withCode(uuid, ID_INVALID),
    routingStrategy: z.optional(z.unknown()),
    visibility: withCode(z.enum(WORKER_VISIBILITIES), "DESKTOP_SQUAD_VISIBILITY_INVALID"),
    organizationId: z.optional(optionalId()),
  }),
);

export function parseSettings(input: unknown) {
  const settings = parse(inputSchema, input, TEXT_INVALID);
  // The schema lets any strategy through, and its value is settled here. Keys that the schema
  // doesn't declare, such as permissionGrants, are not in the result.
  return { ...settings, routingStrategy: normalizeSquadRoutingStrategy(settings.routingStrategy) };
}

const membershipSchema = z.lazy(() =>
  z.object({
    status: withFallback(z.enum(SQUAD_MEMBER_STATUSES), "ACTIVE"),
    responsibility: trimmed(LIMITS.responsibility, false),
  }),
);

/**
 * z.object drops undeclared keys, so a whole command can go in and only status and responsibility
 * come out.
 */
export const parseMembership = (command: unknown) => parse(membershipSchema, command, TEXT_INVALID);

const generationSchema = z.lazy(() =>
  z.object({
    requirement: trimmed(LIMITS.instructions, false),
    locale: trimmed(32),
    provider: trimmed(80),
    modelId: trimmed(200),
  }),
);

export const parseGeneration = (command: unknown) => parse(generationSchema, command, TEXT_INVALID);

const leaderSchema = z.lazy(() =>
  z.object({
    organizationId: z.optional(optionalId()),
    name: trimmed(LIMITS.name),
    model: trimmed(200),
    description: trimmed(LIMITS.description),
    instructions: trimmed(LIMITS.instructions),
  }),
);

export const parseGeneratedLeader = (command: unknown) => parse(leaderSchema, command, TEXT_INVALID);
