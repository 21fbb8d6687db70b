/*
 * Runs whole flows whose steps turn to the outside (requests, crawlers, searches, files, models)
 * and checks what reaches the other side and what the run tells afterwards. A test hands setUp a
 * request handler that plays the remote server, then draws a flow, starts it and waits until it
 * has settled before it reads the outcome. Many handlers note the requests they get in a list, and
 * the order and length of that list show which steps ran, were repeated or were spared. Workspace,
 * server and flow helpers come fresh from setUp, so no state passes from one test to the next.
 */
import { hash } from "node:crypto";
import { text as readText } from "node:stream/consumers";
import { newNodeConfiguration } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { DEFAULT_ORCHESTRATION_POLICY } from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import { setHttpBodyContentType } from "@corvane/client-sdk/orchestrations/http/parameters.ts";
import { newHttpParameterRow, type HttpParameterType } from "@corvane/client-sdk/orchestrations/http/rows.ts";
import { recordsIn } from "@corvane/client-sdk/validation/values.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { serve, type RequestHandler } from "../../../../src/host/testing/httpServer.ts";
import { startModel } from "../../../agent-runtime/testing/model.ts";
import { actAs } from "../../executions/queue.ts";
import { storeFile } from "../../files/fileStore.ts";
import { connectTestModel } from "../../models/testing/connectTestModel.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { LOCAL_HOSTS_VARIABLE } from "./components/web.ts";
import { requireLauncher } from "../services.ts";
import { orchestrationTable } from "../store.ts";
import { findRun, RUN_FILE_OWNER } from "./store.ts";
import { canRetryUnattended } from "./repeats.ts";
import { createFlows, graphOf, nodeId, outputsOf, settled } from "./testing/flows.ts";

/**
 * Starts the server that plays the outside world and a workspace beside it, and returns both with
 * the helpers for flows. The server's host, port included, is entered in the variable for local
 * hosts, since steps are otherwise kept out of the local network. The variable is restored when
 * the test ends, also if it fails.
 */
async function setUp(handler: RequestHandler) {
  const site = await serve(handler);
  vi.stubEnv(LOCAL_HOSTS_VARIABLE, new URL(site).host);
  onTestFinished(() => void vi.unstubAllEnvs());
  const started = await startTestWorkspace();
  const flows = createFlows(started.client, started.scope);
  // Draws the smallest flow there is a use for: a start and one step named "ask", which is the
  // name that correct and most expectations look for. As it comes after the spread of flows in the
  // returned object, it replaces the general draw there. Tests that need another graph therefore
  // take draw from createFlows again.
  const draw = (component: string, config: object) =>
    flows.draw(graphOf({ begin: ["start"], ask: [component, { ...config }] }, [["begin", "ask"]]));
  return {
    ...started,
    ...flows,
    site,
    draw,
    // Gives the step "ask" a new configuration in a flow that was drawn before. The expected
    // version is read from the table just before the change, so this also works after a flow has
    // been published or corrected.
    correct: async (id: string, component: string, changed: object) => {
      // The new configuration is built from the component's defaults, not from what the step had:
      // a setting that was passed to draw and is missing in changed falls back to its default.
      const config = { ...newNodeConfiguration(`native.${component}`), ...changed };
      const batch = {
        expectedVersion: orchestrationTable.get(started.plane, started.scope, id).version,
        commandId: crypto.randomUUID(),
        commands: [{ type: "UPDATE_NODE", nodeId: nodeId("ask"), config } as const],
        atomicHistory: true,
      };
      const { accessToken } = started.scope;
      await started.client.applyOrchestrationGraphMutationBatch(...flows.own, id, batch, accessToken);
    },
    // Goes the whole way from configuration to finished run. It doesn't check how the run ended,
    // so that tests can also use it for runs that are meant to fail.
    ask: async (component: string, config: object) => {
      const { id } = await flows.start(await draw(component, config));
      await settled(started.plane, id);
      return flows.view(id);
    },
  };
}

// The server answers with both secrets it was given: the token from the header and the key from
// the address. The key is sent as quiet%2Fkey but comes back decoded as quiet/key, so hiding only
// the spelling in the configuration would miss it.
test("a secret that a server sends back reaches the next node, but no page", async () => {
  const { plane, site, ask } = await setUp(({ headers, url = "" }, response) => {
    const key = new URL(url, "http://host").searchParams.get("api_key");
    response.setHeader("Content-Type", "application/json");
    response.end(JSON.stringify({ said: headers.authorization, key }));
  });
  const auth = { authType: "bearer", authReference: "hush-hush" };
  const view = await ask("http-request", { url: `${site}/?page=2&api_key=quiet%2Fkey`, ...auth });
  expect(outputsOf(view, "ask")).toMatchObject({
    status: 200,
    out: { said: "Bearer [已脱敏]", key: "[已脱敏]" },
  });
  // The rows are read straight from the database, because a view that hides secrets would not show
  // that they had been stored in the clear.
  const stored = plane.sql.all`SELECT record, content FROM orchestration_node_runs`;
  // The pattern has only "quiet", which is in the encoded and the decoded spelling of the key
  // alike.
  expect(JSON.stringify([view, stored])).not.toMatch(/hush-hush|quiet/);
});

