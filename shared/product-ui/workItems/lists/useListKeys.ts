import { useEffect, useEffectEvent, useRef, type RefObject } from "react";
import { isTypingTarget, normalizeProductShortcutKey } from "../../quickActions/shortcuts.ts";
import { useDocumentTabVisible } from "../../shell/tabs/documentTab.ts";

const LINK = "a[data-work-item]";
const STEPS: Readonly<Record<string, number>> = { j: 1, k: -1, arrowdown: 1, arrowup: -1 };
const SIDES: Readonly<Record<string, number>> = { arrowright: 1, arrowleft: -1 };
const FIELDS: Readonly<Record<string, string>> = { s: "status", p: "priority" };

/** The card of the next column that is closest in height. */
function besideOf(links: readonly HTMLElement[], from: HTMLElement, side: number): HTMLElement | undefined {
  const origin = from.getBoundingClientRect();
  return links
    .map((link) => {
      const { left, top } = link.getBoundingClientRect();
      return { link, across: (left - origin.left) * side, down: Math.abs(top - origin.top) };
    })
    .filter(({ across }) => across > 100)
    .toSorted((first, second) => first.across + first.down - second.across - second.down)[0]?.link;
}

export interface ListKeys {
  /** The item that is shown beside the list. */
  readonly activeId?: string | undefined;
  /** Nobody has turned to that item yet, so that letters don't change it. */
  readonly ignoresActive?: boolean;
  /** The focus has moved to this item. */
  readonly onMove?: ((id: string) => void) | undefined;
  readonly onEscape?: (() => void) | undefined;
  /** Further letters, for the current item. */
  readonly shortcuts?: Readonly<Record<string, (id: string) => void>> | undefined;
}

/** J, K and the arrows move, S and P open the item's pickers, and "/" goes to the page's search field. */
export function useListKeys(area: RefObject<HTMLElement | null>, keys: ListKeys): void {
  const visible = useDocumentTabVisible();
  /** Where moving resumes when an edit has taken the focused row to another group. */
  const lastPosition = useRef(0);
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const { target } = event;
    const key = normalizeProductShortcutKey(event);
    const root = area.current;
    if (!root || !key || event.defaultPrevented || event.metaKey || event.ctrlKey || event.altKey) return;
    const search = root.closest('[data-slot="page"]')?.querySelector<HTMLElement>('[role="searchbox"]');
    const leavesSearch = target === search && key === "arrowdown";
    if (isTypingTarget(target) && !leavesSearch) return;
    if (target instanceof Element && target.closest("[data-editing]")) return;
    const inside = target instanceof Element && root.contains(target);
    // Elsewhere the arrows scroll, or move among tabs.
    if (key.startsWith("arrow") && !inside && !leavesSearch && target !== document.body) return;

    const links = [...root.querySelectorAll<HTMLElement>(LINK)];
    const focused = inside
      ? target.closest("[data-work-row], tr")?.querySelector<HTMLElement>(LINK)
      : undefined;
    const current = leavesSearch
      ? undefined
      : (focused ?? links.find(({ dataset }) => dataset["workItem"] === keys.activeId));
    if (current || leavesSearch) lastPosition.current = current ? links.indexOf(current) : 0;
    // Where a row has just gone from under the focus, the next letter was still meant for that row.
    const meant = focused ?? (inside || keys.ignoresActive ? undefined : current);
    const moveTo = (link: HTMLElement | undefined) => {
      link?.focus();
      if (link) keys.onMove?.(link.dataset["workItem"] ?? "");
    };
    const [step, side, field, shortcut] = [STEPS[key], SIDES[key], FIELDS[key], keys.shortcuts?.[key]];
    if (step)
      moveTo(current ? links[lastPosition.current + step] : (links[lastPosition.current] ?? links[0]));
    else if (side && current) moveTo(besideOf(links, current, side));
    else if (field && meant)
      meant.closest("[data-work-row], tr")?.querySelector<HTMLElement>(`[data-field="${field}"]`)?.click();
    else if (shortcut && meant) shortcut(meant.dataset["workItem"] ?? "");
    else if (key === "/") search?.focus();
    else if (key === "escape" && keys.onEscape) {
      keys.onEscape();
      current?.focus();
    } else return;
    event.preventDefault();
  });
  useEffect(() => {
    if (!visible) return;
    const listener = (event: KeyboardEvent) => onKeyDown(event);
    document.addEventListener("keydown", listener);
    return () => document.removeEventListener("keydown", listener);
  }, [visible]);
}
