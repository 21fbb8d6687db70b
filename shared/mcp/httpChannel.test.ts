import { expect, test } from "vitest";
import { httpChannel } from "./httpChannel.ts";

const ANSWER = `{"jsonrpc":"2.0","id":1,"result":{"structuredContent":{"order":6222021234567890123,"price":0.1}}}`;

test.each([
  ["application/json", ANSWER],
  // As a server may write them, in pieces that end anywhere.
  ["text/event-stream", `: hello\r\nid: 12345678901234567890\r\nevent: message\r\ndata: ${ANSWER}\r\n\r\n`],
])("long numbers keep their digits in %s", async (type, text) => {
  const body = () =>
    new ReadableStream<Uint8Array>({
      start(stream) {
        for (const part of text.match(/[^]{1,50}/g) ?? []) stream.enqueue(new TextEncoder().encode(part));
        stream.close();
      },
    });
  const server = { name: "shop", type: "http", url: "https://shop.example/mcp", headers: [] } as const;
  const channel = httpChannel(
    server,
    async () => new Response(body(), { headers: { "content-type": type } }),
  );
  const heard = Promise.withResolvers<unknown>();
  await channel.open({ message: heard.resolve, admits: () => true, ended: heard.reject });
  await channel.send({ jsonrpc: "2.0", id: 1, method: "tools/call", params: {} });
  const order = "6222021234567890123";
  expect(await heard.promise).toMatchObject({ result: { structuredContent: { order, price: 0.1 } } });
  await channel.close();
});
