import { createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { createTranslator, type Locale } from "@corvane/localization";
import * as z from "zod/mini";
import { ostrelCliAuthorizationUrl } from "./cli.ts";
import { PLATFORM_UNREACHABLE, readBounded } from "./connection.ts";
import type { OstrelApplication, OstrelAuthorizationBrowser } from "./engine.ts";
import { KELT_PATHS, platformText } from "./protocol.ts";
import { originsOf } from "./sites.ts";

/**
 * Signing in by the authorisation-code flow, with a proof key and an address on this computer to come back
 * to. The browser then visits the platform's home page, which alone issues the login for workflow pages.
 */

const PUBLIC_CLIENT = "corvane-desktop";
const CALLBACK_PATH = "/kelt/callback";
const MAX_ANSWER_BYTES = 64 * 1024;
const TOKEN_TIMEOUT_MS = 20_000;

function callbackPage(locale: Locale, isAllowed: boolean): string {
  const translate = createTranslator(locale);
  const text = translate(isAllowed ? "runtime.kelt.signedIn" : "runtime.kelt.signInDenied");
  return `<!doctype html><html lang="${locale}"><meta charset="utf-8"><meta name="color-scheme" content="light dark">
<title>Corvane</title><body style="font: 16px/1.6 system-ui; max-width: 30rem; margin: 30vh auto; text-align: center">
<p>${escapeHtml(text)}</p>`;
}

/** Waits for the one redirect that carries our `state`; whatever else comes is turned away. */
async function openCallback(locale: Locale, state: string, signal: AbortSignal) {
  // Settles once: a second redirect with the same state still gets a page but can't change the
  // result.
  const code = Promise.withResolvers<string>();
  // Nobody may be waiting yet when it fails.
  code.promise.catch(() => undefined);
  const server = createServer((request, response) => {
    // request.url holds just path and query, so it needs a base to parse. The base's host is not
    // compared with anything.
    const url = new URL(request.url ?? "/", "http://127.0.0.1");
    // Both must match: /kelt/callback with another state gets a 404, and the wait goes on.
    const isOurs = url.pathname === CALLBACK_PATH && url.searchParams.get("state") === state;
    if (request.method !== "GET" || !isOurs) return void response.writeHead(404).end();
    const given = url.searchParams.get("code");
    response.writeHead(200, {
      "Content-Type": "text/html; charset=utf-8",
      "Cache-Control": "no-store",
      "Referrer-Policy": "no-referrer",
    });
    // Handed over before the promise settles, since settling leads to close().
    response.end(callbackPage(locale, given !== null));
    // Our state without a code means that the sign-in was not granted, which ends the wait with an
    // error.
    if (given === null) code.reject(new Error("OSTREL_KELT_AUTHORIZATION_CANCELLED"));
    else code.resolve(given);
  });
  const abort = () => code.reject(signal.reason);
  signal.addEventListener("abort", abort, { once: true });
  // Port 0 lets the system pick a free one. address() knows it after "listening"; if listening
  // fails, once() rejects.
  await once(server.listen(0, "127.0.0.1"), "listening");
  return {
    redirectUri: `http://127.0.0.1:${(server.address() as AddressInfo).port}${CALLBACK_PATH}`,
    code: code.promise,
    // server.close() refuses new connections but leaves open ones alone, so idle kept-alive ones
    // are ended separately.
    close() {
      signal.removeEventListener("abort", abort);
      server.close();
      server.closeIdleConnections();
    },
  };
}

const tokenSchema = z.lazy(() => z.object({ userId: platformText }));

interface SignIn {
  readonly application: OstrelApplication;
  readonly locale: Locale;
  /** The command-line tool's entry script. */
  readonly entry: string;
  readonly browser: OstrelAuthorizationBrowser;
  readonly key: string;
  readonly fetchImpl: typeof fetch;
  readonly signal: AbortSignal;
  /** Gets the address, with which a closed window can be opened again. */
  readonly onOpened: (url: string) => void;
}

export async function signInWithBrowser({
  application,
  locale,
  entry,
  browser,
  key,
  fetchImpl,
  signal,
  onOpened,
}: SignIn): Promise<{ readonly userId: string; readonly cookieHeader: string }> {
  const { origin, apiOrigin } = originsOf(application);
  // 24 bytes give 32 characters, and the 48 of the verifier give 64, within the 43 to 128 that a
  // proof key may have.
  const state = randomBytes(24).toString("base64url");
  const verifier = randomBytes(48).toString("base64url");
  const clientId = application.oauthClientId ?? PUBLIC_CLIENT;
  const url = new URL(await ostrelCliAuthorizationUrl(origin, "", entry));
  const callback = await openCallback(locale, state, signal);
  try {
    const parameters = {
      response_type: "code",
      client_id: clientId,
      redirect_uri: callback.redirectUri,
      state,
      code_challenge: createHash("sha256").update(verifier).digest("base64url"),
      code_challenge_method: "S256",
      lang: locale,
    };
    // set() replaces a parameter of the same name that the address already carries, where append()
    // would send it twice.
    for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value);
    await browser.open(url.href, key, signal);
    onOpened(url.href);
    const code = await callback.code;
    // redirect_uri must equal the one in the authorisation request, and code_verifier is the plain
    // text whose SHA-256 hash went there.
    const userId = await exchangeCode(fetchImpl, new URL(KELT_PATHS.token, apiOrigin), signal, {
      grant_type: "authorization_code",
      code,
      redirect_uri: callback.redirectUri,
      client_id: clientId,
      code_verifier: verifier,
      ...(application.oauthClientSecret && { client_secret: application.oauthClientSecret }),
    });
    return { userId, cookieHeader: await browser.cookieHeader(origin, key, signal) };
  } finally {
    // Also runs after a refusal, an abort or a failed exchange, so the port doesn't stay taken.
    callback.close();
  }
}

async function exchangeCode(
  fetchImpl: typeof fetch,
  url: URL,
  signal: AbortSignal,
  parameters: Record<string, string>,
): Promise<string> {
  // With manual redirects a 3xx comes back as an answer and fails the status check below; code,
  // verifier and secret are not sent on to another address.
  const response = await fetchImpl(url.href, {
    method: "POST",
    body: new URLSearchParams(parameters).toString(),
    headers: { "Content-Type": "application/x-www-form-urlencoded" },
    redirect: "manual",
    signal: AbortSignal.any([signal, AbortSignal.timeout(TOKEN_TIMEOUT_MS)]),
  }).catch(() => {
    // An abort by the caller keeps its own reason. A network failure or the 20-second timeout
    // becomes PLATFORM_UNREACHABLE.
    signal.throwIfAborted();
    throw new Error(PLATFORM_UNREACHABLE);
  });
  const answer = parseJson((await readBounded(response, MAX_ANSWER_BYTES)).toString("utf8"));
  const token = response.status === 200 ? tryParse(tokenSchema, answer) : undefined;
  if (!token) throw new Error("OSTREL_KELT_AUTHORIZATION_FAILED");
  return token.userId;
}
