import { randomBytes } from "node:crypto";
import type { WebSocket } from "ws";
import { ADMISSION, readMessage } from "./message.ts";
import type { PageTarget } from "./types.ts";

/** How long a key is good, and how long a socket may take to show one. */
const ADMISSION_MS = 30_000;

/**
 * Finds the window that a new socket belongs to. Anyone on this machine can open one; only the top
 * frames of the application's own pages are given keys, and each key lets in one socket.
 */
export class Admission {
  readonly #targets = new Set<PageTarget>();
  readonly #keys = new Map<string, PageTarget>();

  async add(target: PageTarget): Promise<void> {
    this.#targets.add(target);
    target.session.on("detached", () => this.#targets.delete(target));
    await this.#giveKey(target);
  }

  /** Settles when the socket has shown its key; a socket that never does is closed. */
  wait(socket: WebSocket): Promise<{ readonly key: string; readonly target: PageTarget }> {
    // Its page may be any of them: each gets a key, and the right one comes back here.
    for (const target of this.#targets) this.#giveKey(target).catch(() => undefined);
    const deadline = setTimeout(() => socket.terminate(), ADMISSION_MS);
    socket.on("close", () => clearTimeout(deadline));
    return new Promise((resolve) => {
      const read = (data: Buffer) => {
        const { kind, body: key } = readMessage(data.toString("utf8"));
        const target = this.#keys.get(key);
        if (kind !== "key" || !target) return;
        this.#keys.delete(key);
        clearTimeout(deadline);
        socket.off("message", read);
        resolve({ key, target });
      };
      socket.on("message", read);
    });
  }

  /**
   * `location` cannot be forged, no other frame than the top one is asked, and the page's scripts
   * cannot see what its function is given.
   */
  async #giveKey(target: PageTarget): Promise<void> {
    const key = randomBytes(16).toString("hex");
    const entry = JSON.stringify(target.entry);
    this.#keys.set(key, target);
    setTimeout(() => this.#keys.delete(key), ADMISSION_MS).unref();
    await target.session.send("Runtime.evaluate", {
      expression: `location.origin + location.pathname === ${entry} && ${ADMISSION}("${key}")`,
      silent: true,
    });
  }
}
