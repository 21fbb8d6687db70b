/*
 * Decides whether the user is asked to introduce themselves and, if so, runs that page over the
 * full window. A query loads a snapshot of profile and preferences; if it is already answered, or
 * the network is down, the overlay finishes unseen, unless it was opened for a replay or a new
 * workspace. Otherwise the snapshot becomes the page's initial values. Finishing the form saves
 * through one shared edit that outlives failed attempts, while skipping closes first and saves in
 * the background. After either save the account's status is read again and handed to `onState`.
 */
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { DesktopBrandWordmark } from "@corvane/product-ui/brand/DesktopBrandWordmark.tsx";
import { Button } from "@corvane/product-ui/components/buttons/Button.tsx";
import { EditConflict, editConflictText } from "@corvane/product-ui/data/editConflict.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { SharedEdit } from "@corvane/product-ui/data/useSharedEdit.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import type { Personalization } from "@corvane/product-ui/onboarding/personalization.ts";
import { ProductOnboardingErrorPage } from "@corvane/product-ui/onboarding/ProductOnboardingErrorPage.tsx";
import { ProductOnboardingLoadingPage } from "@corvane/product-ui/onboarding/ProductOnboardingLoadingPage.tsx";
import { ProductPersonalizationOnboardingPage } from "@corvane/product-ui/onboarding/ProductPersonalizationOnboardingPage.tsx";
import { FullWindow } from "@corvane/product-ui/start/FullWindow.tsx";
import { useEffect, useRef, type ReactNode } from "react";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import { useGateTimeout } from "../app/useGateTimeout.ts";
import {
  loadPersonalization,
  personalizationDraft,
  savePersonalization,
  skipPersonalization,
  type IdentityController,
  type PersonalizationEdit,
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
  /**
   * Handed to the query as its initial data.
   */
  readonly initialSnapshot?: PersonalizationSnapshot;
  readonly windowControls?: ReactNode;
  readonly onFinished: () => void;
  /**
   * Gets the status that is read after a successful save, or after a skip that wasn't a replay.
   */
  readonly onState: (state: DesktopAuthState) => void;
}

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
  // Used by the query and again after a failed save, so both put the same kind of snapshot into
  // the page.
  const load = () => loadPersonalization(controller, productSettingsController, workspaceId);
  const {
    data: snapshot,
    error,
    isPending,
    refetch,
    setData,
  } = useQuery({ key: ["personalization", workspaceId], load, initialData: initialSnapshot });
  const isOffline = isNetworkConnectionFailure(error);
  // Stays undefined as long as there is no snapshot, so loading alone never counts as settled.
  // COMPLETED and SKIPPED both do.
  const isSettled = snapshot && snapshot.preferences.personalizationOnboardingState !== "PENDING";
  // Most have answered long ago. The few others are asked at the next start that has a network.
  const finished = !replay && !newWorkspace && (isSettled || isOffline);

  // The owner is told after rendering, not during it. `onFinished` is a dependency, so a callback
  // that changes while `finished` is true is called again; the owner has to put up with repeated
  // calls.
  useEffect(() => {
    if (finished) onFinished();
  }, [finished, onFinished]);
  // The time limit applies only where the overlay came unasked. With a replay or a new workspace
  // the loading page stays until the query has settled.
  useGateTimeout(isPending && !replay && !newWorkspace, onFinished);

  /** What the user has seen, from the first look on. */
  const edit = useRef<PersonalizationEdit>(undefined);
  const complete = async (shown: PersonalizationSnapshot, personalization: Personalization) => {
    // Made at the first attempt and kept for later ones, although `shown` may be newer by then.
    // Say Ann was loaded and left alone while Anna was saved elsewhere: an edit started afresh
    // from Anna would take the form's old Ann for a change by the user.
    edit.current ??= new SharedEdit(shown, personalizationDraft(shown));
    try {
      await savePersonalization(
        controller,
        productSettingsController,
        shown,
        edit.current,
        personalization,
        t,
      );
      onState(await controller.status());
    } catch (failure) {
      // What can't be read now leaves the page as it is, with all that the user has typed.
      await load().then(setData, () => undefined);
      // Thrown only after the reload, so that the page's promise rejects with text ready to be
      // shown. A conflict names the value that is saved now, such as "Name is now: Anna". Any
      // other failure may have come between the two writes, hence the wording about a partial
      // save.
      throw new Error(
        failure instanceof EditConflict
          ? editConflictText(failure, t)
          : t("settings.notice.profilePartialSave"),
      );
    }
  };
  const skip = (shown: PersonalizationSnapshot) => {
    // Comes before the save, so leaving takes no time and works without a network. A replay stops
    // right after it and keeps the saved state, even PENDING.
    onFinished();
    if (replay) return;
    skipPersonalization(productSettingsController, shown)
      .then(() => controller.status())
      .then(onState)
      // Nobody is held up by a question: what can't be saved now is asked again another time.
      .catch(() => undefined);
  };

  const page = () => {
    // `finished` is checked here as well because the effect runs only after rendering; without it
    // a settled user would see the form for a moment.
    if (finished || isPending) {
      return <ProductOnboardingLoadingPage message={t("desktop.onboarding.restoring")} />;
    }
    // Reached when loading failed and the overlay may not simply finish: on a replay, for a new
    // workspace, or after an error that isn't about the network. The button lets the user go on
    // without answering.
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
    // Worked out at each render, also after a reload, but handed over only as initial values. The
    // key below is the workspace, so new data for the same one keeps the mounted form, and another
    // workspace gets a fresh form.
    const initial = personalizationDraft(snapshot);
    return (
      <ProductPersonalizationOnboardingPage
        key={snapshot.workspaceId}
        newWorkspace={newWorkspace || !replay}
        brand={<DesktopBrandWordmark />}
        initialAboutMe={initial.aboutMe}
        initialDisplayName={initial.displayName}
        initialGender={initial.gender}
        initialDigitalPartnerAvatar={initial.digitalPartnerAvatar}
        initialDigitalPartnerIdentity={initial.digitalPartnerIdentity}
        initialDigitalPartnerMission={initial.digitalPartnerMission}
        initialDigitalPartnerPersonality={initial.digitalPartnerPersonality}
        digitalPartnerAvatarBasePath="./assets/digital-companions"
        onboardingAssetBasePath="./assets/onboarding"
        t={t}
        onComplete={(personalization) => complete(snapshot, personalization)}
        onEnterProduct={onFinished}
        onSkip={() => skip(snapshot)}
      />
    );
  };
  // The window controls stand beside the page rather than in it, so they are there while loading
  // and after an error too.
  return (
    <FullWindow>
      {page()}
      {windowControls}
    </FullWindow>
  );
}
