import type { DevToolsSession } from "../browser/devtools.ts";
import type { Dispose, ShellRequests, ShellSchemes, ShellWindow, ShellWindowOptions } from "../interface.ts";

/** A window's page as the road between page and host knows it. */
export interface PageTarget {
  readonly window: ShellWindow;
  readonly session: DevToolsSession;
  /** The address, without query, at which alone the page may talk to the host. */
  readonly entry: string;
}

/**
 * The road between the pages and the host: one loopback server that serves the pages' files and the
 * custom schemes, and one WebSocket a page for requests, answers and pushes.
 */
export interface PageRoad {
  readonly requests: ShellRequests;
  readonly schemes: ShellSchemes;
  /** Maps the pages' fixed host names to this launch's port, once the road listens. */
  readonly hostRules: string;
  listen(): Promise<void>;
  /** The address that a window with these options opens. */
  address(options: ShellWindowOptions): { readonly entry: string; readonly url: string };
  /** A frame's address as the application knows it: its own schemes are served under others. */
  applicationAddress(url: string): string;
  /** Lets the target's page in, now and after each reload, until the session ends. */
  admit(target: PageTarget): Promise<void>;
  /** Throws `PageGoneError` when the page is gone; a page that is still loading misses the message. */
  send(target: PageTarget, channel: string, payload: unknown): void;
  /** Messages between the shell and its own script in the page (`page/`); never the application's. */
  tellShellScript(target: PageTarget, name: string, value?: unknown): void;
  /** When the page sent its latest message, by `performance.now()`. */
  heardAt(target: PageTarget): number;
  onShellScript(target: PageTarget, name: string, listener: (value: never) => void): Dispose;
  close(): Promise<void>;
}
