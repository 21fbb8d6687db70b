import { use } from "react";
import { useWorkspace } from "../data/pageContext.ts";
import { RegistryContext } from "./registry.tsx";
import { matchRoute } from "./routeTable.ts";

/** Returns the test of whether a route has a page of its own for this user. Offer no link that fails it. */
export function useHasPage(): (route: string) => boolean {
  const { pages } = use(RegistryContext);
  const { role } = useWorkspace();
  return (route) => {
    const match = matchRoute(route, role);
    return match !== undefined && !match.redirect && pages.has(match.page);
  };
}
