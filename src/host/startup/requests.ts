import { createDesktopShell } from "../../main/desktopShell.ts";
import { product, type StartStep } from "./host.ts";

type RequestInvocation = (channel: string, payload: unknown) => Promise<unknown>;

export const requestInvocation = product<RequestInvocation>("IPC_CAPABILITY_UNAVAILABLE");

/** Joins the pages' requests to the services. */
export const requests: StartStep = {
  name: "requests",
  run(host) {
    const { ipc } = createDesktopShell(host.services);
    host.provide(requestInvocation, (channel, payload) => ipc.invoke(channel, payload));
  },
};
