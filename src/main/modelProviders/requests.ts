/*
 * Ties the shared model provider requests to the service found under the modelProviders
 * dependency, which is declared here as optional and lazy.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { modelProvidersRequests } from "../../shared/modelProviders/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopModelProviderService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly modelProviders?: Lazy<DesktopModelProviderService>;
  }
}

export const modelProvidersRows = requestRows(modelProvidersRequests, "modelProviders");
