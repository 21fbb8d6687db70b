import { useDocumentTabVisible } from "@corvane/product-ui/shell/tabs/documentTab.ts";
import { useEffect, useMemo, useState, type ReactNode } from "react";
import { NavigationContext, useNavigation } from "../shell/context.ts";
import type { TabNavigation } from "../tabs/navigation.ts";

type Go = (...values: never[]) => unknown;

function createGate() {
  let isOpen = false;
  let waiting: (() => void) | undefined;
  const pass =
    (go: Go): Go =>
    (...values) =>
      // A click on a notice leads on from anywhere. A field that loses the focus with its tab doesn't.
      isOpen || window.event?.type === "click"
        ? go(...values)
        : new Promise((resolve) => (waiting = () => resolve(go(...values))));
  return {
    open() {
      isOpen = true;
      waiting?.();
      waiting = undefined;
      return () => void (isOpen = false);
    },
    guard: (navigation: TabNavigation) =>
      Object.fromEntries(
        Object.entries(navigation).map(([name, go]) => [name, pass(go as Go)]),
      ) as unknown as TabNavigation,
  };
}

/**
 * Navigation moves the tab on screen. What a page asks for after its tab was left, as when something has been saved, waits
 * until the tab is back, and is forgotten with the page.
 */
export function PageNavigation({ children }: { readonly children: ReactNode }) {
  const outer = useNavigation();
  const visible = useDocumentTabVisible();
  const [gate] = useState(createGate);
  useEffect(() => (visible ? gate.open() : undefined), [visible, gate]);
  return (
    <NavigationContext value={useMemo(() => gate.guard(outer), [gate, outer])}>{children}</NavigationContext>
  );
}
