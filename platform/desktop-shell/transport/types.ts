import type { DevToolsSession } from "../browser/devtools.ts";
import type { Dispose, ShellRequests, ShellSchemes, ShellWindow, ShellWindowOptions } from "../interface.ts";

/** A window's page as the transport sees it. */
export interface PageTarget {
  readonly window: ShellWindow;
  readonly session: DevToolsSession;
  /** The address, without query, at which alone the page may talk to the host. */
  readonly entry: string;
}

/**
 * The transport between the pages and the host: one loopback server that serves the pages' files and the
 * custom schemes, and one WebSocket per page for requests, responses and pushes.
 */
export interface PageTransport {
  readonly requests: ShellRequests;
  readonly schemes: ShellSchemes;
  /** Maps the pages' fixed host names to this launch's port, once the server is listening. */
  readonly hostRules: string;
  listen(): Promise<void>;
  /** The address that a window with these options opens. */
  address(options: ShellWindowOptions): { readonly entry: string; readonly url: string };
  /** Maps a frame's loopback URL back to the application's own scheme. */
  applicationAddress(url: string): string;
  /** Admits the target's page, now and after each reload, until the session ends. */
  admit(target: PageTarget): Promise<void>;
  /** Throws `PageGoneError` when the page is gone; a page that is still loading misses the message. */
  send(target: PageTarget, channel: string, payload: unknown): void;
  /** Messages between the shell and its own script in the page (`page/`); never the application's. */
  sendToShellScript(target: PageTarget, name: string, value?: unknown): void;
  /** When the page sent its latest message, by `performance.now()`. */
  lastMessageAt(target: PageTarget): number;
  onShellScript(target: PageTarget, name: string, listener: (value: never) => void): Dispose;
  close(): Promise<void>;
}
