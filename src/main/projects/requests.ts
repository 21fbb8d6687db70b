/*
 * Ties the shared project requests to the service under the "projects" key, and merges that
 * optional key into the shell's dependencies type.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { projectsRequests } from "../../shared/projects/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopProjectsService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly projects?: Lazy<DesktopProjectsService>;
  }
}

export const projectsRows = requestRows(projectsRequests, "projects");
