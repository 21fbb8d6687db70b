/*
 * Renders the link that switches a condition between its two modes. It holds no state: the mode
 * comes in, and a click hands the opposite one to the caller.
 */
import { TextButton } from "../../../components/buttons/TextButton.tsx";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";

type ConditionMode = "structured" | "expression";

/** Leads from the form of a condition to its text, and back. */
export function ConditionModeButton({
  mode,
  disabled = false,
  onModeChange,
}: {
  readonly mode: ConditionMode;
  /**
   * Adds to the inspector's own lock; either of the two disables the button.
   */
  readonly disabled?: boolean;
  readonly onModeChange: (mode: ConditionMode) => void;
}) {
  const t = useTranslate();
  const inspector = useInspector();
  const other = mode === "structured" ? "expression" : "structured";
  return (
    <div className="mt-1 flex justify-end">
      <TextButton
        className="text-sm"
        disabled={inspector.disabled || disabled}
        onClick={() => onModeChange(other)}
      >
        {t(`orchestration.condition.to.${other}`)}
      </TextButton>
    </div>
  );
}
