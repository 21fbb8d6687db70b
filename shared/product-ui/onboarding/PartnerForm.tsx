import { digitalPartnerPersonalities } from "@corvane/client-sdk/digitalPartner.ts";
import type { Translate } from "@corvane/localization";
import Brain from "lucide-react/icons/brain";
import Heart from "lucide-react/icons/heart";
import Sun from "lucide-react/icons/sun";
import Waves from "lucide-react/icons/waves";
import type { ReactNode } from "react";
import { Field } from "../components/Field.tsx";
import { Input, Textarea } from "../components/Input.tsx";
import { ChoiceField } from "./ChoiceField.tsx";
import { LONGEST_PARTNER_NAME, LONGEST_TEXT, type DraftStepProps } from "./personalization.ts";

const icons = { gentle: Heart, cheerful: Sun, rational: Brain, calm: Waves };

interface PartnerFormProps extends DraftStepProps {
  readonly onFinish: () => void;
  readonly translate: Translate;
  /** The buttons. */
  readonly children: ReactNode;
}

export function PartnerForm({ draft, onEdit, onFinish, translate: t, children }: PartnerFormProps) {
  return (
    <form
      className="flex grow flex-col"
      onSubmit={(event) => {
        event.preventDefault();
        onFinish();
      }}
    >
      <Field label={t("personalization.partner.name")}>
        <Input
          maxLength={LONGEST_PARTNER_NAME}
          value={draft.digitalPartnerIdentity}
          onChange={(event) => onEdit({ digitalPartnerIdentity: event.target.value })}
        />
      </Field>
      <ChoiceField
        label={t("personalization.partner.personality")}
        value={draft.digitalPartnerPersonality}
        choices={digitalPartnerPersonalities.map((personality) => {
          const Icon = icons[personality];
          return {
            value: personality,
            label: t(`desktop.digitalCompanion.personality.${personality}`),
            icon: <Icon aria-hidden="true" className="mt-0.5 size-4.5 shrink-0 text-accent-ink" />,
          };
        })}
        onChoose={(digitalPartnerPersonality) => onEdit({ digitalPartnerPersonality })}
      />
      <Field label={t("personalization.partner.mission")}>
        <Textarea
          maxLength={LONGEST_TEXT}
          value={draft.digitalPartnerMission}
          onChange={(event) => onEdit({ digitalPartnerMission: event.target.value })}
        />
      </Field>
      {children}
    </form>
  );
}
