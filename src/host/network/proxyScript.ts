import { HostThread } from "../threads/hostThread.ts";
import type { ProxyScriptOperations } from "./proxyScript.thread.ts";
import { proxyFor, type ProxySettings } from "@corvane/web/proxyRules.ts";

const TIME_OUT_MS = 10_000;
/** How long a script that came to no end isn't asked again. */
const PAUSE_MS = 30_000;

/** A script from the network may never come to an end, so it runs where it can be stopped. */
const thread = new HostThread<ProxyScriptOperations>("proxyScript", import.meta.url);
const pausedUntil = new Map<string, number>();

const SCHEMES = new Map<string, string>([
  ["PROXY", "http"],
  ["HTTP", "http"],
  ["HTTPS", "https"],
  ["SOCKS", "socks5"],
  ["SOCKS5", "socks5"],
]);

/** The first way that can be taken: a proxy's address, or nothing for a direct connection. */
export function firstProxy(answer: string): string | undefined {
  for (const way of answer.split(";")) {
    const [kind = "", host = ""] = way.trim().split(/\s+/);
    if (kind.toUpperCase() === "DIRECT") return undefined;
    const scheme = SCHEMES.get(kind.toUpperCase());
    const proxy = scheme && URL.parse(`${scheme}://${host}`);
    if (proxy && proxy.hostname !== "") return proxy.href;
  }
  return undefined;
}

async function ask(script: string, url: URL): Promise<string> {
  // On a busy computer the thread may take its time, which is no fault of the script.
  await thread.call("start");
  const timer = setTimeout(() => {
    pausedUntil.set(script, performance.now() + PAUSE_MS);
    thread.end();
  }, TIME_OUT_MS);
  try {
    // Paths and queries hold secrets, and scripts decide by the host.
    return await thread.call("ask", script, `${url.origin}/`);
  } finally {
    clearTimeout(timer);
  }
}

/**
 * The proxy that leads to an address, if one does. As in browsers, requests go directly where the script
 * can't be had or fails.
 */
export async function findProxy(url: URL, settings: ProxySettings): Promise<string | undefined> {
  const { script } = settings;
  if (script === undefined) return proxyFor(url, settings);
  if (performance.now() < (pausedUntil.get(script) ?? 0)) return undefined;
  return firstProxy(await ask(script, url).catch(() => ""));
}
