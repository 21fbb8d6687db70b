import type { OstrelApplication, OstrelSite } from "./engine.ts";

/** The origin of a site's address; nothing for what is no address of a site. */
export function ostrelKeltSiteOrigin(address: unknown): string | undefined {
  if (typeof address !== "string" || !URL.canParse(address)) return undefined;
  const { protocol, username, password, origin } = new URL(address);
  return /^https?:$/.test(protocol) && !username && !password ? origin : undefined;
}

export function requireOrigin(address: unknown): string {
  const origin = ostrelKeltSiteOrigin(address);
  if (origin === undefined) throw new Error("OSTREL_KELT_BASE_URL_INVALID");
  return origin;
}

export const originsOf = ({ pcBaseUrl, apiBaseUrl }: OstrelApplication) => {
  const origin = requireOrigin(pcBaseUrl);
  return { origin, apiOrigin: apiBaseUrl ? requireOrigin(apiBaseUrl) : origin };
};

/**
 * The site that a tool call means: the one that its `applicationId` or `baseUrl` names, else the preferred
 * one, else the only one. Nothing when none fits or several would.
 */
export function selectOstrelKeltSite<Site extends OstrelSite>(
  sites: readonly Site[],
  input: Readonly<Record<string, unknown>>,
  preferred?: OstrelSite,
): Site | OstrelSite | undefined {
  const { applicationId, baseUrl } = input;
  const origin = ostrelKeltSiteOrigin(baseUrl);
  if (baseUrl !== undefined && origin === undefined) return undefined;
  const isNamed = applicationId !== undefined || origin !== undefined;
  const fits = (site: OstrelSite) =>
    (applicationId === undefined || site.applicationId === applicationId) &&
    (origin === undefined || ostrelKeltSiteOrigin(site.baseUrl) === origin);
  const isPreferred = (site: OstrelSite) =>
    site.applicationId === preferred?.applicationId &&
    ostrelKeltSiteOrigin(site.baseUrl) === ostrelKeltSiteOrigin(preferred?.baseUrl);
  const fitting = sites.filter(fits);
  const chosen = preferred && fitting.find(isPreferred);
  if (chosen) return chosen;
  if (preferred && preferred.applicationId === undefined && fits(preferred)) return preferred;
  return fitting.length === 1 || isNamed ? fitting[0] : undefined;
}
