import type { WebSocket } from "ws";

const PIECE = 256 * 1024;

/** The large buffers of one page's messages, each message's on a socket of its own. */
export class LargeBuffers {
  readonly #sockets = new Set<WebSocket>();
  readonly #arrivals = new Map<string, PromiseWithResolvers<WebSocket>>();
  readonly #leaving = new Map<string, readonly Uint8Array[]>();

  /** The page fetches what a message to it left here, or brings what belongs to one of its own. */
  connect(socket: WebSocket, direction: string, id: string): void {
    this.#sockets.add(socket);
    socket.on("close", () => this.#sockets.delete(socket));
    if (direction === "out") {
      this.#send(socket, id).catch(() => socket.terminate());
      return;
    }
    socket.pause();
    this.#arrival(id).resolve(socket);
  }

  leave(id: string, parts: readonly Uint8Array[]): void {
    if (parts.length > 0) this.#leaving.set(id, parts);
  }

  async #send(socket: WebSocket, id: string): Promise<void> {
    const parts = this.#leaving.get(id) ?? [];
    this.#leaving.delete(id);
    for (const part of parts) {
      for (let start = 0; start < part.byteLength; start += PIECE) {
        await new Promise<void>((resolve, reject) => {
          socket.send(part.subarray(start, start + PIECE), (error) => (error ? reject(error) : resolve()));
        });
      }
    }
  }

  /** Each buffer is the whole of its own memory, so that its reader can take it over. */
  async receive(id: string, sizes: readonly number[]): Promise<readonly Uint8Array<ArrayBuffer>[]> {
    const parts = sizes.map((size) => new Uint8Array(size));
    const socket = await this.#arrival(id).promise;
    this.#arrivals.delete(id);
    await new Promise<void>((resolve, reject) => {
      let index = 0;
      let length = 0;
      socket.on("message", (piece: Buffer) => {
        const part = parts[index];
        if (!part || length + piece.byteLength > part.byteLength) return socket.terminate();
        part.set(piece, length);
        length += piece.byteLength;
        if (length === part.byteLength) {
          length = 0;
          index += 1;
        }
        if (index === parts.length) return resolve();
        // The host's other work comes in between.
        socket.pause();
        setImmediate(() => socket.resume());
      });
      socket.on("close", () => reject(new Error("The page broke off")));
      socket.resume();
    });
    return parts;
  }

  close(): void {
    for (const socket of this.#sockets) socket.terminate();
    for (const { reject } of this.#arrivals.values()) reject(new Error("The page is gone"));
  }

  /** A message and its buffers come on two sockets, in either order. */
  #arrival(id: string): PromiseWithResolvers<WebSocket> {
    const known = this.#arrivals.get(id);
    if (known) return known;
    const arrival = Promise.withResolvers<WebSocket>();
    // Who waits for it hears of a failure; nobody need wait.
    arrival.promise.catch(() => undefined);
    this.#arrivals.set(id, arrival);
    return arrival;
  }
}
