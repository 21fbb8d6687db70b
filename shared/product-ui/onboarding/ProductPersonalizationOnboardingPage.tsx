import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import type { DigitalPartnerAvatar } from "@corvane/client-sdk/digitalPartner.ts";
import type { Translate } from "@corvane/localization";
import ArrowLeft from "lucide-react/icons/arrow-left";
import { useEffect, useRef, useState, type ReactNode } from "react";
import { Button } from "../components/Button.tsx";
import { FormError } from "../components/FormError.tsx";
import { StartPanel } from "../start/StartPanel.tsx";
import { AboutYouForm } from "./AboutYouForm.tsx";
import { AmbientMusic } from "./AmbientMusic.tsx";
import { Partner } from "./Partner.tsx";
import { PartnerForm } from "./PartnerForm.tsx";
import { PartnerPicker } from "./PartnerPicker.tsx";
import type { Personalization, PersonalizationDraft } from "./personalization.ts";
import { Ready } from "./Ready.tsx";

type Step = "you" | "partner" | "ready";

interface ProductPersonalizationOnboardingPageProps {
  /** The workspace is new to the user; otherwise they come to change something. */
  readonly newWorkspace: boolean;
  readonly brand: ReactNode;
  readonly initialAboutMe: string;
  readonly initialDisplayName: string;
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
  readonly onEnterProduct: () => void;
  readonly onSkip: () => Promise<void>;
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
  const [step, setStep] = useState<Step>("you");
  const [edits, setEdits] = useState<Partial<PersonalizationDraft>>({});
  const [running, setRunning] = useState<"finish" | "skip">();
  const [failure, setFailure] = useState<string>();
  const heading = useRef<HTMLHeadingElement>(null);

  // What the user has typed stays when the rest is read anew.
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
  const { gender, digitalPartnerAvatar: avatar } = draft;
  const onEdit = (fields: Partial<PersonalizationDraft>) => setEdits({ ...edits, ...fields });

  const word = step !== "you" ? draft.digitalPartnerPersonality : newWorkspace ? "hello" : "again";

  useEffect(() => {
    if (step === "partner") heading.current?.focus();
  }, [step]);

  const run = async (
    name: "finish" | "skip",
    action: () => Promise<void>,
    describe: (failure: unknown) => string,
  ) => {
    if (running) return;
    setRunning(name);
    setFailure(undefined);
    try {
      await action();
    } catch (reason) {
      setFailure(describe(reason));
    }
    setRunning(undefined);
  };
  const finish = () =>
    run(
      "finish",
      async () => {
        if (gender === "") return setStep("you");
        await onComplete({ ...draft, gender });
        setStep("ready");
      },
      (reason) => (reason as Error).message,
    );
  const skip = () =>
    run("skip", onSkip, (reason) =>
      t(
        isNetworkConnectionFailure(reason)
          ? "common.error.networkConnection"
          : "onboarding.error.operationFailed",
      ),
    );

  const choosePartner = (next: DigitalPartnerAvatar) => {
    const nameOf = (partner: DigitalPartnerAvatar) => t(`desktop.digitalCompanion.avatar.${partner}`);
    // A partner without a name from the user brings its own.
    const unnamed = ["", nameOf(avatar)].includes(draft.digitalPartnerIdentity.trim());
    onEdit({ digitalPartnerAvatar: next, ...(unnamed && { digitalPartnerIdentity: nameOf(next) }) });
  };

  return (
    <main className="flex h-full flex-col overflow-y-auto px-[max(2rem,9%)]">
      <header className="flex items-center justify-between gap-4 pt-10 pb-6">
        {brand}
        <div className="-mr-4 flex flex-wrap justify-end">
          <AmbientMusic basePath={assetPath} label={t("personalization.music")} />
          {step !== "ready" && (
            <Button
              tone="ghost"
              className="text-muted"
              busy={running === "skip"}
              disabled={running === "finish"}
              onClick={() => void skip()}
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
          <div key={step} className="flex flex-col justify-between gap-6 text-pretty animate-appear">
            <div>
              <p className="text-sm text-muted">
                {t("personalization.progress", { step: step === "you" ? 1 : 2, steps: 2 })}
              </p>
              <h1
                ref={heading}
                tabIndex={-1}
                className="mt-1 text-2xl font-semibold tracking-tight outline-none"
              >
                {t(`personalization.${step}.title`)}
              </h1>
              <p className="mt-1.5 max-w-104 text-muted">{t(`personalization.${step}.intro`)}</p>
            </div>
            <div className="flex flex-wrap items-end gap-x-10 gap-y-6">
              <Partner avatar={avatar} basePath={partnerPath} says={t(`personalization.says.${word}`)} />
              {step === "partner" && (
                <div className="max-w-82 grow basis-64">
                  <PartnerPicker
                    value={avatar}
                    onChoose={choosePartner}
                    basePath={partnerPath}
                    translate={t}
                  />
                </div>
              )}
            </div>
          </div>
          <StartPanel className="min-h-130">
            {step === "you" ? (
              <AboutYouForm
                draft={draft}
                onEdit={onEdit}
                assetBasePath={assetPath}
                onNext={() => setStep("partner")}
                translate={t}
              >
                <Button type="submit" tone="primary" size="large" className="mt-auto">
                  {t("personalization.next")}
                </Button>
              </AboutYouForm>
            ) : (
              <PartnerForm draft={draft} onEdit={onEdit} onFinish={() => void finish()} translate={t}>
                <div className="mt-auto flex gap-3">
                  <Button size="large" disabled={running !== undefined} onClick={() => setStep("you")}>
                    <ArrowLeft aria-hidden="true" className="size-4" />
                    {t("personalization.back")}
                  </Button>
                  <Button
                    type="submit"
                    tone="primary"
                    size="large"
                    busy={running === "finish"}
                    className="grow"
                  >
                    {t("personalization.finish")}
                  </Button>
                </div>
              </PartnerForm>
            )}
            <FormError text={failure} className="mt-3" />
          </StartPanel>
        </div>
      )}
    </main>
  );
}
