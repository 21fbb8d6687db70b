import path from "node:path";
import { lazy } from "../../shared/async/lazy.ts";
import { digitalCompanion, digitalCompanionService } from "../digitalCompanion/start.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { todayMoments } from "./moments.ts";

export const todayHome: StartStep = {
  name: "today home",
  after: [digitalCompanion],
  run(host) {
    const { client, service } = host.use(desktopAuth);
    const { userData } = host.shell.application.paths;
    const companion = host.use(digitalCompanionService);
    host.services.todayRecords = lazy(async () => {
      const { createDesktopTodayRecordsService } = await import("../../main/todayHome/records.ts");
      return createDesktopTodayRecordsService(client, service);
    });
    host.services.todayInsights = lazy(async () => {
      const [{ createDesktopTodayInsightsService }, { createInsightStore }] = await Promise.all([
        import("../../main/todayHome/insights.ts"),
        import("./insightStore.ts"),
      ]);
      return createDesktopTodayInsightsService({
        identity: service,
        companion: () => companion.load(),
        store: createInsightStore(path.join(userData, "today-insights")),
      });
    });
    host.services.todayMoments = todayMoments(host);
  },
};
