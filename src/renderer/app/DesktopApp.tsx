import { createTranslator } from "@corvane/localization";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { endClosedScreens } from "@corvane/product-ui/workbench/state/closedScreens.ts";
import { useEffect, useEffectEvent, useSyncExternalStore } from "react";
import { PageProviders } from "../data/PageProviders.tsx";
import { startAccountSync } from "./accountSync.ts";
import type { DesktopFrame } from "./desktopFrame.ts";
import { accountOf } from "./frameState.ts";
import { gateOf } from "./gates.ts";
import { GateScreen } from "./GateScreen.tsx";

/** The root of the main window's page: shows what the frame's state asks for. */
export function DesktopApp({ frame }: { readonly frame: DesktopFrame }) {
  const { shell } = frame.desktop;
  const state = useSyncExternalStore(frame.subscribe, frame.state);
  const gate = gateOf(state);
  const signedOut = state.auth?.authenticated === false;
  const atGate = gate.shows !== "shell";
  const account = accountOf(state.auth);
  const actorId = account?.actorId;
  const workspaceId = account?.currentWorkspaceId;

  useEffect(
    () => (actorId ? startAccountSync(frame, actorId, workspaceId) : undefined),
    [frame, actorId, workspaceId],
  );

  // Where nothing is left to work in, a screen says it.
  const { locale, lostWorkspace } = state;
  useEffect(() => {
    if (atGate || lostWorkspace === undefined) return;
    productToast.warning(createTranslator(locale)("desktop.workspace.lost", { name: lostWorkspace }));
    frame.change({ lostWorkspace: undefined });
  }, [frame, atGate, lostWorkspace, locale]);

  // Other workspaces' conversations can't be written to.
  const signedInLocale = actorId && locale;
  const tellOfWaiting = useEffectEvent(() => {
    if (endClosedScreens() && signedInLocale)
      productToast.info(createTranslator(signedInLocale)("desktop.workbench.queue.left"));
  });
  useEffect(() => tellOfWaiting(), [actorId, workspaceId]);

  // Past the gates, the workspace shell takes over both commands and the route.
  useEffect(() => {
    if (!atGate) return undefined;
    // Only crash reports need it.
    shell.setRouteContext(signedOut ? "/login" : "/desktop").catch(() => undefined);
    return shell.onCommand((command) => {
      if (command === "tab.close") shell.closeWindow().catch(() => undefined);
    });
  }, [shell, signedOut, atGate]);

  // A gate's key names its account and workspace, so leaving either one discards the cached data.
  return (
    <PageProviders bridge={frame.desktop} account={account} locale={state.locale} scope={gate.key}>
      <GateScreen frame={frame} state={state} gate={gate} />
    </PageProviders>
  );
}
