import { randomBytes } from "node:crypto";
import type { Duplex } from "node:stream";
import type { WebSocket } from "ws";
import { readMessage } from "./message.ts";
import type { PageTarget } from "./types.ts";

/** How long a socket may take to present a key. */
const ADMISSION_MS = 15_000;
/** Several times what a key takes. */
const MAX_UNADMITTED_BYTES = 512;
export const MAX_WAITING_SOCKETS = 64;

/**
 * Finds the window that a new socket belongs to. Any local process can open one; only the bridges of the
 * application's own pages receive keys.
 */
export class Admission {
  readonly #keys = new Map<string, PageTarget>();
  /** Oldest first. */
  readonly #waiting = new Set<Duplex>();

  /** The target's key, valid until its session ends. Each socket presents it with an end of its own. */
  createKey(target: PageTarget): string {
    const key = randomBytes(16).toString("hex");
    this.#keys.set(key, target);
    target.session.on("detached", () => this.#keys.delete(key));
    return key;
  }

  /** Resolves when the socket has presented its key; a socket that never does is closed. */
  wait(
    socket: WebSocket,
    connection: Duplex,
  ): Promise<{ readonly key: string; readonly target: PageTarget }> {
    const liftLimits = this.#limit(connection);
    return new Promise((resolve) => {
      const read = (data: Buffer) => {
        const { kind, body: key } = readMessage(data.toString("utf8"));
        const target = this.#keys.get(key.split("-", 1)[0] ?? "");
        if (kind !== "key" || !target) return;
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
}
