/*
 * Undoes one change of the Today settings from its receipt: the values in before go back through
 * the update method that belongs to the setting, and that method's answer is handed on.
 */
import type { TodaySettingReceipt } from "@corvane/client-sdk/todayHome/agentTools/receipts.ts";
import type { WorkspaceBridgeApi } from "../../bridge/api.ts";

/** Writes a setting back as it was, unless somebody has changed it since. */
export async function restoreTodaySetting(
  { productSettings }: Pick<WorkspaceBridgeApi, "productSettings">,
  actorId: string,
  { setting, before, after }: TodaySettingReceipt,
): Promise<unknown> {
  // Spread last, it replaces any version that before may carry, so the write builds on the changed
  // setting.
  const { version } = after;
  switch (setting) {
    case "brief":
      return productSettings.updateTodayBriefPreferences({ ...before, version }, actorId);
    case "schedule":
      return productSettings.updateTodayBriefSchedule({ ...before, version });
    case "news":
    case "moments":
      return productSettings.updateTodayInformationPreference(actorId, setting, { ...before, version });
    case "cards":
      return productSettings.updateTodayCardPreferences({ ...before, version });
  }
}