// The second step refers to the inputs of the first, where its secrets stand, and would post them
// to the server if the references gave the real values.
test("a key that was typed into a step is sent by no other one", async () => {
  const received: string[] = [];
  const { plane, client, scope, site, start } = await setUp(async (request, response) => {
    received.push(`${JSON.stringify(request.headers)} ${await readText(request)}`);
    response.end("{}");
  });
  // Gives two references, one to the field with the token and one to the headers. Joined by a
  // comma they become the body of the second request.
  const taken = ["authReference", "headers"].map((field) => `{{upstream.${nodeId("ask")}.inputs.${field}}}`);
  const auth = { authType: "bearer", authReference: "hush-hush", headers: { "X-Token": "quiet" } };
  const steps = {
    begin: ["start"],
    ask: ["http-request", { url: site, ...auth }],
    take: ["http-request", { url: site, method: "POST", bodyMode: "raw", body: taken.join() }],
  } as const;
  const links = [
    ["begin", "ask"],
    ["ask", "take"],
  ] as const;
  const { id } = await start(await createFlows(client, scope).draw(graphOf(steps, links)));
  expect(await settled(plane, id)).toBe("COMPLETED");
  // The first request must carry the real values. Without this check, the test would also pass if
  // the secrets were lost before they were sent at all.
  expect(received[0]).toMatch(/Bearer hush-hush/);
  expect(received[0]).toMatch(/quiet/);
  // The header's name does arrive, which proves that the reference was filled in and that only the
  // value was withheld.
  expect(received[1]).toMatch(/X-Token/);
  expect(received[1]).not.toMatch(/hush-hush|quiet/);
});

// The server returns the parameters as it has understood them, as pairs in their order. Comparing
// the whole list thus also shows that no parameter such as admin has slipped in.
test("what is filled in as a parameter of an address is sent as it is, and adds no other", async () => {
  const { plane, site, draw, start, view } = await setUp(({ url = "" }, response) => {
    response.setHeader("Content-Type", "application/json");
    response.end(JSON.stringify([...new URL(url, "http://host").searchParams]));
  });
  const query = "q={{input.text}}&done={{input.done}}&filter=name eq '{{input.text}}'{{input.more}}";
  const flow = await draw("http-request", { url: `${site}/?${query}` });
  // Holds what would change an address if it were put in as it is: & starts another parameter, #
  // cuts off the rest, + is read as a space, and a lone % is no valid escape.
  const text = "R&admin=1 #5 +08:00 50% é";
  // Two values are treated differently from the text. "a%20b" is encoded already and must arrive
  // as "a b", not with its percent sign encoded once more. "&page=2" begins with the separator
  // itself and follows a finished value, so it counts as a further parameter.
  const { id } = await start(flow, { text, done: "a%20b", more: "&page=2" });
  await settled(plane, id);
  expect(outputsOf(await view(id), "ask")?.["out"]).toEqual([
    ["q", text],
    ["done", "a b"],
    ["filter", `name eq '${text}'`],
    ["page", "2"],
  ]);
});

// Both answers have status 200 and claim to be HTML. The run's end depends on the field "code"
// alone, so the body must be read as JSON in spite of its type. The number 0 in the data has to
// equal the text "0" in the configuration.
test.each([
  ['{"code":0}', "COMPLETED"],
  ['{"code":7}', "FAILED"],
])("data that a server sends as a page, %s, is checked all the same", async (answer, status) => {
  const { site, ask } = await setUp((_request, response) =>
    response.writeHead(200, { "Content-Type": "text/html" }).end(answer),
  );
  const view = await ask("http-request", { url: site, successBodyPath: "code", successBodyValue: "0" });
  expect(view.run.status).toBe(status);
});

// The server sends the same Link header with a next page every time. What differs between the
// three cases is only the request and whether it stands in a loop.
test("a model that adds up a list hears that the server has sent its first page, unless a page was asked for", async () => {
  const { plane, client, scope, site, start, view } = await setUp((_request, response) => {
    const link = '</orders?page=2>; rel="next", </orders?page=3>; rel="last"';
    response.writeHead(200, { "Content-Type": "application/json", Link: link }).end('[{"total":5}]');
  });
  const model = await startModel(["5 EUR", "5 EUR", "5 EUR"]);
  const baseUrl = model.environment.CORVANE_WORKSPACE_MODEL_BASE_URL;
  connectTestModel(plane, scope, { baseUrl, models: ["m"] });
  const { draw } = createFlows(client, scope);
  // Runs a flow that reads a list and has a model add it up, and returns two things: the reasons
  // for omissions that the run names, and whether the model's messages mention a first page. With
  // a loop name, both steps are placed inside that loop and the start is linked to the loop
  // instead.
  const lacks = async (path: string, loop?: string) => {
    const steps = {
      begin: ["start"],
      ...(loop && { [loop]: ["loop", { collection: ["May"] }] }),
      read: ["http-request", { url: site + path }, loop],
      add: ["llm", { modelId: "m", system_prompt: "Add up the orders" }, loop],
    } as const;
    const links = [
      ["begin", loop ?? "read"],
      ["read", "add"],
    ] as const;
    const { id } = await start(await draw(graphOf(steps, links)));
    expect(await settled(plane, id)).toBe("COMPLETED");
    // The model keeps the requests of all three runs, so only the last one belongs to this run.
    const asked = JSON.stringify(model.requests.at(-1)?.messages);
    return [(await view(id)).run.omissions?.map(({ reason }) => reason), asked.includes("first page")];
  };
  // A date in "after" filters the list but picks no page, so the warning stays.
  expect(await lacks("/orders?after=2026-05-04")).toEqual([["FIRST_PAGE"], true]);
  // Whoever sets per_page has chosen how much to get, and is told nothing.
  expect(await lacks("/orders?per_page=5")).toEqual([undefined, false]);
  // Within a loop, the turns may be what fetches the pages, so a next page is no omission there.
  expect(await lacks("/orders", "each")).toEqual([undefined, false]);
});

