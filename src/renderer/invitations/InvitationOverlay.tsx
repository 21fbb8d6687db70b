import { createTranslator, type Locale } from "@corvane/localization";
import { Button } from "@corvane/product-ui/components/Button.tsx";
import { productToast } from "@corvane/product-ui/components/ProductToaster.tsx";
import { ProductInvitationPage } from "@corvane/product-ui/invitations/ProductInvitationPage.tsx";
import { ProductOnboardingErrorPage } from "@corvane/product-ui/onboarding/ProductOnboardingErrorPage.tsx";
import { FullWindow } from "@corvane/product-ui/start/FullWindow.tsx";
import { WaitingPage } from "@corvane/product-ui/start/WaitingPage.tsx";
import { useCallback, useMemo } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type { DesktopAuthState, SignedInState } from "../../shared/identity/authState.ts";
import { useLoaded } from "../useLoaded.ts";
import { invitationError } from "./failures.ts";

interface InvitationOverlayProps {
  readonly controller: DesktopBridgeApi["identity"];
  /** From the link that the user has opened. */
  readonly credential: string;
  readonly locale: Locale;
  readonly state: SignedInState;
  /** Leaves the invitation unanswered; absent as long as there is nothing behind it. */
  readonly onClose?: (() => void) | undefined;
  readonly onFinished: () => void;
  readonly onState: (state: DesktopAuthState) => void;
}

export function InvitationOverlay({
  controller,
  credential,
  locale,
  state: { displayName, workspaces },
  onClose,
  onFinished,
  onState,
}: InvitationOverlayProps) {
  const t = useMemo(() => createTranslator(locale), [locale]);
  const check = useCallback(() => controller.checkInvitation(credential), [controller, credential]);
  const { value: invitation, failure, retry } = useLoaded(check);

  const answer = async (request: Promise<DesktopAuthState>) => {
    onState(await request);
    onFinished();
  };
  const logout = async () => onState(await controller.logout());
  // Also without anything behind it: nobody should be held up by an invitation that can't be answered.
  const dismiss = onClose ?? onFinished;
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
    if (failure) {
      return (
        <ProductOnboardingErrorPage
          error={invitationError(failure.reason, "accept", t)}
          onRetry={retry}
          translate={t}
        >
          {waysOut(dismiss)}
        </ProductOnboardingErrorPage>
      );
    }
    if (!invitation) {
      return <WaitingPage message={t("desktop.invitation.reading")}>{waysOut(onClose)}</WaitingPage>;
    }
    const own = workspaces.find(({ id }) => id === invitation.workspaceId);
    return (
      <ProductInvitationPage
        invitation={{ ...invitation, workspaceName: own?.name ?? t("desktop.invitation.invitedWorkspace") }}
        displayName={displayName}
        accountEmail={displayName.includes("@") ? displayName.trim().toLowerCase() : undefined}
        locale={locale}
        translate={t}
        onAccept={(password) => answer(controller.acceptInvitation(credential, password))}
        onReject={() => answer(controller.rejectInvitation(credential))}
        onDismiss={dismiss}
        onBack={onClose}
        onLogout={logout}
        resolveError={(reason, action) => invitationError(reason, action, t)}
      />
    );
  };
  return <FullWindow locale={locale}>{page()}</FullWindow>;
}
