/*
 * Declares how a work item is created, how the preparation of its execution is read and how that
 * execution is finalized. Creating and finalizing share the fields that describe a start, so both
 * accept the same location override, development input, orchestration input and origin assertion.
 * The creation key is a header when creating but a checked body field when finalizing.
 */
import * as z from "zod/mini";
import { parseWorkDevelopmentInput } from "../../quickCreate/development.ts";
import { CREATION_KEY_PATTERN } from "../../quickCreate/preparation.ts";
import type { WorkExecutionPreparation } from "../../quickCreate/records.ts";
import { originAssertionSchema } from "../../runtimeIdentity/records.ts";
import { TEXT_KINDS } from "../../text/textKind.ts";
import { count, identifier, multiline, parsedBy, sha256Hex } from "../../validation/schemas.ts";
import type { WorkItemDetail } from "../../workItems/records.ts";
import { MAX_WORK_TITLE, parseWorkExecutionLocationOverride } from "../../workItems/vocabulary.ts";
import { body, boundOperation, header } from "../operation.ts";
import { workActorSchema, workItemFields } from "./workItems.ts";

/**
 * A function called inside z.lazy, so these schemas are built on first use and not while modules
 * load. When orchestrationEntryInput is sent, all four of its members are required, and a number
 * among the values of fields fails.
 */
const startFields = () => ({
  executionLocationOverride: z.optional(parsedBy(parseWorkExecutionLocationOverride)),
  development: z.optional(parsedBy(parseWorkDevelopmentInput)),
  orchestrationEntryInput: z.optional(
    z.object({
      orchestrationId: z.string(),
      snapshotId: z.string(),
      input: z.string(),
      fields: z.record(z.string(), z.string()),
    }),
  ),
  originAssertion: z.optional(originAssertionSchema),
});

/**
 * The title has to come after the spread: workItemFields makes it optional, and the later key
 * wins. Moved above the spread, a create request without a title would pass.
 */
const createSchema = z.lazy(() =>
  z.object({
    ...workItemFields(),
    ...startFields(),
    title: multiline(MAX_WORK_TITLE, 1),
    originType: z.optional(identifier),
    originId: z.optional(identifier),
    descriptionKind: z.optional(z.enum(TEXT_KINDS)),
    conversationExecution: z.optional(z.boolean()),
    deferredExecution: z.optional(
      z.object({ assignee: workActorSchema, conversationExecution: z.boolean() }),
    ),
  }),
);

/**
 * The assignee and conversationExecution are required here, while a create request needs the pair
 * only inside deferredExecution.
 */
const finalizeSchema = z.lazy(() =>
  z.object({
    ...startFields(),
    creationKey: z.string().check(z.regex(CREATION_KEY_PATTERN)),
    expectedVersion: count,
    assignee: workActorSchema,
    conversationExecution: z.boolean(),
    attachmentGenerationDigest: z.optional(sha256Hex),
  }),
);

export type WorkItemCreateRequest = z.infer<typeof createSchema>;
export type WorkItemFinalizeRequest = z.infer<typeof finalizeSchema>;

/**
 * The digest is a plain string here, although the request may leave its own out.
 */
export interface WorkItemFinalization {
  readonly workItemId: string;
  readonly executionEntryFactId: string;
  readonly attachmentGenerationDigest: string;
}

/**
 * Ends without a slash because both uses append directly to the last segment: "-preparation" gives
 * ".../execution-preparation" and ":finalize" gives ".../execution:finalize".
 */
const EXECUTION = "/v1/work-items/{workItemId}/execution";

export const workItemCreationOperations = {
  /** A retry with the same key gets the first item. Unlike "Idempotency-Key", it may bring a new assertion. */
  createWorkItem: boundOperation(
    "POST /v1/work-items",
    body(createSchema),
    header<string | undefined>("Creation-Key"),
  ).returns<WorkItemDetail>(),
  getWorkItemExecutionPreparationV1: boundOperation(
    `GET ${EXECUTION}-preparation`,
    "workItemId",
  ).returns<WorkExecutionPreparation>(),
  /** Repeating it returns the first result and starts nothing. */
  finalizeWorkItemExecutionV1: boundOperation(
    `POST ${EXECUTION}:finalize`,
    "workItemId",
    body(finalizeSchema),
  ).returns<WorkItemFinalization>(),
};
