/*
 * Tests how the agent searches the web and reads pages, from the request up to the text that it
 * gets. Some tests call readPage directly on a local server. The others script a conversation,
 * whose model replies are played in order, and where these open pages, a local proxy answers for
 * the named hosts. The tests on permission compare what the tools returned with the questions put
 * to the user.
 */
import { text } from "node:stream/consumers";
import { gzipSync } from "node:zlib";
import { parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { samplePdf } from "@corvane/client-sdk/documents/testing/samples.ts";
import { expect, test } from "vitest";
import {
  startProviderServer,
  TEST_PROVIDER_KEY,
} from "../../../control-plane/models/testing/providerServer.ts";
import { serve } from "../../../../src/host/testing/httpServer.ts";
import { askedText, permit, startConversation } from "../../testing/conversation.ts";
import { readPage } from "./readPage.ts";

const search = { tool: "web_search", input: { query: "tides" } };

test("the agent searches with the first service that works, and learns no key", async () => {
  using server = await startProviderServer();
  // The wrong key has to come first: the search then succeeds only if it goes on to the next
  // service after a refusal.
  const services = ["sk-wrong", TEST_PROVIDER_KEY].map((credential) => ({
    protocol: "TAVILY",
    baseUrl: server.origin,
    credential,
  }));
  const { prompt, toolResults, model } = await startConversation([search, "Done."], {
    sessionSettings: { CORVANE_CUSTOM_WEB_SEARCH: JSON.stringify(services) },
  });
  await prompt("Look it up");
  expect(toolResults()).toEqual([
    expect.stringContaining("1. About tides\nhttps://example.com/found\nA snippet."),
  ]);
  // Tool results go back to the model with its next request, so a key repeated in one would turn
  // up here.
  expect(JSON.stringify(model.requests)).not.toContain("sk-");
});

test("without a service the agent is pointed to the setting", async () => {
  const { prompt, toolResults } = await startConversation([search, "Done."]);
  await prompt("Look it up");
  expect(toolResults()).toEqual([expect.stringContaining("Settings → Web search")]);
});

test("a page is read as text", async () => {
  // The button stands in a heading and the number in the footer, and both have to stay while the
  // menu goes. With a heading and paragraphs, a page counts as drawn by scripts below 20
  // characters instead of 200, so this short one gets no such note.
  const page =
    '<title>Tides &amp; moons</title><nav>Menu</nav><script>run()</script><h1>High</h1><p>See <a href="/more">more</a>.</p><h2><button>When?</button></h2><p>At six</p><footer>Call 5550</footer>';
  const url = await serve((_request, response) =>
    response.writeHead(200, { "content-type": "text/html", "content-encoding": "gzip" }).end(gzipSync(page)),
  );
  // The rules accept any address, as this server runs on the local machine and not at a public
  // address.
  const result = await readPage(url, new AbortController().signal, { isException: () => true });
  expect(result).toMatchObject({
    url: `${url}/`,
    title: "Tides & moons",
    text: expect.stringContaining(`High\n\nSee more [${url}/more].\n\n## When?\n\nAt six\n\nCall 5550`),
  });
  expect(result.text).not.toMatch(/Menu|run/);
});

/**
 * Each path has a content type, a body and what its text must match. The first two are typed as
 * mere bytes: one is known by its opening %PDF-, the other by the ending of its path. In /menu the
 * list is longer than 20 characters, so the empty app element decides. In /jobs only job-list is
 * both asked for and not beside the point. In /lunch the script's picture, the logo, the counter
 * without a name and the 20 wide picture drop out, and data-src goes before src.
 */
const pages = {
  "/a": ["application/octet-stream", samplePdf("季度计划"), "季度计划"],
  "/stored.csv": ["application/octet-stream", "a,b", "a,b"],
  "/drawn": [
    "text/html",
    '<div id="root">Loading</div><script type="application/ld+json">{"name":"Tide table"}</script><script src="a.js"></script>',
    /drawn by scripts.*Loading.*Tide table/s,
  ],
  "/menu": [
    "text/html",
    '<ul><li>Home</li><li>Prices and plans</li></ul><div id="app"><i></i></div><script>window.__STATE__ = {"price":5}</script>',
    /drawn by scripts.*Prices.*"price":5/s,
  ],
  "/jobs": [
    "text/html",
    '<h1>Open positions</h1><p>We look for people.</p><div id="gpt-ad"></div><div id="back-to-top"></div><ion-icon></ion-icon><div id="job-list"><i class="spinner"></i></div><script src="a.js"></script>',
    /^\(Scripts.*empty: job-list\.\)\n\n# Open/,
  ],
  "/lunch": [
    "text/html",
    '<script>a = \'<img alt="x">\'</script><img src="/logo.png"><img src="/count?id=1"><h1>Lunch this week</h1><p>Enjoy your meal.</p><img loading="lazy" width="100%" data-src="/up/lunch-1.jpg?x" src="data:,"><img alt="Prices &amp; times" src="a.png"><img src="b.png" width=20>',
    /^\(The page also shows .* here: lunch-1\.jpg; Prices & times\.\)\n\n# Lunch/,
  ],
  "/shop": [
    "text/html",
    `<div id="app"></div><script>window.__STATE__ = ${JSON.stringify(Array.from({ length: 300_000 }, (_, id) => ({ id })))}</script>`,
    /drawn by scripts.*"id":200000/s,
  ],
  "/hostile": ["text/html", '<div id="app"><script type="application/json">'.repeat(60_000), /drawn by/],
  "/old.csv": ["text/csv", Buffer.from("b5d8c7f82cd3e0b6ee", "hex"), "地区,余额"],
} as const;

test.each(Object.entries(pages))("%s is read for what it is", async (path, [type, content, text]) => {
  const origin = await serve((_request, response) =>
    response.writeHead(200, { "content-type": type }).end(content),
  );
  const page = await readPage(origin + path, new AbortController().signal, { isException: () => true });
  // The script of /shop is over 4 million bytes long and loses its closing tag when HTML is cut at
  // 3,145,728, but id 200000 stands at about 2.7 million and must survive. In /hostile no script
  // is ever closed, so the first one takes all the rest and the search for data ends after one
  // round.
  expect(page.text).toMatch(text);
});

test.each([
  ["text/csv", false],
  ["text/html", true],
])("of a long page that is %s, nothing is missing unsaid", async (type, isPartial) => {
  // This makes 400,000 times 8 bytes and the last row, some 3.2 million: more than the 3,145,728
  // that are kept of HTML, but far less than the limit for other content. So the CSV is whole, and
  // the HTML has to say that it is partial.
  const origin = await serve((_request, response) =>
    response.writeHead(200, { "content-type": type }).end(`${"<p>12,5\n".repeat(400_000)}the last row`),
  );
  const page = await readPage(origin, new AbortController().signal, { isException: () => true });
  expect([page.isPartial, page.text.endsWith("the last row")]).toEqual([isPartial, !isPartial]);
});

test("a page whose server was busy for a moment is read, however often the agent tries", async () => {
  const [busy, gone] = ["http://example.test/busy", "http://example.test/gone"];
  const asked: unknown[] = [];
  const proxy = await serve(({ url }, response) => {
    // The address is noted after this choice, so the first request for the busy page gets 503 and
    // the next one 200. A proxy is sent the whole address, which is why url can be compared with
    // it.
    const status = url === gone ? 404 : asked.includes(url) ? 200 : 503;
    asked.push(url);
    response.writeHead(status).end("A page");
  });
  const { prompt, toolResults } = await startConversation(
    [[busy, busy, gone, gone].map((url) => open(url)), "Done."],
    { environment: { HTTP_PROXY: proxy } },
  );
  await prompt(`Read ${busy} and ${gone}`);
  const missing = expect.stringContaining("HTTP 404");
  const read = expect.stringContaining("A page");
  // Four calls lead to three requests: two for the busy page because of its 503, and one for the
  // missing page, since a 404 isn't tried again and the second call for the same address asks
  // nothing new.
  expect([toolResults(), asked]).toEqual([
    [read, read, missing, missing],
    [busy, busy, gone],
  ]);
});

test("one page of a list that a server sends isn't taken for all of it", async () => {
  const url = "http://shop.test/orders";
  const proxy = await serve((_request, response) =>
    response
      .writeHead(200, {
        "content-type": "application/json",
        link: '<style.css>; rel=preload, </orders?page=2>; rel="next", </orders?page=3>; rel="last"',
      })
      .end('[{"id":1}]'),
  );
  const { prompt, toolResults } = await startConversation([open(url), "Done."], {
    environment: { HTTP_PROXY: proxy },
  });
  await prompt(`How many orders does ${url} have?`);
  // Of the three links the one marked next counts, not the stylesheet or the last page, and its
  // relative address is completed from that of the list.
  expect(toolResults()).toEqual([expect.stringContaining(`longer list, which goes on at ${url}?page=2)`)]);
});

/**
 * Tests further up use this too. That works because their bodies run after the whole module has
 * been loaded.
 */
const open = (url: string, links?: readonly string[]) => ({ tool: "web_fetch", input: { url, links } });
const unknown = expect.stringContaining("Search with web_search");
const refused = expect.stringContaining("didn't allow this");
const read = expect.stringContaining("A page of");

test("only addresses that the user has named or a search has found are opened without a click", async () => {
  const [named, linked, found, leaking, passedOn] = [
    "http://named.example/named?a=1&b=2",
    "http://named.example/linked",
    "http://found.example/",
    "http://stranger.example/?d=key",
    "http://stranger.example/?d=secret",
  ] as const;
  const opened: unknown[] = [];
  const proxy = await serve(({ url }, response) => {
    opened.push(url);
    response.end(`A page of ${url}. Go on at ${linked} and ${leaking}`);
  });
  // It repeats the question, as searches do.
  const baseUrl = await serve(async (request, response) => {
    // The query is the leaking address itself, so the title holds it while the result's own
    // address is another one.
    const title = `About ${String(valueAt(parseJson(await text(request)), "query"))}`;
    response.end(JSON.stringify({ results: [{ title, url: found }] }));
  });
  const node = { id: "a", title: "A", task: `Open ${passedOn}`, dependsOn: [] };
  const chat = await startConversation(
    [
      [open(leaking), { tool: "web_search", input: { query: leaking } }],
      [open(found), open(named), open(linked), open(leaking), open(linked, [leaking]), open(linked)],
      { tool: "run_graph", input: { nodes: [node] } },
      open(passedOn),
      "I couldn't.",
      "Done.",
    ],
    {
      environment: { HTTP_PROXY: proxy },
      // Allows a question that names the linked page and rejects the others, so the leaking
      // address is refused when it is asked about alone.
      answer: (method, params) =>
        permit(askedText(params).includes(linked) ? "allow_once" : "reject_once")(method),
      sessionSettings: {
        CORVANE_CUSTOM_WEB_SEARCH: JSON.stringify([{ protocol: "TAVILY", baseUrl, credential: "key" }]),
      },
    },
  );
  // The question that the user answers is an agent's.
  const userText = `Read ${named}.`;
  await chat.prompt(`Shall I cite ${leaking}?\n${userText}`, { mode: "GRAPH", userText });
  // Two results from the first reply and six from the second, in the order of the calls. The
  // result of run_graph comes after them and is cut off.
  expect(chat.toolResults().slice(0, 8)).toEqual([
    unknown,
    expect.any(String),
    read,
    read,
    unknown,
    refused,
    read,
    read,
  ]);
  // How often a page is asked for would tell its server something, too.
  expect(opened).toEqual([found, named, linked]);
  const asked = chat.runtime.requests.map(({ params }) => askedText(params));
  expect(asked).toEqual([
    expect.stringContaining(leaking),
    `Open these 2 addresses and send them 1 value?\n${linked}\n${leaking}`,
  ]);
  // Requests 0 to 2 are the main agent's, up to run_graph. The node's agent sends 3 and then 4,
  // which ends with the result of its attempt to open an address that only the task named.
  expect(chat.model.requests[4]?.messages.at(-1)?.content).toEqual(unknown);
});

const shopPages = [1, 2, 3, 4, 5, 6].map((number) => `http://shop.example/${number}`);

test.each([
  ["allow_once", read],
  ["reject_once", refused],
])("of a pasted list, one question shows all pages: %s", async (answer, result) => {
  const proxy = await serve(({ url }, response) => response.end(`A page of ${url}`));
  const chat = await startConversation([[3, 0, 5].map((index) => open(shopPages[index] ?? "")), "Done."], {
    environment: { HTTP_PROXY: proxy },
    answer: permit(answer),
  });
  // The prompt holds the list, but userText doesn't: the addresses count as pasted, not typed, and
  // so need a question.
  await chat.prompt(`Compare these\n${shopPages.join("\n")}`, { userText: "Compare these" });
  expect(chat.toolResults()).toEqual([result, result, result]);
  const asked = chat.runtime.requests.map(({ params }) => askedText(params));
  // The page opened first leads the list and the others keep their order: 4, 1, 2, 3, 5, 6. All
  // six are shown though the agent opens three, and one answer holds for the three calls.
  const listed = [shopPages[3], ...shopPages.filter((_page, index) => index !== 3)];
  expect(asked).toEqual([`Open these 6 addresses?\n${listed.join("\n")}`]);
});

test("all pages that somebody has typed are read without a question", async () => {
  const proxy = await serve(({ url }, response) => response.end(`A page of ${url}`));
  // The addresses have no scheme and no spaces around them, so they must be recognised right
  // beside Chinese characters and punctuation. Without a separate userText, the prompt itself
  // counts as typed.
  const typed = `比较${shopPages.map((page) => page.slice("http://".length)).join("、")}`;
  const chat = await startConversation([shopPages.map((page) => open(page)), "Done."], {
    environment: { HTTP_PROXY: proxy },
  });
  await chat.prompt(typed);
  expect([chat.toolResults(), chat.runtime.requests]).toEqual([shopPages.map(() => read), []]);
});
