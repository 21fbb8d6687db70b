import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { createServer, request, type IncomingMessage, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import { text } from "node:stream/consumers";
import { setTimeout as wait } from "node:timers/promises";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";

/** Where the lock holder listens for other instances. */
interface Address {
  readonly port: number;
  readonly token: string;
}

const SQLITE_BUSY = 5;
const SQLITE_NOTADB = 26;
const HANDOVER_TIMEOUT_MS = 5000;
/** Longer than any quit may take. */
const QUIT_TIMEOUT_MS = 60_000;
const TAKEN = 204;
const QUITTING = 503;
const RETRY_MS = 50;

/**
 * One process a folder is the application; the others hand it their command line. The lock is the
 * system's own lock on a database file, so it ends with its process, however that ends.
 */
export class InstanceLock {
  readonly #folder: string;
  readonly #take: (commandLine: readonly string[]) => boolean;
  #database: DatabaseSync | undefined;
  #server: Server | undefined;

  /** `take` returns whether the application still accepts a second instance's request. */
  constructor(folder: string, take: (commandLine: readonly string[]) => boolean) {
    this.#folder = folder;
    this.#take = take;
  }

  /** True once this process holds the lock, false once the command line is with the one that does. */
  async acquire(commandLine: readonly string[]): Promise<boolean> {
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
    const started = performance.now();
    let limit = HANDOVER_TIMEOUT_MS;
    while (!this.#lock()) {
      if (performance.now() - started > limit) throw new Error("DESKTOP_INSTANCE_UNRESPONSIVE");
      // Its holder may not listen yet, or may be quitting.
      const status = await this.#handOver(commandLine);
      if (status === TAKEN) return false;
      if (status === QUITTING) limit = QUIT_TIMEOUT_MS;
      await wait(RETRY_MS);
    }
    // The window waits for none of this, and others that start now try again until it is done.
    this.#listen().catch(() => undefined);
    return true;
  }

  release(): void {
    if (!this.#database) return;
    rmSync(this.#addressFile, { force: true });
    this.#server?.close();
    this.#database.close();
    this.#database = undefined;
  }

  get #addressFile(): string {
    return path.join(this.#folder, "instance.json");
  }

  #lock(): boolean {
    const file = path.join(this.#folder, "instance.lock");
    const database = new DatabaseSync(file);
    try {
      database.exec("BEGIN EXCLUSIVE");
    } catch (error) {
      database.close();
      const { errcode } = error as { readonly errcode?: number };
      // Nothing is ever written to it, so any content is corruption and would block every start.
      if (errcode === SQLITE_NOTADB) truncateSync(file);
      else if (errcode !== SQLITE_BUSY) throw error;
      return false;
    }
    this.#database = database;
    // What a killed process left here may by now be the address of any other program.
    rmSync(this.#addressFile, { force: true });
    return true;
  }

  async #listen(): Promise<void> {
    const token = randomBytes(32).toString("hex");
    const server = createServer((message, response) => {
      if (message.headers.authorization !== token) {
        response.writeHead(403).end();
        return;
      }
      text(message)
        .then((commandLine) => {
          const taken = this.#take(JSON.parse(commandLine) as string[]);
          response.writeHead(taken ? TAKEN : QUITTING).end();
        })
        .catch(() => response.destroy());
    });
    this.#server = server;
    await new Promise<void>((resolve, reject) => {
      server.once("error", reject);
      server.listen(0, "127.0.0.1", resolve);
    });
    server.unref();
    const address: Address = { port: (server.address() as AddressInfo).port, token };
    const temporary = `${this.#addressFile}.${process.pid}`;
    writeFileSync(temporary, JSON.stringify(address), { mode: 0o600 });
    await moveWhenFree(temporary, this.#addressFile);
  }

  /** The status of the holder's response, if there is one. */
  async #handOver(commandLine: readonly string[]): Promise<number | undefined> {
    try {
      const { port, token } = JSON.parse(readFileSync(this.#addressFile, "utf8")) as Address;
      const message = request({
        host: "127.0.0.1",
        port,
        method: "POST",
        headers: { authorization: token },
        signal: AbortSignal.timeout(HANDOVER_TIMEOUT_MS),
        // The shared one may use a proxy, and links can carry a sign-in code.
        agent: false,
      });
      message.on("error", () => undefined);
      const args = await once(message.end(JSON.stringify(commandLine)), "response");
      const [response] = args as [IncomingMessage];
      response.resume();
      return response.statusCode;
    } catch {
      return undefined;
    }
  }
}
