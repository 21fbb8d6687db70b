import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { gzipSync } from "node:zlib";
import { expect, test } from "vitest";
import {
  startProviderServer,
  TEST_PROVIDER_KEY,
} from "../../../control-plane/models/testing/providerServer.ts";
import { startConversation } from "../../testing/conversation.ts";
import { requirePublicAddress } from "./publicAddress.ts";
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

test.each([
  "http://localhost/",
  "http://127.1/",
  "http://2130706433/",
  "http://0.0.0.0/",
  "http://10.1.2.3/",
  "http://169.254.169.254/",
  "http://192.168.0.1/",
  "http://[::1]/",
  "http://[::ffff:127.0.0.1]/",
  "http://[fd00::1]/",
  "http://[64:ff9b::a00:1]/",
  "file:///etc/passwd",
  "https://user:secret@8.8.8.8/",
])("%s is refused", async (url) => {
  await expect(readPage(url, new AbortController().signal)).rejects.toMatchObject({
    code: "TOOL_WEB_ADDRESS_DENIED",
  });
});

test("a public page is read as text, but may not redirect into the local network", async () => {
  await requirePublicAddress(new URL("https://8.8.8.8/"));
  await requirePublicAddress(new URL("https://[2606:4700::1111]/"));
  const page =
    '<title>Tides &amp; moons</title><nav>Menu</nav><script>run()</script><h1>High</h1><p>See <a href="/more">more</a>.</p>';
  await using server = createServer(({ url }, response) => {
    if (url === "/")
      response
        .writeHead(200, { "content-type": "text/html", "content-encoding": "gzip" })
        .end(gzipSync(page));
    else response.writeHead(302, { location: url === "/old" ? "/" : "http://169.254.169.254/" }).end();
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const origin = `http://public.localhost:${(server.address() as AddressInfo).port}`;
  const read = (path: string) =>
    readPage(origin + path, new AbortController().signal, async (url) =>
      url.origin === origin
        ? (_host, _options, done) => done(null, [{ address: "127.0.0.1", family: 4 }])
        : requirePublicAddress(url),
    );
  const result = await read("/old");
  expect(result).toMatchObject({
    url: `${origin}/`,
    title: "Tides & moons",
    text: expect.stringContaining(`High\n\nSee more [${origin}/more].`),
  });
  expect(result.text).not.toMatch(/Menu|run/);
  await expect(read("/trap")).rejects.toMatchObject({ code: "TOOL_WEB_ADDRESS_DENIED" });
});
