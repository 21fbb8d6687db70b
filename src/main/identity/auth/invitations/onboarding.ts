/*
 * Leads the account through its onboarding questions, whose progress is kept by the control plane
 * and not here. Answering, skipping and completing first load the flow through `current` and
 * compare its step, so an answer meant for an earlier step is refused. Flows that come back pass
 * `requireFlow`, and `visibleOnboarding` turns them into what the pages show. Completing the last
 * step ends in `selectLandingWorkspace`.
 */
import type { OnboardingFlowRecord } from "@corvane/client-sdk/controlPlane/operations/onboarding.ts";
import {
  CLOUD_WAITLIST_DOCUMENT,
  CLOUD_WAITLIST_PURPOSES,
  onboardingStep,
  type VisibleOnboarding,
} from "@corvane/client-sdk/identity/onboarding.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { count, identifier } from "@corvane/client-sdk/validation/schemas.ts";
import type { DesktopAuthState } from "../../../../shared/identity/authState.ts";
import { isDesktopOnboardingStep } from "../../../../shared/identity/onboarding.ts";
import type { DesktopAuthCore } from "../core.ts";
import { versionTag } from "../records.ts";
import { selectLandingWorkspace } from "../workspaces/selection.ts";

const RESPONSE_INVALID = "DESKTOP_ONBOARDING_RESPONSE_INVALID";
const STEP_STALE = "DESKTOP_ONBOARDING_STEP_STALE";

/** Every answer of the flow is new, whatever the flow's own version. */
const UNWRITTEN = versionTag(0);

/**
 * Refuses a malformed flow, one of another account, and one in a state this desktop does not know.
 * COMPLETE means that no question is left but the flow is still to be closed; COMPLETED means that
 * it is closed.
 */
function requireFlow(flow: OnboardingFlowRecord, actorId: string): OnboardingFlowRecord {
  parse(identifier, flow.tenantId, RESPONSE_INVALID);
  parse(identifier, flow.userId, RESPONSE_INVALID);
  parse(count, flow.version, RESPONSE_INVALID);
  const isKnown = isDesktopOnboardingStep(flow.state) || isOneOf(flow.state, ["COMPLETE", "COMPLETED"]);
  if (flow.userId !== actorId || !isKnown) throw new Error(RESPONSE_INVALID);
  return flow;
}

/**
 * Returns null for a closed flow. COMPLETE is still visible as a step, since the account has yet
 * to finish there.
 */
function visibleOnboarding(flow: OnboardingFlowRecord, actorId: string): VisibleOnboarding | null {
  const { tenantId, userId, state, version: number } = requireFlow(flow, actorId);
  if (state === "COMPLETED") return null;
  if (!isDesktopOnboardingStep(state)) throw new Error(RESPONSE_INVALID);
  return { tenantId, userId, version: number, step: state };
}

/** The account's onboarding questions, stored by the control plane. */
export function onboarding(core: DesktopAuthCore) {
  const { client } = core;

  /** The account's current step: it may have answered on another device. */
  async function current() {
    // The session is returned with the flow so that the caller's write uses the same login the
    // flow was read with.
    const session = await core.requireSession();
    const flow = requireFlow(await client.resumeOnboardingV1(session.accessToken), session.actorId);
    return { session, flow };
  }

  return {
    async resumeOnboarding(): Promise<VisibleOnboarding | null> {
      const { session, flow } = await current();
      return visibleOnboarding(flow, session.actorId);
    },

    async answerOnboarding(step: string, given: readonly string[]): Promise<VisibleOnboarding | null> {
      const { session, flow } = await current();
      const definition = onboardingStep(step);
      // Checked before the values, as they can only be judged against the options of the step the
      // flow is really at.
      if (flow.state !== step || !definition) throw new Error(STEP_STALE);
      // Drops repeats but keeps the order: DATA, RESEARCH, DATA becomes two values and is sent as
      // "DATA,RESEARCH".
      const values = [...new Set(given)];
      const options = definition.options.map(({ value }) => value);
      // One value suits any question, several only one marked `multiple`, and an empty answer
      // none.
      const isPossible = values.length === 1 || (definition.multiple && values.length > 0);
      if (!isPossible || !values.every((value) => options.includes(value))) {
        throw new Error("DESKTOP_ONBOARDING_SELECTION_INVALID");
      }
      const next = await client.updateUserOnboardingV1(
        flow.userId,
        UNWRITTEN,
        { step, value: values.join(","), source: "USER" },
        session.accessToken,
      );
      return visibleOnboarding(next, session.actorId);
    },

    async skipOnboarding(step: string): Promise<VisibleOnboarding | null> {
      const { session, flow } = await current();
      // An unknown step has no definition and so counts as one that cannot be skipped.
      if (flow.state !== step || !onboardingStep(step)?.canSkip) {
        throw new Error("DESKTOP_ONBOARDING_SKIP_DENIED");
      }
      const next = await client.skipOnboardingV1(UNWRITTEN, { step }, session.accessToken);
      return visibleOnboarding(next, session.actorId);
    },

    async joinCloudWaitlist(given: readonly string[]): Promise<VisibleOnboarding | null> {
      const purposes = [...new Set(given)];
      const isKnown = purposes.every((purpose) => isOneOf(purpose, CLOUD_WAITLIST_PURPOSES));
      // Other purposes may be added, but consent to CLOUD_AVAILABILITY is required;
      // PRODUCT_RESEARCH alone fails before any request.
      if (!isKnown || !purposes.includes("CLOUD_AVAILABILITY")) {
        throw new Error("DESKTOP_ONBOARDING_CONSENT_INVALID");
      }
      const { actorId, accessToken } = await core.requireSession();
      const consent = { documentVersion: CLOUD_WAITLIST_DOCUMENT, purposes } as const;
      await client.joinCloudWaitlistV1(UNWRITTEN, consent, accessToken);
      // The flow is read again for the step to show, because joining is possible at any step and
      // does not check it.
      return visibleOnboarding(await client.resumeOnboardingV1(accessToken), actorId);
    },

    async completeOnboarding(): Promise<DesktopAuthState> {
      const { session, flow } = await current();
      if (flow.state !== "COMPLETE") throw new Error(STEP_STALE);
      const finished = await client.completeOnboardingV1(session.accessToken);
      // Only a flow reported as closed lets the account go on to a workspace.
      if (requireFlow(finished, session.actorId).state !== "COMPLETED") throw new Error(RESPONSE_INVALID);
      return selectLandingWorkspace(core, session);
    },
  };
}
