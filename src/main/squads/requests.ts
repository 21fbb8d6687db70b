import type { Lazy } from "../../shared/async/lazy.ts";
import { squadsRequests } from "../../shared/squads/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopSquadsService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly squads?: Lazy<DesktopSquadsService>;
  }
}

/** The control plane's problem codes need no translation: they are the messages of its failures. */
export const squadsRows = requestRows(squadsRequests, "squads");
