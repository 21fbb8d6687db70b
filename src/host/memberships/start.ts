/*
 * Gives the host a membership service that is loaded on first use, and the function that records
 * failed member reads.
 */
import { lazy } from "../../shared/async/lazy.ts";
import { recordDesktopMemberReadFailure } from "../diagnostics/log.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";

export const memberships: StartStep = {
  name: "memberships",
  run(host) {
    // Looked up as the step runs, not at the first load.
    const { client, service } = host.use(desktopAuth);
    host.services.reportMemberReadFailure = recordDesktopMemberReadFailure;
    host.services.memberships = lazy(async () => {
      const { createDesktopMembershipService } = await import("../../main/memberships/service.ts");
      return createDesktopMembershipService(client, service);
    });
  },
};
