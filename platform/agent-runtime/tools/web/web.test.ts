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
import { permit, startConversation } from "../../testing/conversation.ts";
import { readPage } from "./readPage.ts";

const search = { tool: "web_search", input: { query: "tides" } };

test("the agent searches with the first service that works, and learns no key", async () => {
  using server = await startProviderServer();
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
  expect(JSON.stringify(model.requests)).not.toContain("sk-");
});

test("without a service the agent is pointed to the setting", async () => {
  const { prompt, toolResults } = await startConversation([search, "Done."]);
  await prompt("Look it up");
  expect(toolResults()).toEqual([expect.stringContaining("Settings → Web search")]);
});

test("a page is read as text", async () => {
  const page =
    '<title>Tides &amp; moons</title><nav>Menu</nav><script>run()</script><h1>High</h1><p>See <a href="/more">more</a>.</p>';
  const url = await serve((_request, response) =>
    response.writeHead(200, { "content-type": "text/html", "content-encoding": "gzip" }).end(gzipSync(page)),
  );
  const result = await readPage(url, new AbortController().signal, { isException: () => true });
  expect(result).toMatchObject({
    url: `${url}/`,
    title: "Tides & moons",
    text: expect.stringContaining(`High\n\nSee more [${url}/more].`),
  });
  expect(result.text).not.toMatch(/Menu|run/);
});

const pages = {
  "/a.pdf": ["application/octet-stream", samplePdf("季度计划"), "季度计划"],
  "/drawn": [
    "text/html",
    '<div id="root">Loading</div><script type="application/ld+json">{"name":"Tide table"}</script><script src="a.js"></script>',
    /drawn by scripts.*Loading.*Tide table/s,
  ],
  "/old.csv": ["text/csv", Buffer.from("b5d8c7f82cd3e0b6ee", "hex"), "地区,余额"],
} as const;

test.each(Object.entries(pages))("%s is read for what it is", async (path, [type, content, text]) => {
  const origin = await serve((_request, response) =>
    response.writeHead(200, { "content-type": type }).end(content),
  );
  const page = await readPage(origin + path, new AbortController().signal, { isException: () => true });
  expect(page.text).toMatch(text);
});

const open = (url: string) => ({ tool: "web_fetch", input: { url } });
// No page is reached here, but only an address that may be opened is refused as private.
const opened = expect.stringContaining("Only public http and https addresses");
const unknown = expect.stringContaining("Search for the page");

test("only addresses that the user or the web has named are opened without a click", async () => {
  const [named, found, leaking, passedOn] = ["named?a=1&b=2", "found", "?d=key", "?d=secret"].map(
    (path) => `http://127.0.0.1/${path}`,
  );
  // It repeats the question, as searches do.
  const baseUrl = await serve(async (request, response) => {
    const title = `About ${String(valueAt(parseJson(await text(request)), "query"))}`;
    response.end(JSON.stringify({ results: [{ title, url: found }] }));
  });
  const chat = await startConversation(
    [
      [
        open(`${leaking}`),
        { tool: "web_search", input: { query: leaking } },
        ...[found, named, leaking].map((url) => open(`${url}`)),
      ],
      {
        tool: "run_graph",
        input: { nodes: [{ id: "a", title: "A", task: `Open ${passedOn}`, dependsOn: [] }] },
      },
      open(`${passedOn}`),
      "I couldn't.",
      "Done.",
    ],
    {
      answer: permit("reject_once"),
      sessionSettings: {
        CORVANE_CUSTOM_WEB_SEARCH: JSON.stringify([{ protocol: "TAVILY", baseUrl, credential: "key" }]),
      },
    },
  );
  // The question that the user answers is an agent's.
  const userText = `Read ${named}.`;
  await chat.prompt(`Shall I cite ${leaking}?\n${userText}`, { mode: "GRAPH", userText });
  const refused = expect.stringContaining("didn't allow this");
  expect(chat.toolResults().slice(0, 5)).toEqual([unknown, expect.any(String), opened, opened, refused]);
  expect(chat.runtime.requests).toHaveLength(1);
  expect(chat.model.requests[3]?.messages.at(-1)?.content).toEqual(unknown);
});
