/*
 * Keeps one handler for each URL scheme in a map; registering a scheme again replaces its earlier
 * handler.
 */
import type { ShellSchemes } from "../interface.ts";

type Handler = Parameters<ShellSchemes["handle"]>[1];

/** The application's own URL schemes. */
export class PageSchemes implements ShellSchemes {
  readonly #handlers = new Map<string, Handler>();

  handle(scheme: string, handler: Handler): void {
    this.#handlers.set(scheme, handler);
  }
}
