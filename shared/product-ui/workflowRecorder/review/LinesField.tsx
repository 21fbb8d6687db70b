import { Field } from "../../components/forms/Field.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { linesError } from "../../components/forms/limits.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";

/** The shared limit for lists of texts in a proposal. */
const MAX_LINES = 50;

interface LinesFieldProps {
  readonly label: string;
  readonly lines: readonly string[];
  readonly onChange: (lines: readonly string[]) => void;
}

/** A list of texts, one on each line. Empty lines stay while it is edited. */
export function LinesField({ label, lines, onChange }: LinesFieldProps) {
  const t = useTranslate();
  return (
    <Field label={label} description={t("workflowRecorder.review.onePerLine")}>
      <Textarea
        autoGrow
        rows={2}
        problem={linesError(lines, { lines: MAX_LINES, length: Infinity }, t)}
        value={lines.map((line) => line.replaceAll(/\s*\n\s*/g, " ")).join("\n")}
        onValueChange={(text) => onChange(text === "" ? [] : text.split("\n"))}
      />
    </Field>
  );
}
