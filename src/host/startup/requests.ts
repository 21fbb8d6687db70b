/*
 * Builds the handler for page requests from the host's services and provides it under a token,
 * from which the hand-over step later takes it.
 */
import { createDesktopShell } from "../../main/desktopShell.ts";
import { draftHtmlPreview } from "../documents/tokens.ts";
import { createRequestInvocation, type RequestInvocation } from "../requests/invocation.ts";
import { meetingWindows } from "../meetings/tokens.ts";
import { serviceToken, type StartStep } from "../lifecycle/host.ts";

export const requestInvocation = serviceToken<RequestInvocation>("IPC_CAPABILITY_UNAVAILABLE");

/** Joins the pages' requests to the services. */
export const requests: StartStep = {
  name: "requests",
  run(host) {
    // Previews and meeting windows are looked up once, here, so whatever provides them must have
    // run before; the list of windows is fetched anew at each call.
    const invocation = createRequestInvocation({
      entry: createDesktopShell(host.services).ipc,
      draftHtmlPreview: host.find(draftHtmlPreview),
      meetingWindows: host.find(meetingWindows),
      followers: host.identityFollowers,
      windows: () => host.shell.windows(),
    });
    host.provide(requestInvocation, invocation);
  },
};
