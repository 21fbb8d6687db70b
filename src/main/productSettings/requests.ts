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

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly productSettings?: Lazy<DesktopProductSettingsService>;
    readonly generatedSettings?: Lazy<DesktopGeneratedSettingsService>;
  }
}

export const firstRunGuideRows = requestRows(firstRunGuideRequests, "productSettings");
export const productSettingsRows = [
  ...requestRows(personalPreferencesRequests, "productSettings"),
  ...requestRows(workspaceSettingsRequests, "productSettings"),
  ...requestRows(generatedSettingsRequests, "generatedSettings"),
];
