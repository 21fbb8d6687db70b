import { randomBytes } from "node:crypto";
import type { Duplex } from "node:stream";
import type { WebSocket } from "ws";
import { ADMISSION, readMessage } from "./message.ts";
import type { PageTarget } from "./types.ts";

/** How long a key is valid, and how long a socket may take to present one. A busy page gets its key late. */
const ADMISSION_MS = 15_000;
/** Several times what a key takes. */
const MAX_UNADMITTED_BYTES = 512;
export const MAX_WAITING_SOCKETS = 64;

/**
 * Finds the window that a new socket belongs to. Any local process can open one; only the top frames of the
 * application's own pages receive keys, and each key admits one socket.
 */
export class Admission {
  readonly #targets = new Set<PageTarget>();
  readonly #keys = new Map<string, PageTarget>();
  /** Oldest first. */
  readonly #waiting = new Set<Duplex>();

  async add(target: PageTarget): Promise<void> {
    this.#targets.add(target);
    target.session.on("detached", () => this.#targets.delete(target));
    await this.#issueKey(target);
  }

  /** Resolves when the socket has presented its key; a socket that never does is closed. */
  wait(
    socket: WebSocket,
    connection: Duplex,
  ): Promise<{ readonly key: string; readonly target: PageTarget }> {
    // Its page may be any of them: each gets a key, and the right one comes back here.
    for (const target of this.#targets) this.#issueKey(target).catch(() => undefined);
    const liftLimits = this.#limit(connection);
    return new Promise((resolve) => {
      const read = (data: Buffer) => {
        const { kind, body: key } = readMessage(data.toString("utf8"));
        const target = this.#keys.get(key);
        if (kind !== "key" || !target) return;
        this.#keys.delete(key);
        liftLimits();
        socket.off("message", read);
        resolve({ key, target });
      };
      socket.on("message", read);
    });
  }

  /** Counts on the connection itself: a message is only seen after all of it has been buffered. */
  #limit(connection: Duplex): () => void {
    let received = 0;
    const count = ({ length }: Buffer) => {
      received += length;
      if (received > MAX_UNADMITTED_BYTES) connection.destroy();
    };
    const deadline = setTimeout(() => connection.destroy(), ADMISSION_MS);
    const lift = () => {
      clearTimeout(deadline);
      connection.off("data", count).off("close", lift);
      this.#waiting.delete(connection);
    };
    connection.on("data", count).on("close", lift);
    // A page needs only a moment, so idle sockets make room for it.
    const [oldest] = this.#waiting.add(connection);
    if (oldest && this.#waiting.size > MAX_WAITING_SOCKETS) this.#waiting.delete(oldest.destroy());
    return lift;
  }

  /**
   * `location` cannot be forged, the expression runs only in the top frame, and the page's scripts cannot see
   * the function's argument.
   */
  async #issueKey(target: PageTarget): Promise<void> {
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
