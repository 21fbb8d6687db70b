/*
 * Reads a task's participants into one uniform list and tells which output fields a task or a
 * member profile has. The two parts meet in `member_id`: whether a task has that output depends on
 * the list after it has been normalized.
 */
import {
  hasOnlyKeys,
  isOneOf,
  isRecord,
  isString,
  isUuidShaped,
  type ValueRecord,
} from "../../validation/values.ts";

export const PARTICIPANT_TYPES = ["MEMBER", "AGENT", "DIGITAL_EMPLOYEE", "SQUAD"] as const;

export interface TaskParticipant {
  readonly type: (typeof PARTICIPANT_TYPES)[number];
  readonly id: string;
}

/** A bare text is a member's id. Undefined when one of them is none, or when there are none at all. */
export function normalizeTaskParticipants(value: unknown): TaskParticipant[] | undefined {
  if (!Array.isArray(value) || value.length === 0) return undefined;
  // The map drops repeats and keeps the order in which participants first appear.
  const participants = new Map<string, TaskParticipant>();
  for (const element of value as readonly unknown[]) {
    const given = isString(element) ? { type: "MEMBER", id: element } : element;
    // One bad element refuses the whole list, so that a caller doesn't go on with part of it. An
    // extra key is enough.
    if (!isRecord(given) || !hasOnlyKeys(given, ["type", "id"])) return undefined;
    const { type, id } = given;
    if (!isOneOf(type, PARTICIPANT_TYPES) || !isUuidShaped(id)) return undefined;
    // Ids are lowered before they are compared; otherwise two spellings of one id would pass as
    // two participants.
    const participant = { type, id: id.toLowerCase() };
    const key = `${type}:${participant.id}`;
    if (!participants.has(key)) participants.set(key, participant);
  }
  return [...participants.values()];
}

const APPROVAL_FIELDS = ["approved", "rejected", "decision", "comment", "approval_rule", "approval_results"];

/** Whether a task with this configuration has the output. */
export function taskOutputFieldAvailable(field: string, configuration: ValueRecord): boolean {
  // Fields that no rule below mentions count as available.
  const { task_kind: kind, assignee_mode: mode } = configuration;
  if (APPROVAL_FIELDS.includes(field)) return kind === "APPROVAL";
  const hasParticipants = mode === "PARTICIPANTS" || mode === "PARTICIPANTS_VARIABLE";
  if (field === "participants") return hasParticipants;
  if (field !== "member_id" || !hasParticipants) return true;
  // A list that comes from a variable isn't known here, so it is treated as empty and gives no
  // `member_id`. One member listed twice still counts as one, since repeats are gone by now.
  const [only, ...others] =
    (mode === "PARTICIPANTS" && normalizeTaskParticipants(configuration["participants"])) || [];
  return only?.type === "MEMBER" && others.length === 0;
}

/**
 * Organization and supervisor are there unless switched off with `false`; the avatar has to be
 * switched on with `true`. Dotted names stand beside their parent, so both can be picked.
 */
export const memberProfileOutputFields = (configuration: ValueRecord): string[] => [
  "actorId",
  "displayName",
  "status",
  "employeeNumber",
  ...(configuration["returnOrganization"] === false
    ? []
    : ["organization", "organization.id", "organization.name"]),
  ...(configuration["returnSupervisor"] === false
    ? []
    : ["directSupervisor", "directSupervisor.actorId", "directSupervisor.displayName"]),
  ...(configuration["returnAvatar"] === true ? ["avatar", "avatar.objectId", "avatar.preset"] : []),
];
