/*
 * Sets up the work items core and the desktop service built on it, both behind lazy loaders, so
 * running the step imports neither module. The service's loader awaits the core's. The
 * availability check goes through the service, so the first check may load both.
 */
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { lazy } from "../../shared/async/lazy.ts";
import { executionOrigin } from "../hostProgram/tokens.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { workItemAvailability } from "../tabs/start.ts";
import { workItemsCore, workItemsService } from "./tokens.ts";

export const workItems: StartStep = {
  name: "work items",
  run(host) {
    const { client, service: identity, workspaceClient } = host.use(desktopAuth);
    const core = lazy(async () => {
      const { createWorkItemsCore } = await import("../../main/workItems/context.ts");
      return createWorkItemsCore({
        client,
        identity,
        workspaceClient,
        // The host supervisor starts later.
        executionOrigin: {
          // Looked up at each call, not while the core is built, when nothing may be provided
          // under the token yet.
          withOriginAssertion: async (...values) => host.use(executionOrigin).withOriginAssertion(...values),
        },
      });
    });
    const service = lazy(async () => {
      const { createDesktopWorkItemsService } = await import("../../main/workItems/service.ts");
      return createDesktopWorkItemsService(await core.load());
    });
    host.services.workItems = service;
    host.provide(workItemsCore, core);
    host.provide(workItemsService, service);
    host.provide(workItemAvailability, async (workspaceId, workItemId) => {
      try {
        await (await service.load()).get(workspaceId, workItemId);
        return true;
      } catch (failure) {
        // Only this failure answers the question with no; another one is thrown on, so a failed
        // lookup isn't taken for an unavailable item.
        if (failureText(failure) === "WORK_ITEM_UNAVAILABLE") return false;
        throw failure;
      }
    });
  },
};
