/*
 * Draws one tab of the bar as a sortable element and turns mouse and keyboard input into the
 * callbacks it is given. Only the active tab can be reached with the Tab key; keys not handled
 * here go to the bar, which moves the focus among the tabs. While a tab is dragged, the sortable
 * hook supplies the offset that is applied as its style.
 */
import { useSortable } from "@dnd-kit/sortable";
import { CSS } from "@dnd-kit/utilities";
import Pin from "lucide-react/icons/pin";
import X from "lucide-react/icons/x";
import type { KeyboardEvent } from "react";
import { cn } from "../../components/cn.ts";
import { decorativeIcon } from "../../components/icon.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { routeIcon } from "../routeIcons.ts";

const MIDDLE_BUTTON = 1;

export interface ProductTab {
  readonly id: string;
  readonly route: string;
  readonly title: string;
  readonly pinned: boolean;
}

interface WorkspaceTabProps {
  readonly tab: ProductTab;
  readonly active: boolean;
  readonly onActivate: () => void;
  /**
   * Undefined for a tab that may not be closed. The close button and the announced shortcut are
   * then left out, and Delete and the middle button do nothing.
   */
  readonly onClose: (() => void) | undefined;
  /**
   * Takes viewport coordinates, as the mouse event reports them.
   */
  readonly onMenu: (x: number, y: number) => void;
  readonly onKeyDown: (event: KeyboardEvent) => void;
}

export function WorkspaceTab({ tab, active, onActivate, onClose, onMenu, onKeyDown }: WorkspaceTabProps) {
  const t = useTranslate();
  const { setNodeRef, listeners, transform, transition, isDragging } = useSortable({ id: tab.id });
  return (
    <div
      ref={setNodeRef}
      role="tab"
      aria-selected={active}
      aria-keyshortcuts={onClose && "Delete"}
      tabIndex={active ? 0 : -1}
      title={tab.title}
      data-tab-id={tab.id}
      data-pinned={tab.pinned || undefined}
      style={{ transform: CSS.Translate.toString(transform), transition }}
      className={cn(
        "group flex h-7.5 cursor-default items-center gap-1.5 rounded-md border pr-1.5 pl-2.5 text-sm focus-visible:-outline-offset-2",
        tab.pinned ? "max-w-36 shrink-0" : active ? "w-42 min-w-34" : "w-42 min-w-26",
        active
          ? "border-line bg-surface font-medium shadow-raised"
          : "border-transparent text-muted hover:bg-fill hover:text-ink",
        isDragging && "relative z-10 bg-raised shadow-overlay",
      )}
      {...listeners}
      onClick={onActivate}
      onAuxClick={({ button }) => button === MIDDLE_BUTTON && onClose?.()}
      onContextMenu={(event) => {
        // Keeps the browser's own context menu from opening as well.
        event.preventDefault();
        onMenu(event.clientX, event.clientY);
      }}
      onKeyDown={(event) => {
        // The element is a div, which gets no click from these keys as a button would.
        if (event.key === "Enter" || event.key === " ") onActivate();
        else if (event.key === "Delete") onClose?.();
        else onKeyDown(event);
      }}
    >
      {decorativeIcon(routeIcon(tab.route), cn("size-3.5", active && "text-accent-ink"))}
      <span className="grow truncate">{tab.title}</span>
      {tab.pinned && decorativeIcon(Pin, "mr-0.5 size-3 rotate-45 text-muted")}
      {onClose && (
        // A tab may not contain a control; the keyboard has Delete and the menu.
        <span
          aria-hidden="true"
          data-slot="tab-close"
          title={t("desktop.shell.closeTab", { title: tab.title })}
          className={cn(
            "size-4.5 shrink-0 place-items-center rounded-sm text-muted hover:bg-fill-strong hover:text-ink",
            active ? "grid" : "hidden group-hover:grid",
          )}
          onClick={(event) => {
            // Otherwise the click would reach the tab around it and activate the tab that is being
            // closed.
            event.stopPropagation();
            onClose();
          }}
        >
          {decorativeIcon(X, "size-3")}
        </span>
      )}
    </div>
  );
}
