/*
 * Runs `generateVideo` against a local HTTP server that follows a script. Each route holds a queue
 * of replies, so a table row fixes both the order of the polls and how many there may be. The
 * first table covers tasks that end in a video, the second those that end in an error code.
 */
import { expect, test } from "vitest";
import { serve } from "../../../../../src/host/testing/httpServer.ts";
import { TEST_VIDEO } from "../../testing/providerServer.ts";
import { generateVideo } from "./videos.ts";

type Reply = object | number | string;

/** Each route gives its replies in turn: JSON, a status, or the target of a redirect. */
async function generate(
  provider: "GOOGLE" | "MINIMAX" | "BYTEDANCE" | "OPENAI",
  routes: Record<string, Reply[]>,
  model = "m",
) {
  const baseUrl = await serve(({ url = "", headers }, response) => {
    // Either form of the key is accepted, since providers differ in the header they use.
    const hasKey = headers["x-goog-api-key"] === "key" || headers.authorization === "Bearer key";
    // A request without the key gets 401. An unknown route, or one whose replies are used up, gets
    // 404, so one poll too many fails the test.
    const reply = hasKey ? (routes[url]?.shift() ?? 404) : 401;
    // Answered whatever the reply is, so redirects and results can point here without an entry in
    // `routes`.
    if (url === "/clip") response.end(TEST_VIDEO);
    else if (typeof reply === "string") response.writeHead(302, { location: reply }).end();
    else if (typeof reply === "number") response.writeHead(reply).end();
    else response.end(JSON.stringify(reply));
  });
  const upstream = { provider, baseUrl, apiKey: "key", model };
  return generateVideo(upstream, { kind: "VIDEO", prompt: "Waves" }, new AbortController().signal);
}

/**
 * The start of a task takes one reply, and the arguments are what its polls receive in turn.
 */
const task = (...replies: Reply[]) => ({
  "/contents/generations/tasks": [{ id: "t" }],
  "/contents/generations/tasks/t": replies,
});
const finished = (address: string) => ({ status: "succeeded", content: { video_url: address } });

// The model name selects the protocol where a provider has two: "veo" and "MiniMax-H3" against the
// default "m". The third row finishes at once with inline data and has no route to poll. The last
// row starts with a 503, which must be survived. Its three polls wait 100, 200 and 400 ms.
test.each<Parameters<typeof generate>>([
  [
    "GOOGLE",
    {
      "/models/veo:predictLongRunning": [{ name: "operations/1" }],
      "/operations/1": [
        {},
        {
          done: true,
          response: { generateVideoResponse: { generatedSamples: [{ video: { uri: "/file" } }] } },
        },
      ],
      "/file": ["/clip"],
    },
    "veo",
  ],
  [
    "GOOGLE",
    {
      "/interactions": [{ id: "i", status: "in_progress" }],
      "/interactions/i": [
        { id: "i", status: "in_progress" },
        { id: "i", status: "completed", output_video: { type: "video", uri: "/file" } },
      ],
      "/file": ["/clip"],
    },
  ],
  [
    "GOOGLE",
    { "/interactions": [{ status: "completed", output_video: { data: TEST_VIDEO.toString("base64") } }] },
  ],
  [
    "MINIMAX",
    {
      "/v2/video_generation": [{ task_id: "7" }],
      "/v2/query/video_generation/7": [
        { task: { status: "running" } },
        { task: { status: "succeeded", content: { url: "/clip" } } },
      ],
    },
    "MiniMax-H3",
  ],
  [
    "MINIMAX",
    {
      "/video_generation": [{ task_id: "7" }],
      "/query/video_generation?task_id=7": [{ status: "Processing" }, { status: "Success", file_id: 8 }],
      "/files/retrieve?file_id=8": [{ file: { download_url: "/clip" } }],
    },
  ],
  ["BYTEDANCE", task(503, { status: "running" }, finished("/clip"))],
])("a video task at %s is polled until its result can be fetched", async (provider, routes, model) => {
  expect(await generate(provider, routes, model)).toEqual({ content: TEST_VIDEO, mediaType: "video/mp4" });
});

// The last two rows fail after the task has succeeded: one address is plain HTTP on another
// origin, refused before a request is made, and the other returns JSON, which has no video
// signature.
test.each<[string, ...Parameters<typeof generate>]>([
  ["MEDIA_GENERATION_REJECTED", "OPENAI", { "/videos": [{ id: "v" }], "/videos/v": [{ status: "failed" }] }],
  ["MEDIA_GENERATION_REJECTED", "GOOGLE", { "/interactions": [{ status: "failed" }] }],
  ["BALANCE_EMPTY", "MINIMAX", { "/video_generation": [{ base_resp: { status_code: 1008 } }] }],
  ["UNEXPECTED_RESPONSE", "BYTEDANCE", task(finished("http://127.0.0.1:1/clip"))],
  ["UNEXPECTED_RESPONSE", "BYTEDANCE", { ...task(finished("/page")), "/page": [{ no: "video" }] }],
])("a video task fails with %s", async (code, provider, routes) => {
  // A string given to `toThrow` needs to be only part of the message, so the codes may be
  // shortened.
  await expect(generate(provider, routes)).rejects.toThrow(code);
});
