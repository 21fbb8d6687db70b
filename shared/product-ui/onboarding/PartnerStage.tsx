/*
 * Shows the copy and the partner that go with the current step, and adds the picker in the partner
 * step. What the partner says comes from `greeting` in the first step and from the chosen
 * personality in the second. A choice in the picker goes through `choose` to `onEdit`, so the
 * picture and the form beside it change from the same draft.
 */
import type { DigitalPartnerAvatar } from "@corvane/client-sdk/agents/digitalPartner.ts";
import type { Translate } from "@corvane/localization";
import { useEffect, useRef } from "react";
import { ProductImmersiveStageCopy } from "./immersive.tsx";
import { Partner } from "./Partner.tsx";
import { PartnerPicker } from "./PartnerPicker.tsx";
import type { DraftStepProps } from "./personalization.ts";

interface PartnerStageProps extends DraftStepProps {
  readonly step: "you" | "partner";
  readonly greeting: "hello" | "again";
  readonly partnerPath: string;
  readonly translate: Translate;
}

/** Beside the form: what this step is about, and the partner, who can be changed once it is about that one. */
export function PartnerStage({
  step,
  greeting,
  draft: { digitalPartnerAvatar: avatar, digitalPartnerIdentity: name, digitalPartnerPersonality },
  onEdit,
  partnerPath,
  translate: t,
}: PartnerStageProps) {
  const heading = useRef<HTMLHeadingElement>(null);
  // Moves the focus to the new title, so that keyboard and screen reader users start at the top of
  // the partner step. The keyed element below is already mounted when the effect runs, so the ref
  // holds the new heading.
  useEffect(() => {
    // The first step begins at its first field.
    if (step === "partner") heading.current?.focus();
  }, [step]);

  const choose = (next: DigitalPartnerAvatar) => {
    const nameOf = (partner: DigitalPartnerAvatar) => t(`desktop.digitalCompanion.avatar.${partner}`);
    // A partner without a name from the user brings its own.
    const isUnnamed = ["", nameOf(avatar)].includes(name.trim());
    // Avatar and name go out in one edit. If the name is blank or still that of the old avatar, it
    // becomes the new avatar's name; a name the user made up stays, because spreading `false` adds
    // no field.
    onEdit({ digitalPartnerAvatar: next, ...(isUnnamed && { digitalPartnerIdentity: nameOf(next) }) });
  };
  return (
    <div key={step} className="flex flex-col justify-between gap-6 text-pretty animate-appear">
      <ProductImmersiveStageCopy
        titleRef={heading}
        eyebrow={t("personalization.progress", { step: step === "you" ? 1 : 2, steps: 2 })}
        title={t(`personalization.${step}.title`)}
        body={t(`personalization.${step}.intro`)}
      />
      <div className="flex flex-wrap items-end gap-x-10 gap-y-6">
        <Partner
          avatar={avatar}
          basePath={partnerPath}
          says={t(`personalization.says.${step === "you" ? greeting : digitalPartnerPersonality}`)}
        />
        {step === "partner" && (
          <div className="max-w-82 grow basis-64">
            <PartnerPicker value={avatar} onChoose={choose} basePath={partnerPath} translate={t} />
          </div>
        )}
      </div>
    </div>
  );
}
