import { isCollaborationRoute, isProductHomeRoute } from "./routes.ts";

export interface RoutedTab {
  readonly id: string;
  readonly route: string;
}

/** The tabs that the tab bar lists. */
export const productWorkspaceTabs = <Tab extends RoutedTab>(tabs: readonly Tab[]): Tab[] =>
  tabs.filter(({ route }) => !isProductHomeRoute(route));

/** The right neighbour, else the left one; one that keeps the tab bar on screen is preferred. */
export function productTabAfterClose(
  tabs: readonly RoutedTab[],
  activeTabId: string | null,
  closedTabId: string,
): string | null {
  if (activeTabId !== null && activeTabId !== closedTabId) return activeTabId;
  const index = tabs.findIndex(({ id }) => id === closedTabId);
  const nearestFirst = [...tabs.slice(index + 1), ...tabs.slice(0, index).reverse()];
  return (nearestFirst.find(({ route }) => isCollaborationRoute(route)) ?? nearestFirst[0])?.id ?? null;
}
