/*
 * Turns a pasted JSON sample into parameter rows for one location and hands the caller the
 * complete new table together with the parsed sample. The text stays in local state until submit,
 * which makes rows of it and then merges them or replaces what was there. A sample that can't
 * become rows ends in a message under the field, and neither onImport nor onClose is called. The
 * caller owns the table; nothing is stored here.
 */
import {
  httpParameterRowsFromSample,
  mergeHttpParameterRows,
  resolveHttpParameterPaths,
  type HttpParameterLocation,
  type HttpParameterRow,
} from "@corvane/client-sdk/orchestrations/http/rows.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { useState } from "react";
import { productToast } from "../../../components/feedback/ProductToaster.tsx";
import { Field } from "../../../components/forms/Field.tsx";
import { Textarea } from "../../../components/forms/Input.tsx";
import { SegmentedControl } from "../../../components/forms/SegmentedControl.tsx";
import { FormDialog } from "../../../components/overlays/FormDialog.tsx";
import { useShownText } from "../../../i18n/useShownText.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";

interface JsonImportDialogProps {
  readonly rows: readonly HttpParameterRow[];
  readonly location: HttpParameterLocation;
  /** The whole table is replaced, and each row says where the response has it. */
  readonly isResponse?: boolean;
  readonly onImport: (rows: readonly HttpParameterRow[], sample: unknown) => void;
  readonly onClose: () => void;
}

export function JsonImportDialog({
  rows,
  location,
  isResponse = false,
  onImport,
  onClose,
}: JsonImportDialogProps) {
  const t = useTranslate();
  const [text, setText] = useState("");
  const [mode, setMode] = useState<"merge" | "replace">("merge");
  const [error, setError] = useShownText();

  function submit() {
    const sample = parseJson(text);
    let imported: HttpParameterRow[];
    try {
      imported = httpParameterRowsFromSample(sample, location);
    } catch {
      return setError((t) => t("orchestration.apiConfig.responseExampleInvalid"));
    }
    // Replace mode alone uses this. With 2 rows of another location, 3 of this one and 4 imported,
    // the 3 go and 6 remain; for a response the 2 go as well, which leaves 4.
    const kept = isResponse ? [] : rows.filter((row) => row.location !== location);
    const next = mode === "replace" ? [...kept, ...imported] : mergeHttpParameterRows(rows, imported);
    // Paths are resolved last, on the final table, so that rows which were kept or merged take
    // part and not just the imported ones.
    onImport(isResponse ? resolveHttpParameterPaths(next) : next, sample);
    // Counts the rows made of the sample, not those of the resulting table.
    productToast.success(t("orchestration.apiConfig.jsonImportedCount", { count: imported.length }));
    onClose();
  }
  return (
    <FormDialog
      title={t("orchestration.apiConfig.importJson")}
      description={t("orchestration.apiConfig.importHint")}
      submitLabel={t("common.add")}
      submitDisabled={text.trim() === ""}
      onSubmit={submit}
      onClose={onClose}
    >
      <Field label="JSON" error={error}>
        <Textarea
          rows={10}
          spellCheck={false}
          className="font-mono text-sm"
          value={text}
          onValueChange={(next) => {
            setText(next);
            // The message was about the text before this edit, so it goes with the first change.
            setError();
          }}
        />
      </Field>
      {rows.length > 0 && (
        <SegmentedControl
          aria-label={t("orchestration.apiConfig.importJson")}
          value={mode}
          choices={(["merge", "replace"] as const).map((value) => ({
            value,
            label: t(`orchestration.apiConfig.${value}`),
          }))}
          onValueChange={setMode}
        />
      )}
    </FormDialog>
  );
}
