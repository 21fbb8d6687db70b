import type { DesktopTodayHomeToolService } from "../../main/todayHome/agentTools.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { serviceToken } from "../lifecycle/host.ts";

/** What agents can do on the home page, for the companion and the workbench. */
export const todayHomeTools = serviceToken<Lazy<DesktopTodayHomeToolService>>("IPC_CAPABILITY_UNAVAILABLE");
