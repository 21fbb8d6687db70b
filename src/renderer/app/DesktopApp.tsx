import { LocaleProvider } from "@corvane/product-ui/i18n/LocaleProvider.tsx";
import { useEffect, useSyncExternalStore } from "react";
import type { DesktopFrame } from "./desktopFrame.ts";
import { gateOf } from "./gates.ts";
import { GateScreen } from "./GateScreen.tsx";
import { obeyShellCommand } from "./shellCommands.ts";

/** The root of the main window's page: shows what the frame's state asks for. */
export function DesktopApp({ frame }: { readonly frame: DesktopFrame }) {
  const { shell } = frame.desktop;
  const state = useSyncExternalStore(frame.subscribe, frame.state);
  const gate = gateOf(state);
  const signedOut = state.auth?.authenticated === false;

  useEffect(() => shell.onCommand((command) => obeyShellCommand(frame, command)), [shell, frame]);
  useEffect(() => {
    // Only crash reports need it.
    shell.setRouteContext(signedOut ? "/login" : "/desktop").catch(() => undefined);
  }, [shell, signedOut]);

  return (
    <LocaleProvider locale={state.locale}>
      <GateScreen key={gate.key} frame={frame} state={state} gate={gate} />
    </LocaleProvider>
  );
}
