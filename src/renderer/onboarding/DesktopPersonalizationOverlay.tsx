import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { DesktopBrandWordmark } from "@corvane/product-ui/brand/DesktopBrandWordmark.tsx";
import { Button } from "@corvane/product-ui/components/buttons/Button.tsx";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import type { Personalization } from "@corvane/product-ui/onboarding/personalization.ts";
import { ProductOnboardingErrorPage } from "@corvane/product-ui/onboarding/ProductOnboardingErrorPage.tsx";
import { ProductOnboardingLoadingPage } from "@corvane/product-ui/onboarding/ProductOnboardingLoadingPage.tsx";
import { ProductPersonalizationOnboardingPage } from "@corvane/product-ui/onboarding/ProductPersonalizationOnboardingPage.tsx";
import { FullWindow } from "@corvane/product-ui/start/FullWindow.tsx";
import { useEffect, type ReactNode } from "react";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import { useGateTimeout } from "../app/useGateTimeout.ts";
import {
  loadPersonalization,
  savePersonalization,
  skipPersonalization,
  type IdentityController,
  type PersonalizationSnapshot,
} from "./personalization.ts";
import type { PreferencesController } from "../productSettings/personalPreferences.ts";

interface DesktopPersonalizationOverlayProps {
  readonly controller: IdentityController;
  readonly productSettingsController: PreferencesController;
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
  workspaceId,
  replay = false,
  newWorkspace = false,
  initialSnapshot,
  windowControls,
  onFinished,
  onState,
}: DesktopPersonalizationOverlayProps) {
  const t = useTranslate();
  const load = () => loadPersonalization(controller, productSettingsController, workspaceId);
  const {
    data: snapshot,
    error,
    isPending,
    refetch,
    setData,
  } = useQuery({ key: ["personalization", workspaceId], load, initialData: initialSnapshot });
  const isOffline = isNetworkConnectionFailure(error);
  const isSettled = snapshot && snapshot.preferences.personalizationOnboardingState !== "PENDING";
  // Most have answered long ago. The few others are asked at the next start that has a network.
  const finished = !replay && !newWorkspace && (isSettled || isOffline);

  useEffect(() => {
    if (finished) onFinished();
  }, [finished, onFinished]);
  useGateTimeout(isPending && !replay && !newWorkspace, onFinished);

  const complete = async (shown: PersonalizationSnapshot, personalization: Personalization) => {
    try {
      await savePersonalization(controller, productSettingsController, shown, personalization);
      onState(await controller.status());
    } catch {
      // What can't be read now leaves the page as it is, with all that the user has typed.
      await load().then(setData, () => undefined);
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
    if (finished || isPending) {
      return <ProductOnboardingLoadingPage message={t("desktop.onboarding.restoring")} />;
    }
    if (!snapshot) {
      return (
        <ProductOnboardingErrorPage
          error={t(isOffline ? "common.error.networkConnection" : "onboarding.error.operationFailed")}
          onRetry={refetch}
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
    <FullWindow>
      {page()}
      {windowControls}
    </FullWindow>
  );
}