// No Link header is sent here, so the body is the only sign. A next address, a cursor or a true
// flag means more, while null, an empty token and the text "0" don't. A flag that says false
// outweighs a next link, as the row with meta shows. The last row is a single article with tags:
// its next leads to another article, not to the rest of a list.
test.each([
  [{ value: [1], "@odata.nextLink": "https://a.test/?$skiptoken=x" }, ["FIRST_PAGE"]],
  [{ results: [1], next: "https://a.test/?page=2" }, ["FIRST_PAGE"]],
  [{ results: [1], paging: { next: { after: "1" } } }, ["FIRST_PAGE"]],
  [{ code: 0, data: { items: [1], has_more: true } }, ["FIRST_PAGE"]],
  [{ hasMore: true, rows: [1] }, ["FIRST_PAGE"]],
  [{ hasMore: false, rows: [1] }, undefined],
  [{ results: [1], next: null, has_more: false, nextPageToken: "" }, undefined],
  [{ results: [1], links: { next: "https://a.test/?page=2" } }, ["FIRST_PAGE"]],
  [{ results: [1], links: { next: "https://a.test/?page=2" }, meta: { has_more: false } }, undefined],
  [{ code: 0, data: { items: [1], has_more: "0" } }, undefined],
  [{ title: "Tides", tags: ["sea"], next: "/moons", links: { next: "/moons" } }, undefined],
])("a flow hears whether a list goes on from its data, too: %j", async (body, lacks) => {
  const { site, ask } = await setUp((_request, response) =>
    response.writeHead(200, { "Content-Type": "application/json" }).end(JSON.stringify(body)),
  );
  const { run } = await ask("http-request", { url: site });
  expect(run.omissions?.map(({ reason }) => reason)).toEqual(lacks);
});

// The server echoes the body, so the step's output is what was sent, parsed again. A body that is
// broken JSON would not come back as this object.
test("a JSON body has lists and numbers where its rows say so, and texts stay whole", async () => {
  const { plane, site, draw, start, view } = await setUp(async (request, response) => {
    response.setHeader("Content-Type", "application/json");
    response.end(Buffer.concat(await request.toArray()));
  });
  // Makes a row for the body. The type decides how the filled-in text is turned into JSON.
  const row = (name: string, type: HttpParameterType, value: string) =>
    newHttpParameterRow("body", { name, type, value });
  const rows = [
    row("to", "array", '["{{input.name}}"]'),
    row("count", "integer", "{{input.count}}"),
    row("code", "integer", "{{input.code}}"),
    row("amount", "number", "{{input.amount}}"),
    row("note", "string", "{{input.count}}"),
  ];
  const body = setHttpBodyContentType(rows, "application/json", "");
  const flow = await draw("http-request", { url: site, method: "POST", ...body });
  // The name has quotes and a line break, which must be escaped when they land inside the quoted
  // text of the array row. All inputs are texts, so numbers in the body can only come from the
  // rows' types.
  const { id } = await start(flow, { name: 'Ann "A"\nB', count: "5", code: "007", amount: "20.50" });
  await settled(plane, id);
  // "5" becomes 5 in the integer row but stays "5" in the string row. "007" stays a text even in
  // an integer row, since as the number 7 it would lose its zeros. "20.50" becomes 20.5.
  const sent = { to: ['Ann "A"\nB'], count: 5, code: "007", amount: 20.5, note: "5" };
  expect(outputsOf(await view(id), "ask")?.["out"]).toEqual(sent);
});

// The first address is allowed and answers with a redirect to a link-local one, so the check has
// to be made again for the target of a redirect and not just for the address in the configuration.
test("a redirect leads neither into the local network nor to a host that the policy leaves out", async () => {
  const { client, own, scope, site, ask } = await setUp((_request, response) =>
    response.writeHead(302, { location: "http://169.254.169.254/latest" }).end(),
  );
  for (const component of ["http-request", "web-crawler"])
    expect((await ask(component, { url: site })).run.errorMessage).toBe("ORCHESTRATION_ADDRESS_DENIED");
  // With this list the test server itself is no longer allowed. The error code differs from the
  // one above, which tells a refusal by the policy from a refused address.
  const policy = { ...DEFAULT_ORCHESTRATION_POLICY, externalHostAllowlist: ["example.com"] };
  await client.updateOrchestrationWorkspacePolicy(...own, policy, scope.accessToken);
  // People leave out the protocol.
  for (const component of ["http-request", "web-crawler"])
    expect((await ask(component, { url: new URL(site).host })).run.errorMessage).toBe(
      "ORCHESTRATION_NETWORK_DENIED",
    );
});

// The page is full of traps for a reader of HTML: a > within an attribute, table cells that are
// never closed, an entity in a link, and a link inside a comment.
test("a crawler follows links as far as robots.txt lets it", async () => {
  const { site, ask } = await setUp(({ url }, response) => {
    response.setHeader("Content-Type", "text/html");
    if (url === "/robots.txt") return response.end("User-agent: *\nDisallow: /private");
    return response.end(
      `<title>Caf&eacute;</title><nav title="a > b">Menu</nav><p>At ${url}</p><table><tr><td>SSO<td><i class="no"></i></table>` +
        '<a title="->" href="/b?x=1&amp;y">b</a><a href="/private/x">x</a><!-- <a href="/unseen">y</a> -->',
    );
  });
  const view = await ask("web-crawler", { url: `${site}/a`, requestsPerSecond: 10 });
  // Arrays must have the same length to match, so these are all the pages: neither the forbidden
  // /private/x nor the commented-out /unseen was read, and /b, which links to itself, was read
  // once. In the text, the menu is gone, the cells are joined by a bar, and the icon without text
  // is shown by its class as [no].
  expect(outputsOf(view, "ask")?.["pages"]).toMatchObject([
    { url: `${site}/a`, title: "Café", content: "At /a\n\nSSO | [no]\n\nbx" },
    { url: `${site}/b?x=1&y` },
  ]);
});

