/*
 * Stands between one owner page, which does the recording, and a window for each opened meeting.
 * Requests come in through one method and are told apart by their sender: the owner publishes
 * context, opens windows and releases a held action, while a meeting's window reads state, sends
 * commands and watches live events. Published context is cut down for each window and pushed to
 * it, and commands travel back to the owner as events. A page has to be bound before owner
 * requests are accepted. Clearing drops the context, destroys the windows and raises a counter
 * that openings still under way compare.
 */
import { AsyncLocalStorage } from "node:async_hooks";
import { isSupportedLocale, type Locale } from "@corvane/localization/locales.ts";
import type { DesktopRealtimeMessage } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { MEETING_CHANGED_EVENT } from "@corvane/client-sdk/meetings/client.ts";
import { isOneOf, isRecord, isString, isUuidShaped, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { RequestSender, ShellWebPage, ShellWindow } from "../../../platform/desktop-shell/index.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import { DESKTOP_REALTIME_MESSAGE_CHANNEL } from "../../shared/ipc/channels.ts";
import {
  MEETING_APPEARANCES,
  MEETING_WINDOW_COMMANDS,
  MEETING_WINDOW_EVENT,
  MEETING_WINDOW_SURFACE,
  type MeetingScope,
  type MeetingWindowContext,
  type MeetingWindowEvent,
  type MeetingWindowState,
  type MeetingWindowTarget,
} from "../../shared/meetings/meetingWindow.ts";
import type { RealtimeSubscriptionRequest } from "../../shared/realtime/requests.ts";
import { sendToLiveWindow } from "../window/sendToLiveWindow.ts";
import type { SurfaceWindows } from "../window/surfaceWindow.ts";

const MAX_TITLE_LENGTH = 200;

/**
 * Malformed input, an unknown sender and a forbidden command all end in this error, so the caller
 * can't tell which check refused it.
 */
const denied = () => new Error("MEETING_ACCESS_DENIED");

interface MeetingWindow {
  readonly id: string;
  /**
   * Undefined until the window is created, though the entry is already in the map by then.
   */
  window: ShellWindow | undefined;
  state: MeetingWindowState;
  /**
   * Settles when the window has opened and been configured. A second opening of the same meeting
   * waits for this promise instead of making another window.
   */
  loaded: Promise<unknown>;
  /** Closing then closes it, where it otherwise only hides. */
  ended: boolean;
  /**
   * Ids of the realtime subscriptions this window asked for. #watch keeps an id from belonging to
   * two windows, which lets deliver find the one receiver.
   */
  readonly subscriptions: Set<string>;
}

export interface MeetingWindowsOptions {
  readonly windows: Pick<SurfaceWindows, "open">;
  readonly auth: () => Promise<DesktopAuthState>;
  readonly realtime: {
    subscribe(request: RealtimeSubscriptionRequest): Promise<void>;
    unsubscribe(subscriptionId: string): Promise<void>;
  };
  /** Gives a window its rules for links and frames. */
  readonly configure: (window: ShellWindow) => void;
  readonly showMainWindow: () => void;
  /** Why the recording has stopped; nothing once it goes on. */
  readonly problemChanged: (problem: string | undefined, locale: Locale) => void;
}

const sameScope = (one: MeetingScope, other: MeetingScope): boolean =>
  one.tenantId === other.tenantId && one.workspaceId === other.workspaceId && one.actorId === other.actorId;

/**
 * The auth state names the current workspace by id alone, so the tenant is checked through the
 * list of workspaces.
 */
const mayOpen = (state: DesktopAuthState, { tenantId, workspaceId, actorId }: MeetingScope): boolean =>
  state.authenticated &&
  state.actorId === actorId &&
  state.currentWorkspaceId === workspaceId &&
  state.workspaces.some((each) => each.id === workspaceId && each.tenantId === tenantId);

/**
 * Checks the shape and hands back the same object. The scope's ids must be strings here; whether
 * the account may use them is decided later by mayOpen.
 */
function readContext(value: unknown): MeetingWindowContext {
  const [scope, capture] = [valueAt(value, "scope"), valueAt(value, "capture")];
  const isValid =
    isRecord(scope) &&
    [scope["tenantId"], scope["workspaceId"], scope["actorId"]].every(isString) &&
    isSupportedLocale(valueAt(value, "locale")) &&
    isOneOf(valueAt(value, "appearance"), MEETING_APPEARANCES) &&
    (capture === undefined || isRecord(capture));
  if (!isValid) throw denied();
  return value as MeetingWindowContext;
}

/**
 * A string route decides alone: { route: "/a" } passes, and { route: "a", text: "b" } fails
 * despite its text. Without a route there must be a text, so {} fails too.
 */
function readTarget(value: unknown): MeetingWindowTarget {
  const isValid =
    isRecord(value) &&
    Object.values(value).every((each) => each === undefined || isString(each)) &&
    (isString(value["route"]) ? value["route"].startsWith("/") : isString(value["text"]));
  if (!isValid) throw denied();
  return value as MeetingWindowTarget;
}

/** What a meeting's window may know: of the capture only its own meeting's. */
function stateOf(
  id: string,
  { scope, locale, appearance, capture }: MeetingWindowContext,
): MeetingWindowState {
  // A meeting can be the recorded one, the one to recover, the interrupted one or the one still
  // syncing; any of these roles makes the capture its own. Otherwise the capture key is left out
  // of the state altogether.
  const isOwn =
    capture !== undefined &&
    [capture.meetingId, capture.recoveryId, capture.interruptedMeetingId, capture.syncingMeetingId].includes(
      id,
    );
  return { id, scope, locale, appearance, ...(isOwn && { capture }) };
}

/**
 * A window for each meeting beside the main one, which holds the microphone and carries out every command. A
 * meeting's window reads its state, passes commands on, and gets the live events of its meeting alone.
 */
export class ShellMeetingWindows {
  readonly #options: MeetingWindowsOptions;
  readonly #windows = new Map<string, MeetingWindow>();
  /**
   * Carries the window through the awaits of its download, so two downloads running at once each
   * find their own.
   */
  readonly #downloadOwner = new AsyncLocalStorage<ShellWindow>();
  #owner: ShellWebPage | undefined;
  /**
   * What the owner published last, or undefined after a clear. Windows opened later start from it
   * if the scope is the same.
   */
  #context: MeetingWindowContext | undefined;
  /** Grows with every clear, so that what was asked for before is not opened after. */
  #generation = 0;
  /** What the user wanted to do when the main window asked whether the recording may end. */
  #afterRelease: (() => void) | undefined;

  constructor(options: MeetingWindowsOptions) {
    this.#options = options;
  }

  /** The window for which the running download asks for its place. */
  get downloadOwner(): ShellWindow | undefined {
    return this.#downloadOwner.getStore();
  }

  bind(page: ShellWebPage): void {
    this.clear();
    this.#owner = page;
    // The listeners of an earlier page stay attached after another is bound. Comparing the page
    // keeps them from clearing what belongs to its successor.
    const clear = () => {
      if (this.#owner === page) this.clear();
    };
    page.on("navigated", clear);
    page.on("process-gone", clear);
    page.once("destroyed", () => {
      clear();
      if (this.#owner === page) this.#owner = undefined;
    });
  }

  /** Has the main window ask before a recording ends, and proceeds after a yes. False when nothing would end. */
  askBeforeEnding(proceed: () => void): boolean {
    // A recording that is just starting counts as well: { active: false, busy: "start" } asks, {
    // active: false } doesn't. False also comes back when the owner can't be reached, since nobody
    // could answer the question.
    const { active = false, busy } = this.#context?.capture ?? {};
    if ((!active && busy !== "start") || !this.#sendToOwner({ type: "ending" })) return false;
    // Kept until the owner sends "release". A later question replaces it, and a clear drops it
    // without running it.
    this.#afterRelease = proceed;
    this.#options.showMainWindow();
    return true;
  }

  reconcile(state: DesktopAuthState): void {
    if (this.#context && !mayOpen(state, this.#context.scope)) this.clear();
  }

  clear(): void {
    this.#generation += 1;
    // Taken before the context is dropped, because withdrawing a reported problem still needs its
    // locale.
    const { capture, locale } = this.#context ?? {};
    this.#context = undefined;
    if (capture?.problem !== undefined && locale) this.#options.problemChanged(undefined, locale);
    this.#afterRelease = undefined;
    // Closing would run the handler from #attend, which may merely hide the window. Entries leave
    // the map through #forget once their window reports "closed".
    for (const { window } of this.#windows.values()) window?.destroy();
  }

  async request({ window }: RequestSender, payload: unknown): Promise<unknown> {
    if (!isRecord(payload)) throw denied();
    if (this.#owner && window.page === this.#owner) return this.#fromOwner(payload);
    const entry = this.#find(window);
    if (!entry) throw denied();
    return this.#fromWindow(entry, payload);
  }

  /** True when the message was for a meeting's window, whether or not that gets to see it. */
  deliver(message: DesktopRealtimeMessage): boolean {
    const entry = [...this.#windows.values()].find(({ subscriptions }) =>
      subscriptions.has(message.subscriptionId),
    );
    if (!entry) return false;
    // The subscription covers the whole workspace, so events about other meetings arrive here too
    // and are held back. Messages that aren't events concern the subscription itself and pass.
    const isOwn =
      message.kind !== "event" ||
      (message.event.eventType === MEETING_CHANGED_EVENT && message.event.aggregateId === entry.id);
    if (isOwn) sendToLiveWindow(entry.window, DESKTOP_REALTIME_MESSAGE_CHANNEL, message);
    return true;
  }

  async downloadFrom({ window }: RequestSender, download: () => Promise<unknown>): Promise<unknown> {
    if (window.destroyed) return false;
    const result = await this.#downloadOwner.run(window, download);
    // The user may have hidden or minimized the window while the download ran, and focus must not
    // bring it back.
    if (!window.destroyed && window.visible && !window.minimized) window.focus();
    return result;
  }

  async #fromOwner(payload: Readonly<Record<string, unknown>>): Promise<void> {
    const { action, id, title } = payload;
    if (action === "update") return this.#publish(readContext(payload["context"]));
    if (action === "release") {
      // Emptied before it is called, so a second "release" does nothing, and a question asked by
      // the action itself isn't wiped out afterwards.
      const proceed = this.#afterRelease;
      this.#afterRelease = undefined;
      return proceed?.();
    }
    if (action !== "open" || !isUuidShaped(id) || !isString(title)) throw denied();
    const context = readContext(payload["context"]);
    // Remembered across the wait for the auth state. If a clear or another page comes in between,
    // the opening is refused even though the account would be allowed.
    const [generation, owner] = [this.#generation, this.#owner];
    const state = await this.#options.auth();
    if (!mayOpen(state, context.scope) || generation !== this.#generation || owner !== this.#owner)
      throw denied();
    // What the main window has published last says more than what it sends along.
    const isCurrent = this.#context !== undefined && sameScope(this.#context.scope, context.scope);
    const current = isCurrent && this.#context ? this.#context : context;
    // Has to come before #open: a change of scope clears and raises the generation, and #create
    // must note the number after that, or it would destroy its own new window.
    this.#publish(current);
    // The cut counts UTF-16 units and can split a surrogate pair; toWellFormed replaces the half
    // that is left.
    await this.#open(id, title.slice(0, MAX_TITLE_LENGTH).toWellFormed(), current);
  }

  #publish(context: MeetingWindowContext): void {
    if (this.#context && !sameScope(this.#context.scope, context.scope)) this.clear();
    const problem = context.capture?.problem;
    // Compared with the old context before that is overwritten, so a problem is reported when it
    // changes and not with each update.
    if (problem !== this.#context?.capture?.problem) this.#options.problemChanged(problem, context.locale);
    this.#context = context;
    for (const entry of this.#windows.values()) {
      entry.state = stateOf(entry.id, context);
      this.#send(entry.window, { type: "state", state: entry.state });
    }
  }

  async #open(id: string, title: string, context: MeetingWindowContext): Promise<void> {
    const entry = this.#windows.get(id) ?? this.#create(id, title, context);
    // Rejects when the window couldn't be opened, which passes the failure on to the owner's
    // request.
    await entry.loaded;
    const { window } = entry;
    if (!window || window.destroyed) return;
    if (window.minimized) window.restore();
    window.show();
    window.focus();
  }

  #create(id: string, title: string, context: MeetingWindowContext): MeetingWindow {
    // A collapsed one lasts until the next meeting is opened.
    for (const { window } of this.#windows.values())
      if (window && !window.visible && !window.minimized) window.destroy();
    const entry: MeetingWindow = {
      id,
      window: undefined,
      state: stateOf(id, context),
      loaded: Promise.resolve(),
      ended: false,
      subscriptions: new Set(),
    };
    // Registered before the window exists, so that another request for the same meeting joins this
    // opening.
    this.#windows.set(id, entry);
    const generation = this.#generation;
    entry.loaded = this.#options.windows
      .open({
        surface: MEETING_WINDOW_SURFACE,
        title,
        width: 1040,
        height: 760,
        minimumWidth: 540,
        minimumHeight: 440,
        created: (window) => {
          entry.window = window;
          // A clear that ran before this point found no window to destroy in the entry, so it is
          // done here.
          if (generation !== this.#generation) return window.destroy();
          this.#attend(entry, window);
        },
      })
      .then(this.#options.configure)
      .catch((failure: unknown) => {
        // Without this the failed entry would stay in the map, and later openings would wait on
        // the same rejected promise.
        this.#forget(entry);
        throw failure;
      });
    return entry;
  }

  #attend(entry: MeetingWindow, window: ShellWindow): void {
    window.on("close", (event) => {
      // Once the meeting has ended there is nothing to come back to, and the close takes its
      // course.
      if (entry.ended) return;
      if (window.closeCancellable) {
        event.preventDefault();
        window.hide();
      }
      if (entry.state.capture?.active) this.#sendToOwner({ type: "hidden", id: entry.id });
    });
    window.once("closed", () => this.#forget(entry));
  }

  #forget(entry: MeetingWindow): void {
    // The id may belong to a newer entry by now, which must stay. Calling this twice for one entry
    // is harmless, as its subscriptions are emptied the first time.
    if (this.#windows.get(entry.id) === entry) this.#windows.delete(entry.id);
    for (const id of entry.subscriptions) this.#options.realtime.unsubscribe(id).catch(() => undefined);
    entry.subscriptions.clear();
  }

  async #fromWindow(entry: MeetingWindow, payload: Readonly<Record<string, unknown>>): Promise<unknown> {
    const { action, command, subscriptionId } = payload;
    if (action === "read") return entry.state;
    if (action === "close") return entry.window?.close();
    if (action === "ended") {
      entry.ended = true;
      // A hidden window has nobody to close it. A visible or minimized one stays until the user
      // closes it.
      if (entry.window && !entry.window.visible && !entry.window.minimized) entry.window.destroy();
      return undefined;
    }
    if (action === "control") return this.#control(entry, command);
    if (action === "show") return this.#showInOwner(readTarget(payload["target"]));
    if (!isUuidShaped(subscriptionId)) throw denied();
    if (action === "watch") return this.#watch(entry, subscriptionId);
    if (action !== "unwatch") throw denied();
    // Deleting from the window's own set comes first, so it can't end a subscription that belongs
    // to another window.
    if (entry.subscriptions.delete(subscriptionId)) await this.#options.realtime.unsubscribe(subscriptionId);
    return undefined;
  }

  #control({ id, state: { capture } }: MeetingWindow, command: unknown): void {
    if (!isOneOf(command, MEETING_WINDOW_COMMANDS) || !capture) throw denied();
    const isRecovery = command === "recover" || command === "finishRecovery";
    // Recovery needs an idle capture that offers this very meeting; the other commands need this
    // meeting to be the one being recorded. With { active: true, meetingId: "a" }, window "a"
    // can't send "recover".
    const isAllowed = isRecovery
      ? !capture.active && capture.recoveryId === id
      : capture.active && capture.meetingId === id;
    if (!isAllowed || !this.#sendToOwner({ type: "command", id, action: command })) throw denied();
  }

  #showInOwner(target: MeetingWindowTarget): void {
    if (!this.#sendToOwner({ type: "show", target })) throw denied();
    this.#options.showMainWindow();
  }

  async #watch(entry: MeetingWindow, subscriptionId: string): Promise<void> {
    // No await lies between this check and the add below, so two requests with the same id can't
    // both get through.
    if ([...this.#windows.values()].some(({ subscriptions }) => subscriptions.has(subscriptionId)))
      throw denied();
    // Added before subscribing, so a message that arrives before the call returns already finds
    // its window. A failure takes the id out again.
    entry.subscriptions.add(subscriptionId);
    const { workspaceId } = entry.state.scope;
    try {
      const scope = { type: "workspace", id: workspaceId } as const;
      await this.#options.realtime.subscribe({ workspaceId, subscriptionId, scope });
    } catch (failure) {
      entry.subscriptions.delete(subscriptionId);
      throw failure;
    }
  }

  #find(window: ShellWindow): MeetingWindow | undefined {
    return [...this.#windows.values()].find((entry) => entry.window === window);
  }

  #send(window: ShellWindow | undefined, event: MeetingWindowEvent): void {
    sendToLiveWindow(window, MEETING_WINDOW_EVENT, event);
  }

  /**
   * False when there is no owner, when it is destroyed or when sending throws; callers turn that
   * into a refusal or go on without it.
   */
  #sendToOwner(event: MeetingWindowEvent): boolean {
    const owner = this.#owner;
    if (!owner || owner.destroyed) return false;
    try {
      owner.send(MEETING_WINDOW_EVENT, event);
      return true;
    } catch {
      return false;
    }
  }
}
