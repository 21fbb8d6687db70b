import * as z from "zod/mini";
import { MAX_AGENT_PROMPT_LENGTH } from "../../agents/limits.ts";
import type { EmployeeMemoryOverview, MemoryConsolidationResult } from "../../agents/memory.ts";
import {
  memoryCorrectionSchema,
  memoryPolicySchema,
  memoryReason,
  memorySnapshotSchema,
} from "../../agents/schemas.ts";
import { boundedString, integer, line, list, normalizedUuid, timestamp } from "../../validation/schemas.ts";
import { body, entityTag, operation } from "../operation.ts";
import { EMPLOYEE, worker, workspace, WORKSPACE } from "./agents.ts";

const MEMORY = `${WORKSPACE}/employee-memories/{memoryId}` as const;
const memory = [...workspace, "memoryId", entityTag] as const;
const reasonBody = body(z.lazy(() => z.object({ reason: memoryReason })));
const MAX_TURN_BYTES = 4 * 1024 * 1024;

const turnFields = () => ({
  sourceSessionId: line(200),
  sourceSequence: integer(1),
  /** Its writer has read these words and who gets them, and has agreed. Nothing is kept of others. */
  isShared: z.optional(z.boolean()),
  text: boundedString(MAX_AGENT_PROMPT_LENGTH),
  occurredAt: timestamp,
});

export type ConversationTurn = z.infer<z.ZodMiniObject<ReturnType<typeof turnFields>>>;

/** A turn yields its candidates once, however often it is submitted. */
export const employeeMemoryOperations = {
  getDigitalEmployeeMemoryV1: operation(
    `GET ${EMPLOYEE}/memory`,
    ...worker,
  ).returns<EmployeeMemoryOverview>(),
  proposeDigitalEmployeeConversationMemoryV1: operation(
    `POST ${WORKSPACE}/employee-memories:propose`,
    ...workspace,
    body(z.lazy(() => z.object({ ...turnFields(), employeeIds: list(normalizedUuid, 100) }))),
  ).maxBody(MAX_TURN_BYTES),
  consolidateDigitalEmployeeInfiniteMemoryTurnV1: operation(
    `POST ${EMPLOYEE}/memory:consolidate`,
    ...worker,
    body(z.lazy(() => z.object({ ...turnFields(), executionAttemptIds: list(normalizedUuid, 100, 1) }))),
  )
    .maxBody(MAX_TURN_BYTES)
    .returns<MemoryConsolidationResult>(),
  promoteDigitalEmployeeMemoryCandidateV1: operation(`POST ${MEMORY}:promote`, ...memory),
  correctAndPromoteDigitalEmployeeMemoryCandidateV1: operation(
    `POST ${MEMORY}:correct-and-promote`,
    ...memory,
    body(memoryCorrectionSchema),
  ),
  rejectDigitalEmployeeMemoryCandidateV1: operation(`POST ${MEMORY}:reject`, ...memory, reasonBody),
  invalidateDigitalEmployeeMemoryV1: operation(`POST ${MEMORY}:invalidate`, ...memory, reasonBody),
  updateDigitalEmployeeMemorySnapshotV1: operation(
    `PUT ${EMPLOYEE}/memory/snapshot`,
    ...worker,
    entityTag,
    body(memorySnapshotSchema),
  ),
  updateDigitalEmployeeMemoryPolicyV1: operation(
    `PUT ${EMPLOYEE}/memory/policy`,
    ...worker,
    entityTag,
    body(memoryPolicySchema),
  ),
};
