/*
 * Builds the personal wiki's request rows from the shared definitions and declares the optional
 * lazy service under the same personalWiki key.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { personalWikiRequests } from "../../shared/personalWiki/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { PersonalWikiService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly personalWiki?: Lazy<PersonalWikiService>;
  }
}

export const personalWikiRows = requestRows(personalWikiRequests, "personalWiki");
