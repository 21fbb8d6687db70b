/*
 * Settles the question that waits in the `entryQuestion` store. `Asking` loads the entry form of
 * each orchestration and answers at once when no form has anything left to ask or when loading
 * fails; otherwise `Questions` collects and checks the values. Every way out ends in
 * `question.answer`, which empties the store and so takes the dialog away. `askedOf` decides what
 * is still open, and display, check and result all go through it, so they must keep using the same
 * `hasText`.
 */
import type { OrchestrationEntryForm } from "@corvane/client-sdk/orchestrations/entryForm.ts";
import { isEntryInputComplete } from "@corvane/client-sdk/orchestrations/entryInput.ts";
import { Fragment, useEffect, useEffectEvent, useState } from "react";
import { productToast } from "../../../components/feedback/ProductToaster.tsx";
import { FormDialog } from "../../../components/overlays/FormDialog.tsx";
import { useStore } from "../../../data/store.ts";
import { useQuery } from "../../../data/useQuery.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { failureSentence } from "../../commands/mutationError.ts";
import { useOrchestrationsScreen } from "../../context.ts";
import { EntryInputFields, initialEntryInput, type EntryInputValue } from "./EntryInputFields.tsx";
import { entryQuestion, type EntryQuestion } from "./entryInputs.ts";

type Forms = readonly (readonly [id: string, form: OrchestrationEntryForm])[];

/** What has been written is there already, with its files. A name alone says nothing to a form that needs a text. */
const askedOf = (form: OrchestrationEntryForm, hasText: boolean) => ({
  ...form,
  showInput: form.showInput && form.inputRequired && !hasText,
  acceptFiles: false,
  filesRequired: false,
});

/**
 * Fields count even when they are optional, but an optional input does not. A form with a required
 * input and no fields asks nothing when `hasText` is true, and asks for the text when it is false.
 */
const asksNothing = (form: OrchestrationEntryForm, hasText: boolean): boolean => {
  const { showInput, fields } = askedOf(form, hasText);
  return !showInput && fields.length === 0;
};

function Questions({ question, forms }: { readonly question: EntryQuestion; readonly forms: Forms }) {
  const t = useTranslate();
  const { text, hasText } = question;
  // The function runs on the first render only, so what has been filled in outlasts later renders.
  // Plain forms get their values too, because the answer has to cover them.
  const [values, setValues] = useState<Readonly<Record<string, EntryInputValue>>>(() =>
    Object.fromEntries(forms.map(([id, form]) => [id, initialEntryInput(askedOf(form, hasText))])),
  );
  // Stays false until the first attempt to start, so that an untouched form shows no errors. From
  // then on the marks follow each edit.
  const [isChecked, setChecked] = useState(false);
  const asked = forms.filter(([, form]) => !asksNothing(form, hasText));
  const valueOf = (id: string, form: OrchestrationEntryForm) =>
    values[id] ?? initialEntryInput(askedOf(form, hasText));
  const submit = () => {
    setChecked(true);
    // Goes through all forms and not just those shown, measured by what `askedOf` leaves open. An
    // input that is not shown therefore cannot hold up the start.
    const isComplete = forms.every(([id, form]) => {
      const { input, fields, files } = valueOf(id, form);
      return isEntryInputComplete(askedOf(form, hasText), input, fields, files);
    });
    if (!isComplete) return;
    const byForm = <Value,>(read: (value: EntryInputValue, form: OrchestrationEntryForm) => Value) =>
      Object.fromEntries(forms.map(([id, form]) => [id, read(valueOf(id, form), form)]));
    // A form that showed its input gets the typed text, any other gets the text of the question.
    // Files are grouped by their key: two files under "plan" become one entry "plan" with both in
    // the order they were added.
    question.answer({
      inputs: byForm(({ input, fields }, form) => ({
        snapshotId: form.snapshotId,
        input: askedOf(form, hasText).showInput ? input : text,
        fields,
      })),
      fieldFiles: byForm(({ files }) =>
        Object.fromEntries(
          Map.groupBy(files, ({ key }) => key)
            .entries()
            .map(([key, given]) => [key, given.map(({ file }) => file)]),
        ),
      ),
    });
  };
  // A single form puts its orchestration's name in the title; with several, each gets a heading
  // instead. Closing answers with undefined, so that the waiting promise still settles.
  return (
    <FormDialog
      title={(asked.length === 1 && asked[0]?.[1].orchestrationName) || t("orchestration.run.input")}
      submitLabel={t("orchestration.run.start")}
      onSubmit={submit}
      onClose={() => question.answer(undefined)}
    >
      {asked.map(([id, form]) => (
        <Fragment key={id}>
          {asked.length > 1 && <h3 className="mb-2 truncate font-semibold">{form.orchestrationName}</h3>}
          <EntryInputFields
            entry={askedOf(form, hasText)}
            value={valueOf(id, form)}
            onChange={(value) => setValues((earlier) => ({ ...earlier, [id]: value }))}
            isChecked={isChecked}
          />
        </Fragment>
      ))}
    </FormDialog>
  );
}

function Asking({ question }: { readonly question: EntryQuestion }) {
  const t = useTranslate();
  const { api } = useOrchestrationsScreen();
  const { orchestrationIds, text: input, hasText } = question;
  // What was published since the last question counts.
  const [askedAt] = useState(Date.now);
  const { data: forms, error } = useQuery({
    key: ["orchestrationRuns", "entry", orchestrationIds, askedAt],
    // The pairs keep the order of the ids. One failed load fails them all, so no answer goes out
    // with a form lacking.
    load: () =>
      Promise.all(
        orchestrationIds.map(async (id) => [id, await api.loadWorkbenchOrchestrationEntryInput(id)] as const),
      ),
  });
  // Undefined while the forms load, which keeps the effect below from answering early. An empty
  // list of orchestrations counts as plain.
  const isPlain = forms?.every(([, form]) => asksNothing(form, hasText));
  // An effect event reads the latest question and forms without being a dependency, so the effect
  // runs again only when `isPlain` or `error` changes.
  const answer = useEffectEvent(() => {
    if (error) productToast.error(failureSentence(error, t));
    question.answer(
      error || !forms
        ? undefined
        : {
            inputs: Object.fromEntries(
              forms.map(([id, { snapshotId }]) => [id, { snapshotId, input, fields: {} }]),
            ),
            fieldFiles: {},
          },
    );
  });
  useEffect(() => {
    if (isPlain || error) answer();
  }, [isPlain, error]);
  return forms && !isPlain && <Questions question={question} forms={forms} />;
}

/** Shows what `askEntryAnswer` wants to know. */
export function EntryInputDialog() {
  // The key gives a question about other orchestrations a fresh `Asking`, with its own time of
  // asking and its own values.
  const question = useStore(entryQuestion, ({ current }) => current);
  return question && <Asking key={question.orchestrationIds.join()} question={question} />;
}
