/*
 * Renders a list item whose title button shows or hides its content. The caller holds the open
 * state and changes it in onToggle, and has to supply the surrounding list.
 */
import ChevronDown from "lucide-react/icons/chevron-down";
import { useId, type ReactNode } from "react";
import { cn } from "../../components/cn.ts";

interface DisclosureProps {
  readonly title: ReactNode;
  /**
   * Lies inside the toggle button, so it must hold nothing clickable.
   */
  readonly meta?: ReactNode;
  /**
   * Stands beside the toggle button, so buttons in here work without unfolding the row.
   */
  readonly actions?: ReactNode;
  readonly open: boolean;
  readonly onToggle: () => void;
  /**
   * Mounted only while open: state kept inside is lost on folding.
   */
  readonly children: ReactNode;
}

/** A row that unfolds in place. */
export function Disclosure({ title, meta, actions, open, onToggle, children }: DisclosureProps) {
  const id = useId();
  return (
    <li className="px-4">
      <div className="flex min-h-10 items-center gap-2">
        <button
          type="button"
          aria-expanded={open}
          aria-controls={id}
          className="flex min-w-0 grow items-center gap-2 rounded-sm py-2 text-left"
          onClick={onToggle}
        >
          <span className={cn("min-w-0 grow wrap-anywhere", !open && "line-clamp-2")}>{title}</span>
          {meta}
          <ChevronDown
            aria-hidden="true"
            className={cn("size-4 shrink-0 text-muted transition-transform", open && "rotate-180")}
          />
        </button>
        {actions}
      </div>
      {open && (
        <div id={id} className="pb-3">
          {children}
        </div>
      )}
    </li>
  );
}
