import { gzipSync } from "node:zlib";
import { expect, test } from "vitest";
import {
  startProviderServer,
  TEST_PROVIDER_KEY,
} from "../../../control-plane/models/testing/providerServer.ts";
import { serve } from "../../../../src/host/testing/httpServer.ts";
import { startConversation } from "../../testing/conversation.ts";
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

test("the agent learns why an address is refused", async () => {
  const fetched = { tool: "web_fetch", input: { url: "http://169.254.169.254/" } };
  const { prompt, toolResults } = await startConversation([fetched, "Done."]);
  await prompt("Read it");
  expect(toolResults()).toEqual([expect.stringContaining("Only public http and https addresses")]);
});
