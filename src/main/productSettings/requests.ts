import { personalPreferencesRequests } from "../../shared/productSettings/personalPreferenceRequests.ts";
import { requestRows } from "../requestRows.ts";

export const productSettingsRows = requestRows(personalPreferencesRequests, "productSettings");
