/*
 * Draws the button that stands in for folded content, while its parent remembers what is open. The
 * type `button` keeps a click from submitting a surrounding form.
 */
import ChevronsUpDown from "lucide-react/icons/chevrons-up-down";
import type { ReactNode } from "react";

interface FoldButtonProps {
  readonly onOpen: () => void;
  readonly children: ReactNode;
}

export const FoldButton = ({ onOpen, children }: FoldButtonProps) => (
  <button
    type="button"
    className="inline-flex items-center gap-1.5 font-sans text-xs/5 text-muted hover:text-ink"
    onClick={onOpen}
  >
    <ChevronsUpDown aria-hidden="true" className="size-3.5" />
    {children}
  </button>
);
