/*
 * Registers a lazily created projects service that reports changes through the `projectsChanged`
 * token.
 */
import { lazy } from "../../shared/async/lazy.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { projectsChanged } from "../workItems/tokens.ts";

export const projects: StartStep = {
  name: "projects",
  run(host) {
    const { service, workspaceClient } = host.use(desktopAuth);
    host.services.projects = lazy(async () => {
      const { createDesktopProjectsService } = await import("../../main/projects/service.ts");
      // The token is looked up at each change, so a step that provides it later is still reached,
      // and without a provider the call does nothing.
      return createDesktopProjectsService(
        service,
        (workspaceId) => host.find(projectsChanged)?.(workspaceId),
        workspaceClient,
      );
    });
  },
};
