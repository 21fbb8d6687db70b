/*
 * Edits a result schema as a tree of body rows with descriptions. Rows are read from the schema
 * into a draft, and each edit or JSON import runs through change, which makes a schema of the rows
 * and stores it. With a rowsField, the rows are stored beside the schema and are read back
 * together with it. A preview shows a sample made of the named rows.
 */
import {
  resultSchemaFromParameterRows,
  resultSchemaParameterRows,
  type HttpParameterRow,
} from "@corvane/client-sdk/orchestrations/http/rows.ts";
import {
  sampleValueFromSchemaRows,
  renderYamlLikeSample,
} from "@corvane/client-sdk/orchestrations/samples/samples.ts";
import { isFilledText, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { useState } from "react";
import { TextButton } from "../../../components/buttons/TextButton.tsx";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";
import { JsonImportDialog } from "./JsonImportDialog.tsx";
import { ParameterRows } from "./ParameterRows.tsx";
import { SettingRow } from "./SettingRow.tsx";
import { useDraft } from "./useDraft.ts";

/** The fields that a result is asked to have. `rowsField` keeps the rows beside the schema that is made of them. */
export function SchemaFields({ field, rowsField }: { readonly field: string; readonly rowsField?: string }) {
  const t = useTranslate();
  const { values, patch, disabled } = useInspector();
  const [isImporting, setImporting] = useState(false);
  const schema = values[field];
  // The last argument does nothing on purpose: change stores the result itself, because it may
  // have to write two fields and the draft's callback stands for one value.
  const [rows, setRows] = useDraft<unknown, readonly HttpParameterRow[]>(
    schema,
    (given) =>
      resultSchemaParameterRows({
        result_schema: given,
        ...(rowsField && { requestParameters: values[rowsField] }),
      }),
    () => undefined,
  );
  function change(next: readonly HttpParameterRow[]) {
    // The present schema is passed along with the rows, so the new one is made with both at hand.
    const made: { readonly requestParameters: readonly HttpParameterRow[]; readonly result_schema: unknown } =
      resultSchemaFromParameterRows(next, schema);
    const isEmpty = next.length === 0;
    // Once the last row is removed, an empty record is stored in place of the schema made of no
    // rows.
    const nextSchema = isEmpty ? {} : made.result_schema;
    // The draft is given the very schema that patch stores below, so the rows on screen and the
    // stored value belong together.
    setRows(next, nextSchema);
    const fields: ValueRecord = { [field]: nextSchema };
    if (rowsField) fields[rowsField] = made.requestParameters;
    // One patch for both fields, so there is no moment at which the schema and its rows disagree.
    patch(fields);
  }
  // A row without a name stays in the table but would have no key in the sample.
  const named = rows.filter(({ name }) => isFilledText(name));
  return (
    <SettingRow
      field={field}
      aside={
        <TextButton className="text-sm" disabled={disabled} onClick={() => setImporting(true)}>
          {t("orchestration.apiConfig.importJson")}
        </TextButton>
      }
    >
      <ParameterRows rows={rows} location="body" holds="descriptions" onRowsChange={change} />
      {named.length > 0 && (
        <details className="mt-1 text-sm">
          <summary className="cursor-pointer text-muted">{t("orchestration.inspector.preview")}</summary>
          <pre className="mt-1 overflow-x-auto rounded-md bg-canvas p-2 font-mono text-xs">
            {renderYamlLikeSample(sampleValueFromSchemaRows(named))}
          </pre>
        </details>
      )}
      {isImporting && (
        <JsonImportDialog rows={rows} location="body" onImport={change} onClose={() => setImporting(false)} />
      )}
    </SettingRow>
  );
}
