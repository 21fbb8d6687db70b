/*
 * Edits the call of another flow: which flow it is, its input text and the values for its form.
 * The chosen id drives a query for the form, and the answer decides which fields are drawn. Their
 * values live together in one record under `fields`, which is replaced as a whole when one of them
 * changes.
 */
import { orchestrationFormFieldIssues } from "@corvane/client-sdk/orchestrations/configurationEdits.ts";
import { isUnsafeKey } from "@corvane/client-sdk/results/presentation.ts";
import { isFilledText, isRecord } from "@corvane/client-sdk/validation/values.ts";
import { Field } from "@corvane/product-ui/components/forms/Field.tsx";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useInspector } from "../context.ts";
import { CHOICES, ComponentCatalogFeedback } from "../fields/ResourceField.tsx";
import { Setting } from "../fields/Setting.tsx";
import { TypedText } from "../fields/TypedText.tsx";

/** The called flow's own form: its text, and its fields by name. */
export function SubflowPanel() {
  const t = useTranslate();
  const { values, set, catalogue, disabled } = useInspector();
  const id = isFilledText(values["orchestration_id"]) ? values["orchestration_id"] : "";
  const { loadEntryForm } = catalogue;
  // An empty id, or one with "{{" in it, isn't looked up. The form stays unknown then, and values
  // already stored are shown through the plain `fields` setting at the end.
  const isKnown = id !== "" && !id.includes("{{") && loadEntryForm !== undefined;
  const form = useQuery({
    key: [CHOICES, catalogue.scope, "entryForm", id],
    load: async () => loadEntryForm?.(id),
    enabled: isKnown,
    staleMs: 30_000,
  });
  const given = isRecord(values["fields"]) ? values["fields"] : {};
  // The names become keys of the stored record, so empty ones and those that `isUnsafeKey` flags
  // are left out.
  const fields = form.data?.fields.filter(({ name }) => name !== "" && !isUnsafeKey(name)) ?? [];
  // The input text is shown while the form is unknown, and goes once a loaded form says
  // `showInput` is false.
  return (
    <>
      <Setting field="orchestration_id" />
      {isKnown && <ComponentCatalogFeedback query={form} />}
      {form.data?.showInput !== false && <Setting multiline field="input" />}
      {fields.map((field) => {
        const { name, type } = field;
        const spec = {
          path: name,
          label: name,
          required: field["required"] === true,
          requiredMessage: t("orchestration.problem.REQUIRED"),
        };
        const [issue] = orchestrationFormFieldIssues(given, spec, undefined);
        // The value is read as an own property, so a field whose name the record merely inherits
        // counts as unset.
        return (
          <Field key={name} label={name} description={issue?.message}>
            <TypedText
              aria-label={name}
              disabled={disabled}
              type={type}
              value={Object.hasOwn(given, name) ? given[name] : undefined}
              onValueChange={(value) => {
                // Clearing a field removes its key instead of storing `undefined`: from `{ a: 1,
                // b: 2 }`, clearing `a` leaves `{ b: 2 }`. Values under names that the form
                // doesn't list are carried along.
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
