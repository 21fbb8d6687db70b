import type { ShellPage } from "../../platform/desktop-shell/page.ts";
import { createBridgeApi } from "./api.ts";
import type { RawInvoke } from "./requestFrame.ts";
import { relayTimeZone, startRelays } from "./relays.ts";

declare const shellPage: ShellPage;

// The shell runs this in the top frame of the application's own pages alone, apart from their scripts.
startRelays(shellPage);
const tellTimeZone = relayTimeZone(shellPage);
const invoke: RawInvoke = (channel, payload) => {
  tellTimeZone();
  return shellPage.invoke(channel, payload);
};
shellPage.expose(
  "corvaneDesktop",
  createBridgeApi(invoke, shellPage.on, shellPage, (dragging) =>
    shellPage.sendSync("digitalCompanion:pet-drag", dragging),
  ),
);
