/*
 * Creates one diagnostics instance at start and provides it in two ways: as a service through
 * which a page is attached, and as the handler that answers the page's replays. Until `attach` has
 * set a target, the activity check fails and requests go out without a copy.
 */
import type { ShellWebPage } from "../../../../platform/desktop-shell/index.ts";
import {
  DESKTOP_NETWORK_DIAGNOSTIC_CHANNEL,
  DESKTOP_NETWORK_DIAGNOSTIC_SCHEME,
} from "../../../shared/ipc/channels.ts";
import { serviceToken, type StartStep } from "../../lifecycle/host.ts";
import { schemeHandlers } from "../schemes.ts";
import { DesktopNetworkDiagnostics } from "./networkDiagnostics.ts";

/** Mirrors the host's requests to the attached page for as long as its developer tools are open. */
export function installShellNetworkDiagnostics() {
  let target: ShellWebPage | undefined;
  const diagnostics = new DesktopNetworkDiagnostics(
    () => target !== undefined && !target.destroyed && target.developerToolsOpen,
    (request) => target?.send(DESKTOP_NETWORK_DIAGNOSTIC_CHANNEL, request),
  );
  function attach(page: ShellWebPage): void {
    // Copies published to the former page are dropped before the target changes.
    diagnostics.clear();
    target = page;
    for (const event of ["developer-tools-closed", "navigated", "process-gone", "destroyed"] as const) {
      page.on(event, () => {
        // Listeners stay on a page after another is attached, so a late event from the old one
        // must not clear the new one's records.
        if (target === page) diagnostics.clear();
      });
    }
  }
  return { diagnostics, attach };
}

export const diagnosticsPage = serviceToken<ReturnType<typeof installShellNetworkDiagnostics>>(
  "DESKTOP_NETWORK_DIAGNOSTICS_UNAVAILABLE",
);

export const networkDiagnostics: StartStep = {
  name: "network diagnostics",
  run(host) {
    const installed = installShellNetworkDiagnostics();
    host.provide(diagnosticsPage, installed);
    host.provide(schemeHandlers[DESKTOP_NETWORK_DIAGNOSTIC_SCHEME], (request) =>
      installed.diagnostics.handle(request),
    );
  },
};
