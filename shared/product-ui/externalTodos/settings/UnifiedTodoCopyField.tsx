/*
 * Shows a labelled value in a code box with a copy button beside the label.
 */
import { Button } from "../../components/buttons/Button.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

interface UnifiedTodoCopyFieldProps {
  readonly label: string;
  readonly value: string;
  /**
   * The field never touches the clipboard itself; the caller must copy the same text it passes as
   * value.
   */
  readonly onCopy: () => void;
}

export function UnifiedTodoCopyField({ label, value, onCopy }: UnifiedTodoCopyFieldProps) {
  const t = useTranslate();
  return (
    <div>
      <div className="mb-1.5 flex items-center justify-between gap-3">
        <span className="font-medium">{label}</span>
        <Button size="compact" onClick={onCopy}>
          {t("settings.unifiedTodos.copy")}
        </Button>
      </div>
      <code className="block rounded-md bg-fill px-3 py-2 font-mono text-sm break-all select-all">
        {value}
      </code>
    </div>
  );
}
