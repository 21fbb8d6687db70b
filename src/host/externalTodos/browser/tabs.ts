import { setTimeout as delay } from "node:timers/promises";
import { ostrelKeltSiteOrigin } from "@corvane/assistant-runtime/ostrel-kelt/sites.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import {
  hasWorkflowSession,
  selectOstrelKeltBrowserCookieHeader,
  storedBrowserCookie,
  type CookiePair,
  type StoredCookie,
} from "./cookies.ts";
import type { ChromiumPipeProtocol } from "./pipeProtocol.ts";

/** What is done in one tab of the isolated browser. */

export interface AuthorizationTab {
  readonly sessionId: string;
  readonly targetId: string;
  /** The tab goes to the platform's home page, which ends whatever it was loading. */
  completingWorkflow: boolean;
}

const SESSION_POLL_MS = 200;

/** Pages must not read the tickets of the sign-in; "TIRVEXID" they send along themselves. */
const sensitiveCookieNames: ReadonlySet<string> = new Set(["castgc", "tirvex_tgc", "velmoraauth_server"]);

const AGENT = "Corvane";

export const selectStored = (cookies: unknown, origin: string): string =>
  selectOstrelKeltBrowserCookieHeader(
    (Array.isArray(cookies) ? cookies : [])
      .map(storedBrowserCookie)
      .filter((cookie): cookie is StoredCookie => cookie !== undefined),
    origin,
  );

/** The login goes along as the site's own cookies: redirects to other sites carry nothing away. */
export async function prepareOstrelKeltSourceSession(
  protocol: ChromiumPipeProtocol,
  sessionId: string,
  target: string,
  cookies: readonly CookiePair[],
): Promise<void> {
  const { origin, protocol: scheme } = new URL(target);
  await protocol.command("Network.enable", {}, sessionId);
  const { userAgent } = await protocol.command("Browser.getVersion");
  const marked = `${isString(userAgent) ? userAgent : ""} AgentType=${AGENT},IsAgent=true`.trim();
  await protocol.command("Network.setUserAgentOverride", { userAgent: marked }, sessionId);
  const set = cookies.map(({ name, value }) => ({
    name,
    value: name.toLowerCase() === "agenttype" ? AGENT : value,
    url: `${origin}/`,
    secure: scheme === "https:",
    httpOnly: sensitiveCookieNames.has(name.toLowerCase()),
  }));
  await protocol.command("Network.setCookies", { cookies: set }, sessionId);
}

export function bringToFront(protocol: ChromiumPipeProtocol, sessionId: string, targetId: string): void {
  // The page is open; whether its window can be raised is the system's affair.
  protocol.command("Page.bringToFront", {}, sessionId).catch(() => undefined);
  protocol.command("Target.activateTarget", { targetId }).catch(() => undefined);
}

/** The browser's reason for not going there, if any. */
export async function navigate(
  protocol: ChromiumPipeProtocol,
  sessionId: string,
  url: string,
  isExpected: (reason: string) => boolean = () => false,
): Promise<void> {
  const { errorText } = await protocol.command("Page.navigate", { url }, sessionId);
  if (isString(errorText) && errorText !== "" && !isExpected(errorText))
    throw new Error("OSTREL_KELT_EXTERNAL_BROWSER_NAVIGATION_FAILED");
}

/** The page counts as open once the browser goes there: people may close it before they have signed in. */
export async function acknowledgeOstrelKeltSourcePageOpen(
  protocol: ChromiumPipeProtocol,
  sessionId: string,
  targetId: string,
  url: string,
): Promise<{ readonly title: string; readonly url: string }> {
  await navigate(protocol, sessionId, url);
  bringToFront(protocol, sessionId, targetId);
  return { title: "", url };
}

/** Waits for the platform's own login, for as long as the signal allows and the tab is there. */
export async function acquireOstrelKeltAuthorizationCookieHeader(
  protocol: ChromiumPipeProtocol,
  { sessionId, targetId }: AuthorizationTab,
  origin: string,
  signal: AbortSignal,
): Promise<string> {
  const site = ostrelKeltSiteOrigin(origin);
  if (site === undefined) throw new Error("OSTREL_KELT_BASE_URL_INVALID");
  const root = `${site}/`;

  async function read(): Promise<string | undefined> {
    signal.throwIfAborted();
    const { cookies } = await protocol.command("Network.getCookies", { urls: [root] }, sessionId);
    signal.throwIfAborted();
    const header = selectStored(cookies, root);
    return hasWorkflowSession(header) ? header : undefined;
  }

  const known = await read();
  if (known !== undefined) return known;
  // Some sites issue it only to whoever visits their home page.
  await acknowledgeOstrelKeltSourcePageOpen(protocol, sessionId, targetId, root);
  for (;;) {
    signal.throwIfAborted();
    await protocol.command("Target.getTargetInfo", { targetId });
    const header = await read();
    if (header !== undefined) return header;
    await delay(SESSION_POLL_MS, undefined, { signal }).catch(() => signal.throwIfAborted());
  }
}
