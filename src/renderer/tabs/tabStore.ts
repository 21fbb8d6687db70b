import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import {
  DEFAULT_ROUTE,
  HOME_ROUTE,
  isProductHomeRoute,
  parseRoute,
} from "@corvane/client-sdk/navigation/routes.ts";
import { productWorkspaceTabs } from "@corvane/client-sdk/navigation/tabs.ts";
import type { MessageKey, Translate } from "@corvane/localization";
import type { TabCommand, WorkspaceTab, WorkspaceTabsSnapshot } from "../../shared/tabs/types.ts";
import { activeTabOf, knowledgeDocumentReplacementIntent } from "./intents.ts";
import { createPrimaryNavigationPersistence } from "./persistence.ts";
import { productRouteTitle, toTabTitle } from "./titles.ts";

const MAX_TAB_HISTORY = 50;

export const createTabId = (): string => `tab-${crypto.randomUUID()}`;

type Entry = Pick<WorkspaceTab, "route" | "title">;
type TabHistory = Readonly<Record<"back" | "forward", readonly Entry[]>>;
type Result = Promise<WorkspaceTabsSnapshot | undefined>;

const NO_HISTORY: TabHistory = { back: [], forward: [] };
const push = (entries: readonly Entry[], { route, title }: Entry) =>
  [...entries, { route, title }].slice(-MAX_TAB_HISTORY);

export interface TabsState {
  /** The host's snapshot, with the active tab that the page shows; undefined until it is loaded. */
  readonly snapshot?: WorkspaceTabsSnapshot;
  readonly loadFailed: boolean;
  /** The home canvas covers the tabs while it has a route. */
  readonly homeRoute?: string;
  readonly histories: ReadonlyMap<string, TabHistory>;
  /** How often a tab was asked for what it shows already. */
  readonly visits: ReadonlyMap<string, number>;
  readonly pendingCommands: number;
  readonly message: string;
  /** The transition out of the full-window workbench is running. */
  readonly exiting: boolean;
  /** Destinations are being switched faster than their transitions play. */
  readonly switchBurst: boolean;
}

export interface TabStorePorts {
  readonly workspaceId: string;
  readonly send: (command: TabCommand) => Promise<WorkspaceTabsSnapshot>;
  /** False once the window has moved to another account or workspace. */
  readonly isCurrent: () => boolean;
  readonly translate: Translate;
  readonly showError: (text: string) => void;
  /** Asks about unsaved work; undefined when these tabs hold none. */
  readonly confirmDiscard: (tabIds: readonly string[]) => Promise<boolean> | undefined;
}

/** What is on screen once a command is done. */
type Shown = Pick<TabsState, "homeRoute"> & { readonly activeTabId?: string | null | undefined };

/** The route of the home canvas while it shows. */
export function shownHomeRoute({ snapshot, homeRoute }: TabsState): string | undefined {
  if (!snapshot) return undefined;
  const active = activeTabOf(snapshot);
  if (homeRoute !== undefined || !active) return homeRoute ?? HOME_ROUTE;
  // With its query, which may name a section.
  return isProductHomeRoute(active.route) ? active.route : undefined;
}

/** The stored tab on screen; none behind the home canvas. */
export const shownTab = (state: TabsState): WorkspaceTab | undefined =>
  shownHomeRoute(state) === undefined ? activeTabOf(state.snapshot) : undefined;

export const shownRoute = (state: TabsState): string | undefined =>
  shownHomeRoute(state) ?? shownTab(state)?.route;

/** A page keeps its input while its filters or sections change; only each section of the settings has its own. */
export function leavesPage(from: string, to: string): boolean {
  const { pathname } = parseRoute(from);
  return pathname.startsWith("/settings") ? from !== to : pathname !== parseRoute(to).pathname;
}

function tabsDiscardedBy(command: TabCommand, tabs: readonly WorkspaceTab[]): readonly WorkspaceTab[] {
  if (command.kind === "add") return [];
  const index = tabs.findIndex(({ id }) => id === command.tabId);
  return tabs.filter((tab, position) => {
    if (command.kind === "navigate") return position === index && leavesPage(tab.route, command.route);
    if (tab.pinned || index < 0) return false;
    if (command.kind === "close") return position === index && tabs.length > 1;
    if (command.kind === "close-others") return position !== index;
    return command.kind === "close-right" && position > index;
  });
}

