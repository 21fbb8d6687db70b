import { editValueFlowDocument, type ValueFlowEdit } from "@corvane/client-sdk/valueFlows/editing.ts";
import type { ValueFlowDefinition } from "@corvane/client-sdk/valueFlows/records.ts";
import {
  VALUE_FLOW_AGGREGATIONS,
  type ValueFlowAggregation,
} from "@corvane/client-sdk/valueFlows/vocabulary.ts";
import { useState } from "react";
import { Checkbox } from "../components/forms/Checkbox.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input, Textarea } from "../components/forms/Input.tsx";
import { Select } from "../components/forms/Select.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import { useBaseVersion } from "../data/useBaseVersion.ts";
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

const titles = {
  basics: "valueFlow.editor.step.basic",
  stage: "valueFlow.editor.stage",
  operation: "valueFlow.editor.operation",
  metric: "valueFlow.editor.metric",
  binding: "valueFlow.editor.binding",
} as const satisfies Record<FormEdit["kind"], string>;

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
  const [edit, setEdit] = useState(initial);
  const atBaseVersion = useBaseVersion(definition.version);
  const form = useWriteForm(
    () =>
      atBaseVersion((version) => api.update(definition.id, version, editValueFlowDocument(definition, edit))),
    { ...useNotices("valueFlow.notice.saved", "valueFlow.notice.saveFailed"), onClose },
  );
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
