/*
 * Leads the user through three steps: about you, the partner, and a closing screen. The draft
 * lives here and is shared by the forms and the stage beside them, which send changed fields back
 * through `onEdit`. Finishing hands the whole draft to `onComplete`, and the closing screen comes
 * after that has succeeded. Going back and forth between the forms keeps what was entered, since
 * the forms don't own it.
 */
import type { Translate } from "@corvane/localization";
import { useState, type ReactNode } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { FormError } from "../components/forms/FormError.tsx";
import { useMutation } from "../data/useMutation.ts";
import { useLeaveGuard } from "../shell/tabs/useLeaveGuard.ts";
import { StartPanel } from "../start/StartPanel.tsx";
import { AboutYouForm } from "./AboutYouForm.tsx";
import { AmbientMusic } from "./AmbientMusic.tsx";
import { ProductImmersiveBackground } from "./immersive.tsx";
import { PartnerForm } from "./PartnerForm.tsx";
import { PartnerStage } from "./PartnerStage.tsx";
import type { Personalization, PersonalizationDraft } from "./personalization.ts";
import { Ready } from "./Ready.tsx";

interface ProductPersonalizationOnboardingPageProps {
  /** The workspace is new to the user; otherwise they come to change something. */
  readonly newWorkspace: boolean;
  readonly brand: ReactNode;
  readonly initialAboutMe: string;
  readonly initialDisplayName: string;
  /**
   * May be empty, which lets the user reach the partner step but not finish.
   */
  readonly initialGender: PersonalizationDraft["gender"];
  readonly initialDigitalPartnerAvatar: Personalization["digitalPartnerAvatar"];
  readonly initialDigitalPartnerIdentity: string;
  readonly initialDigitalPartnerMission: string;
  readonly initialDigitalPartnerPersonality: Personalization["digitalPartnerPersonality"];
  /** Has a picture of each partner. */
  readonly digitalPartnerAvatarBasePath: string;
  readonly onboardingAssetBasePath: string;
  readonly t: Translate;
  /** Fails with the sentence to show. */
  readonly onComplete: (personalization: Personalization) => Promise<void>;
  /**
   * Called from the closing screen, after `onComplete` has succeeded, whereas `onSkip` leaves from
   * one of the two forms without saving.
   */
  readonly onEnterProduct: () => void;
  readonly onSkip: () => void;
}

/** A short introduction of two people who will work together: the user, and the user's digital partner. */
export function ProductPersonalizationOnboardingPage({
  newWorkspace,
  brand,
  initialAboutMe,
  initialDisplayName,
  initialGender,
  initialDigitalPartnerAvatar,
  initialDigitalPartnerIdentity,
  initialDigitalPartnerMission,
  initialDigitalPartnerPersonality,
  digitalPartnerAvatarBasePath: partnerPath,
  onboardingAssetBasePath: assetPath,
  t,
  onComplete,
  onEnterProduct,
  onSkip,
}: ProductPersonalizationOnboardingPageProps) {
  const [step, setStep] = useState<"you" | "partner" | "ready">("you");
  // Has just the fields that the user touched. With `{ aboutMe: "x" }` here, a refetched display
  // name still shows up in the draft, while "x" covers any refetched `aboutMe`.
  const [edits, setEdits] = useState<Partial<PersonalizationDraft>>({});

  // What the user has typed stays when the rest is refetched.
  const draft: PersonalizationDraft = {
    displayName: initialDisplayName,
    gender: initialGender,
    aboutMe: initialAboutMe,
    digitalPartnerAvatar: initialDigitalPartnerAvatar,
    digitalPartnerIdentity: initialDigitalPartnerIdentity,
    digitalPartnerMission: initialDigitalPartnerMission,
    digitalPartnerPersonality: initialDigitalPartnerPersonality,
    ...edits,
  };
  // Spread into the stage and both forms, so that they work on one draft. The partner's name, for
  // one, can change from the form and from the avatar picker.
  const editing = {
    draft,
    // Starts from the `edits` of this render. Fields that change together must go in one call: of
    // two calls in the same event, the second would undo the first.
    onEdit: (fields: Partial<PersonalizationDraft>) => setEdits({ ...edits, ...fields }),
    translate: t,
  };

  const finishing = useMutation(
    async () => {
      // Taken out so that the check below narrows its type. Spreading the draft alone would leave
      // "" among the possible genders, which `Personalization` doesn't accept.
      const { gender } = draft;
      // Without a gender nothing is sent, and the user returns to the first form. If `onComplete`
      // fails, the line that sets "ready" isn't reached, so the form stays with its draft and
      // shows the error's message.
      if (gender === "") return setStep("you");
      await onComplete({ ...draft, gender });
      setStep("ready");
    },
    { inlineError: true },
  );

  // A name is soon typed again, and a choice made; a longer text isn't.
  const isTextEdited =
    draft.aboutMe !== initialAboutMe || draft.digitalPartnerMission !== initialDigitalPartnerMission;
  // Changing just the name or the avatar doesn't count as unsaved text, but one changed character
  // in either long text does. At "ready" the text has been handed over, so there is nothing left
  // to protect.
  const leave = useLeaveGuard(step !== "ready" && isTextEdited, finishing.isPending);

  // Selects both the background and the music: in the partner step it is 2, which gives the class
  // ending in `step-2` and the track `ambient-classical-2.mp3`.
  const stepNumber = { you: 1, partner: 2, ready: 3 }[step];
  return (
    <main className="isolate flex h-full flex-col overflow-y-auto px-[max(2rem,9%)]">
      <ProductImmersiveBackground step={stepNumber} />
      <header className="flex items-center justify-between gap-4 pt-10 pb-6">
        {brand}
        <div className="-mr-4 flex flex-wrap justify-end">
          <AmbientMusic
            source={`${assetPath}/ambient-classical-${stepNumber}.mp3`}
            label={t("personalization.music")}
          />
          {step !== "ready" && (
            <Button
              tone="ghost"
              className="text-muted"
              disabled={finishing.isPending}
              onClick={() => void leave(onSkip)}
            >
              {t(newWorkspace ? "personalization.skip" : "personalization.close")}
            </Button>
          )}
        </div>
      </header>
      {step === "ready" ? (
        <Ready
          draft={draft}
          partnerPath={partnerPath}
          assetPath={assetPath}
          enterLabel={t(newWorkspace ? "personalization.enter" : "personalization.close")}
          onEnter={onEnterProduct}
          translate={t}
        />
      ) : (
        <div className="my-auto grid gap-x-12 gap-y-8 pb-10 beside:grid-cols-[minmax(0,1fr)_auto]">
          <PartnerStage
            {...editing}
            step={step}
            greeting={newWorkspace ? "hello" : "again"}
            partnerPath={partnerPath}
          />
          <StartPanel className="min-h-130">
            {step === "you" ? (
              <AboutYouForm {...editing} assetPath={assetPath} onNext={() => setStep("partner")} />
            ) : (
              <PartnerForm
                {...editing}
                finishing={finishing.isPending}
                onBack={() => setStep("you")}
                onFinish={() => finishing.mutate()}
              />
            )}
            <FormError text={(finishing.failure?.error as Error | undefined)?.message} className="mt-3" />
          </StartPanel>
        </div>
      )}
    </main>
  );
}
