import { matchLocale, type Locale } from "@corvane/localization/locales.ts";
import { loadMessages } from "@corvane/localization/messageTables.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import {
  currentWorkspace,
  type Appearance,
  type DesktopAuthState,
  type SignedInState,
} from "../../shared/identity/authState.ts";
import type { DeepLink } from "../../shared/shell/deepLinks.ts";
import type { DesktopAccountProfile } from "../../shared/identity/types.ts";
import type { WorkspaceTabsSnapshot } from "../../shared/tabs/types.ts";
import { applyAppearance, onSystemThemeChange } from "./appearance.ts";
import { htmlLanguage } from "./documentLanguage.ts";
import { accountOf, scopeOf, withAuth, withProfile, type FrameState } from "./frameState.ts";
import { gateOf } from "./gates.ts";
import { askBeforeLeaving, guardWindow, mayLeaveWorkspace } from "./leaveGuards.ts";
import { lostWorkspaceOf, rememberWorkspace } from "./lastWorkspace.ts";
import { consumePendingDeepLinks } from "./pendingDeepLinks.ts";
import { quietGates } from "./quietGates.ts";

const SIGNED_OUT: DesktopAuthState = { authenticated: false };

/**
 * Who is signed in, where, and what the window shows because of it. It subscribes and sends requests from the page's
 * first moment on, before there is anything to draw; the components only show its state.
 */
