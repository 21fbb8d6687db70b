/**
 * A stand-in gives an address in its vendor's form, whose code names the port and the secret path of its own consent
 * page on this computer.
 */

const WPS_MARK = "57a4d114";

/** WPS takes only a UUID. */
export function wpsStandInUrl(code: string): string {
  const [, port, token = ""] = /^stand-in-(\d+)-([0-9a-f]{16})$/.exec(code) ?? [];
  const place = Number(port).toString(16).padStart(4, "0");
  const id = `${WPS_MARK}-${place}-4${token.slice(0, 3)}-8${token.slice(3, 6)}-${token.slice(6)}00`;
  const callback = `https://api.wps.cn/office/v5/ai/skill_hub/users/callback?code=${id}`;
  return `https://account.wps.cn/login?cb=${encodeURIComponent(callback)}`;
}

/** Leads to the stand-in's page; every other address passes. */
export function withStandInPage(url: string): string {
  const [, port, token] = /[?&]\w+=stand-in-(\d{1,5})-([0-9a-f]{16})(?:&|$)/.exec(url) ?? [];
  if (port) return `http://127.0.0.1:${port}/${token}`;
  const wps = new RegExp(`code%3D${WPS_MARK}-(\\w{4})-4(\\w{3})-8(\\w{3})-(\\w{10})00$`).exec(url);
  if (!wps) return url;
  const [, place = "", ...parts] = wps;
  return `http://127.0.0.1:${Number.parseInt(place, 16)}/${parts.join("")}`;
}
