/*
 * Runs an HTTP server on the loopback address and takes every request through `respond`. Calls
 * under `/api/` need the workflow session, the token exchange needs neither cookie, and the pages
 * need the sign-on cookie or show the login form. The cookies build on each other: signing in
 * gives the first, and opening the home page with it gives the second, without which the API
 * answers 401. All handlers share one store and one `Logins`, made at the start. They throw a
 * `Refusal` to give up, and a single `catch` turns it into the answer.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { Logins, SIGN_ON_COOKIE, WORKFLOW_COOKIE } from "./logins.ts";
import { consentPage, homePage, loginPage, PAGE_POLICY, requestPage, speaker } from "./pages.ts";
import { receiptPicture } from "./pictures.ts";
import { actions, queries, Refusal } from "./requests.ts";
import { sampleState } from "./samples.ts";
import { openOfficeStore, type OfficeState } from "./state.ts";
import { employees } from "./workflows.ts";

/** An example of the office platform Kelt. It runs on this computer, for people who try the product. */

const MAX_BODY_BYTES = 1024 * 1024;
/**
 * `file` both redirects to this path and reads the file's id from what follows it.
 */
const PICTURE_PATH = "/api/file/picture/";

export interface OfficePlatformOptions {
  /** Where it keeps its data; without it nothing outlives the site. */
  readonly folder?: string;
  /**
   * With 0 the system picks a free port, and `origin` tells which.
   */
  readonly port?: number;
  /**
   * Milliseconds, as `Date.now` gives them. Logins, samples and calls all go by this clock.
   */
  readonly now?: () => number;
  readonly initialState?: OfficeState;
}

export interface OfficePlatform {
  readonly origin: string;
  /**
   * Cuts open connections and resolves once the server has closed.
   */
  readonly close: () => Promise<void>;
}

/**
 * The size is checked before a chunk is kept, so a body that is too large is never held whole;
 * exactly 1,048,576 bytes still pass. Decoding waits until the chunks are joined, because a
 * character of several bytes can be split between two of them.
 */
async function readBody(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    length += chunk.length;
    if (length > MAX_BODY_BYTES) throw new Refusal(413, "Too large");
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString("utf8");
}

/**
 * The "=" belongs to the comparison, so that a cookie whose longer name starts the same way isn't
 * taken. The value is all that follows, further "=" signs included.
 */
function cookieOf({ headers }: IncomingMessage, name: string): string | undefined {
  const pair = headers.cookie?.split(/;\s*/).find((each) => each.startsWith(`${name}=`));
  return pair?.slice(name.length + 1);
}

