import { personalPreferencesRequests } from "../../shared/productSettings/personalPreferenceRequests.ts";
import { requestRows } from "../requestRows.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import type { DesktopProductSettingsService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly productSettings?: Lazy<DesktopProductSettingsService>;
  }
}

export const productSettingsRows = requestRows(personalPreferencesRequests, "productSettings");
