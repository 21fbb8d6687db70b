/*
 * Turns the companion's query state into a settings panel with an editable form.
 * DigitalCompanionSection waits for the data and mounts CompanionForm with it, and
 * useCompanionDraft holds the edits from there on. The controls show the draft and report changes
 * back to the hook. Saving takes two routes: the switch and the avatar are written at once, while
 * name, mission and personality gather as edits until the form is submitted.
 */
import { digitalPartnerPersonalities } from "@corvane/client-sdk/agents/digitalPartner.ts";
import { useEffect, type ReactNode } from "react";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { ChoiceCards } from "../../components/forms/RadioGroup.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { Section } from "../../components/layout/Section.tsx";
import type { AsyncState } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ProductSettingsPanel } from "../../productSettings/ProductSettingsPanel.tsx";
import { SaveBar } from "../../productSettings/SaveBar.tsx";
import { personalityIcons } from "../personalityIcons.ts";
import { AvatarChoice } from "./AvatarChoice.tsx";
import { CompanionCard } from "./CompanionCard.tsx";
import { useCompanionDraft, type CompanionSource, type CompanionConfiguration } from "./useCompanionDraft.ts";

const MAX_NAME = 80;
/**
 * Serves as the textarea's limit and as the maximum in the counter beside its label. The counter
 * goes by code points, so an emoji made of two UTF-16 units counts as one there.
 */
const MAX_MISSION = 2000;

/**
 * Takes in the source's two functions beside the companion, so the form can split them off with a
 * rest pattern and hand them to the hook together.
 */
interface CompanionFormProps extends CompanionSource {
  /**
   * The saved state, not the draft. A newer one may arrive while the user types; the hook lays the
   * edits over it.
   */
  readonly companion: CompanionConfiguration;
}

/**
 * Needs loaded data, so it is mounted inside AsyncView's render function. Unsaved edits live in
 * this component's state and are gone once it unmounts.
 */
function CompanionForm({ companion, ...source }: CompanionFormProps) {
  const t = useTranslate();
  const form = useCompanionDraft(companion, source);
  // `busy` disables the switch and the avatars, but not the text fields or the personality cards.
  // What is typed during a save survives, since the hook then removes only edits that still equal
  // what was sent.
  const { draft, busy, dirty, valid, edit } = form;
  // The same trim test as in the hook's `valid`: a name of blanks shows the error and also keeps
  // the form from saving.
  const isMissing = (text: string) => text.trim() === "";
  // Each field hands `edit` a change of its own member only. Typing a name thus leaves the mission
  // out of the edits, and an untouched mission keeps following the saved companion.
  return (
    <form
      className="@container relative flex flex-col gap-7"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and navigate.
        event.preventDefault();
        // Enter in the name field can submit too, so the condition behind the bar's `invalid` is
        // tested here again. The promise can be dropped because `save` reports its failures
        // itself.
        if (valid && dirty) void form.save();
      }}
    >
      <CompanionCard
        companion={draft}
        busy={busy}
        onEnabledChange={(enabled) => void form.setEnabled(enabled)}
      />
      <Section
        title={t("desktop.digitalCompanion.avatar")}
        description={t("desktop.digitalCompanion.avatarDescription")}
      >
        <AvatarChoice
          value={draft.avatar}
          disabled={busy}
          onChoose={(avatar) => void form.selectAvatar(avatar)}
        />
      </Section>
      <Section
        title={t("desktop.digitalCompanion.identity")}
        description={t("desktop.digitalCompanion.identityDescription")}
      >
        <Field
          label={t("desktop.digitalCompanion.name")}
          error={isMissing(draft.name) ? t("desktop.digitalCompanion.nameRequired") : undefined}
        >
          <Input
            maxLength={MAX_NAME}
            placeholder={t("desktop.digitalCompanion.namePlaceholder")}
            value={draft.name}
            onValueChange={(name) => edit({ name })}
          />
        </Field>
        <Field
          label={t("desktop.digitalCompanion.mission")}
          aside={
            <span className="text-sm text-muted tabular-nums">
              {t("desktop.digitalCompanion.characterCount", {
                count: Array.from(draft.mission).length,
                max: MAX_MISSION,
              })}
            </span>
          }
          error={isMissing(draft.mission) ? t("desktop.digitalCompanion.missionRequired") : undefined}
        >
          <Textarea
            rows={4}
            maxLength={MAX_MISSION}
            placeholder={t("desktop.digitalCompanion.missionPlaceholder")}
            value={draft.mission}
            onValueChange={(mission) => edit({ mission })}
          />
        </Field>
      </Section>
      <Section
        title={t("desktop.digitalCompanion.personality")}
        description={t("desktop.digitalCompanion.personalityDescription")}
      >
        <ChoiceCards
          aria-label={t("desktop.digitalCompanion.personality")}
          className="@md:grid-cols-2"
          value={draft.personality}
          onValueChange={(personality) => edit({ personality })}
          choices={digitalPartnerPersonalities.map((personality) => ({
            value: personality,
            label: t(`desktop.digitalCompanion.personality.${personality}`),
            description: t(`desktop.digitalCompanion.personality.${personality}Hint`),
            icon: decorativeIcon(personalityIcons[personality], "mt-0.5 size-4.5 text-accent-ink"),
          }))}
        />
      </Section>
      <FormError text={form.conflict} />
      <SaveBar
        label={t("desktop.digitalCompanion.saveChanges")}
        status={t(`desktop.digitalCompanion.${dirty ? "unsaved" : "allSaved"}`)}
        dirty={dirty}
        busy={busy}
        invalid={!valid || !dirty}
        onDiscard={form.discard}
      />
    </form>
  );
}

/**
 * Replaces the loaded companion by its query state, hence the Omit. onUpdate and onLoad are passed
 * through as they are.
 */
interface DigitalCompanionSectionProps extends Omit<CompanionFormProps, "companion"> {
  readonly companion: AsyncState<CompanionConfiguration>;
  /** What it remembers, at the end. */
  readonly memoryContent: ReactNode;
}

/** The settings of the member's companion. */
export function DigitalCompanionSection({
  companion,
  memoryContent,
  ...source
}: DigitalCompanionSectionProps) {
  const t = useTranslate();
  // Taken out so that the effect depends on the error and not on the query object: a new object
  // with the same error raises no second toast.
  const { error } = companion;
  useEffect(() => {
    if (error !== undefined) productToast.error(t("desktop.digitalCompanion.loadFailed"));
  }, [error, t]);
  // The memory content stands inside the render function as well, so it appears together with the
  // form.
  return (
    <ProductSettingsPanel
      title={t("desktop.digitalCompanion.title")}
      description={t("desktop.digitalCompanion.description")}
    >
      <AsyncView query={companion} errors={{ fallback: "desktop.digitalCompanion.loadFailed" }}>
        {(data) => (
          <>
            <CompanionForm companion={data} {...source} />
            {memoryContent}
          </>
        )}
      </AsyncView>
    </ProductSettingsPanel>
  );
}
