import { lazy } from "../../shared/async/lazy.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";

export const todayHome: StartStep = {
  name: "today home",
  run(host) {
    const { client, service } = host.use(desktopAuth);
    host.services.todayRecords = lazy(async () => {
      const { createDesktopTodayRecordsService } = await import("../../main/todayHome/records.ts");
      return createDesktopTodayRecordsService(client, service);
    });
  },
};
