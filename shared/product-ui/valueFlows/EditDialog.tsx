/*
 * Provides one form dialog for every edit that needs input, with the fields chosen by the kind of
 * edit. The dialog keeps the edit being typed in state and the edit it began with as a reference.
 * For saving, the editable fields are separated from the parts that only locate the item, handed
 * to useSharedEdit, and merged back into a full edit when the document is written. The same field
 * list supplies the readable labels and values.
 */
import { editValueFlowDocument, type ValueFlowEdit } from "@corvane/client-sdk/valueFlows/editing.ts";
import type { ValueFlowDefinition } from "@corvane/client-sdk/valueFlows/records.ts";
import {
  VALUE_FLOW_AGGREGATIONS,
  type ValueFlowAggregation,
} from "@corvane/client-sdk/valueFlows/vocabulary.ts";
import type { MessageKey, Translate } from "@corvane/localization";
import { useState } from "react";
import { Checkbox } from "../components/forms/Checkbox.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input, Textarea } from "../components/forms/Input.tsx";
import { Select } from "../components/forms/Select.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import { useSharedEdit, type FieldLabels } from "../data/useSharedEdit.ts";
import { useWriteForm } from "../data/useWriteForm.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { useNotices, useValueFlows } from "./context.ts";
import { aggregationKeys } from "./MetricsDashboard.tsx";
import { TimeZoneField } from "./TimeZoneField.tsx";

/** The edits that a form asks for; the others happen at a click. */
export type FormEdit = Extract<
  ValueFlowEdit,
  { readonly kind: "basics" | "stage" | "operation" | "metric" | "binding" }
>;

/**
 * The satisfies clause makes the compiler demand a title for each kind, so adding a kind to
 * FormEdit without one fails the build.
 */
const titles = {
  basics: "valueFlow.editor.step.basic",
  stage: "valueFlow.editor.stage",
  operation: "valueFlow.editor.operation",
  metric: "valueFlow.editor.metric",
  binding: "valueFlow.editor.binding",
} as const satisfies Record<FormEdit["kind"], string>;

type EditFields = Readonly<Record<string, string | boolean>>;

/** What the form asks for; the rest of an edit says where it belongs. */
const fieldsOf = (edit: FormEdit): EditFields =>
  Object.fromEntries(
    Object.entries(edit).filter(
      ([name, value]) => name in fieldLabels && (typeof value === "string" || typeof value === "boolean"),
    ),
  ) as EditFields;

/**
 * This list also decides what fieldsOf lets through. An operation edit with kind, id, stageId,
 * name and required is reduced to name and required, as the others have no entry here. A new form
 * field needs an entry, or it is left out of what useSharedEdit gets. Being declared after
 * fieldsOf does no harm, since it is read only when that function runs.
 */
const fieldLabels = {
  name: "common.name",
  description: "common.description",
  timeZone: "valueFlow.editor.timeZone",
  completionEvidenceRequired: "valueFlow.editor.evidenceRequired",
  required: "valueFlow.editor.required",
  aggregation: "valueFlow.editor.aggregation",
  key: "common.name",
  value: "valueFlow.editor.binding.value",
} as const satisfies Record<string, MessageKey>;

/**
 * Builds, for each field, a pair of its translated label and a function that makes a value
 * readable: true becomes the text for "on", an aggregation becomes its translated name, and other
 * text stays as it is.
 */
const labelsOf = (t: Translate): FieldLabels<EditFields> =>
  Object.fromEntries(
    Object.entries(fieldLabels).map(([name, label]) => [
      name,
      [
        t(label),
        (value: string | boolean) => {
          if (typeof value === "boolean") return t(value ? "common.on" : "common.off");
          return name === "aggregation" ? t(aggregationKeys[value as ValueFlowAggregation]) : value;
        },
      ],
    ]),
  );

/** The edit that would change nothing. What is new, or is gone by now, has none but the one that was begun. */
function standingEdit(definition: ValueFlowDefinition, initial: FormEdit): FormEdit {
  // There is one set of basic data per definition, so it is read straight from there with no
  // lookup.
  if (initial.kind === "basics") {
    const { name, description, timeZone } = definition;
    return { kind: "basics", name, description, timeZone };
  }
  // A binding has no id to find it by, so the edit that was begun is its own reference.
  if (initial.kind === "binding") return initial;
  const items = { stage: definition.stages, operation: definition.operations, metric: definition.metrics };
  // A new item has no id and so matches nothing; a deleted one is not found either. Both fall back
  // to the initial edit.
  const standing = items[initial.kind].find(({ id }) => id === initial.id);
  // The record is spread last, so its current values win while kind stays from the edit. If a
  // stage was opened as "Draft" and the definition now says "Review", the result carries "Review".
  return standing ? ({ ...initial, ...standing } as FormEdit) : initial;
}

