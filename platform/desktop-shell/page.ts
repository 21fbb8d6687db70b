/**
 * The API that the shell provides to a page's bridge script, as the global `shellPage`: the only channel from
 * a page to the host. The bridge script runs before the page's scripts, which cannot reach it, and only in
 * the top frame of the application's own pages.
 */
export interface ShellPage {
  /** Exposes one object to the page's scripts under a fixed global name. */
  readonly expose: (name: string, api: object) => void;
  /** Payloads and results are copied as structured values: bytes, null, absent and empty keys stay. */
  readonly invoke: (channel: string, payload?: unknown) => Promise<unknown>;
  /** A one-way message. */
  readonly send: (channel: string, payload?: unknown) => void;
  /** Blocks the page until the host has handled the message. */
  readonly sendSync: (channel: string, payload?: unknown) => unknown;
  readonly on: (channel: string, listener: (payload: unknown) => void) => () => void;
  /**
   * The native path of a file that the user picked or dropped; "" for any other file, and for one from an
   * input marked `data-contents-only`.
   */
  readonly filePath: (file: File) => string;
  /** The same for a file whose path the shell is still looking up. */
  readonly resolveFilePath: (file: File) => Promise<string>;
}
