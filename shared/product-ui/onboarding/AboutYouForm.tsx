/*
 * Collects the user's name, gender and an optional text about them as one step of a longer draft.
 * The values live in the parent, which receives edits through onEdit; the form itself remembers
 * just whether it has been submitted. It moves on through onNext once name and gender are there.
 */
import type { Translate } from "@corvane/localization";
import { useState, type SubmitEvent } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input, Textarea } from "../components/forms/Input.tsx";
import { ChoiceField } from "./ChoiceField.tsx";
import { MAX_NAME_LENGTH, MAX_TEXT_LENGTH, type DraftStepProps } from "./personalization.ts";

interface AboutYouFormProps extends DraftStepProps {
  readonly assetPath: string;
  readonly onNext: () => void;
  readonly translate: Translate;
}

export function AboutYouForm({
  draft: { displayName, gender, aboutMe },
  onEdit,
  assetPath,
  onNext,
  translate: t,
}: AboutYouFormProps) {
  // Keeps the errors hidden until the first attempt, so an untouched form does not open with
  // complaints. Afterwards they come and go as the user types.
  const [tried, setTried] = useState(false);
  // A name made of spaces counts as missing.
  const nameMissing = displayName.trim() === "";
  const submit = (event: SubmitEvent<HTMLFormElement>) => {
    // Without this the browser would submit the form itself and load a new page.
    event.preventDefault();
    setTried(true);
    if (!nameMissing && gender !== "") return onNext();
    // Focus goes to the first thing missing: the name if it is blank, otherwise the first gender
    // card.
    event.currentTarget.querySelector<HTMLElement>(nameMissing ? "input" : "[role=radio]")?.focus();
  };
  // The browser's own validation is off, so submit runs even with empty fields. The picture
  // follows the choice: "female" loads gender-user-female.svg, and no choice loads
  // user-neutral.svg.
  return (
    <form noValidate className="flex grow flex-col" onSubmit={submit}>
      <div className="flex gap-4">
        <img
          src={`${assetPath}/${gender === "" ? "user-neutral" : `gender-user-${gender}`}.svg`}
          alt=""
          draggable={false}
          className="size-16 shrink-0 rounded-full bg-accent-soft"
        />
        <Field
          label={t("personalization.you.name")}
          error={tried && nameMissing ? t("personalization.you.nameMissing") : undefined}
          className="grow"
        >
          <Input
            autoFocus
            autoComplete="name"
            maxLength={MAX_NAME_LENGTH}
            value={displayName}
            onChange={(event) => onEdit({ displayName: event.target.value })}
          />
        </Field>
      </div>
      <ChoiceField
        label={t("personalization.you.gender")}
        value={gender === "" ? undefined : gender}
        choices={[
          { value: "female", label: t("personalization.you.female") },
          { value: "male", label: t("personalization.you.male") },
        ]}
        onChoose={(chosen) => onEdit({ gender: chosen })}
        error={tried && gender === "" ? t("personalization.you.genderMissing") : undefined}
      />
      <Field
        label={t("personalization.you.about")}
        aside={<span className="text-sm text-muted">{t("personalization.optional")}</span>}
      >
        <Textarea
          rows={4}
          maxLength={MAX_TEXT_LENGTH}
          placeholder={t("personalization.you.aboutPlaceholder")}
          value={aboutMe}
          onChange={(event) => onEdit({ aboutMe: event.target.value })}
        />
      </Field>
      <Button type="submit" tone="primary" size="large" className="mt-auto">
        {t("personalization.next")}
      </Button>
    </form>
  );
}
