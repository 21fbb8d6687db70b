/*
 * Builds the request rows for the `assistant` dependency, and declares that dependency on the
 * shell as an optional, lazily created service.
 */
import { assistantRequests } from "../../shared/assistant/requests.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopAssistantService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly assistant?: Lazy<DesktopAssistantService>;
  }
}

export const assistantRows = requestRows(assistantRequests, "assistant");
