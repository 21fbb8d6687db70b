import { DesktopFrame } from "./desktopFrame.ts";

/**
 * The main window's. Imported before everything else it has its questions on their way while the rest of
 * the page's code is still being read, and hears whatever the host tells meanwhile.
 */
export const mainFrame = new DesktopFrame(globalThis.corvaneDesktop);
