/*
 * Connects the shared request definitions to the services that answer them, each group of rows
 * naming its dependency. Only the saving of personal preferences has a handler of its own here,
 * because the companion has to hear of it.
 */
import { firstRunGuideRequests } from "../../shared/productSettings/firstRunGuideRequests.ts";
import { personalPreferencesRequests } from "../../shared/productSettings/personalPreferenceRequests.ts";
import {
  generatedSettingsRequests,
  workspaceSettingsRequests,
} from "../../shared/productSettings/workspaceSettingsRequests.ts";
import { requestRows } from "../requestRows.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import type { DesktopGeneratedSettingsService } from "./generatedSettings.ts";
import type { DesktopProductSettingsService } from "./service.ts";

/**
 * This merges both services into the shared dependencies, under the names that the rows below use.
 * They are lazy and optional.
 */
declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly productSettings?: Lazy<DesktopProductSettingsService>;
    readonly generatedSettings?: Lazy<DesktopGeneratedSettingsService>;
  }
}

export const firstRunGuideRows = requestRows(firstRunGuideRequests, "productSettings");
export const productSettingsRows = [
  ...requestRows(personalPreferencesRequests, "productSettings", {
    updatePersonalPreferences:
      (settings, { dependencies }) =>
      async (workspaceId, input) => {
        // The save is awaited first, so a failed one reaches the caller and the companion is not
        // told. The companion is not awaited, so it cannot delay the answer.
        const saved = await settings.updatePersonalPreferences(workspaceId, input);
        // The companion takes its name and face from them. They are saved, whether or not it can follow.
        void dependencies.digitalCompanion
          ?.load()
          .then((companion) => companion.synchronizePersonalPreferences?.(workspaceId))
          .catch(() => undefined);
        return saved;
      },
  }),
  ...requestRows(workspaceSettingsRequests, "productSettings"),
  ...requestRows(generatedSettingsRequests, "generatedSettings"),
];
