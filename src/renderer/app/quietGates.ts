import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { scopeOf, type FrameState } from "./frameState.ts";

/** How long somebody who has a workspace waits for a control plane that doesn't answer. */
export const GATE_TIMEOUT_MS = 3000;

/**
 * Most have no invitations and were introduced to their workspace long ago. Both is asked at once, before anything
 * is drawn, so that a start shows their workspace at once. A gate that isn't settled here asks again, and the user.
 */
export async function quietGates(
  { identity, productSettings }: DesktopBridgeApi,
  account: SignedInState,
): Promise<Partial<FrameState>> {
  const { actorId, currentWorkspaceId } = account;
  const scope = scopeOf(account);
  if (!currentWorkspaceId || !scope) return {};
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<true>((resolve) => (timer = setTimeout(() => resolve(true), GATE_TIMEOUT_MS)));
  const settles = <Answer>(answer: Promise<Answer>, isSettled: (answer: Answer) => boolean) =>
    Promise.race([answer.then(isSettled).catch(isNetworkConnectionFailure), timeout]);
  const [invitations, personalization] = await Promise.all([
    settles(identity.listPersonalInvitations(), ({ length }) => length === 0),
    settles(
      productSettings.getPersonalPreferences(currentWorkspaceId),
      ({ personalizationOnboardingState }) => personalizationOnboardingState !== "PENDING",
    ),
  ]);
  clearTimeout(timer);
  return {
    ...(invitations && { personalInvitationsDoneFor: actorId }),
    ...(personalization && { personalizationDoneScopes: new Set([scope]) }),
  };
}
