/*
 * Draws a small icon button whose label serves as both its tooltip and its accessible name. While
 * busy it swaps the icon for a spinner and is disabled, so a second click can't start the same
 * action again; the caller only has to pass its pending state.
 */
import LoaderCircle from "lucide-react/icons/loader-circle";
import type { Icon } from "../../../components/icon.tsx";
import { Tooltip } from "../../../components/overlays/Tooltip.tsx";

interface TextActionButtonProps {
  readonly icon: Icon;
  readonly label: string;
  readonly busy: boolean;
  readonly disabled: boolean;
  readonly onClick: () => void;
}

/** Beside a text's label, where there is little room. */
export function TextActionButton({ icon, label, busy, disabled, onClick }: TextActionButtonProps) {
  const Glyph = busy ? LoaderCircle : icon;
  return (
    <Tooltip content={label}>
      <button
        type="button"
        aria-label={label}
        aria-busy={busy}
        disabled={disabled || busy}
        className="rounded-sm px-1.5 text-muted hover:bg-fill hover:text-ink disabled:opacity-45"
        onClick={onClick}
      >
        <Glyph aria-hidden="true" className={busy ? "size-4 animate-spin" : "size-4"} />
      </button>
    </Tooltip>
  );
}
