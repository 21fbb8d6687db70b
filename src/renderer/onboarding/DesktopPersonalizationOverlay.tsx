import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { createTranslator, type Locale } from "@corvane/localization";
import { DesktopBrandWordmark } from "@corvane/product-ui/brand/DesktopBrandWordmark.tsx";
import { Button } from "@corvane/product-ui/components/Button.tsx";
import type { Personalization } from "@corvane/product-ui/onboarding/personalization.ts";
import { ProductOnboardingErrorPage } from "@corvane/product-ui/onboarding/ProductOnboardingErrorPage.tsx";
import { ProductOnboardingLoadingPage } from "@corvane/product-ui/onboarding/ProductOnboardingLoadingPage.tsx";
import { ProductPersonalizationOnboardingPage } from "@corvane/product-ui/onboarding/ProductPersonalizationOnboardingPage.tsx";
import { FullWindow } from "@corvane/product-ui/start/FullWindow.tsx";
import { useCallback, useEffect, useMemo, type ReactNode } from "react";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import { useLoaded } from "../useLoaded.ts";
import {
  loadPersonalization,
  savePersonalization,
  skipPersonalization,
  type IdentityController,
  type PersonalizationSnapshot,
  type PreferencesController,
} from "./personalization.ts";

interface DesktopPersonalizationOverlayProps {
  readonly controller: IdentityController;
  readonly productSettingsController: PreferencesController;
  readonly locale: Locale;
  readonly workspaceId: string;
  /** The user has asked to go through it again. */
  readonly replay?: boolean;
  /** The user has just made this workspace. */
  readonly newWorkspace?: boolean;
  readonly initialSnapshot?: PersonalizationSnapshot;
  readonly windowControls?: ReactNode;
  readonly onFinished: () => void;
  readonly onState: (state: DesktopAuthState) => void;
}

const genders = { MALE: "male", FEMALE: "female", UNSPECIFIED: "" } as const;

/** Introduces the user and the user's digital partner to a workspace, unless that has been done. */
export function DesktopPersonalizationOverlay({
  controller,
  productSettingsController,
  locale,
  workspaceId,
  replay = false,
  newWorkspace = false,
  initialSnapshot,
  windowControls,
  onFinished,
  onState,
}: DesktopPersonalizationOverlayProps) {
  const t = useMemo(() => createTranslator(locale), [locale]);
  const load = useCallback(
    () => loadPersonalization(controller, productSettingsController, workspaceId),
    [controller, productSettingsController, workspaceId],
  );
  const { value: snapshot, failure, retry, replace } = useLoaded(load, initialSnapshot);
  const isOffline = isNetworkConnectionFailure(failure?.reason);
  const isSettled = snapshot && snapshot.preferences.personalizationOnboardingState !== "PENDING";
  // Most have answered long ago. The few others are asked at the next start that has a network.
  const finished = !replay && !newWorkspace && (isSettled || isOffline);

  useEffect(() => {
    if (finished) onFinished();
  }, [finished, onFinished]);

  const complete = async (shown: PersonalizationSnapshot, personalization: Personalization) => {
    try {
      await savePersonalization(controller, productSettingsController, shown, personalization);
      onState(await controller.status());
    } catch {
      // What can't be read now leaves the page as it is, with all that the user has typed.
      await load().then(replace, () => undefined);
      throw new Error(t("settings.notice.profilePartialSave"));
    }
  };
  const skip = (shown: PersonalizationSnapshot) => {
    onFinished();
    if (replay) return;
    skipPersonalization(productSettingsController, shown)
      .then(() => controller.status())
      .then(onState)
      // Nobody is held up by a question: what can't be saved now is asked again another time.
      .catch(() => undefined);
  };

  const page = () => {
    if (finished || (!snapshot && !failure)) {
      return <ProductOnboardingLoadingPage message={t("desktop.onboarding.restoring")} />;
    }
    if (!snapshot) {
      return (
        <ProductOnboardingErrorPage
          error={t(isOffline ? "common.error.networkConnection" : "onboarding.error.operationFailed")}
          onRetry={retry}
          translate={t}
        >
          <Button onClick={onFinished}>{t("invitations.continue")}</Button>
        </ProductOnboardingErrorPage>
      );
    }
    const { preferences, profile } = snapshot;
    return (
      <ProductPersonalizationOnboardingPage
        key={snapshot.workspaceId}
        newWorkspace={newWorkspace || !replay}
        brand={<DesktopBrandWordmark />}
        initialAboutMe={preferences.aboutMe}
        initialDisplayName={profile.displayName}
        initialGender={genders[profile.gender]}
        initialDigitalPartnerAvatar={preferences.digitalPartnerAvatar}
        initialDigitalPartnerIdentity={preferences.digitalPartnerIdentity}
        initialDigitalPartnerMission={preferences.digitalPartnerMission}
        initialDigitalPartnerPersonality={preferences.digitalPartnerPersonality}
        digitalPartnerAvatarBasePath="./assets/digital-companions"
        onboardingAssetBasePath="./assets/onboarding"
        t={t}
        onComplete={(personalization) => complete(snapshot, personalization)}
        onEnterProduct={onFinished}
        onSkip={() => skip(snapshot)}
      />
    );
  };
  return (
    <FullWindow locale={locale}>
      {page()}
      {windowControls}
    </FullWindow>
  );
}
