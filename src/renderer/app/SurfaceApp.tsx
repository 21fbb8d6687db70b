/*
 * Feeds a secondary window from three sources: the locally known account, the status request and
 * pushed changes. All go through `update`, which loads the locale's messages before it touches the
 * document or the state, so the children first appear in the right language.
 */
import { matchLocale, type Locale } from "@corvane/localization/locales.ts";
import { loadMessages } from "@corvane/localization/messageTables.ts";
import { useEffect, useState, type ReactNode } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type { DesktopAuthState, SignedInState } from "../../shared/identity/authState.ts";
import { PageProviders } from "../data/PageProviders.tsx";
import { applyAppearance, onSystemThemeChange } from "./appearance.ts";
import { htmlLanguage } from "./documentLanguage.ts";

interface SurfaceState {
  readonly account: SignedInState | undefined;
  readonly locale: Locale;
}

interface SurfaceAppProps {
  readonly bridge: DesktopBridgeApi;
  readonly children: ReactNode;
}

/** The root of a window beside the main one: keeps up with the account, its language and its colours. */
export function SurfaceApp({ bridge, children }: SurfaceAppProps) {
  const [state, setState] = useState<SurfaceState>();

  useEffect(() => {
    const { identity } = bridge;
    // Numbers the updates so that the latest wins. If update 1 is still loading messages when
    // update 2 starts, 1 no longer equals `newest` and its result is dropped.
    let newest = 0;
    let isTold = false;
    async function update(auth: DesktopAuthState): Promise<void> {
      const own = ++newest;
      const account = auth.authenticated ? auth : undefined;
      const locale = account?.locale ?? matchLocale(navigator.languages);
      await loadMessages(locale);
      if (own !== newest) return;
      document.documentElement.lang = htmlLanguage(locale);
      applyAppearance(account?.appearance ?? "system");
      setState({ account, locale });
    }
    const stops = [
      identity.onStateChanged((auth) => {
        isTold = true;
        void update(auth);
      }),
      onSystemThemeChange(() => {
        // An account with fixed colours keeps them when the system's theme changes.
        if (document.documentElement.dataset["appearance"] === "system") applyAppearance("system");
      }),
    ];
    // Without a connection, what this computer knows is all there is.
    const known = identity.localStatus().catch((): DesktopAuthState => ({ authenticated: false }));
    // The local answer counts only while no other update has started.
    void known.then((auth) => (newest === 0 ? update(auth) : undefined));
    // The status answer replaces the local one but yields to a pushed change, which may be newer
    // than the request. A failure keeps what is shown.
    identity.status().then(
      (auth) => (isTold ? undefined : update(auth)),
      () => undefined,
    );
    return () => {
      newest = Infinity;
      for (const stop of stops) stop();
    };
  }, [bridge]);

  if (!state) return null;
  return (
    <PageProviders bridge={bridge} {...state}>
      {children}
    </PageProviders>
  );
}
