/*
 * Draws one reference as a chip that shows only the short field name and leaves the full label to
 * the tooltip. The image role with its aria-label gives assistive technology that full label too,
 * and data-tone carries the accent or danger state.
 */
import { splitVariableLabel } from "@corvane/client-sdk/orchestrations/variables/labels.ts";
import { Tooltip } from "../../../components/overlays/Tooltip.tsx";
import { chipClass, chipFieldClass, chipIconClass } from "./chip.ts";

/** A reference outside an editable text. */
export function VariableChip({
  sourcePrefix,
  label,
  tone = "accent",
}: {
  readonly sourcePrefix: string;
  readonly label: string;
  readonly tone?: "accent" | "danger";
}) {
  const { field, fullLabel } = splitVariableLabel(sourcePrefix, label);
  return (
    <Tooltip content={<span className="orchestration-variable-tooltip">{fullLabel}</span>}>
      <span role="img" aria-label={fullLabel} data-tone={tone} className={chipClass}>
        <span aria-hidden="true" className={chipIconClass}>
          {"{x}"}
        </span>
        <span className={chipFieldClass}>{field}</span>
      </span>
    </Tooltip>
  );
}
