/*
 * Finds a window that the browser has just created by watching the X server's root, and wraps it
 * in an Overlay. Each new child of the root becomes a candidate, whose class is read at once and
 * again whenever it changes. The first match ends the search, and a timeout rejects it. One search
 * must end before the next starts, as the root has a single listener.
 */
import x11, { type XProperty } from "x11";
import { ask, connect, type XConnection } from "./connection.ts";
import { Overlay } from "./overlay.ts";

const { PropertyChange, StructureNotify, SubstructureNotify } = x11.eventMask;
/**
 * GetProperty counts in units of four bytes, so at most 512 bytes are read.
 */
const MAX_CLASS_WORDS = 128;
const FIND_TIMEOUT_MS = 10_000;

export interface OverlayOptions {
  /** Both are in the class that the browser gives to its windows. */
  readonly applicationId: string;
  readonly host: string;
  readonly alwaysOnTop: boolean;
}

/** Puts windows of the browser into overlays. */
export class Overlays {
  readonly #x: XConnection;

  private constructor(x: XConnection) {
    this.#x = x;
  }

  static async open(display: string): Promise<Overlays> {
    return new Overlays(await connect(display));
  }

  /** Takes the application's next window from the window manager, as a rule before it is seen. */
  async takeNext({ applicationId, host, alwaysOnTop }: OverlayOptions): Promise<Overlay> {
    const { client, root, listeners, atom } = this.#x;
    const found = Promise.withResolvers<Overlay>();
    const candidates = new Set<number>();
    const examine = async (id: number) => {
      const { data } = await ask<XProperty>((done) =>
        client.GetProperty(0, id, atom("WM_CLASS"), atom("STRING"), 0, MAX_CLASS_WORDS, done),
      );
      const [name = "", group] = data.toString("latin1").split("\0");
      // Deleting the ID claims the window: two reads can't both wrap it, and the cleanup below
      // leaves the Overlay's listener and event mask alone.
      if (group !== applicationId || !name.startsWith(host) || !candidates.delete(id)) return;
      found.resolve(new Overlay(this.#x, id, data, alwaysOnTop));
    };
    // A window may be gone before it is examined.
    const consider = (id: number) => void examine(id).catch(() => undefined);
    listeners.set(root, ({ name, wid }) => {
      if (name !== "CreateNotify") return;
      candidates.add(wid);
      listeners.set(wid, ({ atom: changed }) => changed === atom("WM_CLASS") && consider(wid));
      // Requested before the first read, so that a class set in between still causes another.
      // StructureNotify later tells the Overlay when its content is reparented or destroyed.
      client.ChangeWindowAttributes(wid, { eventMask: PropertyChange | StructureNotify });
      consider(wid);
    });
    client.ChangeWindowAttributes(root, { eventMask: SubstructureNotify });
    const timer = setTimeout(() => found.reject(new Error("No window to overlay")), FIND_TIMEOUT_MS);
    try {
      return await found.promise;
    } finally {
      clearTimeout(timer);
      client.ChangeWindowAttributes(root, { eventMask: 0 });
      listeners.delete(root);
      for (const id of candidates) {
        listeners.delete(id);
        client.ChangeWindowAttributes(id, { eventMask: 0 });
      }
    }
  }
}
