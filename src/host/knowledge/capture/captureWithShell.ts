import type { DesktopShell } from "../../../../platform/desktop-shell/index.ts";
import type { Capture } from "../../../main/knowledge/capture/ports.ts";
import { capture } from "./capture.ts";
import type { SafeGet } from "./network/safeGet.ts";
import { renderPage } from "./rendering/renderPage.ts";

/** Captures pages, those that need scripts with the shell's help. */
export const captureWithShell =
  (shell: Pick<DesktopShell, "openBrowser">, get?: SafeGet): Capture =>
  (url, signal, progress) =>
    capture(url, {
      signal,
      progress,
      render: (page, options) => renderPage(shell, page, options),
      ...(get && { get }),
    });
