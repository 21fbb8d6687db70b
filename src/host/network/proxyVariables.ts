import { environmentProxy, PROXY_VARIABLES, type Environment } from "@corvane/web/proxyRules.ts";
import { findProxy } from "./proxyScript.ts";
import { readProxySettings } from "./systemProxy.ts";

const THIS_COMPUTER = ["localhost", "127.0.0.1", "::1"];
/** A script is asked about the public web only. It would hardly send these through a proxy. */
const LOCAL_NETWORK = ["<local>", "10.0.0.0/8", "172.16.0.0/12", "192.168.0.0/16"];

/** Most programs know networks as `10.0.0.0/8`, and a domain by its leading dot; none of them knows `10.*`. */
export function forPrograms(entry: string): string {
  const [numbers] = /^(?:\d+\.){1,3}(?=\*$)/.exec(entry) ?? [];
  if (numbers === undefined) return entry.replace(/^\*\./, ".");
  const parts = numbers.split(".").slice(0, -1);
  return `${[...parts, 0, 0, 0].slice(0, 4).join(".")}/${parts.length * 8}`;
}

/** The system's proxy, for programs that read variables only. Nothing if those are set already. */
export async function systemProxyVariables(
  environment: Environment,
  platform: NodeJS.Platform,
): Promise<Readonly<Record<string, string>>> {
  const given = environmentProxy(environment);
  if (given && given.script === undefined) return {};
  const settings = await readProxySettings(environment, platform);
  const proxyTo = async (address: string) => {
    const proxy = await findProxy(new URL(address), settings);
    const { protocol, hostname, port } = new URL(proxy ?? "none:");
    // Without a port, some programs take another than the usual one.
    return protocol.startsWith("http")
      ? `${protocol}//${hostname}:${port || (protocol === "https:" ? 443 : 80)}`
      : undefined;
  };
  const find = async (scheme: string) => {
    const proxy = await proxyTo(`${scheme}://example.com/`);
    return proxy === undefined ? [] : [[`${scheme}_proxy`, proxy] as const];
  };
  const proxies = (await Promise.all(["http", "https"].map(find))).flat();
  if (proxies.length === 0) return {};
  const direct = [...THIS_COMPUTER];
  if (settings.script === undefined) direct.push(...settings.direct.map(forPrograms));
  else {
    direct.push(...LOCAL_NETWORK);
    // Windows names the organisation's domain, with its servers.
    const domain = environment["USERDNSDOMAIN"]?.toLowerCase();
    if (domain && (await proxyTo(`https://www.${domain}/`)) === undefined) direct.push(`.${domain}`);
  }
  const variables = new Map([...proxies, ["no_proxy", direct.join(",")]]);
  return Object.fromEntries(
    PROXY_VARIABLES.flatMap((name) => {
      const value = variables.get(name.toLowerCase());
      return value === undefined ? [] : [[name, value]];
    }),
  );
}