// Everything except the last paragraph stands in a form, and must be read nonetheless. Parts with
// the same tag are treated by their role: the page's header and menu are dropped, while the header
// inside the article and the navigation to the next page are kept.
test("a crawler reads what a page lists with its titles, and that there are further pages, also within a form", async () => {
  const { site, ask } = await setUp(({ url }, response) => {
    response.setHeader("Content-Type", "text/html");
    const menu = "<header>Port</header><nav><a href='/about'>About</a></nav>";
    const pages = "<nav><a href='/?page=2'>Next</a></nav>";
    const offer =
      "<article><header><h2><a href='/crane'>Crane</a></h2>Until 5 June</header><p>Used</p></article>";
    return response.end(
      url === "/crane" ? "<p>9,100 EUR</p>" : `<form>${menu}${offer}${pages}</form><p>© Port</p>`,
    );
  });
  // With room for only two pages, the second one shows which link comes first: the offer, not the
  // menu's /about or the next page.
  const view = await ask("web-crawler", { url: site, maxPages: 2, requestsPerSecond: 10 });
  expect(recordsIn(outputsOf(view, "ask")?.["pages"]).map(({ content }) => content)).toEqual([
    "## Crane\n\nUntil 5 June\n\nUsed\n\nNext\n\n© Port",
    "9,100 EUR",
  ]);
});

// A linked page that is gone (404) is nothing the reader lacks, but one that the server fails to
// give (503) is named as an omission. Neither makes the run fail, since the page that was asked
// for has been read.
test.each([
  [404, []],
  [503, [{ reason: "PAGES_FAILED" }]],
])("a crawler of whose pages one answers %i lacks %j", async (status, omissions) => {
  const { site, ask } = await setUp(({ url }, response) =>
    response
      .writeHead(url === "/next" ? status : 200, { "Content-Type": "text/html" })
      .end(url === "/robots.txt" ? "" : '<p>Prices</p><a href="/next">Next</a>'),
  );
  const { run } = await ask("web-crawler", { url: site, requestsPerSecond: 10 });
  // A run without omissions may have no such field, hence the empty list in its place. An expected
  // empty list matches only an empty one, so the 404 row fails if anything is named.
  expect([run.status, run.omissions ?? []]).toMatchObject(["COMPLETED", omissions]);
});

// The menu comes first in the HTML, so plain document order would visit /about before the offers.
test("a crawler reads what a page lists before its menu, and tells when there is more", async () => {
  const { site, ask } = await setUp(({ url }, response) => {
    const link = (name: string) => `<a href="/${name}">${name}</a>`;
    response.setHeader("Content-Type", "text/html");
    return response.end(`<nav>${link("about")}</nav><p>At ${url}</p>${link("offer1")}${link("offer2")}`);
  });
  // Returns the paths in the order in which they were read, and the reasons for omissions if there
  // are any.
  const crawl = async (maxPages: number) => {
    const view = await ask("web-crawler", { url: `${site}/`, maxPages, requestsPerSecond: 10 });
    const pages = recordsIn(outputsOf(view, "ask")?.["pages"]).map(
      ({ url }) => new URL(String(url)).pathname,
    );
    return [pages, view.run.omissions?.map(({ reason }) => reason)];
  };
  // The limit is reached while /offer2 is still open, and the run says so.
  expect(await crawl(2)).toEqual([["/", "/offer1"], ["PAGES_LEFT"]]);
  // The menu's /about is unread here too, but a menu link that is left over doesn't count as a
  // page that is missing.
  expect(await crawl(3)).toEqual([["/", "/offer1", "/offer2"], undefined]);
});

// These are failures of the page that the user named, unlike a linked page that can't be read. The
// forbidden page does have text, so its code can only come from robots.txt. The last page has a
// body, but nothing in it except a script.
test.each([
  ["ORCHESTRATION_PAGE_FORBIDDEN", "/private", "text/html", "<p>Secret</p>"],
  ["ORCHESTRATION_PAGE_NOT_TEXT", "/report.pdf", "application/pdf", "%PDF-1.7"],
  ["ORCHESTRATION_PAGE_EMPTY", "/app", "text/html", "<body><script>draw()</script></body>"],
])("a crawler whose own page gives no text fails and says why: %s", async (code, path, type, body) => {
  const { site, ask } = await setUp(({ url }, response) => {
    if (url === "/robots.txt") return response.end("User-agent: *\nDisallow: /private");
    return response.setHeader("Content-Type", type).end(body);
  });
  expect((await ask("web-crawler", { url: site + path })).run).toMatchObject({
    status: "FAILED",
    errorMessage: code,
  });
});

// The bytes in the first address are no valid UTF-8, so decoding them would fail or garble the
// name, and it is kept as written. In the second case the address says only "download", and the
// name is taken from the header.
test.each([
  ["/%B1%A8%B8%E6.txt", undefined, "%B1%A8%B8%E6.txt"],
  ["/download?id=5", 'attachment; filename="计划.txt"', "计划.txt"],
])("a file from %s is read under a name that tells what it is", async (path, disposition, name) => {
  const { site, ask } = await setUp((_request, response) => {
    response.setHeader("Content-Type", "application/octet-stream");
    // Node writes header values byte by byte as Latin-1. Turning the UTF-8 bytes into one
    // character each sends them unchanged, so the reader has to put them together again to get the
    // name.
    if (disposition) response.setHeader("Content-Disposition", Buffer.from(disposition).toString("latin1"));
    return response.end("At nine");
  });
  const view = await ask("file", { sourceType: "remote", source: site + path });
  expect(outputsOf(view, "ask")).toMatchObject({ out: "At nine", files: [{ name }] });
});

