import { DESKTOP_NETWORK_DIAGNOSTIC_SCHEME } from "../../shared/ipc/channels.ts";
import { serviceToken, type StartStep } from "../lifecycle/host.ts";

type SchemeHandler = (request: Request) => Promise<Response>;

/** The handler of each of the application's URL schemes, provided by services. */
export const schemeHandlers = {
  "cvn-file": serviceToken<SchemeHandler>("DESKTOP_FILE_REQUESTS_UNAVAILABLE"),
  [DESKTOP_NETWORK_DIAGNOSTIC_SCHEME]: serviceToken<SchemeHandler>("DESKTOP_NETWORK_DIAGNOSTICS_UNAVAILABLE"),
};

/** Pages learn of the schemes as they load, which is before there is a service to handle them. */
export const schemes: StartStep = {
  name: "schemes",
  run(host) {
    for (const [scheme, handler] of Object.entries(schemeHandlers)) {
      host.shell.schemes.handle(
        scheme,
        async (request) => host.find(handler)?.(request) ?? new Response(null, { status: 404 }),
      );
    }
  },
};
