/*
 * Connects the shared tab bar to the store: it reads the tabs, the active tab and its history from
 * the state it is given, and turns tab gestures into store calls. The remaining props pass
 * straight through.
 */
import { productWorkspaceTabs } from "@corvane/client-sdk/navigation/tabs.ts";
import { ProductWorkspaceTabBar } from "@corvane/product-ui/shell/tabs/ProductWorkspaceTabBar.tsx";
import type { ReactNode } from "react";
import type { TabsState, TabStore } from "./tabStore.ts";

interface WorkspaceTabBarProps {
  readonly store: TabStore;
  readonly state: TabsState;
  readonly hidden: boolean;
  readonly sidebarCollapsed: boolean;
  readonly onToggleSidebar: () => void;
  readonly actions: ReactNode;
}

export function WorkspaceTabBar({ store, state, ...rest }: WorkspaceTabBarProps) {
  // Until there is a snapshot, the bar gets an empty list and no active tab.
  const { tabs = [], activeTabId = null } = state.snapshot ?? {};
  // Display order may differ from stored order, so a drop position is translated back for
  // `onReorder`: the tab at that position here is looked up in `tabs` by identity, which needs
  // both lists to hold the same objects.
  const listed = productWorkspaceTabs(tabs);
  const history = state.histories.get(activeTabId ?? "");
  return (
    <ProductWorkspaceTabBar
      tabs={listed}
      activeTabId={activeTabId}
      canGoBack={Boolean(history?.back.length)}
      canGoForward={Boolean(history?.forward.length)}
      onActivate={(tabId) => store.activateTab(tabId)}
      onAdd={() => void store.addTab()}
      onBack={() => void store.navigateTabHistory("back")}
      onForward={() => void store.navigateTabHistory("forward")}
      onClose={(tabId) => void store.closeTab(tabId)}
      onCloseOthers={(tabId) => void store.apply({ kind: "close-others", tabId })}
      onCloseRight={(tabId) => void store.apply({ kind: "close-right", tabId })}
      onPin={(tabId, pinned) => void store.apply({ kind: "pin", tabId, pinned })}
      onReorder={(tabId, index) =>
        store.apply({ kind: "reorder", tabId, index: tabs.findIndex((tab) => tab === listed[index]) })
      }
      {...rest}
    />
  );
}
