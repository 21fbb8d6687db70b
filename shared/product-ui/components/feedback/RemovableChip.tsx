/*
 * Shows content in a small pill with a button that asks the parent to take it away; the chip holds
 * no state and stays until the parent stops rendering it.
 */
import X from "lucide-react/icons/x";
import type { ReactNode } from "react";

interface RemovableChipProps {
  readonly children: ReactNode;
  /**
   * The button holds only an icon hidden from screen readers, so this is its whole accessible
   * name.
   */
  readonly removeLabel: string;
  readonly onRemove: () => void;
}

export const RemovableChip = ({ children, removeLabel, onRemove }: RemovableChipProps) => (
  <span className="inline-flex h-7 max-w-72 items-center gap-1.5 rounded-md bg-fill pr-1 pl-2 text-sm">
    {children}
    <button
      type="button"
      aria-label={removeLabel}
      className="grid size-5 shrink-0 place-items-center rounded-sm text-muted hover:bg-fill-strong hover:text-ink"
      onClick={() => onRemove()}
    >
      <X aria-hidden="true" className="size-3" />
    </button>
  </span>
);
