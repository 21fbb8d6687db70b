import { setTimeout as delay } from "node:timers/promises";
import { environmentProxy, type Environment } from "@corvane/web/proxyRules.ts";
import { findProxy } from "./proxyScript.ts";
import { readProxySettings } from "./systemProxy.ts";

/** A script from the network must not hold up whoever waits for the variables. */
const TIME_OUT_MS = 4_000;
const THIS_COMPUTER = ["localhost", "127.0.0.1", "::1"];
/** A script is asked about the public web only. It would hardly send these through a proxy. */
const LOCAL_NETWORK = ["<local>", "10.0.0.0/8", "172.16.0.0/12", "192.168.0.0/16"];

/** The system's proxy, for programs that read variables only. Nothing if those are set already. */
export async function systemProxyVariables(
  environment: Environment,
  platform: NodeJS.Platform,
): Promise<Readonly<Record<string, string>>> {
  const given = environmentProxy(environment);
  if (given && given.script === undefined) return {};
  const settings = await readProxySettings(environment, platform);
  const find = async (scheme: string) => {
    const url = new URL(`${scheme}://example.com/`);
    const proxy = await Promise.race([
      findProxy(url, settings),
      delay(TIME_OUT_MS, undefined, { ref: false }),
    ]);
    const { protocol, hostname, port } = new URL(proxy ?? "none:");
    if (!protocol.startsWith("http")) return [];
    // Without a port, some programs take another than the usual one.
    const address = `${protocol}//${hostname}:${port || (protocol === "https:" ? 443 : 80)}`;
    return [[`${scheme}_proxy`, address] as const];
  };
  const proxies = (await Promise.all(["http", "https"].map(find))).flat();
  if (proxies.length === 0) return {};
  const direct = settings.script === undefined ? settings.direct : LOCAL_NETWORK;
  return { ...Object.fromEntries(proxies), no_proxy: [...THIS_COMPUTER, ...direct].join(",") };
}
