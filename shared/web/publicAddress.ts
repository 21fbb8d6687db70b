import { lookup } from "node:dns/promises";
import { BlockList, isIP, type LookupFunction } from "node:net";
import { WebFailure } from "./failure.ts";

/** Private, loopback, link-local and reserved ranges, and IPv6 ranges that embed an IPv4 address. */
const NON_PUBLIC_V4 = [
  "0.0.0.0/8",
  "10.0.0.0/8",
  "100.64.0.0/10",
  "127.0.0.0/8",
  "169.254.0.0/16",
  "172.16.0.0/12",
  "192.0.0.0/24",
  "192.168.0.0/16",
  "198.18.0.0/15",
  "224.0.0.0/3",
];
const NON_PUBLIC_V6 = ["::/3", "4000::/2", "8000::/1", "2001::/32", "2002::/16"];

function isPublic(address: string, family: number): boolean {
  const type = family === 4 ? "ipv4" : "ipv6";
  const blocked = new BlockList();
  for (const range of family === 4 ? NON_PUBLIC_V4 : NON_PUBLIC_V6) {
    const [network = "", prefix] = range.split("/");
    blocked.addSubnet(network, Number(prefix), type);
  }
  return !blocked.check(address, type);
}

const denied = () =>
  new WebFailure(
    "WEB_ADDRESS_DENIED",
    "Only public http and https addresses can be read, none of this computer or its network.",
  );

export interface AddressRules {
  /** Refuses others, also where redirects lead to them. */
  readonly isAllowed?: (url: URL) => boolean;
  /** Finds all addresses of a host; the system's resolver unless given. */
  readonly resolve?: (host: string) => Promise<{ readonly address: string; readonly family: number }[]>;
  /** Lets a URL lead into the local network all the same. */
  readonly isException?: (url: URL) => boolean;
  /** Whether a proxy connects to the URL. It is left to resolve public names that this computer can't. */
  readonly isProxied?: (url: URL) => boolean;
}

/** Names that only a local network knows. */
const isLocalName = (host: string) =>
  !host.replace(/\.$/, "").includes(".") ||
  /\.(?:corp|home|home\.arpa|internal|intranet|lan|local|localdomain|localhost|private)\.?$/i.test(host);

const systemResolve = (host: string) => lookup(host, { all: true });

/** Returns a resolver fixed to the checked addresses, so that a second DNS answer can't lead elsewhere. */
export async function requirePublicAddress(
  url: URL,
  {
    isAllowed = () => true,
    resolve = systemResolve,
    isException = () => false,
    isProxied = () => false,
  }: AddressRules = {},
): Promise<LookupFunction> {
  if (!/^https?:$/.test(url.protocol) || url.username || url.password || !isAllowed(url)) throw denied();
  const host = url.hostname.replace(/^\[|\]$/g, "");
  const addresses = await resolve(host).catch(() => []);
  const [first] = addresses;
  if (!first) {
    const notFound = new WebFailure("WEB_UNREACHABLE", `${url.host} could not be found.`);
    if (isIP(host) || isLocalName(host) || !isProxied(url)) throw notFound;
    return (_host, _options, done) => done(notFound, "");
  }
  if (!isException(url) && !addresses.every(({ address, family }) => isPublic(address, family)))
    throw denied();
  return (_host, { all }, done) => (all ? done(null, addresses) : done(null, first.address, first.family));
}
