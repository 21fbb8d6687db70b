/*
 * Walks a failure and its causes from the outside in and stops at the first link that settles
 * whether the proxy could not be reached.
 */
import { failureChain, failureField } from "./failures.ts";

const PREFIX = /^(?:Error invoking remote method '[^']*':\s*)?(?:(?:Error|TypeError|NetworkError):\s*)?/;
const PROXY_FAILURE = /^(?:net::)?ERR_(?:PROXY|TUNNEL)_CONNECTION_FAILED$/;
const PROXY_CODE = /^ERR_(?:PROXY|TUNNEL)_CONNECTION_FAILED$/;

/** Whether the proxy was unreachable. Any server response, even an error, came through it. */
export function isProxyConnectionFailure(failure: unknown): boolean {
  for (const each of failureChain(failure)) {
    const status = failureField(each, "status");
    // Tested before the texts, so a link with a status of 400 or more ends the search even if its
    // cause names a proxy error.
    if (typeof status === "number" && status >= 400) return false;
    const text = typeof each === "string" ? each : failureField(each, "message");
    if (typeof text === "string" && PROXY_FAILURE.test(text.trim().replace(PREFIX, ""))) return true;
    const code = failureField(each, "code");
    if (typeof code === "string" && PROXY_CODE.test(code)) return true;
  }
  return false;
}
