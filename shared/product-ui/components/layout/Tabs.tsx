import * as TabsPrimitive from "radix-ui/tabs";
import { useEffect, useRef, type ReactNode } from "react";
import { DocumentTabContext } from "../../shell/tabs/documentTab.ts";
import { usePagePart } from "../../shell/tabs/usePagePart.ts";
import { cn } from "../cn.ts";
import { decorativeIcon, type Icon } from "../icon.tsx";
import { scrollListToTop } from "./scroll.ts";

export interface TabItem<Value extends string> {
  readonly value: Value;
  readonly label: string;
  readonly icon?: Icon;
  readonly count?: number | undefined;
  readonly disabled?: boolean;
}

interface TabsProps<Value extends string> {
  readonly "aria-label": string;
  readonly value: Value;
  readonly onValueChange: (value: Value) => void;
  /** Without any, there is only the content. */
  readonly tabs: readonly TabItem<Value>[];
  readonly className?: string;
  /** The tab row is inset like a page's header; `px-0` removes that. */
  readonly listClassName?: string;
  /** The content of the current tab. */
  readonly children: ReactNode;
}

/** Also shows that there are more, and covers a scroll bar that comes with the content. */
const ROOM = 16;

function showCurrentTab(row: HTMLElement): void {
  const tab = row.querySelector("[aria-selected=true]")?.getBoundingClientRect();
  if (!tab) return;
  const { left, right } = row.getBoundingClientRect();
  row.scrollLeft += Math.max(0, tab.right + ROOM - right) + Math.min(0, tab.left - ROOM - left);
}

/** Brings the current tab into a row that is too narrow for all, or becomes so. */
function useCurrentTabInView(value: string, count: number) {
  const row = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = row.current;
    if (!element) return;
    showCurrentTab(element);
    const observer = new ResizeObserver(() => showCurrentTab(element));
    observer.observe(element);
    return () => observer.disconnect();
  }, [value, count]);
  return row;
}

/** What is unsaved in the content is asked about before another tab replaces it. */
export function Tabs<Value extends string>({
  "aria-label": label,
  value,
  onValueChange,
  tabs,
  className,
  listClassName,
  children,
}: TabsProps<Value>) {
  const row = useCurrentTabInView(value, tabs.length);
  const { part, leave } = usePagePart();
  return (
    <TabsPrimitive.Root
      data-slot="tabs"
      value={value}
      onValueChange={(next) =>
        leave(() => {
          scrollListToTop(row.current);
          onValueChange(next as Value);
        })
      }
      className={cn("flex min-h-0 grow flex-col", className)}
    >
      {tabs.length > 0 && (
        <TabsPrimitive.List
          ref={row}
          aria-label={label}
          className={cn(
            "flex shrink-0 gap-0.5 overflow-x-auto px-4 [scrollbar-width:none] [box-shadow:inset_0_-1px_var(--color-line)]",
            listClassName,
          )}
        >
          {tabs.map((tab) => (
            <TabsPrimitive.Trigger
              key={tab.value}
              value={tab.value}
              disabled={tab.disabled}
              aria-description={tab.count?.toString()}
              onFocus={(event) => {
                // Arrow keys choose a tab by its focus. A question that gives it back would be asked again.
                const { currentTarget, relatedTarget } = event;
                if (!currentTarget.parentElement?.contains(relatedTarget)) event.preventDefault();
              }}
              className="flex h-9 shrink-0 items-center gap-1.5 border-b-2 border-transparent px-2 font-medium whitespace-nowrap text-muted transition-colors hover:text-ink focus-visible:-outline-offset-2 disabled:opacity-45 aria-selected:border-accent-ink aria-selected:text-ink"
            >
              {decorativeIcon(tab.icon)}
              {tab.label}
              {tab.count !== undefined && (
                <span
                  aria-hidden="true"
                  className="rounded-full bg-fill px-1.5 text-xs text-muted tabular-nums"
                >
                  {tab.count}
                </span>
              )}
            </TabsPrimitive.Trigger>
          ))}
        </TabsPrimitive.List>
      )}
      <TabsPrimitive.Content
        value={value}
        tabIndex={-1}
        {...(tabs.length === 0 && { role: "presentation", "aria-labelledby": undefined })}
        className="flex min-h-0 grow flex-col pt-2 outline-none"
      >
        <DocumentTabContext value={part}>{children}</DocumentTabContext>
      </TabsPrimitive.Content>
    </TabsPrimitive.Root>
  );
}
