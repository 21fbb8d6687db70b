/*
 * Draws a floating list of completions straight into document.body, so no scrolling or clipping
 * parent cuts it off. It holds no state: the caller owns the items, the active index and the
 * anchor, and learns of a choice through onPick.
 */
import { createPortal } from "react-dom";
import { cn } from "../../../components/cn.ts";
import { menuItemClass, menuSurfaceClass } from "../../../components/overlays/menuClasses.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";

export interface Completion {
  readonly label: string;
  readonly detail?: string;
}

export interface Completions {
  /** What has been typed of the word, which a completion replaces. */
  readonly prefix: string;
  readonly items: readonly Completion[];
}

/** Words that fit at the caret. The focus stays in the text, which handles the keys. */
export function CompletionList({
  items,
  active,
  anchor,
  onPick,
}: {
  readonly items: readonly Completion[];
  readonly active: number;
  readonly anchor: { readonly left: number; readonly bottom: number };
  readonly onPick: (completion: Completion) => void;
}) {
  const t = useTranslate();
  // The position is clamped to the window. With innerWidth 1000 and anchor.left 900, left becomes
  // min(900, 736) = 736, and it never goes below 8.
  return createPortal(
    <div
      role="listbox"
      aria-label={t("common.select")}
      className={cn(menuSurfaceClass, "fixed max-h-56 w-64 font-mono text-sm")}
      style={{
        left: Math.max(8, Math.min(anchor.left, innerWidth - 264)),
        top: Math.min(anchor.bottom + 4, innerHeight - 232),
      }}
    >
      {items.map((item, index) => (
        <div
          key={`${item.label} ${item.detail}`}
          role="option"
          aria-selected={index === active}
          className={cn(menuItemClass, "min-h-7", index === active && "bg-fill")}
          onMouseDown={(event) => {
            // Keeps the focus in the text. Otherwise its blur handler would take the list away on
            // the press.
            event.preventDefault();
            onPick(item);
          }}
        >
          <span className="grow truncate">{item.label}</span>
          <span className="truncate text-xs text-muted">{item.detail}</span>
        </div>
      ))}
    </div>,
    document.body,
  );
}
