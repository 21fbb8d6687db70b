/*
 * Lists the models of custom connections from a local server that records each request's path and
 * `x-api-key` header. The rows vary the profile and the path of the base address, which together
 * decide the protocol.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { ModelCompatibilityProfile } from "@corvane/client-sdk/modelProviders/chatProviders.ts";
import { expect, onTestFinished, test } from "vitest";
import { listProviderModels } from "./modelList.ts";

// The last row expects no `x-api-key`, because a compatible list sends the key as a bearer token.
test.each<[ModelCompatibilityProfile, string, string, string | undefined]>([
  ["ANTHROPIC", "", "/v1/models?limit=1000", "key"],
  ["ANTHROPIC", "/v1", "/v1/models?limit=1000", "key"],
  ["AUTO", "/anthropic", "/anthropic/v1/models?limit=1000", "key"],
  ["AUTO", "/v1", "/v1/models", undefined],
])("a custom connection of the kind %s to “%s” lists its models at %s", async (profile, path, url, key) => {
  const asked: unknown[] = [];
  const server = createServer((request, response) => {
    asked.push([request.url, request.headers["x-api-key"]]);
    response.setHeader("Content-Type", "application/json").end('{"data":[{"id":"m"}],"has_more":false}');
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void server.close());
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`;
  const upstream = { provider: "CUSTOM", baseUrl, apiKey: "key", model: "", profile } as const;
  expect(await listProviderModels(upstream, AbortSignal.timeout(5000), "CHAT")).toMatchObject([
    { name: "m" },
  ]);
  // One record also proves that `has_more: false` ended the paging.
  expect(asked).toEqual([[url, key]]);
});
