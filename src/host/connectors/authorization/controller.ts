/*
 * Opens authorisation pages in one of three places: the system browser, an isolated browser for
 * WPS logins, or a window of the app's own for assistant channels. The open method picks the place
 * from the purpose and the URL. The controller holds at most one isolated login and one window,
 * plus the WeCom URLs that await completion. Since opening and loading take time, the code checks
 * after an await whether its login or window is still the current one.
 */
import {
  isSafeMcpAuthorizationUrl,
  isWecomAuthorizationUrl,
  isWpsAuthorizationUrl,
} from "@corvane/client-sdk/connectors/authorizationUrls.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { textOf } from "@corvane/client-sdk/validation/values.ts";
import { sha256Bytes } from "../../files/digests.ts";
import { AUTHORIZATION_OPEN_FAILED, fail } from "../managed/codes.ts";
import type { AssistantWindows, AuthorizationWindow, IsolatedBrowser } from "./ports.ts";

export const AUTHORIZATION_LOAD_FAILED = "DESKTOP_MANAGED_AUTHORIZATION_LOAD_FAILED";

export interface ManagedAuthorizationOptions {
  /** Without them, an assistant channel's pages open in the system browser too. */
  readonly assistantWindows?: AssistantWindows | undefined;
  readonly createIsolatedBrowser: () => IsolatedBrowser;
  readonly openExternal: (url: string) => Promise<void>;
  readonly showConnectorSuccess: (locale: string) => Promise<void>;
  /** Gets only a code: the URL holds short-lived credentials. */
  readonly reportLoadFailure: (code: string) => void;
  readonly focusClient: () => void;
}

/**
 * One login. The object itself serves as its identity: work that finishes late compares it with
 * the controller's current one to see whether it has been replaced.
 */
interface Isolated {
  readonly url: string;
  browser?: IsolatedBrowser;
  opening?: Promise<void> | undefined;
}

const isWebViewCode = textOf(/^ERR_[A-Z0-9_]+$/);

function managedAuthorizationLoadFailure(failure: unknown) {
  // A well-formed code is reported as it is; otherwise an errno of -105 becomes "NET_ERROR_-105",
  // and with neither the general code is used. An errno of -3 means the same as ERR_ABORTED.
  const [code, errno] = [failureField(failure, "code"), failureField(failure, "errno")];
  const withoutCode = Number.isSafeInteger(errno) ? `NET_ERROR_${String(errno)}` : AUTHORIZATION_LOAD_FAILED;
  return {
    aborted: code === "ERR_ABORTED" || errno === -3,
    diagnosticCode: isWebViewCode(code) ? code : withoutCode,
  };
}

/** Decides where an outside service's authorisation page opens, and keeps track of what it has opened. */
export class ManagedAuthorizationWindowController {
  readonly #options: ManagedAuthorizationOptions;
  /** Their success page is still to be shown. */
  readonly #pendingWecomUrls = new Set<string>();
  #isolated: Isolated | undefined;
  #current: { readonly window: AuthorizationWindow; readonly url: string } | undefined;

  constructor(options: ManagedAuthorizationOptions) {
    this.#options = options;
  }

