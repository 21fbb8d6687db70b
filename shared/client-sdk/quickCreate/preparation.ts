/*
 * Checks a response that tells what an item's agents wait for, handing the development input and
 * the location override to their own parsers.
 */
import * as z from "zod/mini";
import { workActorSchema } from "../controlPlane/operations/workItems.ts";
import { parse } from "../validation/parse.ts";
import { count, parsedBy, sha256Hex, uuid } from "../validation/schemas.ts";
import { parseWorkExecutionLocationOverride } from "../workItems/vocabulary.ts";
import { parseWorkDevelopmentInput } from "./development.ts";
import type { WorkExecutionPreparation } from "./records.ts";

/**
 * The anchors make the whole key count, so an empty one, or one with a space in it, fails.
 */
export const CREATION_KEY_PATTERN = /^[A-Za-z0-9._:-]{1,128}$/;

const pendingSchema = z.lazy(() =>
  z.object({
    creationKey: z.string().check(z.regex(CREATION_KEY_PATTERN)),
    assignee: workActorSchema,
    assigneeName: z.string(),
    conversationExecution: z.boolean(),
    executionLocationOverride: z.optional(parsedBy(parseWorkExecutionLocationOverride)),
    canFinalize: z.boolean(),
  }),
);

/**
 * Entries of `unstarted` obey the same rules as `pending`, and a single bad entry fails the whole
 * response.
 */
const preparationSchema = z.lazy(() =>
  z.object({
    workItemId: uuid,
    expectedVersion: count,
    attachmentGenerationDigest: sha256Hex,
    development: z.optional(parsedBy(parseWorkDevelopmentInput)),
    pending: z.optional(pendingSchema),
    unstarted: z.optional(z.array(pendingSchema)),
  }),
);

export const parseWorkExecutionPreparation = (value: unknown): WorkExecutionPreparation =>
  parse(preparationSchema, value, "WORK_EXECUTION_PREPARATION_RESPONSE_INVALID");
