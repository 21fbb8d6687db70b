/*
 * Renders the less common inputs of a quick-create draft, from the start date to a column of
 * checkboxes. It keeps no copy of the draft: edits go out through `onChange` as partial drafts,
 * and the controls show whatever `draft` holds next. The assignees and the two flags decide which
 * controls appear. Hiding a control doesn't reset its value, so `planCreation` has to decide again
 * what applies.
 */
import type { ActorOption } from "@corvane/client-sdk/quickCreate/actorPage.ts";
import { ActorPicker } from "../actors/ActorPicker.tsx";
import type { ActorSource } from "../actors/selection.ts";
import { Checkbox } from "../components/forms/Checkbox.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input, Textarea } from "../components/forms/Input.tsx";
import { writtenField } from "../components/forms/whoWrote.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { canConverse, type QuickCreateDraft } from "./draft.ts";
import { draftTitleField } from "./draftTitleField.ts";

export const ACCEPTANCE_FIELD = "quick-create-acceptance";
/**
 * The same two types that `canConverse` accepts for the one worker of a conversation.
 */
const COLLABORATOR_TYPES = ["AGENT", "DIGITAL_EMPLOYEE"] as const;

interface QuickCreateOptionsProps {
  readonly draft: QuickCreateDraft;
  readonly assignees: readonly ActorOption[];
  readonly actors: ActorSource;
  readonly startsAgent: boolean;
  /**
   * Counts only together with `startsAgent`; alone it shows nothing.
   */
  readonly cloudAvailable: boolean;
  /**
   * Gets just the fields that changed, so the caller has to merge them into the draft. The
   * acceptance criteria come as a pair, text and typed text, and must be stored together.
   */
  readonly onChange: (change: Partial<QuickCreateDraft>) => void;
}

/** What most tasks do without. */
export function QuickCreateOptions({
  draft,
  assignees,
  actors,
  startsAgent,
  cloudAvailable,
  onChange,
}: QuickCreateOptionsProps) {
  const t = useTranslate();
  // False for an empty list too, so collaborators are offered until somebody other than a MEMBER
  // is assigned. A MEMBER next to an AGENT already hides them.
  const hasWorker = assignees.some(({ type }) => type !== "MEMBER");
  // Each name is at once the draft's field and the end of the translation key, so renaming one
  // means renaming the other.
  const option = (name: "isConversation" | "waitsForRepository" | "inCloud" | "startsCollaborators") => (
    <Checkbox checked={draft[name]} onCheckedChange={(checked) => onChange({ [name]: checked })}>
      {t(`quickActions.option.${name}`)}
    </Checkbox>
  );
  // Removing the last collaborator hides `startsCollaborators` but may leave it true;
  // `planCreation` then finds no first collaborator and starts nobody on its account.
  return (
    <div className="border-t border-line pt-3">
      {draft.mode === "agent" && (
        <Field label={t("workItems.field.title")}>
          <Input {...draftTitleField(draft, onChange)} placeholder={t("quickActions.titleGenerated")} />
        </Field>
      )}
      <Field label={t("workItems.field.startDate")}>
        <Input
          type="date"
          className="w-48"
          value={draft.startDate}
          onValueChange={(startDate) => onChange({ startDate })}
        />
      </Field>
      <Field label={t("quickActions.acceptance")}>
        <Textarea
          autoGrow
          rows={2}
          name={ACCEPTANCE_FIELD}
          {...writtenField(
            { text: draft.acceptanceCriteria, userText: draft.criteriaUserText },
            ({ text: acceptanceCriteria, userText: criteriaUserText }) =>
              onChange({ acceptanceCriteria, criteriaUserText }),
          )}
          placeholder={t("quickActions.acceptancePlaceholder")}
        />
      </Field>
      {!hasWorker && (
        <Field label={t("quickActions.collaborators")} description={t("quickActions.collaboratorsHint")}>
          <ActorPicker
            {...actors}
            multiple
            label={t("quickActions.collaborators")}
            categories={COLLABORATOR_TYPES}
            selected={draft.collaborators}
            onChange={(collaborators) => onChange({ collaborators })}
          />
        </Field>
      )}
      <div className="grid gap-2">
        {!hasWorker && draft.collaborators.length > 0 && option("startsCollaborators")}
        {canConverse(assignees) && option("isConversation")}
        {startsAgent && option("waitsForRepository")}
        {startsAgent && cloudAvailable && option("inCloud")}
      </div>
    </div>
  );
}