// The server returns both results whatever it is asked, so it must be the step that leaves out the
// site that wasn't named.
test("a search keeps to the sites that are named, also by their whole address", async () => {
  const results = ["https://www.who.int/flu", "https://example.org/"].map((url) => ({ url, title: "Flu" }));
  const { plane, scope, site, ask } = await setUp((_request, response) =>
    response.end(JSON.stringify({ results })),
  );
  // No service for searches is connected yet, so this run can't succeed, and trying it again
  // wouldn't change that.
  const { run } = await ask("web-search", { query: "flu" });
  // No automation tries that again by itself.
  expect(canRetryUnattended(plane, scope, run.id)).toBe(false);
  const settings = { webSearchProtocol: "TAVILY" };
  connectTestModel(plane, scope, { baseUrl: site, models: [], capability: "WEB_SEARCH", settings });
  for (const named of ["who.int", "https://www.WHO.int/en/"]) {
    const view = await ask("web-search", { query: "flu", domains: [named] });
    expect(outputsOf(view, "ask")?.["out"]).toMatchObject([{ url: results[0]?.url }]);
  }
});

// The server holds back its answer until the test lets it go, which keeps the first run busy for
// as long as needed.
test("runs beyond the policy's number wait for their turn", async () => {
  const waiting: (() => void)[] = [];
  const asked = Promise.withResolvers<void>();
  const { plane, client, own, scope, site, draw, start } = await setUp((_request, response) => {
    waiting.push(() => response.end("{}"));
    asked.resolve();
  });
  const policy = { ...DEFAULT_ORCHESTRATION_POLICY, maxConcurrentRuns: 1 };
  await client.updateOrchestrationWorkspacePolicy(...own, policy, scope.accessToken);
  const flow = await draw("http-request", { url: site });
  const first = await start(flow);
  // Once the request has arrived, the first run is certain to be under way. Without this wait, the
  // second might be started before the first has taken the only place.
  await asked.promise;
  // This flow needs nothing from outside and could finish at once, so the policy's number is the
  // only thing that holds it up.
  const second = await start(await draw("mock-data", {}));
  expect(second.status).toBe("QUEUED");
  // Answering the first request ends the first run, which must make way for the second without any
  // further call.
  waiting[0]?.();
  expect(await Promise.all([settled(plane, first.id), settled(plane, second.id)])).toEqual([
    "COMPLETED",
    "COMPLETED",
  ]);
});

// The freeze is declared while the first step waits for its answer, so that step may still finish,
// but the next must not begin.
test("a freeze stops a flow before its next step, and lets nobody start another; then it goes on", async () => {
  const happened: string[] = [];
  const { plane, client, own, scope, site, start, view } = await setUp(async ({ url = "" }, response) => {
    happened.push(url);
    const evidence = { evidence: "Strange e-mails" };
    // The answer is sent only after the freeze is in force. The other way round, the second step
    // could start before it.
    if (url === "/first") await client.freezeGovernanceIncidentV1(...own, evidence, scope.accessToken);
    response.end("{}");
  });
  const call = (path: string) => ["http-request", { url: site + path }] as const;
  const steps = { begin: ["start"], first: call("/first"), second: call("/second") } as const;
  const links = [
    ["begin", "first"],
    ["first", "second"],
  ] as const;
  const flow = await createFlows(client, scope).draw(graphOf(steps, links));
  const { id } = await start(flow);
  // The run hasn't ended, so waiting for it to settle would not do. Two completed nodes are the
  // start and the first step.
  await vi.waitFor(() =>
    expect(findRun(plane, id)).toMatchObject({ completedNodeCount: 2, idleSince: plane.now() }),
  );
  await expect(start(flow)).rejects.toThrow("GOVERNANCE_WORKSPACE_FROZEN");
  expect((await view(id)).run).toMatchObject({ isFrozen: true });
  // This mark goes into the same list as the requests, so the order at the end proves that /second
  // was asked for after the freeze and not during it.
  happened.push("the freeze ends");
  await client.resolveGovernanceIncidentV1(...own, { evidence: "Solved" }, scope.accessToken);
  expect(await settled(plane, id)).toBe("COMPLETED");
  expect(happened).toEqual(["/first", "the freeze ends", "/second"]);
  expect((await view(id)).nodes.map(({ status }) => status)).toEqual(["COMPLETED", "COMPLETED", "COMPLETED"]);
});

// The run that failed stays as it is. The new one takes over the results of the steps that worked
// and names the old one as its source.
test("a finished run's failed node is tried again in a new run, which repeats nothing else", async () => {
  const asked: string[] = [];
  const { plane, client, own, scope, site, start, view } = await setUp(({ url = "" }, response) => {
    asked.push(url);
    // The only failure is the second request of all. The third, which is the retry of /second,
    // finds two entries before it and its own, so the condition no longer holds.
    response.writeHead(url === "/second" && asked.length < 3 ? 500 : 200).end("{}");
  });
  const call = (path: string) => ["http-request", { url: site + path }] as const;
  const graph = graphOf({ begin: ["start"], first: call("/first"), second: call("/second") }, [
    ["begin", "first"],
    ["first", "second"],
  ]);
  const failed = await start(await createFlows(client, scope).draw(graph));
  expect(await settled(plane, failed.id)).toBe("FAILED");
  // The request has a fixed id, so that a click or call that is repeated is recognised as the same
  // one.
  const retry = () =>
    client.retryOrchestrationRunNode(
      ...own,
      failed.id,
      nodeId("second"),
      { requestId: "again" },
      scope.accessToken,
    );
  const { id } = await retry();
  // The second call returns the run that the first one started. A further run would also show up
  // as another /second in the list below.
  expect((await retry()).id).toBe(id);
  expect(await settled(plane, id)).toBe("COMPLETED");
  // All three nodes count as completed, although the new run executed just one of them.
  expect((await view(id)).run).toMatchObject({ source: "RETRY", sourceId: failed.id, completedNodeCount: 3 });
  expect(asked).toEqual(["/first", "/second", "/second"]);
});

