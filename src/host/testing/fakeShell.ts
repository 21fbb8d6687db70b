/*
 * Stands in for the desktop shell in tests, with windows, notifications and an application that
 * are plain objects in memory. Calls change fields that a test can read, and some raise the
 * matching event at once through the shared emitter helper. Tests can also raise events themselves
 * with emit, as the system would. Opened windows, sent messages and visible notifications are
 * collected in arrays.
 */
import { EventEmitter } from "node:events";
import type {
  ApplicationEvents,
  CancellableEvent,
  DesktopShell,
  Events,
  NotificationEvents,
  PageEvents,
  Rectangle,
  ShellApplication,
  ShellWindow,
  ShellWindowOptions,
  WindowEvents,
} from "../../../platform/desktop-shell/index.ts";

/**
 * Mapped over its own keys, so that an interface without an index signature satisfies it as well.
 */
type EventMap<Map> = { [Name in keyof Map]: readonly unknown[] };

/** The events of one object, and the means to raise them. */
export function events<Map extends EventMap<Map>>() {
  const emitter = new EventEmitter();
  // Gives back a function that removes the listener, which also works for a "once" that has not
  // fired yet.
  const listen = (how: "on" | "once") => (name: string, listener: () => void) => {
    emitter[how](name, listener);
    return () => void emitter.off(name, listener);
  };
  return {
    on: listen("on") as unknown as Events<Map>["on"],
    once: listen("once") as unknown as Events<Map>["once"],
    // Listeners run before this returns, so a test can check their effect on the next line.
    emit: <Name extends keyof Map>(name: Name, ...values: Map[Name]) =>
      void emitter.emit(name as string, ...values),
  };
}

export interface Cancellable extends CancellableEvent {
  readonly prevented: boolean;
}

export function cancellable(): Cancellable {
  let prevented = false;
  return {
    // A getter, because a plain property would keep the false it had when the object was made.
    get prevented() {
      return prevented;
    },
    preventDefault: () => void (prevented = true),
  };
}

/** A fake window that applies every call and records what was sent to its page. */
export function fakeWindow({
  x = 0,
  y = 0,
  width = 800,
  height = 600,
  maximized = false,
}: Partial<ShellWindowOptions> = {}) {
  const sent: [channel: string, payload: unknown][] = [];
  const window = {
    ...events<WindowEvents>(),
    sent,
    page: {
      ...events<PageEvents>(),
      destroyed: false,
      zoomLevel: 0,
      setZoomLevel: (level: number) => {
        // Stored before the event is raised, so a listener that reads the page sees the new level.
        window.page.zoomLevel = level;
        window.page.emit("zoomed", level);
      },
      send: (channel: string, payload: unknown) => void sent.push([channel, payload]),
      setNavigationPolicy: () => undefined,
    },
    destroyed: false,
    visible: true,
    focused: false,
    minimized: false,
    maximized,
    fullScreen: false,
    closeCancellable: true,
    bounds: { x, y, width, height },
    // Both forms describe the same single screen, and do so wherever the window's bounds lie.
    workArea: () => Promise.resolve({ x: 0, y: 0, width: 1920, height: 1080 }),
    workAreas: () => Promise.resolve([{ x: 0, y: 0, width: 1920, height: 1080 }]),
    show: () => void (window.visible = true),
    hide: () => void (window.visible = false),
    focus: () => void (window.focused = true),
    restore: () => void (window.minimized = false),
    minimize: () => void (window.minimized = true),
    maximize: () => void (window.maximized = true),
    unmaximize: () => void (window.maximized = false),
    // Changes only what is named: a width of 900 on the default window leaves x and y at 0 and the
    // height at 600. The object is replaced, so bounds that were read earlier keep their values.
    setBounds: (changes: Partial<Rectangle>) => void (window.bounds = { ...window.bounds, ...changes }),
    // Closes at once, without an event that a listener could cancel first.
    close: () => window.destroy(),
    destroy: () => {
      // Set before the event, so listeners to "closed" already find the window destroyed.
      window.destroyed = true;
      window.emit("closed");
    },
  };
  // The type keeps the fake's own fields, such as sent, writable for tests beside the real
  // interface. The cast also means that the compiler does not report members that the fake lacks.
  return window as unknown as typeof window & ShellWindow;
}

/** The system's notifications, as far as their texts: those that are on screen. */
export function fakeNotifications() {
  const shown: string[] = [];
  const notifications = {
    supported: true,
    create: ({ body }: { readonly body: string }) => ({
      ...events<NotificationEvents>(),
      show: () => void shown.push(body),
      close() {
        // Found by text, so of two notifications with equal texts the older entry goes. Closing
        // one that is not on screen changes nothing.
        const index = shown.indexOf(body);
        if (index >= 0) shown.splice(index, 1);
      },
    }),
  };
  return { shown, notifications };
}

interface FakeShellOptions {
  readonly platform?: NodeJS.Platform;
  readonly commandLine?: readonly string[];
  readonly userData?: string;
  readonly resources?: string;
}

/** A shell without a browser: its application ends when a quit is requested and not cancelled. */
export function fakeShell({
  platform = "linux",
  commandLine = [],
  userData = "/user",
  resources = "/resources",
}: FakeShellOptions = {}) {
  const opened: ReturnType<typeof fakeWindow>[] = [];
  const application = {
    ...events<ApplicationEvents>(),
    platform,
    commandLine,
    version: "1.2.3",
    systemVersion: "6.1",
    packaged: false,
    ended: false,
    paths: { userData, resources, application: "/application" },
    preferredLanguages: () => ["en-US"],
    quit: () => {
      // Each request gets a fresh event, so a quit that was cancelled does not hold back the next
      // one.
      const event = cancellable();
      application.emit("before-quit", event);
      // Read right after the listeners have run, so a preventDefault that comes after an await is
      // too late. Once ended, the application stays so, even if a later quit is cancelled.
      application.ended ||= !event.prevented;
    },
  };
  const shell = {
    application,
    opened,
    createWindow: (options: Partial<ShellWindowOptions>) => {
      const window = fakeWindow(options);
      // Recorded in the order of the calls, before the caller's promise resolves.
      opened.push(window);
      return Promise.resolve(window);
    },
    requests: { handle: () => undefined, on: () => () => undefined },
  };
  return shell as unknown as Omit<typeof shell, "application"> &
    DesktopShell & { readonly application: typeof application & ShellApplication };
}