/** The page's view of one workspace's tabs. The host owns them; only a switch is shown ahead of it. */
export class TabStore {
  readonly ports: TabStorePorts;
  /** Where leaving the full-window workbench returns to. */
  returnTabId: string | undefined;
  readonly #listeners = new Set<() => void>();
  readonly #saver;
  #state: TabsState;
  /** The tab that is shown although the host may not know yet. */
  #selection: string | undefined;
  #revision = 0;
  #disposed = false;

  constructor(ports: TabStorePorts) {
    this.ports = ports;
    this.#state = {
      loadFailed: false,
      histories: new Map(),
      visits: new Map(),
      pendingCommands: 0,
      message: ports.translate("desktop.shell.loading"),
      exiting: false,
      switchBurst: false,
    };
    this.#saver = createPrimaryNavigationPersistence(
      (tabId) => ports.send({ kind: "activate", tabId }),
      () => this.isCurrent() && ports.showError(ports.translate("desktop.shell.stateSaveFailed")),
    );
  }

  readonly state = (): TabsState => this.#state;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  get snapshot(): WorkspaceTabsSnapshot | undefined {
    return this.#state.snapshot;
  }

  /** Grows with every navigation, so that a late result can detect that the user has moved on. */
  get revision(): number {
    return this.#revision;
  }

  isCurrent(): boolean {
    return !this.#disposed && this.ports.isCurrent();
  }

  dispose(): void {
    this.#disposed = true;
    this.#saver.dispose();
  }

  /** Tells the host at once which tab is shown, or a reloaded page would show an earlier one. */
  readonly saveSelection = (): void => this.#saver.saveNow();

  change(fields: Partial<TabsState>): void {
    this.#state = { ...this.#state, ...fields };
    for (const listener of this.#listeners) listener();
  }

  report(key: MessageKey): void {
    this.change({ message: this.ports.translate(key) });
  }

  find(tabId: string): WorkspaceTab | undefined {
    return this.snapshot?.tabs.find(({ id }) => id === tabId);
  }

  historyOf(tabId: string | null | undefined): TabHistory {
    return this.#state.histories.get(tabId ?? "") ?? NO_HISTORY;
  }

  titleOf(route: string, title = ""): string {
    return toTabTitle(title) || productRouteTitle(route, this.ports.translate);
  }

  /** Overtakes whatever navigation is still on its way. */
  beginNavigation(): number {
    this.#saver.cancel();
    return ++this.#revision;
  }

  /** For a command that leaves the user where they are, whichever tab the host activates. */
  get shown(): Shown {
    return { activeTabId: this.snapshot?.activeTabId, homeRoute: this.#state.homeRoute };
  }

  /**
   * Shows the tab that the host activates, or else `shown`, unless the user has gone elsewhere meanwhile. Resolves to
   * undefined when the command was declined, failed or came too late.
   */
  async apply(command: TabCommand, shown: Shown = {}): Result {
    const discarded = tabsDiscardedBy(command, this.snapshot?.tabs ?? []);
    const confirmation = this.ports.confirmDiscard(discarded.map(({ id }) => id));
    if ((confirmation && !(await confirmation)) || !this.isCurrent()) return undefined;

    const revision = this.beginNavigation();
    const activeTabId = this.snapshot?.activeTabId;
    this.change({ pendingCommands: this.#state.pendingCommands + 1 });
    try {
      const result = await this.ports.send(
        command.kind === "close" && activeTabId ? { ...command, activeTabId } : command,
      );
      if (!this.isCurrent() || result.workspaceId !== this.ports.workspaceId) return undefined;
      const showsResult =
        revision === this.#revision && command.kind !== "rename" && command.kind !== "reorder";
      if (showsResult) this.#selection = shown.activeTabId ?? undefined;
      this.adopt(result, {
        message: this.ports.translate("desktop.shell.stateSaved"),
        ...(showsResult && { homeRoute: shown.homeRoute }),
      });
      return result;
    } catch (failure) {
      const isUnavailable = failureText(failure).includes("WORK_ITEM_UNAVAILABLE");
      if (this.isCurrent())
        this.refuse(isUnavailable ? "desktop.shell.deepLink.unavailable" : "desktop.shell.stateSaveFailed");
      return undefined;
    } finally {
      // The save of the shown tab was cancelled above.
      if (revision === this.#revision && this.#selection) this.#saver.request(this.#selection);
      this.change({ pendingCommands: this.#state.pendingCommands - 1 });
    }
  }

  /** Says in the status and in a toast why something did not happen. */
  refuse(key: MessageKey): void {
    this.report(key);
    this.ports.showError(this.#state.message);
  }

  adopt(snapshot: WorkspaceTabsSnapshot, fields?: Partial<TabsState>): void {
    const isOpen = (tabId: string | undefined) => snapshot.tabs.some(({ id }) => id === tabId);
    if (!isOpen(this.#selection)) this.#selection = undefined;
    this.change({
      snapshot: { ...snapshot, activeTabId: this.#selection ?? snapshot.activeTabId },
      histories: new Map([...this.#state.histories].filter(([tabId]) => isOpen(tabId))),
      ...fields,
    });
  }

  /** Shows the tab at once and saves the choice in the background. */
  activateTab(tabId: string): void {
    const { snapshot } = this;
    if (!snapshot || !this.find(tabId) || !this.isCurrent()) return;
    this.beginNavigation();
    this.#selection = tabId;
    // The saved snapshot is not adopted, and "the last visited tab" must be right before it anyway.
    const tabs = snapshot.tabs.map((tab) => (tab.id === tabId ? { ...tab, visitedAt: Date.now() } : tab));
    this.adopt({ ...snapshot, tabs }, { homeRoute: undefined });
    this.#saver.request(tabId);
  }

  /** Lets the page lead once more to what its route names, such as a comment that is out of view by now. */
  revisit(tabId: string): void {
    const { visits } = this.#state;
    this.change({ visits: new Map(visits).set(tabId, (visits.get(tabId) ?? 0) + 1) });
  }

  addTab(route: string = DEFAULT_ROUTE.route, title?: string, id = createTabId()): Result {
    return this.apply({ kind: "add", tab: { id, route, title: this.titleOf(route, title) } });
  }

  /** Changes a tab's route in place; the previous one joins its back history. */
  async navigateTab(tabId: string, route: string, title?: string, shown?: Shown): Promise<boolean> {
    const previous = this.find(tabId);
    if (!previous) return false;
    const command = { kind: "navigate", tabId, route, title: this.titleOf(route, title) } as const;
    if (!(await this.apply(command, shown))) return false;
    this.#setHistory(tabId, { back: push(this.historyOf(tabId).back, previous), forward: [] });
    return true;
  }

  async closeTab(tabId: string): Promise<void> {
    if ((this.snapshot?.tabs.length ?? 0) <= 1) this.refuse("desktop.shell.keepOneTab");
    else if (this.find(tabId)?.pinned) this.refuse("desktop.shell.unpinBeforeClose");
    else await this.apply({ kind: "close", tabId });
  }

  activateRelativeTab(offset: 1 | -1): void {
    const tabs = productWorkspaceTabs(this.snapshot?.tabs ?? []);
    const index = tabs.findIndex(({ id }) => id === this.snapshot?.activeTabId);
    const next = tabs[(index + offset + tabs.length) % tabs.length];
    if (next && tabs.length > 1) this.activateTab(next.id);
  }

  async navigateTabHistory(direction: "back" | "forward"): Promise<boolean> {
    const tab = activeTabOf(this.snapshot);
    const entries = this.historyOf(tab?.id)[direction];
    const target = entries.at(-1);
    if (!tab || !target || !(await this.apply({ kind: "navigate", tabId: tab.id, ...target }))) return false;
    const { back, forward } = this.historyOf(tab.id);
    const rest = entries.slice(0, -1);
    this.#setHistory(
      tab.id,
      direction === "back"
        ? { back: rest, forward: push(forward, tab) }
        : { back: push(back, tab), forward: rest },
    );
    return true;
  }

  async replaceDocumentTab(tabId: string, previousRoute: string, route: string): Promise<boolean> {
    const tab = knowledgeDocumentReplacementIntent(this.snapshot?.tabs ?? [], tabId, previousRoute, route);
    return tab !== undefined && this.navigateTab(tab.id, route, tab.title, this.shown);
  }

  /** Without status or toast: a title is not worth either. */
  async renameTab(tabId: string, title: string): Promise<void> {
    const result = await this.ports.send({ kind: "rename", tabId, title }).catch(() => undefined);
    if (result && this.isCurrent()) this.adopt(result);
  }

  #setHistory(tabId: string, history: TabHistory): void {
    this.change({ histories: new Map(this.#state.histories).set(tabId, history) });
  }
}
