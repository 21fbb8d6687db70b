/*
 * Leads an account through the onboarding questions and keeps a waitlist for the cloud. No current
 * step is stored: it is worked out from the answers on each read, in the order of the definitions.
 * Answering, skipping and completing go through one function that checks the step and inserts the
 * row in a transaction, with null as the value for the latter two.
 */
import {
  onboardingOperations,
  type OnboardingFlowRecord,
} from "@corvane/client-sdk/controlPlane/operations/onboarding.ts";
import { DESKTOP_ONBOARDING_DEFINITIONS, onboardingStep } from "@corvane/client-sdk/identity/onboarding.ts";
import { controlPlaneModule, ApiError, requireVersion, type ControlPlane } from "../module.ts";

const {
  resumeOnboardingV1,
  updateUserOnboardingV1,
  skipOnboardingV1,
  joinCloudWaitlistV1,
  completeOnboardingV1,
} = onboardingOperations;

/** An answer that is null was skipped. */
const migration = `
  CREATE TABLE onboarding_answers (
    actor_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    step TEXT NOT NULL,
    answer TEXT,
    answered_at INTEGER NOT NULL,
    PRIMARY KEY (actor_id, step)
  ) STRICT;
  CREATE TABLE cloud_waitlist (
    actor_id TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
    document TEXT NOT NULL,
    purposes TEXT NOT NULL,
    joined_at INTEGER NOT NULL
  ) STRICT`;

/**
 * The order of the keys is the order of the questions.
 */
const steps = Object.keys(DESKTOP_ONBOARDING_DEFINITIONS);
const LAST_STEP = "COMPLETE";

/** The current step is the first one without an answer. */
function readFlow({ sql }: ControlPlane, actorId: string): OnboardingFlowRecord {
  // With no answers yet, json_group_array yields an empty array, not null, so the parse below
  // needs no special case.
  const { tenantId, answered } = sql.get`SELECT tenant_id AS tenantId,
      (SELECT json_group_array(step) FROM onboarding_answers WHERE actor_id = id) AS answered
    FROM accounts WHERE id = ${actorId}` as { tenantId: string; answered: string };
  const done = JSON.parse(answered) as readonly string[];
  // With ROLE and USE_CASES in the table, whether answered or skipped, RUNTIME_BRANCH is next.
  const state = steps.find((step) => !done.includes(step)) ?? "COMPLETED";
  return { tenantId, userId: actorId, state, version: done.length };
}

/** The tag is that of the answer, which has no version before it is given. */
function answer(plane: ControlPlane, actorId: string, tag: string, step: string, value: string | null) {
  return plane.transaction(() => {
    requireVersion(tag, 0);
    // Read inside the transaction, so the step can't change between this check and the insert.
    if (readFlow(plane, actorId).state !== step) throw new ApiError(409, "ONBOARDING_STEP_STALE");
    plane.sql.run`INSERT INTO onboarding_answers VALUES (${actorId}, ${step}, ${value}, ${plane.now()})`;
    return readFlow(plane, actorId);
  });
}

function isAnswer(step: string, value: string): boolean {
  const definition = onboardingStep(step);
  // DATA,RESEARCH counts as two choices where several are allowed, and as one whole value
  // elsewhere. The list is never empty, so an unknown step can't pass: without a definition the
  // test gives undefined, which counts as false.
  const chosen = definition?.multiple ? value.split(",") : [value];
  return chosen.every((each) => definition?.options.some((option) => option.value === each));
}

export const onboarding = controlPlaneModule({
  name: "onboarding",
  operations: {
    resumeOnboardingV1,
    updateUserOnboardingV1,
    skipOnboardingV1,
    joinCloudWaitlistV1,
    completeOnboardingV1,
  },
  migrations: { "create-onboarding": migration },
  handlers: (plane) => ({
    resumeOnboardingV1: ({ actorId }) => readFlow(plane, actorId),

    updateUserOnboardingV1: ({ actorId }, userId, tag, { step, value }) => {
      if (userId !== actorId) throw new ApiError(403, "ACCOUNT_ACCESS_DENIED");
      if (!isAnswer(step, value)) throw new ApiError(400, "ONBOARDING_SELECTION_INVALID");
      return answer(plane, actorId, tag, step, value);
    },

    skipOnboardingV1: ({ actorId }, tag, { step }) => {
      // An unknown step has no definition and is refused here as well.
      if (!onboardingStep(step)?.canSkip) throw new ApiError(409, "ONBOARDING_SKIP_DENIED");
      return answer(plane, actorId, tag, step, null);
    },

    /** Joining again says anew what for. */
    joinCloudWaitlistV1: ({ actorId }, tag, { documentVersion, purposes }) => {
      requireVersion(tag, 0);
      plane.sql.run`INSERT OR REPLACE INTO cloud_waitlist
        VALUES (${actorId}, ${documentVersion}, ${JSON.stringify(purposes)}, ${plane.now()})`;
    },

    completeOnboardingV1: ({ actorId }) => {
      const flow = readFlow(plane, actorId);
      // While an earlier question is open, the current step isn't COMPLETE and answer refuses with
      // 409. Once finished, nothing more is inserted.
      return flow.state === "COMPLETED" ? flow : answer(plane, actorId, '"0"', LAST_STEP, null);
    },
  }),
});
