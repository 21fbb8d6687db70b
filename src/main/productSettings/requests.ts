import { personalPreferencesRequests } from "../../shared/requests/personalPreferences.ts";
import { requestRows } from "../requestRows.ts";

export const productSettingsRows = requestRows(personalPreferencesRequests, "productSettings");
