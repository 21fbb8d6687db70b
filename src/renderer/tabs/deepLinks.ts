import { createClientUuid } from "@corvane/client-sdk/validation/identifiers.ts";
import type { Translate } from "@corvane/localization";
import type { DeepLink } from "../../shared/shell/deepLinks.ts";

/** Sign-in and invitation links carry secrets, which must never enter a stored tab. */
export const isEntityLink = (link: DeepLink): boolean => "id" in link || "route" in link;

export function desktopTargetForDeepLink(link: DeepLink): { readonly route: string } | undefined {
  if (link.kind === "page") return { route: link.route };
  if (!("id" in link)) return undefined;
  const { id } = link;
  const routes = {
    work: `/issues/${id}`,
    chat: `/group-chat?room=${id}`,
    file: `/attachments/${id}/preview`,
    markdown: `/wiki/external/${id}`,
    // Every such link starts a trial of its own.
    mcp: `/work?mcp=${id}&try=${createClientUuid()}`,
  };
  return { route: routes[link.kind] };
}

export const deepLinkMessage = ({ kind }: DeepLink, t: Translate): string =>
  kind === "page" ? t("desktop.shell.ready") : t(`desktop.shell.deepLink.${kind === "mcp" ? "work" : kind}`);
