import type { ShellPage } from "../../platform/desktop-shell/page.ts";
import { createBridgeApi } from "./api.ts";
import { startRelays } from "./relays.ts";

declare const shellPage: ShellPage;

// The shell runs this in the top frame of the application's own pages alone.
startRelays(shellPage);
shellPage.expose(
  "corvaneDesktop",
  createBridgeApi(shellPage.invoke, shellPage.on, shellPage, (dragging) =>
    shellPage.sendSync("digitalCompanion:pet-drag", dragging),
  ),
);

// Before the first picture: who signed in last chose these colours, also against the system's.
const query = new URLSearchParams(location.search);
const theme = query.get("theme");
const { dataset } = document.documentElement;
if (theme !== null) dataset["theme"] = theme;
if (query.has("frameless")) dataset["frameless"] = "";
