/*
 * Shows the context menu of one tab at the point where it was opened. The tab is looked up by its
 * id on every render, and its position and pinned state decide which items are enabled. Choosing
 * an item only calls one of the actions passed in.
 */
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuVirtualTrigger,
} from "../../components/overlays/DropdownMenu.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { ProductTab } from "./WorkspaceTab.tsx";

export interface TabActions {
  readonly onClose: (tabId: string) => void;
  readonly onCloseOthers: (tabId: string) => void;
  readonly onCloseRight: (tabId: string) => void;
  readonly onPin: (tabId: string, pinned: boolean) => void;
  /**
   * The index is the place the tab has afterwards, counted without the tab itself.
   */
  readonly onReorder: (tabId: string, index: number) => Promise<unknown>;
}

export interface TabMenuTarget {
  readonly tabId: string;
  readonly x: number;
  readonly y: number;
}

interface TabMenuProps {
  readonly target: TabMenuTarget;
  readonly tabs: readonly ProductTab[];
  readonly actions: TabActions;
  readonly onDismiss: () => void;
  readonly onReturnFocus: () => void;
}

export function TabMenu({ target: { tabId, x, y }, tabs, actions, onDismiss, onReturnFocus }: TabMenuProps) {
  const t = useTranslate();
  const index = tabs.findIndex(({ id }) => id === tabId);
  const tab = tabs[index];
  // The tab may have gone while its menu was open.
  if (!tab) return undefined;
  // Pinned tabs and the menu's own tab don't count, so the list may include that tab, as the slice
  // for the right side does.
  const canCloseAny = (others: readonly ProductTab[]) => others.some((each) => each !== tab && !each.pinned);
  // A move is possible only next to a tab of the same pinned state. Beyond either end there is no
  // tab, so undefined differs from true and false and disables the item as well.
  const moveItem = (to: number, label: string) => (
    <DropdownMenuItem
      disabled={tabs[to]?.pinned !== tab.pinned}
      onSelect={() => void actions.onReorder(tabId, to)}
    >
      {label}
    </DropdownMenuItem>
  );
  return (
    <DropdownMenu open modal={false} onOpenChange={onDismiss}>
      <DropdownMenuVirtualTrigger x={x} y={y} aria-label={tab.title} />
      <DropdownMenuContent
        align="start"
        onCloseAutoFocus={(event) => {
          // The menu has no real trigger to return to, so the caller puts the focus back on the
          // tab.
          event.preventDefault();
          onReturnFocus();
        }}
      >
        <DropdownMenuItem onSelect={() => actions.onPin(tabId, !tab.pinned)}>
          {t(tab.pinned ? "desktop.shell.unpinTab" : "desktop.shell.pinTab")}
        </DropdownMenuItem>
        {moveItem(index - 1, t("desktop.shell.moveTabLeft"))}
        {moveItem(index + 1, t("desktop.shell.moveTabRight"))}
        <DropdownMenuSeparator />
        <DropdownMenuItem disabled={tab.pinned || tabs.length === 1} onSelect={() => actions.onClose(tabId)}>
          {t("desktop.shell.closeThisTab")}
        </DropdownMenuItem>
        <DropdownMenuItem disabled={!canCloseAny(tabs)} onSelect={() => actions.onCloseOthers(tabId)}>
          {t("desktop.shell.closeOtherTabs")}
        </DropdownMenuItem>
        <DropdownMenuItem
          disabled={!canCloseAny(tabs.slice(index))}
          onSelect={() => actions.onCloseRight(tabId)}
        >
          {t("desktop.shell.closeTabsToRight")}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