// A run from the editor follows the draft, so a correction helps at once. One that was started
// elsewhere follows the published version, so the correction has to be published first.
test.each(["the editor", "elsewhere"])(
  "what was started in %s is tried again as its steps have been corrected there",
  async (place) => {
    const asked: string[] = [];
    const { plane, client, own, scope, site, start, draw, correct } = await setUp(
      ({ url = "" }, response) => {
        asked.push(url);
        response.writeHead(url === "/right" ? 200 : 500).end("{}");
      },
    );
    const { accessToken } = scope;
    const id = await draw("http-request", { url: `${site}/wrong` });
    // The version is read anew for each call, because both publishing and correcting a flow may
    // raise it. It is passed in quotes, as an entity tag.
    const publish = () => {
      const { version } = orchestrationTable.get(plane, scope, id);
      return client.publishOrchestrationV1(...own, id, `"${version}"`, accessToken);
    };
    await publish();
    const caller = actAs(plane, { ...scope, locale: "en-US" });
    // Starts the flow as a caller outside the editor does: it asks for the entry form first and
    // hands back that form's snapshot id, which ties the run to what was published.
    const startElsewhere = () => {
      const launcher = requireLauncher(plane);
      const { snapshotId } = launcher.entryForm(caller, id);
      const entryInput = { snapshotId, input: "", fields: {} };
      const source = { type: "API", id: crypto.randomUUID() } as const;
      return launcher.start(caller, { orchestrationId: id, entryInput, userText: "", fileIds: [], source })
        .runId;
    };
    const failedId = place === "the editor" ? (await start(id)).id : startElsewhere();
    expect(await settled(plane, failedId)).toBe("FAILED");
    await correct(id, "http-request", { url: `${site}/right` });
    const retry = async () =>
      settled(
        plane,
        (await client.retryOrchestrationRunNode(...own, failedId, nodeId("ask"), {}, accessToken)).id,
      );
    // The draft is right by now, but the first retry still asks for /wrong. Only publishing makes
    // the next retry, again of the same failed run, succeed.
    if (place === "elsewhere") {
      expect(await retry()).toBe("FAILED");
      await publish();
    }
    expect(await retry()).toBe("COMPLETED");
    expect(asked.at(-1)).toBe("/right");
  },
);

// The pause comes about in two ways: by a breakpoint before the step is run, or because the step
// failed, which halts a debug run instead of ending it.
test.each(["before it", "after its failure"])(
  "a debug run that pauses at a step %s goes on with that as it was corrected meanwhile",
  async (place) => {
    const asked: string[] = [];
    const { plane, client, own, scope, site, debug, draw, correct } = await setUp(
      ({ url = "" }, response) => {
        asked.push(url);
        response.writeHead(url === "/right" ? 200 : 500).end("{}");
      },
    );
    const id = await draw("http-request", { url: `${site}/wrong` });
    const isBefore = place === "before it";
    const { id: runId } = await debug(id, { breakBeforeNodeIds: isBefore ? [nodeId("ask")] : [] });
    expect(await settled(plane, runId, "PAUSED")).toBe("PAUSED");
    await correct(id, "http-request", { url: `${site}/right` });
    // Both ways continue the same run, whose id is awaited again below. Retrying a node of a
    // finished run starts a new one instead.
    if (isBefore) await client.resumeOrchestrationRunV1(...own, runId, scope.accessToken);
    else await client.retryOrchestrationRunNode(...own, runId, nodeId("ask"), {}, scope.accessToken);
    expect(await settled(plane, runId)).toBe("COMPLETED");
    // With the breakpoint, the wrong address is never asked for. After a failure it was asked for
    // once, and the corrected step follows.
    expect(asked).toEqual(isBefore ? ["/right"] : ["/wrong", "/right"]);
  },
);

