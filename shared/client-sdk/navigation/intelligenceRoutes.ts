import { desktopWorkspaceRoute, isUnder, routePath } from "./routes.ts";

/** The sections of the workbench's overview of the workforce, in the order of its tabs. */
export const INTELLIGENCE_ROUTES = {
  digitalEmployees: "/digital-employees",
  agents: "/agents",
  squads: "/squads",
  orchestrations: "/orchestrations",
} as const;

export type IntelligenceSection = keyof typeof INTELLIGENCE_ROUTES;

export const INTELLIGENCE_SECTIONS = Object.keys(INTELLIGENCE_ROUTES) as readonly IntelligenceSection[];

export const productIntelligenceSectionFromRoute = (route: string): IntelligenceSection | undefined =>
  INTELLIGENCE_SECTIONS.find((section) => isUnder(routePath(route), INTELLIGENCE_ROUTES[section]));

/** The overview route of an href, with or without the workspace's slug. Links to other sites have none. */
export function normalizeProductIntelligenceRoute(href: string, slug: string): string | undefined {
  if (!/^\/(?![/\\])/.test(href)) return undefined;
  const route = desktopWorkspaceRoute(href, slug);
  return productIntelligenceSectionFromRoute(route) && route;
}
