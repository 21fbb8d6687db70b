import type { WebSocket } from "ws";

const CHUNK_BYTES = 256 * 1024;

/** The large buffers of one page's messages, each message's on a socket of its own. */
export class LargeBuffers {
  readonly #sockets = new Set<WebSocket>();
  readonly #arrivals = new Map<string, PromiseWithResolvers<WebSocket>>();
  readonly #outgoing = new Map<string, readonly Uint8Array[]>();

  /** The page downloads the buffers of a message sent to it, or uploads those of its own message. */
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

  stage(id: string, parts: readonly Uint8Array[]): void {
    if (parts.length > 0) this.#outgoing.set(id, parts);
  }

  async #send(socket: WebSocket, id: string): Promise<void> {
    const parts = this.#outgoing.get(id) ?? [];
    this.#outgoing.delete(id);
    for (const part of parts) {
      for (let start = 0; start < part.byteLength; start += CHUNK_BYTES) {
        await new Promise<void>((resolve, reject) => {
          socket.send(part.subarray(start, start + CHUNK_BYTES), (error) =>
            error ? reject(error) : resolve(),
          );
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
      socket.on("message", (chunk: Buffer) => {
        const part = parts[index];
        if (!part || length + chunk.byteLength > part.byteLength) return socket.terminate();
        part.set(chunk, length);
        length += chunk.byteLength;
        if (length === part.byteLength) {
          length = 0;
          index += 1;
        }
        if (index === parts.length) return resolve();
        // Yield to the event loop between chunks.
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
    // A waiter still sees the rejection; this only covers the case that there is none.
    arrival.promise.catch(() => undefined);
    this.#arrivals.set(id, arrival);
    return arrival;
  }
}
