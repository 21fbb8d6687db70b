import { useEffect, useLayoutEffect } from "react";
import { useBridge } from "../data/pageContext.ts";
import { shownRoute, shownTab, type TabsState, type TabStore } from "./tabStore.ts";
import { toTabTitle } from "./titles.ts";

const PRODUCT_NAME = "Corvane";

/** Keeps the document's title and the shown tab's title in step, and reports the route for crash recovery. */
export function useWindowTitle(store: TabStore, state: TabsState): void {
  const { shell } = useBridge();
  const route = shownRoute(state);
  const tabId = shownTab(state)?.id;

  useLayoutEffect(() => {
    if (route !== undefined) document.title = shownTab(store.state())?.title ?? store.titleOf(route);
  }, [store, tabId, route]);

  useEffect(() => {
    shell.setRouteContext(route ?? "/desktop").catch(() => undefined);
  }, [shell, route]);

  useEffect(() => {
    const element = document.querySelector("title");
    const observer = new MutationObserver(() => {
      const title = toTabTitle(document.title);
      const tab = shownTab(store.state());
      if (tab && !["", PRODUCT_NAME, tab.title].includes(title)) void store.renameTab(tab.id, title);
    });
    if (element) observer.observe(element, { childList: true, characterData: true, subtree: true });
    return () => {
      observer.disconnect();
      document.title = PRODUCT_NAME;
    };
  }, [store]);
}
