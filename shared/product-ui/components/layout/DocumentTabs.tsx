/*
 * A strip of tabs controlled by its parent: it holds no selection of its own and reports choices
 * through onSelect and onClose. Only the active tab is in the tab order; the arrow keys move
 * between the others and select at once. When the active id changes, its tab is scrolled into
 * view.
 */
import X from "lucide-react/icons/x";
import { memo, useEffect, useId, useRef, type KeyboardEvent } from "react";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { IconButton } from "../buttons/IconButton.tsx";
import { decorativeIcon, type Icon } from "../icon.tsx";

export interface DocumentTabItem {
  /**
   * Unique among the tabs, and without spaces, since it becomes part of an element id listed in
   * `aria-owns`.
   */
  readonly id: string;
  readonly title: string;
  readonly icon?: Icon;
  /** A dot says so. */
  readonly isUnsaved?: boolean;
}

interface DocumentTabsProps {
  readonly "aria-label": string;
  readonly tabs: readonly DocumentTabItem[];
  readonly activeId: string | undefined;
  readonly onSelect: (id: string) => void;
  readonly onClose: (id: string) => void;
}

/** Open documents side by side. Delete or the middle button closes one. */
export const DocumentTabs = memo(function DocumentTabs({
  "aria-label": label,
  tabs,
  activeId,
  onSelect,
  onClose,
}: DocumentTabsProps) {
  const t = useTranslate();
  // Keeps the element ids apart when two strips show the same document.
  const prefix = useId();
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // The second optional call is for DOMs without `scrollIntoView`, such as jsdom.
    list.current
      ?.querySelector("[aria-selected=true]")
      ?.scrollIntoView?.({ block: "nearest", inline: "nearest" });
  }, [activeId]);

  function onKeyDown(event: KeyboardEvent, index: number): void {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    // Adding the length keeps the index from going negative, so the ends join: with three tabs,
    // left from 0 gives (0 - 1 + 3) % 3 = 2.
    const next = step === undefined ? undefined : tabs[(index + step + tabs.length) % tabs.length];
    if (next) {
      onSelect(next.id);
      // Tabs are rendered in the order of `tabs`, so an index in one is valid in the other. Focus
      // is moved by hand because selecting only changes props, and the keys are handled on the
      // focused tab.
      list.current?.querySelectorAll<HTMLElement>("[role=tab]")[tabs.indexOf(next)]?.focus();
    } else if (event.key === "Delete") onClose(tabs[index]?.id ?? "");
    else return;
    // Reached only for handled keys; it stops the arrows from also scrolling the strip.
    event.preventDefault();
  }

  return (
    <div
      ref={list}
      data-slot="document-tabs"
      className="flex h-full min-w-0 overflow-x-auto [scrollbar-width:none]"
    >
      {/* The buttons that close tabs stand between them, and are none. */}
      <span role="tablist" aria-label={label} aria-owns={tabs.map((tab) => prefix + tab.id).join(" ")} />
      {tabs.map(({ id, title, icon, isUnsaved = false }, index) => (
        <div
          key={id}
          data-active={id === activeId || undefined}
          className="group/tab flex max-w-60 min-w-24 shrink items-center border-b-2 border-transparent pr-1 data-active:border-accent-ink"
        >
          <button
            type="button"
            role="tab"
            id={prefix + id}
            aria-selected={id === activeId}
            tabIndex={id === activeId ? 0 : -1}
            title={title}
            aria-description=""
            className="flex h-full min-w-0 grow items-center gap-1.5 pl-3 text-muted -outline-offset-2 hover:text-ink aria-selected:text-ink"
            onClick={() => onSelect(id)}
            onAuxClick={(event) => event.button === 1 && onClose(id)}
            onKeyDown={(event) => onKeyDown(event, index)}
          >
            {decorativeIcon(icon)}
            <span className="truncate">{title}</span>
            {isUnsaved && (
              <span
                role="img"
                aria-label={t("markdownEditor.unsaved")}
                className="size-2 shrink-0 rounded-full bg-warning-ink"
              />
            )}
          </button>
          <IconButton
            size="compact"
            icon={X}
            label={t("common.close")}
            tabIndex={-1}
            className="size-6 shrink-0 not-group-data-active/tab:opacity-0 group-hover/tab:opacity-100 focus-visible:opacity-100"
            onClick={() => onClose(id)}
          />
        </div>
      ))}
    </div>
  );
});
