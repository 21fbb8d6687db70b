/*
 * Puts the moments service together for the host. The receipts folder is registered at once, while
 * the modules are imported and the service built inside lazy, when it is first loaded.
 */
import type { DesktopTodayMomentsService } from "../../main/todayHome/moments/service.ts";
import { lazy, type Lazy } from "../../shared/async/lazy.ts";
import { digitalCompanionService } from "../digitalCompanion/start.ts";
import { executionOrigin } from "../hostProgram/tokens.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost } from "../lifecycle/host.ts";

export function todayMoments(host: DesktopHost): Lazy<DesktopTodayMomentsService> {
  // The callback names the receipts of one owner, which it can tell only by reading them.
  const receipts = host.memberFolder("today-moment-work-receipts", async (owner, folder) =>
    (await import("./momentReceipts.ts")).momentReceiptsOf(folder, owner),
  );
  return lazy(async () => {
    const { client, service: identity, baseUrl } = host.use(desktopAuth);
    const [{ createDesktopTodayMomentsService }, { createMomentNotifications }, { createMomentReceipts }] =
      await Promise.all([
        import("../../main/todayHome/moments/service.ts"),
        import("./momentNotifications.ts"),
        import("./momentReceipts.ts"),
      ]);
    return createDesktopTodayMomentsService({
      client,
      identity,
      baseUrl,
      fetchImpl: fetch,
      executionOrigin: {
        // Looked up at each call, so building the service doesn't need the execution origin to be
        // there yet.
        withOriginAssertion: async (...values) => host.use(executionOrigin).withOriginAssertion(...values),
      },
      notifications: createMomentNotifications(host),
      receipts: createMomentReceipts(receipts),
      // The companion's service is loaded when a work record is asked for, not along with this
      // one.
      readMomentWorkRecord: async (...values) =>
        (await host.use(digitalCompanionService).load()).readMomentWorkRecord(...values),
    });
  });
}
