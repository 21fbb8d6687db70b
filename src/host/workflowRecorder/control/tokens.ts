import type { ShellWebPage } from "../../../../platform/desktop-shell/index.ts";
import { serviceToken } from "../../lifecycle/host.ts";

/** Called with the page of each main window. */
export const bindRecorderPage = serviceToken<(page: ShellWebPage) => void>("IPC_CAPABILITY_UNAVAILABLE");