export class DesktopFrame {
  readonly desktop: DesktopBridgeApi;
  /** By scope, the route that the window showed when it last left that account and workspace. */
  readonly accountReturnRoutes = new Map<string, string>();
  /** How the page was opened, such as "reload"; forgotten once it has decided what shows first. */
  navigationType = (performance.getEntriesByType("navigation")[0] as { type?: string } | undefined)?.type;
  readonly #logout: DesktopBridgeApi["identity"]["logout"];
  readonly #listeners = new Set<() => void>();
  readonly #stops: readonly (() => void)[];
  #state: FrameState = {
    locale: matchLocale(navigator.languages),
    appearance: "system",
    personalizationDoneScopes: new Set(),
    replayingPersonalization: false,
    logoutPending: false,
    windowMaximized: false,
    preferenceRevision: 0,
  };
  #tabsAhead: { readonly workspaceId: string; readonly loading: Promise<WorkspaceTabsSnapshot> } | undefined;
  #disposed = false;
  /** What the host says of that afterwards is no news. */
  #endedByUser = false;

  constructor(desktop: DesktopBridgeApi) {
    const { app, deepLinks, identity, shell } = desktop;
    const state = () => this.#state.auth ?? SIGNED_OUT;
    this.desktop = { ...desktop, identity: askBeforeLeaving(identity, state) };
    this.#logout = identity.logout;
    document.documentElement.lang = htmlLanguage(this.#state.locale);
    this.#stops = [
      app.onSystemLocaleChanged((locale) => {
        if (!accountOf(this.#state.auth)) this.updateLocale(locale);
      }),
      identity.onStateChanged((state) => (state.authenticated ? this.receiveAuth(state) : this.#expire())),
      guardWindow(shell),
      shell.onAuthRequired(() => this.#expire()),
      shell.onWindowStateChanged(({ maximized }) => this.change({ windowMaximized: maximized })),
      shell.onNotificationOpen((request) => this.change({ pendingNotificationOpen: request })),
      deepLinks.onAvailable(() => void this.#takeDeepLinks()),
      onSystemThemeChange(() => {
        if (this.#state.appearance === "system") applyAppearance("system");
      }),
    ];
    void this.#start();
    shell.windowState().then(
      ({ maximized }) => this.change({ windowMaximized: maximized }),
      () => undefined,
    );
  }

  /** At any moment the newest, also before it is drawn. */
  readonly state = (): FrameState => this.#state;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  readonly change = (fields: Partial<FrameState>): void => {
    if (this.#disposed) return;
    this.#state = { ...this.#state, ...fields };
    for (const listener of this.#listeners) listener();
  };

  /** The only way in for a signed-in state, whoever has obtained it. */
  readonly updateAuth = (next: DesktopAuthState): void => {
    rememberWorkspace(next);
    this.#applyAuth(next);
  };

  #applyAuth(next: DesktopAuthState): void {
    const before = accountOf(this.#state.auth);
    this.change(withAuth(this.#state, next));
    if (!next.authenticated) {
      // A reloaded page may hear of its account only after it has heard of none.
      if (before) this.navigationType = undefined;
      return;
    }
    this.updateAppearance(next.appearance);
    this.updateLocale(next.locale);
  }

  /** Takes what nobody here has asked for, which may have cost the user their workspace. */
  readonly receiveAuth = (next: DesktopAuthState): void => {
    const lostWorkspace = lostWorkspaceOf(next);
    // Somebody without any other workspace is told at the next start, too.
    if (lostWorkspace === undefined || currentWorkspace(next)) this.updateAuth(next);
    else this.#applyAuth(next);
    this.change({ lostWorkspace });
  };

  /** Takes what the screens of one account obtain, or those of nobody yet, until somebody else is signed in. */
  readonly updateAuthOf =
    (actorId: string | undefined) =>
    (next: DesktopAuthState): void => {
      // Whoever has just closed the account isn't told that their sign-in has expired.
      const hasEnded = !next.authenticated && this.#actorId === undefined;
      if (this.#actorId === actorId || hasEnded) {
        this.updateAuth(next);
        this.#endedByUser = !next.authenticated;
      }
    };

  readonly workspaceCreated = (next: DesktopAuthState): void => {
    const actorId = accountOf(next)?.actorId;
    if (actorId !== this.#actorId) return;
    this.change({
      createdWorkspaceOnboardingScope: scopeOf(next),
      // Whoever has just made a workspace isn't asked whether to join one.
      personalInvitationsDoneFor: actorId,
      workspaceOverlay: undefined,
    });
    this.updateAuth(next);
  };

  /** Its screen has done its part; a gate that is no longer shown has nothing to say. */
  readonly passGate = (key: string): void => {
    const gate = gateOf(this.#state);
    if (gate.key !== key || !gate.passed) return;
    // The tabs may have changed while somebody was answering.
    this.#tabsAhead = undefined;
    this.change(gate.passed);
    // The screen may have had colours of its own.
    applyAppearance(this.#state.appearance);
  };

  /** The first request timed out, so the next one is skipped. */
  readonly skipNetworkGates = (): void => {
    const invitations = gateOf(this.#state);
    if (invitations.shows !== "personalInvitations") return;
    this.passGate(invitations.key);
    const next = gateOf(this.#state);
    if (next.shows === "personalization" && !next.replay && !next.newWorkspace) this.passGate(next.key);
  };

  readonly updateAppearance = (appearance: Appearance): void => {
    applyAppearance(appearance);
    this.change({ appearance, preferenceRevision: this.#state.preferenceRevision + 1 });
  };

  readonly updateLocale = (locale: Locale): void => {
    document.documentElement.lang = htmlLanguage(locale);
    this.change({ locale, preferenceRevision: this.#state.preferenceRevision + 1 });
  };

  readonly updateProfile = (profile: DesktopAccountProfile): void =>
    this.change(withProfile(this.#state, profile));

  /**
   * For whoever has asked before; `onEnd` comes before the next screen. Fails when the host could not sign out; the page
   * then stays as it is.
   */
  async signOut(onEnd?: () => void): Promise<void> {
    this.change({ logoutPending: true });
    try {
      const next = await this.#logout();
      onEnd?.();
      this.updateAuth(next);
    } finally {
      this.change({ logoutPending: false });
    }
  }

  get #actorId(): string | undefined {
    return accountOf(this.#state.auth)?.actorId;
  }

  dispose(): void {
    this.#disposed = true;
    for (const stop of this.#stops) stop();
  }

  /** Requests everything that the first screen needs in parallel, and applies the responses together. */
  async #start(): Promise<void> {
    const { app, identity } = this.desktop;
    const [restored, applicationInfo] = await Promise.all([
      identity.restore().catch(() => SIGNED_OUT),
      app.info().catch(() => undefined),
      this.#takeDeepLinks(),
    ]);
    performance.mark("corvane:host-answered");
    if (restored.authenticated) {
      this.#loadTabsAhead(restored);
      const [passed] = await Promise.all([
        quietGates(this.desktop, restored),
        // Otherwise the first screen would flash in the system's language.
        loadMessages(restored.locale).catch(() => undefined),
      ]);
      // The host may have pushed a newer state in the meantime.
      if (accountOf(this.#state.auth ?? restored)?.actorId === restored.actorId) this.change(passed);
    }
    if (this.#disposed) return;
    this.change({ applicationInfo });
    const known = this.#state.auth;
    if (!accountOf(known ?? restored)) {
      this.updateAppearance("system");
      this.updateLocale(applicationInfo?.systemLocale ?? "zh-CN");
    }
    if (!known) this.receiveAuth(restored);
  }

  #loadTabsAhead({ currentWorkspaceId: workspaceId }: SignedInState): void {
    if (!workspaceId) return;
    const loading = this.desktop.tabs.load(workspaceId);
    loading.catch(() => undefined);
    this.#tabsAhead = { workspaceId, loading };
  }

  /** The first time, they have been requested before the workspace was drawn. */
  readonly loadTabs = (workspaceId: string): Promise<WorkspaceTabsSnapshot> => {
    const ahead = this.#tabsAhead;
    this.#tabsAhead = undefined;
    return ahead?.workspaceId === workspaceId ? ahead.loading : this.desktop.tabs.load(workspaceId);
  };

  async #takeDeepLinks(): Promise<void> {
    const links = await consumePendingDeepLinks(this.desktop.deepLinks).catch((): DeepLink[] => []);
    // Invitations are answered outside of the workspace.
    const isInvited = links.some(({ kind }) => kind === "invite");
    const taken =
      isInvited && !(await mayLeaveWorkspace()) ? links.filter(({ kind }) => kind !== "invite") : links;
    this.change({ pendingDeepLinks: [...(this.#state.pendingDeepLinks ?? []), ...taken] });
  }

  #expire(): void {
    if (this.#endedByUser && this.#actorId === undefined) return;
    this.updateAuth(SIGNED_OUT);
    this.change({ loginError: "desktop.shell.sessionExpired" });
  }
}
