/*
 * Adds the optional runtimes service to the shell's dependencies and builds the request rows that
 * refer to it by its key.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { runtimesRequests } from "../../shared/runtimes/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopRuntimesService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly runtimes?: Lazy<DesktopRuntimesService>;
  }
}

export const runtimesRows = requestRows(runtimesRequests, "runtimes");
