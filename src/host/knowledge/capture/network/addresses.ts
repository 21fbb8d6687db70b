import { BlockList, isIP, isIPv4 } from "node:net";
import { captureFailure } from "../failure.ts";

const MAX_URL_LENGTH = 3000;

/** Private, loopback, link-local, reserved and documentation ranges. */
const NON_PUBLIC = [
  "0.0.0.0/8",
  "10.0.0.0/8",
  "100.64.0.0/10",
  "127.0.0.0/8",
  "169.254.0.0/16",
  "172.16.0.0/12",
  "192.0.0.0/16",
  "192.2.0.0/16",
  "192.88.99.0/24",
  "192.168.0.0/16",
  "198.18.0.0/15",
  "198.51.100.0/24",
  "203.0.113.0/24",
  "224.0.0.0/3",
];

const nonPublic = new BlockList();
for (const range of NON_PUBLIC) {
  const [network = "", prefix] = range.split("/");
  nonPublic.addSubnet(network, Number(prefix), "ipv4");
}

/** Captures read from public IPv4 addresses only. */
export const publicAddress = (address: string): boolean =>
  isIPv4(address) && !nonPublic.check(address, "ipv4");

/** The URL of a page, redirect or resource that a capture may ask for. */
export function captureUrl(value: string | URL | undefined, base?: string | URL): URL {
  const isMissing = value === undefined || (typeof value === "string" && !value.trim());
  const url = isMissing ? undefined : URL.parse(value, base);
  const isDowngrade = () => base && new URL(base).protocol === "https:" && url?.protocol === "http:";
  const host = url?.hostname.replace(/^\[|\]$/g, "") ?? "";
  if (
    !url ||
    !/^https?:$/.test(url.protocol) ||
    isDowngrade() ||
    url.username ||
    url.password ||
    url.port ||
    url.href.length > MAX_URL_LENGTH ||
    /(?:^|\.)localhost$/.test(host) ||
    (isIP(host) && !publicAddress(host))
  )
    throw captureFailure("sourceAddressDenied");
  return url;
}

export function withoutFragment(url: URL): URL {
  const bare = new URL(url);
  bare.hash = "";
  return bare;
}
