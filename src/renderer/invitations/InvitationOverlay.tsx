/*
 * Covers the window with a single invitation from a link until the signed-in user answers or
 * leaves it. The credential is checked first, and the outcome picks the page: an error with a
 * retry, a waiting page, or the invitation itself. Accepting and rejecting share one path, which
 * hands the new identity state to the owner and then reports the end. Logging out hands over only
 * the state.
 */
import { Button } from "@corvane/product-ui/components/buttons/Button.tsx";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { ProductInvitationPage } from "@corvane/product-ui/invitations/ProductInvitationPage.tsx";
import { ProductOnboardingErrorPage } from "@corvane/product-ui/onboarding/ProductOnboardingErrorPage.tsx";
import { FullWindow } from "@corvane/product-ui/start/FullWindow.tsx";
import { WaitingPage } from "@corvane/product-ui/start/WaitingPage.tsx";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type { DesktopAuthState, SignedInState } from "../../shared/identity/authState.ts";
import { invitationError } from "./failures.ts";

interface InvitationOverlayProps {
  readonly controller: DesktopBridgeApi["identity"];
  /** From the link that the user has opened. */
  readonly credential: string;
  readonly state: SignedInState;
  readonly platformAddress?: string | undefined;
  /** Leaves the invitation unanswered; absent as long as there is nothing behind it. */
  readonly onClose?: (() => void) | undefined;
  readonly onFinished: () => void;
  readonly onState: (state: DesktopAuthState) => void;
}

export function InvitationOverlay({
  controller,
  credential,
  state: { displayName, workspaces },
  platformAddress,
  onClose,
  onFinished,
  onState,
}: InvitationOverlayProps) {
  const t = useTranslate();
  // The credential is part of the key, so another link gets a check of its own and not the result
  // of the one before.
  const {
    data: invitation,
    error,
    refetch,
  } = useQuery({
    key: ["identity", "invitation", credential],
    load: () => controller.checkInvitation(credential),
  });

  // If the request fails, neither callback runs: the overlay stays, and the rejection goes back to
  // the page that asked, which can word it with resolveError. The state goes first, so the owner
  // has it before the overlay is reported as finished.
  const answer = async (request: Promise<DesktopAuthState>) => {
    onState(await request);
    onFinished();
  };
  // Failures are left to the caller: the button below shows them as a toast, while the invitation
  // page gets the rejected promise.
  const logout = async () => onState(await controller.logout());
  // Also without anything behind it: nobody should be held up by an invitation that can't be answered.
  const dismiss = onClose ?? onFinished;
  // Without a way to leave, only the button for logging out remains.
  const waysOut = (leave: (() => void) | undefined) => (
    <>
      {leave && <Button onClick={leave}>{t("invitations.continue")}</Button>}
      <Button
        tone="ghost"
        onClick={() =>
          void logout().catch((reason: unknown) => productToast.error(invitationError(reason, "logout", t)))
        }
      >
        {t("onboarding.logout")}
      </Button>
    </>
  );

  const page = () => {
    // Has to come before the check for a missing invitation, or a check that failed without data
    // would show the waiting page forever.
    if (error) {
      return (
        <ProductOnboardingErrorPage
          error={invitationError(error, "accept", t, platformAddress)}
          onRetry={refetch}
          translate={t}
        >
          {waysOut(dismiss)}
        </ProductOnboardingErrorPage>
      );
    }
    if (!invitation) {
      // Takes onClose and not dismiss: while the check is running, the invitation may still turn
      // out to be answerable, so it can be left only if there is something behind it.
      return <WaitingPage message={t("desktop.invitation.reading")}>{waysOut(onClose)}</WaitingPage>;
    }
    // The name is known here only if the user already belongs to the workspace; otherwise a
    // general wording takes its place.
    const own = workspaces.find(({ id }) => id === invitation.workspaceId);
    // The display name passes for the account's email only if it contains an @, and is then
    // trimmed and put in lower case.
    return (
      <ProductInvitationPage
        invitation={{ ...invitation, workspaceName: own?.name ?? t("desktop.invitation.invitedWorkspace") }}
        displayName={displayName}
        accountEmail={displayName.includes("@") ? displayName.trim().toLowerCase() : undefined}
        translate={t}
        onAccept={(password) => answer(controller.acceptInvitation(credential, password))}
        onReject={() => answer(controller.rejectInvitation(credential))}
        onDismiss={dismiss}
        onBack={onClose}
        onLogout={logout}
        resolveError={(reason, action) => invitationError(reason, action, t, platformAddress)}
      />
    );
  };
  return <FullWindow>{page()}</FullWindow>;
}