// The steps send POST requests, so repeating one may do something twice. The flow therefore has to
// tell beforehand which steps would act again, and needs consent to exactly that.
test("a loop that failed goes on with the turn and the step that failed, and names what would be done again", async () => {
  const asked: string[] = [];
  const { plane, client, own, scope, site, start, view } = await setUp(({ url = "" }, response) => {
    asked.push(url);
    // The sixth request is /book/c and fails. When it is sent again it is the seventh, so it
    // succeeds.
    response.writeHead(url === "/book/c" && asked.length < 7 ? 500 : 200).end(url);
  });
  const { accessToken } = scope;
  // The third entry puts the step inside the loop "each". Together with a parallelism of 1, this
  // gives the requests one fixed order.
  const call = (path: string) =>
    ["http-request", { url: `${site}${path}/{{loop.item}}`, method: "POST" }, "each"] as const;
  const steps = {
    begin: ["start"],
    each: ["loop", { collection: ["a", "b", "c"], parallelism: 1 }],
    pay: call("/pay"),
    book: call("/book"),
    after: ["http-request", { url: `${site}/after`, method: "POST" }],
  } as const;
  const flow = await createFlows(client, scope).draw(
    graphOf(steps, [
      ["begin", "each"],
      ["pay", "book"],
      ["each", "after"],
    ]),
  );
  // Asks, without starting anything, which nodes would act a second time if the named one were
  // retried.
  const actingAgain = async (runId: string, name: string) =>
    (await client.loadOrchestrationRetryV1(...own, runId, nodeId(name), accessToken)).actingNodeIds;
  const failed = await start(flow);
  expect(await settled(plane, failed.id)).toBe("FAILED");
  // Retrying the step and retrying its loop come to the same: only the booking that failed is done
  // again. The payment of that turn has worked and is kept, and "after" has not run yet, so it
  // can't be repeated.
  for (const name of ["book", "each"]) expect(await actingAgain(failed.id, name)).toEqual([nodeId("book")]);
  // Agrees to just what is listed at that moment, as someone would who has read the warning, and
  // waits for the new run.
  const retry = async (runId: string, name: string) => {
    const agreedNodeIds = await actingAgain(runId, name);
    const request = { agreedNodeIds };
    const { id } = await client.retryOrchestrationRunNode(...own, runId, nodeId(name), request, accessToken);
    expect(await settled(plane, id)).toBe("COMPLETED");
    return id;
  };
  const id = await retry(failed.id, "book");
  const paid = ["/pay/a", "/book/a", "/pay/b", "/book/b", "/pay/c", "/book/c"];
  // Of the third turn only the booking is repeated. The first two turns and the payment for c are
  // not, and the step after the loop follows.
  expect(asked).toEqual([...paid, "/book/c", "/after"]);
  // The loop's output has all three turns in order, two of them taken over from the failed run.
  expect(outputsOf(await view(id), "each")?.["out"]).toEqual(["/book/a", "/book/b", "/book/c"]);
  // The earlier run still looks as if nothing had followed.
  expect((await actingAgain(failed.id, "book")).toSorted()).toEqual(["book", "after"].map(nodeId).toSorted());
  // By now the retry has also sent /after, so consent to the booking alone is no longer enough and
  // the call is refused.
  const unasked = { agreedNodeIds: [nodeId("book")] };
  await expect(
    client.retryOrchestrationRunNode(...own, failed.id, nodeId("book"), unasked, accessToken),
  ).rejects.toMatchObject({ code: "ORCHESTRATION_RETRY_UNCONFIRMED" });
  // What had worked runs again with all that follows it.
  expect((await actingAgain(id, "pay")).toSorted()).toEqual(["pay", "book", "after"].map(nodeId).toSorted());
});

// Follows one file from its upload until its flow is purged. No step here calls the test server,
// so its handler does nothing.
test("an uploaded file is read by the run that names it, called ones and those who read its steps, and goes with its flow", async () => {
  const { plane, client, own, scope, start, debug, view, addMember } = await setUp(() => undefined);
  const { accessToken } = scope;
  const colleague = addMember("MEMBER");
  const flow = await createFlows(client, scope).draw(
    graphOf({ begin: ["user-input", { acceptFiles: true }], ask: ["document-extractor"] }, [
      ["begin", "ask"],
    ]),
  );
  const content = "# Plan\n\nTea";
  const sha256 = hash("sha256", content);
  // The text is plain ASCII, so its length in characters is also its length in bytes.
  const request = { fileName: "plan.md", mediaType: "text/markdown", length: content.length, sha256 };
  const grant = await client.authorizeOrchestrationFileUploadV1(...own, flow, request, accessToken);
  // The file goes to the address that was granted, without an access token. It becomes a file that
  // runs can name only with the commit that follows, which repeats the hash.
  await fetch(new URL(grant.uploadUri, plane.baseUrl()), { method: "PUT", body: content });
  const { id } = await client.commitWorkItemFileUploadV1(...own, grant.uploadId, { sha256 }, accessToken);
  const run = await start(flow, { files: [{ id }] });
  expect(await settled(plane, run.id)).toBe("COMPLETED");
  expect(outputsOf(await view(run.id), "ask")).toEqual({ out: content });
  // The file can also be named in a field of the form instead of the list of files.
  const byField = await start(flow, { input: "Read it", fields: { plan: [{ id }] } });
  expect(await settled(plane, byField.id)).toBe("COMPLETED");
  // Belonging to the same workspace is not enough: as long as the file is used only in its owner's
  // own runs, a colleague is told that it doesn't exist.
  const readByColleague = () => client.getFileContentV1(...own, id, colleague.accessToken);
  await expect(readByColleague()).rejects.toThrow("FILE_NOT_FOUND");
  // A debug run is open to those who may work on the flow, and whoever reads its steps may read
  // the file they used.
  await debug(flow, {}, { files: [{ id }] });
  // No expectation is needed: a refusal would reject and fail the test.
  await readByColleague();
  await client.publishOrchestrationV1(...own, flow, '"2"', accessToken);
  // The call passes only a text. The called flow has to get the file from the run that calls it.
  const call = ["orchestration", { orchestration_id: flow, input: "Sum up" }] as const;
  const caller = await createFlows(client, scope).draw(
    graphOf({ begin: ["start"], call }, [["begin", "call"]]),
  );
  const { id: calling } = await start(caller, { files: [{ id }] });
  expect(await settled(plane, calling)).toBe("COMPLETED");
  // Each of these changes raises the flow's version by one, so the numbers continue from the
  // publishing above, and the steps can't be reordered without changing them.
  await client.deleteOrchestration(...own, flow, '"3"', accessToken);
  await client.purgeOrchestration(...own, flow, '"4"', accessToken);
  expect(plane.sql.all`SELECT id FROM files`).toEqual([]);
});

