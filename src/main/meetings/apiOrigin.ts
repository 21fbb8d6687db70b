const LOOPBACK_HOSTS = ["127.0.0.1", "localhost", "[::1]"];

/** The origin of an address on this computer that says nothing but where to connect. */
function loopbackOrigin(address: string): string {
  const url = URL.parse(address);
  const isPlain =
    url !== null &&
    /^https?:$/.test(url.protocol) &&
    LOOPBACK_HOSTS.includes(url.hostname) &&
    !/[?#@]/.test(address) &&
    url.pathname === "/";
  if (!isPlain) throw new Error("MEETING_DEVELOPMENT_ORIGIN_INVALID");
  return url.origin;
}

/** Where meetings are served. A development build may be pointed at a server of its own on this computer. */
export function desktopMeetingApiOrigin(apiUrl: string, configured = "", development = false): string {
  const address = configured.trim();
  if (!development || address === "") return apiUrl;
  loopbackOrigin(apiUrl);
  return loopbackOrigin(address);
}
