/**
 * The API that the shell provides to a page's bridge script, as the global `shellPage`: the only channel from
 * a page to the host. The bridge script runs in a script context of its own, which no script of the page can
 * reach, and only in the top frame of the application's own pages.
 */
export interface ShellPage {
  /**
   * Lets the page's scripts call the object's methods, as far as its `pageScript` announces them. Arguments
   * and results are copied as structured values; of an error only its message and its own fields cross.
   * Functions can be arguments, which the bridge may call, or the result, which the page can call once.
   */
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

/** An exposed object's methods: whether they return a promise, or a value or function at once. */
export interface ExposedMembers {
  readonly [name: string]: "promise" | "value" | ExposedMembers;
}

/**
 * What the shell provides to a page's `pageScript`, as the global `shellPageContext`. That script runs before
 * all others of the page, in their context.
 */
export interface ShellPageContext {
  /**
   * Defines the object through which the page's scripts call what the bridge exposes under this name. Until
   * the bridge is there, promises wait for it, and a "value" is undefined.
   */
  readonly expose: (name: string, members: ExposedMembers) => void;
}
