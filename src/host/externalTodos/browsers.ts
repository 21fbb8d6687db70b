import { spawn } from "node:child_process";
import { tmpdir } from "node:os";
import path from "node:path";
import type { OstrelAuthorizationBrowser } from "@corvane/assistant-runtime/ostrel-kelt/engine.ts";
import { lazy } from "../../shared/async/lazy.ts";
import type { IsolatedBrowser } from "../connectors/authorization/ports.ts";
import { sha256Bytes } from "../files/digests.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import type { LaunchProcess } from "./browser/externalBrowser.ts";

const launchProcess =
  ({ environment, shell }: DesktopHost): LaunchProcess =>
  (executable, flags, options) => {
    // Whoever works on the application chooses the browser for all of its windows.
    const chosen = shell.application.packaged ? undefined : environment.CORVANE_BROWSER;
    const outside = Object.entries(environment).filter(([name]) => !/^(?:CORVANE|NODE|npm)_/i.test(name));
    const own = [
      ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
      ...(environment.CORVANE_HEADLESS === "1" ? ["--headless=new"] : []),
    ];
    return spawn(chosen ?? executable, [...own, ...flags], { ...options, env: Object.fromEntries(outside) });
  };

/** The browsers in which people sign in elsewhere. Their profiles end with the application. */
export function isolatedSignIns(host: DesktopHost): {
  readonly authorizationBrowser: OstrelAuthorizationBrowser;
  readonly createTemporary: () => IsolatedBrowser;
} {
  const { userData } = host.shell.application.paths;
  const lastingRoot = path.join(userData, "external-integrations", "ostrel-kelt-browser");
  // Other users of this computer, and other instances, have their own.
  const temporaryRoot = path.join(
    tmpdir(),
    `corvane-managed-authorization-${sha256Bytes(userData).slice(0, 16)}`,
  );
  const opened = new Set<{ readonly dispose: () => Promise<void> }>();

  const open = (root: string, isTemporary: boolean) =>
    lazy(async () => {
      const { OstrelKeltExternalBrowser } = await import("./browser/externalBrowser.ts");
      const browser = new OstrelKeltExternalBrowser(root, launchProcess(host), isTemporary);
      opened.add(browser);
      if (host.quitRequested) await browser.dispose();
      return browser;
    });

  const removal = host.calm.then(async () => {
    const { removeLeftProfiles } = await import("./browser/profiles.ts");
    await Promise.all([lastingRoot, temporaryRoot].map(removeLeftProfiles));
  });
  const disposeAll = () => Promise.all([...opened].map((browser) => browser.dispose()));
  host.quit.atOnce.push(() => void disposeAll());
  host.quit.cleanup.push(disposeAll, () => removal);

  const lasting = open(lastingRoot, false);
  return {
    authorizationBrowser: {
      open: async (url, key, signal) => (await lasting.load()).openAuthorization(url, key, signal),
      async cookieHeader(origin, key, signal) {
        if (!signal) throw new Error("OSTREL_KELT_AUTHORIZATION_CANCELLED");
        return (await lasting.load()).authorizationCookieHeader(origin, key, signal);
      },
      untilClosed: async (key, signal) => (await lasting.load()).authorizationClosed(key, signal),
      forget: async (key) => lasting.current?.forget(key),
    },
    createTemporary() {
      const browser = open(temporaryRoot, true);
      return {
        openAuthorization: async (url, key) => (await browser.load()).openAuthorization(url, key),
        dispose() {
          void browser.ifLoaded(async (each) => {
            await each.dispose();
            opened.delete(each);
          });
        },
      };
    },
  };
}
