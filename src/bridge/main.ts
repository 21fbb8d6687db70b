import type { ShellPage } from "../../platform/desktop-shell/page.ts";
import { createBridgeApi } from "./api.ts";
import { startRelays } from "./relays.ts";

declare const shellPage: ShellPage;

// An embedded frame never gets the request object, whatever page it shows.
if (shellPage.topFrame) {
  startRelays(shellPage);
  shellPage.expose(
    "corvaneDesktop",
    createBridgeApi(shellPage.invoke, shellPage.on, shellPage, (dragging) =>
      shellPage.sendSync("digitalCompanion:pet-drag", dragging),
    ),
  );
}
