/*
 * Titles flow both ways between the shown tab and the document. The tab's stored title, or else
 * the one the store gives for its route, is written to the document; a title that a page writes
 * itself is observed and stored through renameTab.
 */
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useEffect, useLayoutEffect, useRef } from "react";
import { useBridge } from "../data/pageContext.ts";
import { shownRoute, shownTab, type TabsState, type TabStore } from "./tabStore.ts";
import { productRouteTitle, toTabTitle } from "./titles.ts";

const PRODUCT_NAME = "Corvane";

/** Keeps the document's title and the shown tab's title in step, and reports the route for crash recovery. */
export function useWindowTitle(store: TabStore, state: TabsState): void {
  const { shell } = useBridge();
  const route = shownRoute(state);
  const tab = shownTab(state);
  const title = tab?.title ?? (route && store.titleOf(route));

  // The tab id and route are dependencies although unused, so that moving between tabs with equal
  // titles still overwrites what a page left behind.
  useLayoutEffect(() => {
    if (title && document.title !== title) document.title = title;
  }, [title, tab?.id, route]);

  // Tabs that bear their route's label follow a change of language.
  const t = useTranslate();
  const previousTranslate = useRef(t);
  useEffect(() => {
    const previous = previousTranslate.current;
    previousTranslate.current = t;
    for (const tab of store.snapshot?.tabs ?? []) {
      const label = productRouteTitle(tab.route, t);
      if (tab.title !== label && tab.title === productRouteTitle(tab.route, previous))
        void store.renameTab(tab.id, label);
    }
  }, [store, t]);

  useEffect(() => {
    shell.setRouteContext(route ?? "/desktop").catch(() => undefined);
  }, [shell, route]);

  useEffect(() => {
    const element = document.querySelector("title");
    const observer = new MutationObserver(() => {
      // Compared after normalising, so "A\n B" counts as "A B". An empty title, the bare product
      // name or the tab's present title renames nothing, which also stops the two directions from
      // looping.
      const published = toTabTitle(document.title);
      const shown = shownTab(store.state());
      if (shown && !["", PRODUCT_NAME, shown.title].includes(published))
        void store.renameTab(shown.id, published);
    });
    if (element) observer.observe(element, { childList: true, characterData: true, subtree: true });
    return () => {
      observer.disconnect();
      document.title = PRODUCT_NAME;
    };
  }, [store]);
}