  async open(
    url: string,
    title?: string,
    purpose: "managed-connector" | "assistant-channel" = "managed-connector",
  ): Promise<void> {
    const isWecom = isWecomAuthorizationUrl(url);
    // Assistant pages leave here, before the pending set is touched, so completeConnector has
    // nothing to show for them.
    if (purpose === "assistant-channel")
      return isWecom ? this.#options.openExternal(url) : this.#openWindow(url, title);
    if (!isSafeMcpAuthorizationUrl(url)) fail(AUTHORIZATION_OPEN_FAILED);
    if (isWpsAuthorizationUrl(url)) return this.#openIsolated(url);
    // Read before the URL is added. If the page had opened earlier and this attempt fails, the
    // entry belongs to the earlier one and must stay; a first attempt that fails takes its entry
    // away again.
    const wasPending = this.#pendingWecomUrls.has(url);
    if (isWecom) this.#pendingWecomUrls.add(url);
    await this.#openBrowser(url).catch((failure: unknown) => {
      if (!wasPending) this.#pendingWecomUrls.delete(url);
      throw failure;
    });
  }

  /** Without a URL, everything. */
  close(url?: string): void {
    // With a URL, only the matching login and pending entry go, and the assistant's window stays
    // open.
    if (url === undefined || url === this.#isolated?.url) this.#endIsolated();
    if (url !== undefined) return void this.#pendingWecomUrls.delete(url);
    this.#pendingWecomUrls.clear();
    this.#closeWindow();
  }

  /** The control plane says how a WPS login has ended; its browser has nothing left to do. */
  closeIsolated(): void {
    this.#endIsolated();
  }

  async completeConnector(url: string, locale: string): Promise<void> {
    // Looks up and removes in one step, before any await, so a completion that is reported twice
    // shows the page once.
    if (!this.#pendingWecomUrls.delete(url)) return;
    await this.#options.showConnectorSuccess(locale).catch(() => {
      this.#options.reportLoadFailure(AUTHORIZATION_OPEN_FAILED);
      this.#options.focusClient();
    });
  }

  async showAssistantSuccess(locale: string): Promise<void> {
    const [window, windows] = [this.#liveWindow, this.#options.assistantWindows];
    if (!window || !windows) return;
    await window.load(windows.successUrl(locale));
    // The window may have been closed or replaced while the page was loading, and then it must not
    // be shown.
    if (window === this.#liveWindow) window.show();
  }

  #openBrowser(url: string): Promise<void> {
    // The original error is dropped for a fixed code, because its text may contain the URL.
    return this.#options.openExternal(url).catch(() => fail(AUTHORIZATION_OPEN_FAILED));
  }

  /** Never falls back to the system browser, where an old account may be signed in. */
  async #openIsolated(url: string): Promise<void> {
    // Another login's browser is disposed of first; the same URL keeps the one it has.
    if (this.#isolated?.url !== url) this.#endIsolated();
    const isolated = (this.#isolated ??= { url });
    // Being async, this turns an error thrown while the browser is created into a rejection, which
    // the catch below handles like a failed opening.
    const open = async () =>
      (isolated.browser ??= this.#options.createIsolatedBrowser()).openAuthorization(url, sha256Bytes(url));
    // Simultaneous calls for one URL wait for the same promise. It is cleared once settled, so a
    // later call opens the page again in the same browser.
    await (isolated.opening ??= open()
      .catch(() => {
        // The login was closed or replaced in the meantime. Its failure is of no interest any
        // more, and going on would dispose of the newer login's browser.
        if (this.#isolated !== isolated) return;
        this.#endIsolated();
        this.#options.reportLoadFailure(AUTHORIZATION_OPEN_FAILED);
        fail(AUTHORIZATION_OPEN_FAILED);
      })
      .finally(() => (isolated.opening = undefined)));
  }

  #endIsolated(): void {
    this.#isolated?.browser?.dispose();
    this.#isolated = undefined;
  }

  get #liveWindow(): AuthorizationWindow | undefined {
    return this.#current?.window.destroyed ? undefined : this.#current?.window;
  }

  async #openWindow(url: string, title: string | undefined): Promise<void> {
    // Reused only if it shows the same URL and hasn't been destroyed; otherwise a new window
    // replaces it.
    const shown = this.#current?.url === url ? this.#liveWindow : undefined;
    if (!shown) this.#closeWindow();
    const window = shown ?? this.#options.assistantWindows?.create(title);
    if (!window) return this.#openBrowser(url);
    this.#current = { window, url };
    // Before the page is there: outside pages can be slow.
    window.show();
    window.focus();
    // The page was loaded, or is loading, from the earlier call; a second load would throw away
    // what the user has done in it.
    if (shown) return;
    await window.load(url).catch(async (failure: unknown) => {
      const { aborted, diagnosticCode } = managedAuthorizationLoadFailure(failure);
      // An aborted load leaves the window as it is. If the window is no longer the current one,
      // the user has closed it or moved on, and no browser should open for it.
      if (aborted || window !== this.#liveWindow) return;
      this.#options.reportLoadFailure(diagnosticCode);
      await this.#openBrowser(url);
      // Closed only after the system browser has taken the page, so if that fails too the window
      // remains. Checked again because another may have opened during the wait.
      if (window === this.#liveWindow) this.#closeWindow();
    });
  }

  #closeWindow(): void {
    this.#liveWindow?.close();
    this.#current = undefined;
  }
}
