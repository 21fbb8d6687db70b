/*
 * Draws editable rows for a list of name and value pairs that the caller owns. Each edit copies
 * the list and hands the whole copy to onChange; the rows follow only once the caller passes it
 * back as pairs. EnvironmentEditor is the same editor with a fixed label and sample texts for
 * environment variables.
 */
import Plus from "lucide-react/icons/plus";
import X from "lucide-react/icons/x";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { Pair } from "./draft.ts";

interface PairsEditorProps {
  readonly label: string;
  readonly description: string;
  readonly placeholders: Pair;
  /**
   * Rows are told apart by position alone, so duplicate or blank names are kept as typed. The add
   * button appends a blank pair.
   */
  readonly pairs: readonly Pair[];
  /**
   * Gets a new array, while the old one stays unchanged: typing "3" over the value of the last row
   * in [["A", "1"], ["B", "2"]] gives [["A", "1"], ["B", "3"]].
   */
  readonly onChange: (pairs: readonly Pair[]) => void;
}

/** Rows of a name and a value. */
export function PairsEditor({ label, description, placeholders, pairs, onChange }: PairsEditorProps) {
  const t = useTranslate();
  return (
    <fieldset className="mb-5 min-w-0">
      <legend className="font-medium">{label}</legend>
      <p className="mb-2 text-sm text-muted">{description}</p>
      {pairs.map(([key, value], index) => (
        <div key={index} className="mb-2 flex items-start gap-2">
          <Input
            aria-label={t("common.name")}
            className="w-2/5 shrink-0 font-mono text-sm"
            spellCheck={false}
            maxLength={100}
            placeholder={placeholders[0]}
            value={key}
            onValueChange={(next) => onChange(pairs.with(index, [next, value]))}
          />
          <Textarea
            autoGrow
            aria-label={t("agents.form.value")}
            className="py-1.25 font-mono text-sm"
            spellCheck={false}
            maxLength={4000}
            placeholder={placeholders[1]}
            value={value}
            onValueChange={(next) => onChange(pairs.with(index, [key, next]))}
          />
          <IconButton
            icon={X}
            label={t("common.remove")}
            onClick={() => onChange(pairs.toSpliced(index, 1))}
          />
        </div>
      ))}
      <Button size="compact" icon={Plus} onClick={() => onChange([...pairs, ["", ""]])}>
        {t("common.add")}
      </Button>
    </fieldset>
  );
}

/**
 * The props are spread first, so the label and placeholders set here win.
 */
export function EnvironmentEditor(props: Pick<PairsEditorProps, "description" | "pairs" | "onChange">) {
  const t = useTranslate();
  return (
    <PairsEditor
      {...props}
      label={t("agents.form.environment")}
      placeholders={["API_KEY", "env-ref://MY_API_KEY"]}
    />
  );
}
