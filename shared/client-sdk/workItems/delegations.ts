import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { count, list, timestamp, uuid } from "../validation/schemas.ts";

const INVALID = "WORK_DELEGATION_RESPONSE_INVALID";

/** "SUBMITTED" waits for a person to accept the result or to send it back. */
export const DELEGATION_STATUSES = ["RUNNING", "SUBMITTED", "FAILED", "ACCEPTED", "CANCELLED"] as const;

const delegationSchema = z.lazy(() =>
  z.object({
    id: uuid,
    workItemId: uuid,
    /** The child item in which the work is done; without one it is done in the item itself. */
    childWorkItemId: z.optional(uuid),
    planId: z.optional(uuid),
    delegateId: uuid,
    delegateName: z.string(),
    delegateType: z.enum(["AGENT", "DIGITAL_EMPLOYEE"]),
    task: z.string(),
    status: z.enum(DELEGATION_STATUSES),
    /** The latest execution. */
    attemptId: uuid,
    resultSummary: z.optional(z.string()),
    /** The delivered files, for `parseDelegationArtifacts`. */
    delivery: z.optional(z.string()),
    /** Why it was accepted or cancelled, or what it was sent back for. */
    reason: z.optional(z.string()),
    reworkCount: count,
    allowedActions: list(z.enum(["ACCEPT", "CANCEL", "REWORK"])),
    version: count,
    createdAt: timestamp,
    updatedAt: timestamp,
  }),
);

const pageSchema = z.lazy(() =>
  z.object({ items: list(delegationSchema), total: count, page: count, pageSize: count }),
);

/** The delegations that came of handing an item to a squad. */
const planSchema = z.lazy(() =>
  z.object({
    id: uuid,
    workItemId: uuid,
    squadName: z.string(),
    delegations: list(delegationSchema),
    createdAt: timestamp,
  }),
);

export type WorkDelegation = z.infer<typeof delegationSchema>;
export type WorkDelegationPage = z.infer<typeof pageSchema>;
export type DelegationPlan = z.infer<typeof planSchema>;

export const parseWorkDelegation = (value: unknown): WorkDelegation =>
  parse(delegationSchema, value, INVALID);
export const parseWorkDelegationPage = (value: unknown): WorkDelegationPage =>
  parse(pageSchema, value, INVALID);
export const parseDelegationPlan = (value: unknown): DelegationPlan => parse(planSchema, value, INVALID);
