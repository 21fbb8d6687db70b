/*
 * Plays both the model and the host in scripted conversations that generate media. One test counts
 * how many jobs start and how many questions are asked, the other checks that a started job
 * survives failing calls. The capability goes to initialize first, then a session is opened and
 * prompted.
 */
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { expect, test } from "vitest";
import { permit, startConversation } from "../../testing/conversation.ts";
import { temporaryFolder } from "../../testing/runtime.ts";

const image = (name: string) => ({ tool: "generate_image", input: { prompt: "A cat", path: name } });
const video = { tool: "generate_video", input: { prompt: "Waves", path: "waves.mp4" } };

test.each([
  { approval: "on-request", asked: 2 },
  { approval: "never", asked: 0 },
])("with $approval, only a few pictures are paid for without a click", async ({ approval, asked }) => {
  const made = path.join(await temporaryFolder(), "made.bin");
  await writeFile(made, "");
  // Five images and a video in one answer. With "on-request" four images go unasked, so the fifth
  // and the video are the two questions, and both are rejected. With "never" those two fail
  // without a question, so four jobs start either way.
  const calls = [...["1", "2", "3", "4", "5"].map((name) => image(`${name}.png`)), video];
  const { runtime, cwd, settings } = await startConversation([calls, "Done.", image("next.png"), "Done."], {
    answer: (method) =>
      method === "session/request_permission"
        ? { outcome: { outcome: "selected", optionId: "reject_once" } }
        : { id: "job", status: "SUCCEEDED", mediaType: "image/png", path: made },
  });
  const mediaTools = { version: 1 };
  await runtime.call("initialize", { clientCapabilities: { _meta: { corvane: { mediaTools } } } });
  const session = await runtime.open(cwd, settings);
  // Permission requests carry no operation, so leaving out the action compares undefined with
  // undefined and counts them.
  const count = (method: string, action?: string) =>
    runtime.requests.filter(
      (request) => request.method === method && valueAt(request.params, "operation", "action") === action,
    ).length;
  await runtime.prompt(session, "Draw cats", { approval });
  expect([count("corvane/session/generate_media", "start"), count("session/request_permission")]).toEqual([
    4,
    asked,
  ]);
  // The allowance starts over with a new prompt, so this image starts without a click.
  await runtime.prompt(session, "One more", { approval });
  expect(count("corvane/session/generate_media", "start")).toBe(5);
});

test("a video that is paid for outlives a connection that breaks while it is made", async () => {
  const made = path.join(await temporaryFolder(), "made.bin");
  await writeFile(made, "film");
  // Goes 2, 1, 0: the first two calls after the start fail, the third gets through.
  let broken = 2;
  const { runtime, cwd, settings } = await startConversation([video, "Done."], {
    answer(method, params) {
      if (method === "session/request_permission") return permit("allow_once")(method);
      const action = valueAt(params, "operation", "action");
      if (action !== "start" && broken-- > 0) throw new Error("MEDIA_GENERATION_FAILED");
      return { id: "job", status: action === "start" ? "RUNNING" : "SUCCEEDED", path: made };
    },
  });
  const mediaTools = { version: 1 };
  await runtime.call("initialize", { clientCapabilities: { _meta: { corvane: { mediaTools } } } });
  await runtime.prompt(await runtime.open(cwd, settings), "Film waves");
  expect(await readFile(path.join(cwd, "waves.mp4"), "utf8")).toBe("film");
});
