import { productRouteLabelKey } from "@corvane/client-sdk/navigation/routeLabels.ts";
import { routePath } from "@corvane/client-sdk/navigation/routes.ts";
import type { Translate } from "@corvane/localization";
import { MAX_TAB_TITLE_LENGTH } from "../../shared/tabs/types.ts";

/** The text as a title that the host accepts: one line, and not too long. */
export const toTabTitle = (text: string): string =>
  text
    .replace(/[\p{Cc}\s]+/gu, " ")
    .trim()
    .slice(0, MAX_TAB_TITLE_LENGTH)
    .replace(/\p{Cs}$/u, "")
    .trimEnd();

export function productRouteTitle(route: string, t: Translate): string {
  const key =
    routePath(route) === "/skills/recorder" ? "workflowRecorder.title" : productRouteLabelKey(route);
  return key ? t(key) : toTabTitle(route);
}
