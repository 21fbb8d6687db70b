import { readFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { createPacResolver, type FindProxyForURL } from "pac-resolver";
import { QuickJS } from "quickjs-wasi";
import { serveCalls } from "../threads/calls.ts";

const LOAD_TIME_OUT_MS = 5000;
const MAX_SCRIPT_BYTES = 1024 * 1024;
const MEMORY_LIMIT_BYTES = 64 * 1024 * 1024;
/** Whoever runs the network changes the script now and then. */
const MAX_AGE_MS = 10 * 60_000;
const RETRY_MS = 30_000;

interface Loaded {
  validUntil: number;
  readonly find: Promise<FindProxyForURL>;
}

const scripts = new Map<string, Loaded>();

async function read(address: string): Promise<string> {
  if (address.startsWith("file:")) return readFile(fileURLToPath(address), "utf8");
  // This thread has the unchanged `fetch`: the way to the script can't depend on the script.
  const response = await fetch(address, { signal: AbortSignal.timeout(LOAD_TIME_OUT_MS) });
  const size = Number(response.headers.get("content-length") ?? 0);
  if (!response.ok || size > MAX_SCRIPT_BYTES) throw new Error("PROXY_SCRIPT_UNAVAILABLE");
  return response.text();
}

async function load(address: string): Promise<FindProxyForURL> {
  const [text, wasm] = await Promise.all([
    read(address),
    readFile(fileURLToPath(import.meta.resolve("quickjs-wasi/quickjs.wasm"))),
  ]);
  const machine = await QuickJS.create({ wasm, memoryLimit: MEMORY_LIMIT_BYTES });
  return createPacResolver(machine, text, { sandbox: { alert: () => undefined } });
}

const operations = {
  /** Answers once the thread is there. */
  start: (): void => undefined,
  /** What the script at this address answers for a URL, such as "PROXY gate:8080; DIRECT". */
  async ask(address: string, url: string): Promise<string> {
    let loaded = scripts.get(address);
    if (!loaded || performance.now() > loaded.validUntil) {
      const fresh = { validUntil: performance.now() + MAX_AGE_MS, find: load(address) };
      fresh.find.catch(() => (fresh.validUntil = performance.now() + RETRY_MS));
      scripts.set(address, fresh);
      loaded = fresh;
    }
    return String((await (await loaded.find)(url)) ?? "");
  },
};

export type ProxyScriptOperations = typeof operations;

serveCalls(operations);