// Without that hint, a model might give the amount of one file and pass over the others.
test("a model that finds fields in several files knows that there are several", async () => {
  const { plane, client, scope, start } = await setUp(() => undefined);
  const model = await startModel(['{"amount":5}', '{"amount":[5,7]}']);
  const baseUrl = model.environment.CORVANE_WORKSPACE_MODEL_BASE_URL;
  connectTestModel(plane, scope, { baseUrl, models: ["m"] });
  const fields = { extraction_mode: "fields", model: "m", targetFields: [{ name: "amount" }] };
  const steps = {
    form: ["user-input", { acceptFiles: true }],
    read: ["document-extractor", fields],
  } as const;
  const flow = await createFlows(client, scope).draw(graphOf(steps, [["form", "read"]]));
  // The files are stored directly, owned by the person who starts the runs, since the way they are
  // uploaded doesn't matter here.
  const bills = await Promise.all(
    ["5 EUR", "7 EUR"].map(async (text) => {
      const content = { fileName: `${text}.txt`, mediaType: "text/plain", content: Buffer.from(text) };
      return (await storeFile(plane, scope, { type: "ACTOR", id: scope.actorId }, content)).id;
    }),
  );
  // The runs follow one another, first with one file and then with both. That keeps the model's
  // prepared answers and its requests in step with them.
  for (const files of [bills.slice(1), bills]) await settled(plane, (await start(flow, { files })).id);
  expect(model.requests.map((request) => /It holds 2 files/.test(JSON.stringify(request)))).toEqual([
    false,
    true,
  ]);
});

// The step that reads has no source in its settings and follows one that gives only data. It must
// still find the file of its own turn, neither none nor both.
test("in a loop through files, each turn's steps read its own, also after one that gives none", async () => {
  const { plane, client, scope, start, view } = await setUp(() => undefined);
  const form = ["user-input", { fields: [{ name: "letters", type: "attachment" }] }] as const;
  const steps = {
    form,
    each: ["loop", { collection: `{{${nodeId("form")}.fields.letters}}` }],
    pause: ["mock-data", { data: "passed" }, "each"],
    read: ["document-extractor", {}, "each"],
  } as const;
  const links = [
    ["form", "each"],
    ["pause", "read"],
  ] as const;
  const flow = await createFlows(client, scope).draw(graphOf(steps, links));
  const upload = (text: string) => {
    const content = { fileName: `${text}.txt`, mediaType: "text/plain", content: Buffer.from(text) };
    // The owner is the flow rather than a person, unlike in the test before.
    return storeFile(plane, scope, { type: RUN_FILE_OWNER, id: flow }, content);
  };
  const letters = [await upload("one"), await upload("two")].map(({ id }) => ({ id }));
  const { id } = await start(flow, { fields: { letters } });
  await settled(plane, id);
  expect(outputsOf(await view(id), "each")).toMatchObject({ out: ["one", "two"] });
});

// Repeating a GET changes nothing on the server, so the policy may have it tried again. A POST
// might have taken effect in spite of its error, so it is left alone.
test("the policy has a step tried again, unless it changes something, and stops runs at its cost limits", async () => {
  const asked: string[] = [];
  const { plane, client, own, scope, site, ask, start, draw, view } = await setUp(
    ({ method = "" }, response) => {
      asked.push(method);
      // Odd requests fail and even ones succeed. The GET needs requests 1 and 2. The POST is
      // request 3 and fails, and a second try would have been number 4 and succeeded.
      response.writeHead(asked.length % 2 === 1 ? 503 : 200).end("{}");
    },
  );
  let version = 0;
  // Every change starts from the defaults, so a limit set by an earlier call is gone after the
  // next. The version that comes back is kept, as the next change has to name it.
  const change = async (policy: object) =>
    ({ version } = await client.updateOrchestrationWorkspacePolicy(
      ...own,
      { ...DEFAULT_ORCHESTRATION_POLICY, ...policy, version },
      scope.accessToken,
    ));
  await change({ defaultRetryCount: 1 });
  expect((await ask("http-request", { url: site })).run.status).toBe("COMPLETED");
  expect((await ask("http-request", { url: site, method: "POST" })).run.status).toBe("FAILED");
  expect(asked).toEqual(["GET", "GET", "POST"]);

  const model = await startModel(["One", "Two", "Three"]);
  // At a price of 1 per million tokens, a single token costs one micro. Any answer thus uses up a
  // limit of 1.
  connectTestModel(plane, scope, {
    baseUrl: model.environment.CORVANE_WORKSPACE_MODEL_BASE_URL,
    models: ["swift"],
    settings: {
      modelPricing: JSON.stringify({
        swift: {
          mode: "PRICED",
          inputPerMillion: 1,
          outputPerMillion: 1,
          cacheReadPerMillion: 1,
          cacheWritePerMillion: 1,
        },
      }),
    },
  });
  const think = [
    "llm",
    { modelId: "swift", system_prompt: "Count", messages: [{ role: "user", content: "Go" }] },
  ];
  const twice = await createFlows(client, scope).draw(
    graphOf({ begin: ["start"], one: think as never, two: think as never }, [
      ["begin", "one"],
      ["one", "two"],
    ]),
  );
  const code = "ORCHESTRATION_COST_LIMIT_REACHED";
  // The limit can be noticed only once something has been spent: the first model step runs, and
  // the second is stopped before it asks the model.
  await change({ perRunCostLimitMicros: 1 });
  const { id } = await start(twice);
  expect(await settled(plane, id)).toBe("FAILED");
  // The count of 3 includes the step that was stopped, so it doesn't mean that all three
  // succeeded. The single request to the model is what shows where the run ended.
  expect((await view(id)).run).toMatchObject({ errorMessage: code, completedNodeCount: 3 });
  expect(model.requests).toHaveLength(1);
  // Another try would meet the same limit, so no automation should make one.
  expect(canRetryUnattended(plane, scope, id)).toBe(false);
  // What the earlier run has spent counts towards the month. That is why even a flow that costs
  // nothing is now refused at its start, instead of failing on the way.
  await change({ monthlyCostLimitMicros: 1 });
  await expect(start(await draw("mock-data", {}))).rejects.toMatchObject({ code });
});
