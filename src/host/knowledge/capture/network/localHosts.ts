import { webRequest } from "@corvane/web/http.ts";
import { connectPublic, safeGet, systemResolve, type SafeGet, type SafeGetOptions } from "./safeGet.ts";

/** Stands for any public address. */
export const PUBLIC_ADDRESS = "93.184.215.14";

type Connect = NonNullable<SafeGetOptions["connect"]>;

/** Sends a host's requests to a server on this computer. */
export const connectTo =
  (origin: string): Connect =>
  ({ url, headers, ...request }, _address, signal) => {
    const local = new URL(url.pathname + url.search, origin);
    return webRequest({ ...request, url: local, headers: { ...headers, Host: url.host } }, signal);
  };

/** The guarded fetcher of a development run, for which some hosts are local servers: "a.example=http://127.0.0.1:8000,…". */
export function getWithLocalHosts(text: string): SafeGet {
  const hosts = new Map(
    text.split(",").map((entry): [string, Connect] => {
      const [host = "", origin = ""] = entry.trim().split("=");
      return [host, connectTo(origin)];
    }),
  );
  return (value, maximum, given, options) =>
    safeGet(value, maximum, given, {
      ...options,
      resolve: async (host) => (hosts.has(host) ? [PUBLIC_ADDRESS] : systemResolve(host)),
      connect: (request, address, signal) =>
        (hosts.get(request.url.host) ?? connectPublic)(request, address, signal),
    });
}
