/*
 * Describes what removing a member affects, and checks the plan that assigns each listed project
 * to a recipient. Input of unknown shape goes through parseMemberRemovalPlan, which reports a
 * mismatch under one code.
 */
import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { list, normalizedUuid, uniqueBy } from "../validation/schemas.ts";

export interface OwnedProject {
  readonly id: string;
  readonly name: string;
}

/** What removing a member affects. */
export interface MemberRemovalImpact {
  /** The member's. */
  readonly version: number;
  /** Each needs a new owner. */
  readonly projects: readonly OwnedProject[];
  /** They are left without a supervisor. */
  readonly directReportIds: readonly string[];
}

/**
 * A project may appear once, as two entries could name different recipients; one recipient may
 * take several projects. Unknown keys are refused.
 */
export const memberRemovalPlanSchema = z.lazy(() =>
  z.strictObject({
    projects: list(
      z.strictObject({ projectId: normalizedUuid, recipientActorId: normalizedUuid }),
      5000,
    ).check(uniqueBy(({ projectId }) => projectId)),
  }),
);

export type MemberRemovalPlan = z.infer<typeof memberRemovalPlanSchema>;

export const parseMemberRemovalPlan = (value: unknown): MemberRemovalPlan =>
  parse(memberRemovalPlanSchema, value, "MEMBERSHIP_PROJECT_PLAN_INVALID");
