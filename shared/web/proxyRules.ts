import { BlockList, isIP } from "node:net";
import { isLoopback } from "@corvane/client-sdk/validation/values.ts";

/** Which proxy stands between this computer and the rest. */
export interface ProxySettings {
  /** For addresses that begin with `http:`. */
  readonly http?: string | undefined;
  readonly https?: string | undefined;
  /** Hosts that are reached without it: names with `*` in them, networks as `10.0.0.0/8`, and `<local>`. */
  readonly direct: readonly string[];
  /** The address of a script that decides instead, for each address. */
  readonly script?: string | undefined;
}

export const NO_PROXY: ProxySettings = { direct: [] };

const SUBNET = /^([\d.]+|[\da-f:]*:[\da-f:]*)\/(\d+)$/i;

function isInSubnet(host: string, network: string, prefix: number): boolean {
  const isWide = network.includes(":");
  // macOS leaves out the zeros at the end.
  const address = isWide ? network : [...network.split("."), 0, 0, 0].slice(0, 4).join(".");
  const family = isWide ? "ipv6" : "ipv4";
  if (isIP(host) !== (isWide ? 6 : 4) || !isIP(address) || prefix > (isWide ? 128 : 32)) return false;
  const subnet = new BlockList();
  subnet.addSubnet(address, prefix, family);
  return subnet.check(host, family);
}

function matches(entry: string, host: string, port: string): boolean {
  if (entry === "<local>") return !/[.:]/.test(host);
  const [, network, prefix] = SUBNET.exec(entry) ?? [];
  if (network !== undefined) return isInSubnet(host, network, Number(prefix));
  const name = entry.toLowerCase().replace(/^\./, "*.").replace(/[[\]]/g, "");
  const pattern = new RegExp(`^${name.replace(/[^\w*]/g, "\\$&").replaceAll("*", ".*")}$`);
  return pattern.test(host) || pattern.test(`${host}:${port}`);
}

/** The proxy that leads to an address, if one does. */
export function proxyFor(url: URL, { http, https, direct }: ProxySettings): string | undefined {
  const isSecure = url.protocol === "https:";
  const proxy = isSecure ? https : http;
  if (!proxy || isLoopback(url)) return undefined;
  const host = url.hostname.replace(/[[\]]/g, "");
  const port = url.port || (isSecure ? "443" : "80");
  return direct.some((entry) => matches(entry, host, port)) ? undefined : proxy;
}

export const withScript = (script: string | undefined): ProxySettings | undefined =>
  script && /^(?:https?|file):$/.test(URL.parse(script)?.protocol ?? "") ? { direct: [], script } : undefined;

export const proxyAddress = (text: string | undefined) =>
  text ? URL.parse(text.includes("://") ? text : `http://${text}`)?.href : undefined;

export type Environment = Readonly<Record<string, string | undefined>>;

/** Some programs know these in small letters only, some in capital ones. */
export const PROXY_VARIABLES = ["http_proxy", "https_proxy", "no_proxy"].flatMap((name) => [
  name,
  name.toUpperCase(),
]);

const valueIn = (environment: Environment) => (name: string) =>
  environment[name] || environment[name.toUpperCase()];

/** What the variables say, also the one that names a script; nothing where there are none. */
export const environmentProxy = (environment: Environment): ProxySettings | undefined =>
  withScript(valueIn(environment)("auto_proxy")) ?? namedProxy(environment);

/** For programs that run no scripts. */
export function namedProxy(environment: Environment): ProxySettings | undefined {
  const value = valueIn(environment);
  const http = proxyAddress(value("http_proxy"));
  const https = proxyAddress(value("https_proxy"));
  if (!http && !https) return undefined;
  const names = (value("no_proxy") ?? "").split(/[\s,]+/).filter(Boolean);
  // A name stands for all that is below it, too.
  const direct = names.map((name) => name.replace(/^\*?\./, "")).flatMap((name) => [name, `*.${name}`]);
  return { http, https, direct };
}