/** Programs come back to an address on this computer; no other site gets a code. */
function isCallback(address: string): boolean {
  // `new URL` would throw on text that isn't an address. Comparing the parsed host and not the
  // start of the text keeps out longer names that begin with the same digits. The port is left
  // open, as a program may listen on any, but `localhost` is refused.
  if (!URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  return protocol === "http:" && hostname === "127.0.0.1";
}

/**
 * The parameters that travel through the consent form and back; others are dropped.
 */
const AUTHORIZATION_PARAMETERS = ["client_id", "redirect_uri", "state", "code_challenge"] as const;

export async function startOfficePlatform({
  folder,
  port = 0,
  now = Date.now,
  initialState,
}: OfficePlatformOptions = {}): Promise<OfficePlatform> {
  // Passed as a function, so the samples are built only if the store asks for a state to start
  // with.
  const store = openOfficeStore(folder, () => initialState ?? sampleState(now()));
  const logins = new Logins(store, now);

  const sendPage = (response: ServerResponse, html: string) =>
    void response
      .writeHead(200, {
        "Content-Type": "text/html; charset=utf-8",
        "Content-Security-Policy": PAGE_POLICY,
        "Cache-Control": "no-store",
      })
      .end(html);
  const sendJson = (response: ServerResponse, status: number, value: unknown) =>
    void response.writeHead(status, { "Content-Type": "application/json" }).end(JSON.stringify(value));
  // After a 303 the browser goes on with GET, so reloading the next page doesn't post the form
  // again.
  const redirect = (response: ServerResponse, location: string) =>
    void response.writeHead(303, { Location: location, "Cache-Control": "no-store" }).end();

  async function api(url: URL, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const session = cookieOf(request, WORKFLOW_COOKIE);
    const user = logins.workflowUser(session);
    // The sign-on cookie alone isn't enough here; a client first has to open the home page.
    if (session === undefined || user === undefined) return sendJson(response, 401, { code: 401 });
    if (url.pathname === "/api/hrm/logout") {
      logins.signOut(session);
      return sendJson(response, 200, { success: true });
    }
    // Files are all that GET can fetch here. Queries come as posts with a JSON body, just like
    // actions.
    if (request.method === "GET") return file(url, response);
    // A form on another site can't send this type.
    if (!request.headers["content-type"]?.startsWith("application/json")) throw new Refusal(415, "JSON only");
    const body = parseJson(await readBody(request));
    // A body that isn't a record, such as the list that `markRead` takes, is put under `entries`,
    // so each call gets a record.
    const values = isRecord(body) ? body : { entries: body };
    const time = new Date(now()).toISOString();
    const query = Object.hasOwn(queries, url.pathname) && queries[url.pathname];
    if (query) return sendJson(response, 200, { code: 0, data: query(store, user, values, time) });
    const action = Object.hasOwn(actions, url.pathname) && actions[url.pathname];
    if (!action) throw new Refusal(404, "Not found");
    sendJson(response, 200, action(store, user, values, time));
  }

  async function file(url: URL, response: ServerResponse): Promise<void> {
    const fileId = url.searchParams.get("fileId") ?? "";
    // The id is encoded here and decoded below, so a slash in it stays part of the id.
    if (url.pathname === "/api/file/preview")
      return redirect(response, PICTURE_PATH + encodeURIComponent(fileId));
    const picture = url.pathname.startsWith(PICTURE_PATH)
      ? await receiptPicture(decodeURIComponent(url.pathname.slice(PICTURE_PATH.length)))
      : undefined;
    if (!picture) throw new Refusal(404, "Not found");
    response.writeHead(200, { "Content-Type": "image/png" }).end(picture);
  }

  async function signIn(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const form = new URLSearchParams(await readBody(request));
    const employee = employees.find(({ id }) => id === form.get("employee"));
    if (!employee) throw new Refusal(400, "No such person");
    const token = logins.signIn(employee.id);
    response.setHeader("Set-Cookie", `${SIGN_ON_COOKIE}=${token}; Path=/; HttpOnly; SameSite=Lax`);
    // A path such as `/workflow/request/70001` takes on the base's origin and keeps its path and
    // query. A full address with another origin leads to the home page.
    const next = new URL(form.get("next") ?? "/", "http://site");
    redirect(response, next.origin === "http://site" ? next.pathname + next.search : "/");
  }

  /** The only place that issues the session which workflow calls need. */
  function home(user: string, signOn: string, request: IncomingMessage, response: ServerResponse): void {
    // Besides a missing or ended session this catches one that belongs to somebody else, left over
    // from before the person signed in under another name.
    if (logins.workflowUser(cookieOf(request, WORKFLOW_COOKIE)) !== user) {
      const token = logins.issueWorkflowSession(signOn);
      response.setHeader("Set-Cookie", `${WORKFLOW_COOKIE}=${token}; Path=/; SameSite=Lax`);
    }
    // `some` lists a request once, even if the person has several open tasks in it.
    const pending = Object.values(store.state.requests).filter(({ tasks }) =>
      tasks.some(({ employeeId, state }) => employeeId === user && state === 0),
    );
    sendPage(response, homePage(speaker(request.headers["accept-language"]), user, pending));
  }

  async function authorize(url: URL, user: string, request: IncomingMessage, response: ServerResponse) {
    const isAnswer = request.method === "POST";
    // The parameters come from the address when the question is shown and from the form when it is
    // answered. Both pass the checks below, since the form's values have been through the browser.
    const given = isAnswer ? new URLSearchParams(await readBody(request)) : url.searchParams;
    const parameters = Object.fromEntries(
      AUTHORIZATION_PARAMETERS.map((name) => [name, given.get(name) ?? ""]),
    );
    const {
      client_id: clientId = "",
      redirect_uri: redirectUri = "",
      state = "",
      code_challenge: challenge = "",
    } = parameters;
    // Has to stand before any redirect: with a bad callback there is nowhere to send an error, so
    // the browser gets it directly.
    if (!clientId || !challenge || !isCallback(redirectUri))
      throw new Refusal(400, "The request is not valid");
    const say = speaker(url.searchParams.get("lang") ?? request.headers["accept-language"]);
    if (!isAnswer) return sendPage(response, consentPage(say, user, "Corvane", parameters));
    const back = new URL(redirectUri);
    // Goes back unchanged, so that the program can match the answer to its own request. `set`
    // leaves a query already in the callback as it is.
    back.searchParams.set("state", state);
    // Any answer but "allow", a missing one included, counts as a denial.
    if (given.get("answer") === "allow")
      back.searchParams.set("code", logins.grant(user, { clientId, redirectUri, challenge }));
    else back.searchParams.set("error", "access_denied");
    redirect(response, back.href);
  }

  async function respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(request.url ?? "/", "http://site");
    const { pathname } = url;
    if (pathname.startsWith("/api/")) return api(url, request, response);
    // A program calls this without cookies, so it comes before the sign-on check, which would
    // answer with the login page.
    if (pathname === "/oauth/token" && request.method === "POST") {
      const userId = logins.redeem(new URLSearchParams(await readBody(request)));
      // The answer names the person but carries no token; API calls go by the workflow cookie.
      return userId === undefined
        ? sendJson(response, 400, { error: "invalid_grant" })
        : sendJson(response, 200, { userId, token_type: "none" });
    }
    const { origin } = request.headers;
    // Stands before `signIn` and `authorize`, so that it covers both form posts. The comparison
    // uses the `Host` header because the port can differ from one start to the next.
    if (request.method === "POST" && origin !== undefined && origin !== `http://${request.headers.host}`)
      throw new Refusal(403, "Not from another site");
    if (pathname === "/login" && request.method === "POST") return signIn(request, response);
    const signOn = cookieOf(request, SIGN_ON_COOKIE);
    const user = logins.signedIn(signOn);
    const say = speaker(url.searchParams.get("lang") ?? request.headers["accept-language"]);
    // The login form appears at the address asked for and takes path and query along, so signing
    // in leads back to it.
    if (signOn === undefined || user === undefined)
      return sendPage(response, loginPage(say, pathname + url.search));
    if (pathname === "/") return home(user, signOn, request, response);
    if (pathname === "/oauth/authorize") return authorize(url, user, request, response);
    // The pattern also accepts words such as `constructor`, which every object inherits, so the
    // lookup below must ask for own keys only.
    const [, requestId] = /^\/workflow\/request\/(\w+)$/.exec(pathname) ?? [];
    const found =
      requestId && Object.hasOwn(store.state.requests, requestId) && store.state.requests[requestId];
    // The same rule as `requestOf` in requests.ts: the creator and everyone with a task, open or
    // closed.
    if (!found || !(found.creatorId === user || found.tasks.some(({ employeeId }) => employeeId === user)))
      throw new Refusal(404, "Not found");
    sendPage(response, requestPage(say, user, found));
  }

  const server = createServer((request, response) => {
    respond(request, response).catch((failure: unknown) => {
      // The status has gone out by then, so breaking the connection is the only way left to show
      // that the answer is incomplete.
      if (response.headersSent) return void response.destroy();
      // Only a refusal's message reaches the client. Other failures go to the console and give an
      // empty 500.
      const status = failure instanceof Refusal ? failure.status : 500;
      if (status === 500) console.error("[office-platform]", failure);
      response.writeHead(status).end(failure instanceof Refusal ? failure.message : "");
    });
  });
  // `once` also rejects if the server reports an error first, such as a port in use, so the caller
  // learns of it.
  await once(server.listen(port, "127.0.0.1"), "listening");
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    async close() {
      // The wait is set up first, so that the event can't pass unnoticed. Connections that are
      // kept alive could hold up the closing, so they are cut.
      const closed = once(server.close(), "close");
      server.closeAllConnections();
      await closed;
    },
  };
}
