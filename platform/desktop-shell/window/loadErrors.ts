import type { DevToolsSession } from "../browser/devtools.ts";

/** The browser's numeric codes for load errors. */
const codes: Readonly<Record<string, number>> = {
  ERR_TIMED_OUT: -7,
  ERR_BLOCKED_BY_CLIENT: -20,
  ERR_BLOCKED_BY_RESPONSE: -27,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_CONNECTION_ABORTED: -103,
  ERR_CONNECTION_FAILED: -104,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_EMPTY_RESPONSE: -324,
};

const expression = `(async () => {
  if (document.readyState === "loading") await new Promise((done) => addEventListener("DOMContentLoaded", done));
  return document.querySelector(".error-code")?.textContent;
})()`;

/** The reason for a failed load is available only from the browser's error page in the frame. */
export async function readLoadError(
  session: DevToolsSession,
  frameId: string,
): Promise<{ readonly code: number; readonly description: string }> {
  let description = "ERR_FAILED";
  try {
    const { executionContextId: contextId } = await session.send("Page.createIsolatedWorld", { frameId });
    const options = { expression, contextId, awaitPromise: true };
    const { result } = await session.send("Runtime.evaluate", options);
    if (typeof result.value === "string") description = result.value;
  } catch {
    // The frame has navigated away.
  }
  return { code: codes[description] ?? -2, description };
}
