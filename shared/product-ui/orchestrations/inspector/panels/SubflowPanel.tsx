/*
 * Draws the inputs of a flow that this step calls. The chosen id loads that flow's form, whose
 * entries become typed controls, and their values are kept together by name in the fields setting.
 * When no form is loaded, the text input is shown, and fields that already have values appear as
 * one plain setting, so they stay within reach.
 */
import { orchestrationFormFieldIssues } from "@corvane/client-sdk/orchestrations/configurationEdits.ts";
import { isUnsafeKey } from "@corvane/client-sdk/results/presentation.ts";
import { isFilledText, isRecord, ownValue } from "@corvane/client-sdk/validation/values.ts";
import { Field } from "../../../components/forms/Field.tsx";
import { useQuery } from "../../../data/useQuery.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { CHOICES } from "../catalogue.ts";
import { useInspector } from "../context.ts";
import { ComponentCatalogFeedback } from "../fields/ResourceField.tsx";
import { Setting } from "../fields/Setting.tsx";
import { TypedText } from "../fields/TypedText.tsx";

/** The called flow's own form: its text, and its fields by name. */
export function SubflowPanel() {
  const t = useTranslate();
  const { values, set, catalogue, disabled } = useInspector();
  const id = isFilledText(values["orchestration_id"]) ? values["orchestration_id"] : "";
  const { loadInputs } = catalogue;
  // An id that contains braces is filled in from a variable and names no flow that could be loaded
  // now.
  const isKnown = id !== "" && !id.includes("{{") && loadInputs !== undefined;
  const form = useQuery({
    key: [CHOICES, catalogue.scope, "inputs", id],
    load: async () => loadInputs?.(id),
    enabled: isKnown,
    staleMs: 30_000,
  });
  // Anything but a record counts as no values; the next edit then stores a record in its place.
  const given = isRecord(values["fields"]) ? values["fields"] : {};
  // Its text has no label of its own.
  const isText = ({ name, label }: { readonly name: string; readonly label: string }) =>
    name === "input" && label === "";
  // The unlabelled text has its own setting above, and names that are unsafe as object keys get no
  // control.
  const fields = form.data?.filter((each) => !isText(each) && !isUnsafeKey(each.name)) ?? [];
  return (
    <>
      <Setting field="orchestration_id" />
      {isKnown && <ComponentCatalogFeedback query={form} />}
      {(form.data?.some(isText) ?? true) && <Setting multiline field="input" />}
      {fields.map(({ name, label, type, required }) => {
        const spec = {
          path: name,
          label,
          required,
          requiredMessage: t("orchestration.problem.REQUIRED"),
        };
        // Only the first issue of the field is shown, as its description.
        const [issue] = orchestrationFormFieldIssues(given, spec, undefined);
        return (
          <Field key={name} label={label || name} description={issue?.message}>
            <TypedText
              aria-label={label || name}
              disabled={disabled}
              type={type}
              value={ownValue(given, name)}
              onValueChange={(value) => {
                // The former value is taken out first, so clearing a control removes the name: {
                // a: 1, b: 2 } with a cleared is stored as { b: 2 }, not with an undefined a.
                const { [name]: _previous, ...rest } = given;
                set("fields", value === undefined ? rest : { ...rest, [name]: value });
              }}
            />
          </Field>
        );
      })}
      {!form.data && Object.keys(given).length > 0 && <Setting field="fields" />}
    </>
  );
}
