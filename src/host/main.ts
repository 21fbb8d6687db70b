import path from "node:path";
import { openDesktopShell } from "../../platform/desktop-shell/index.ts";
import { PRODUCTION_DESKTOP_IDENTITY } from "../main/shell/applicationIdentity.ts";
import { enterDesktop } from "./startup/entry.ts";

/** Two folders up, from the sources as from what is built of them. */
const folder = path.dirname(path.dirname(import.meta.dirname));

await enterDesktop(openDesktopShell({ name: PRODUCTION_DESKTOP_IDENTITY.productName, folder }), process.env);
