import type { Lazy } from "../../shared/async/lazy.ts";
import type { DesktopAgentRuntimeLifecycle } from "../agentRuntime/lifecycle.ts";
import { serviceToken } from "../lifecycle/host.ts";
import type { ShellWorkbenchRuntime } from "./runtime.ts";

const UNAVAILABLE = "IPC_CAPABILITY_UNAVAILABLE";

/** Both workbenches, for services that run or read sessions. To serve them instead, see `ports.ts`. */
export const workbenchRuntime = serviceToken<Lazy<ShellWorkbenchRuntime>>(UNAVAILABLE);

export const agentRuntimeLifecycle = serviceToken<DesktopAgentRuntimeLifecycle>(UNAVAILABLE);

/** Takes facts that the user's companion has forgotten out of all conversations that are open. */
export const forgetInConversations = serviceToken<(factIds: readonly string[]) => void>(UNAVAILABLE);
