/*
 * Builds a Gemini request from one user message with a recording, a video and a picture, and
 * checks that each becomes inline data with its media type, in the same order.
 */
import { parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { expect, test } from "vitest";
import { ChatRequest } from "../../chatRequest.ts";
import { gemini } from "./gemini.ts";

test("recordings, videos and pictures are sent with their types", () => {
  const content = [
    { type: "input_audio", input_audio: { data: "AAAA", format: "mp3" } },
    { type: "video_url", video_url: { url: "data:video/mp4;base64,BBBB" } },
    { type: "image_url", image_url: { url: "data:image/png;base64,CCCC" } },
  ];
  const chat = new ChatRequest(
    Buffer.from(JSON.stringify({ model: "gemini-4", messages: [{ role: "user", content }] })),
  );
  const upstream = {
    provider: "GOOGLE",
    baseUrl: "https://example.com/v1beta",
    apiKey: "key",
    model: "gemini-4",
  } as const;
  // An empty set is enough for the adjustments, since `request` only asks `has`. The body is JSON
  // text, so it is parsed before the parts are compared.
  const { body } = gemini.request(upstream, chat, new Set());
  expect(valueAt(parseJson(String(body)), "contents", 0, "parts")).toEqual([
    { inlineData: { mimeType: "audio/mp3", data: "AAAA" } },
    { inlineData: { mimeType: "video/mp4", data: "BBBB" } },
    { inlineData: { mimeType: "image/png", data: "CCCC" } },
  ]);
});
