import type { ExecutionOrigin } from "../../main/hostProgram/executionOrigin.ts";
import type { DesktopWorkspaceHostSupervisor } from "../../main/hostProgram/workspaces/workspaceHostSupervisor.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { serviceToken } from "../lifecycle/host.ts";
import type { HostProgramResources } from "./resources/resources.ts";

const NOT_READY = "DESKTOP_HOST_SUPERVISOR_NOT_READY";

/** Lazy, because it hashes the script runtime. */
export const hostProgramResources = serviceToken<Lazy<HostProgramResources>>(NOT_READY);

export const hostSupervisor = serviceToken<Lazy<DesktopWorkspaceHostSupervisor>>(NOT_READY);

export const executionOrigin = serviceToken<ExecutionOrigin>(NOT_READY);

/** A worker reads its web-search keys at its start; whoever saves new ones calls this. Never fails. */
export const restartRunningHost = serviceToken<() => Promise<void>>(NOT_READY);
