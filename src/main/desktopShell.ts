/*
 * Builds one handler per row of the request table and puts the redaction gateway in front of them,
 * so a page's request passes the gateway before the router.
 */
import { createSerialQueue } from "../shared/async/serialQueue.ts";
import type { DesktopShellDependencies } from "./dependencies.ts";
import { invokeDesensitizationOperation } from "./desensitization/gateway.ts";
import type { RequestContext } from "./requestRows.ts";
import { requestTable } from "./requestTable.ts";
import { createIpcRouter, type IpcRouter } from "./router.ts";

/** The host's single entry point for page requests. */
export interface RequestEntry {
  readonly ipc: IpcRouter;
}

export function createDesktopShell(dependencies: DesktopShellDependencies): RequestEntry {
  const context: RequestContext = {
    dependencies,
    serializeWorkspaceLifecycle: createSerialQueue(),
    // `router` is assigned below, so a handler may call this only once a request runs, not while
    // it is built. It skips the gateway, which the page's request has already passed.
    invoke: (channel, payload) => router.invoke(channel, payload),
  };
  const router = createIpcRouter(
    new Map(requestTable.map(({ channel, handler }) => [channel, handler(context)])),
  );
  return {
    ipc: {
      invoke: (channel, payload) =>
        invokeDesensitizationOperation(channel, () => router.invoke(channel, payload), payload),
    },
  };
}
