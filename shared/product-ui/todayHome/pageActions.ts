import type { TodayHomeCompletedSectionAction } from "@corvane/client-sdk/todayHome/messageReferences.ts";
import { parseTodayHomeSection } from "@corvane/client-sdk/todayHome/sections.ts";
import type { Translate } from "@corvane/localization";
import { homeSections } from "./sections.ts";

function targetOf(
  { type, section, title, tabId, tabTitle = "" }: TodayHomeCompletedSectionAction,
  t: Translate,
): string {
  if (type === "switch-tab") return tabId === "desktop" ? t("todayHome.desktopTab") : tabTitle;
  const { label } = homeSections[parseTodayHomeSection(section) ?? "today"] ?? {};
  return title ?? (label ? t(label) : "");
}

/** Says in Markdown where the companion has taken the member; the name of the place stands as it is. */
export const todayHomePageActionMessage = (action: TodayHomeCompletedSectionAction, t: Translate): string =>
  t("todayHome.pageActionSwitched", {
    section: targetOf(action, t).replace(/[\\`*_{}[\]()<>#!|]/g, "\\$&"),
  });