/**
 * Blanks do not count as input. A binding needs both its key and its value; for the other kinds
 * the name is enough, so an empty description does not hold up the form.
 */
const isComplete = (edit: FormEdit) =>
  edit.kind === "binding" ? edit.key.trim() !== "" && edit.value.trim() !== "" : edit.name.trim() !== "";

function ValueFlowAggregationSelect(control: {
  readonly value: ValueFlowAggregation;
  readonly onValueChange: (aggregation: ValueFlowAggregation) => void;
}) {
  const t = useTranslate();
  return (
    <Field label={t("valueFlow.editor.aggregation")} description={t("valueFlow.dashboard.source")}>
      <Select
        {...control}
        choices={VALUE_FLOW_AGGREGATIONS.map((value) => ({ value, label: t(aggregationKeys[value]) }))}
      />
    </Field>
  );
}

export function EditDialog({
  definition,
  initial,
  onClose,
}: {
  readonly definition: ValueFlowDefinition;
  readonly initial: FormEdit;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const { api } = useValueFlows();
  // Only the first value of initial is used here. The prop itself stays unchanged as the reference
  // for standingEdit while this state follows the typing.
  const [edit, setEdit] = useState(initial);
  const notices = useNotices("valueFlow.notice.saved", "valueFlow.notice.saveFailed");
  // The current fields and those of a given definition go through the same fieldsOf, so both sides
  // have the same shape and can be compared field by field.
  const write = useSharedEdit<ValueFlowDefinition, EditFields>(definition, fieldsOf(edit), {
    fieldsOf: (shown) => fieldsOf(standingEdit(shown, initial)),
    reloads: notices.invalidates,
    labels: labelsOf(t),
  });
  // The write uses the definition passed to the callback, not the prop, so id, version and
  // document belong together. In the merged edit, the state supplies kind, id, stageId or
  // replaces, and the fields from the callback override the typed values.
  const form = useWriteForm(
    () =>
      write((fields, shown) =>
        api.update(shown.id, shown.version, editValueFlowDocument(shown, { ...edit, ...fields } as FormEdit)),
      ),
    { ...notices, onClose },
  );
  // Merges into the latest state through the updater form, so two changes in one render do not
  // lose each other.
  const change = (next: object) => setEdit((current) => ({ ...current, ...next }));
  return (
    <FormDialog {...form} title={t(titles[edit.kind])} submitDisabled={!isComplete(edit)}>
      {edit.kind === "binding" ? (
        <>
          <Field label={t("common.name")}>
            <Input maxLength={200} value={edit.key} onValueChange={(key) => change({ key })} />
          </Field>
          <Field label={t("valueFlow.editor.binding.value")}>
            <Textarea maxLength={4000} value={edit.value} onValueChange={(value) => change({ value })} />
          </Field>
        </>
      ) : (
        <Field label={t("common.name")}>
          <Input maxLength={200} value={edit.name} onValueChange={(name) => change({ name })} />
        </Field>
      )}
      {edit.kind === "basics" && (
        <>
          <Field label={t("common.description")}>
            <Textarea
              maxLength={10_000}
              value={edit.description}
              onValueChange={(description) => change({ description })}
            />
          </Field>
          <TimeZoneField value={edit.timeZone} onValueChange={(timeZone) => change({ timeZone })} />
        </>
      )}
      {edit.kind === "stage" && (
        <Checkbox
          checked={edit.completionEvidenceRequired}
          onCheckedChange={(completionEvidenceRequired) => change({ completionEvidenceRequired })}
        >
          {t("valueFlow.editor.evidenceRequired")}
        </Checkbox>
      )}
      {edit.kind === "operation" && (
        <Checkbox checked={edit.required} onCheckedChange={(required) => change({ required })}>
          {t("valueFlow.editor.required")}
        </Checkbox>
      )}
      {edit.kind === "metric" && (
        <ValueFlowAggregationSelect
          value={edit.aggregation}
          onValueChange={(aggregation) => change({ aggregation })}
        />
      )}
    </FormDialog>
  );
}
