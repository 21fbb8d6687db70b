/*
 * Draws an icon button with an optional count and a mark for the current page. The label is always
 * in the markup, so the button keeps its accessible name even where the text is only visible in a
 * tooltip.
 */
import type { ComponentProps } from "react";
import { cn } from "../components/cn.ts";
import { decorativeIcon, type Icon } from "../components/icon.tsx";
import { Tooltip } from "../components/overlays/Tooltip.tsx";
import { CountBadge, countText } from "./Sidebar.tsx";

interface RailButtonProps extends ComponentProps<"button"> {
  readonly icon: Icon;
  readonly label: string;
  /** Destinations show their label; the tools below them have a tooltip instead. */
  readonly labelled?: boolean;
  /**
   * Also sets `aria-current`, so the current page isn't conveyed by colour alone.
   */
  readonly active?: boolean;
  /**
   * Zero and undefined show no badge and add no description; 120 reads "99+".
   */
  readonly count?: number;
}

/** A button of the primary navigation at the window's left edge. */
export function RailButton({
  icon,
  label,
  labelled = false,
  active = false,
  count,
  className,
  ...rest
}: RailButtonProps) {
  // `rest` is spread last, so a caller's attributes replace the defaults above it, while
  // `className` is merged instead.
  const button = (
    <button
      type="button"
      aria-current={active ? "page" : undefined}
      aria-description={count ? countText(count) : undefined}
      className={cn(
        "group relative flex shrink-0 flex-col items-center gap-0.5 rounded-md text-muted hover:text-ink focus-visible:-outline-offset-2 disabled:opacity-45",
        labelled && "w-full py-1",
        active && "text-ink",
        className,
      )}
      {...rest}
    >
      <span
        className={cn(
          "relative grid h-8 w-11 place-items-center rounded-lg transition-colors",
          active ? "bg-accent text-on-accent" : "group-hover:bg-fill group-aria-expanded:bg-fill",
        )}
      >
        {decorativeIcon(icon, "size-4.5")}
        <CountBadge count={count} className="absolute -top-1 -right-1 ring-2 ring-canvas" />
      </span>
      <span className={labelled ? "line-clamp-2 max-w-full text-xs leading-4 tracking-tight" : "sr-only"}>
        {label}
      </span>
    </button>
  );
  return labelled ? (
    button
  ) : (
    <Tooltip content={label} side="right">
      {button}
    </Tooltip>
  );
}
