/*
 * Second form of the personalization: the partner's name, personality and mission. It holds no
 * values of its own: each field shows `draft` and reports its change through `onEdit`, and the new
 * value comes back with the next render. Submitting passes control to `onFinish`, while
 * `finishing` tells the form that this work is still running.
 */
import { digitalPartnerPersonalities } from "@corvane/client-sdk/agents/digitalPartner.ts";
import type { Translate } from "@corvane/localization";
import ArrowLeft from "lucide-react/icons/arrow-left";
import { Button } from "../components/buttons/Button.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input, Textarea } from "../components/forms/Input.tsx";
import { personalityIcons } from "../digitalCompanion/personalityIcons.ts";
import { ChoiceField } from "./ChoiceField.tsx";
import { MAX_PARTNER_NAME_LENGTH, MAX_TEXT_LENGTH, type DraftStepProps } from "./personalization.ts";

interface PartnerFormProps extends DraftStepProps {
  /**
   * While true, the way back is disabled and the submit button is busy, so the step can't be left
   * through this form in the middle of saving.
   */
  readonly finishing: boolean;
  readonly onBack: () => void;
  readonly onFinish: () => void;
  readonly translate: Translate;
}

export function PartnerForm({ draft, onEdit, finishing, onBack, onFinish, translate: t }: PartnerFormProps) {
  return (
    <form
      className="flex grow flex-col"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a page, and the draft,
        // which is held in React state, would be lost.
        event.preventDefault();
        onFinish();
      }}
    >
      <Field label={t("personalization.partner.name")}>
        <Input
          maxLength={MAX_PARTNER_NAME_LENGTH}
          value={draft.digitalPartnerIdentity}
          onChange={(event) => onEdit({ digitalPartnerIdentity: event.target.value })}
        />
      </Field>
      <ChoiceField
        label={t("personalization.partner.personality")}
        value={draft.digitalPartnerPersonality}
        choices={digitalPartnerPersonalities.map((personality) => {
          // JSX takes a lower-case tag for an HTML element, so the looked-up component needs a
          // capitalized name.
          const Icon = personalityIcons[personality];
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
          maxLength={MAX_TEXT_LENGTH}
          value={draft.digitalPartnerMission}
          onChange={(event) => onEdit({ digitalPartnerMission: event.target.value })}
        />
      </Field>
      <div className="mt-auto flex gap-3">
        <Button size="large" disabled={finishing} onClick={onBack}>
          <ArrowLeft aria-hidden="true" className="size-4" />
          {t("personalization.back")}
        </Button>
        <Button type="submit" tone="primary" size="large" busy={finishing} className="grow">
          {t("personalization.finish")}
        </Button>
      </div>
    </form>
  );
}
