import type { ShellPage } from "../../platform/desktop-shell/page.ts";
import { createBridgeApi } from "./api.ts";
import { startRelays } from "./relays.ts";

declare const shellPage: ShellPage;

// The shell runs this in the top frame of the application's own pages alone, apart from their scripts.
startRelays(shellPage);
shellPage.expose(
  "corvaneDesktop",
  createBridgeApi(shellPage.invoke, shellPage.on, shellPage, (dragging) =>
    shellPage.sendSync("digitalCompanion:pet-drag", dragging),
  ),
);
