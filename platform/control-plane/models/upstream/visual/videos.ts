/*
 * Starts a video task at a provider, polls it and returns the checked video. The provider, and
 * sometimes the model name, selects a protocol, which posts the task once and hands back a poll
 * function that closes over the task's route. The loop at the end knows nothing of protocols:
 * undefined means wait longer, a buffer is the video itself, and anything else is an address to
 * download. Errors while polling, downloading or checking meet in one place, which decides whether
 * to try again.
 */
import { setTimeout as delay } from "node:timers/promises";
import type { VideoGenerationRequest } from "@corvane/client-sdk/controlPlane/operations/media.ts";
import type { ModelProviderId } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { isPassingModelFailure } from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import { isOneOf, isString, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { nativeHeaders, nativeUrl, type Upstream } from "../endpoints.ts";
import { jsonRequest, ProviderFailure, requestJson, unexpectedResponse } from "../http.ts";
import { downloadResult, generatedMedia, generationFailed } from "./content.ts";
import { requireMiniMaxSuccess } from "./images.ts";

/**
 * The wait doubles from here: 100, 200, 400 and so on to 6400 ms, then 10,000 ms from there on, as
 * 12,800 would exceed the maximum.
 */
const FIRST_POLL_MS = 100;
const MAX_POLL_MS = 10_000;
/**
 * Five failures are tolerated, and the sixth without a clean poll in between ends the wait.
 */
const MAX_POLL_FAILURES = 5;

/**
 * What a protocol may use: requests with headers and abort signal already bound.
 */
interface VideoApi {
  readonly model: string;
  readonly url: (route: string) => URL;
  readonly get: (route: string) => Promise<unknown>;
  readonly post: (route: string, body: object) => Promise<unknown>;
}

/** Starts a task, and returns what polls it: the video or its address, or undefined while there is none yet. */
type VideoProtocol = (api: VideoApi, request: VideoGenerationRequest) => Promise<() => Promise<unknown>>;

/**
 * Identifiers arrive as strings or numbers. Encoding keeps one within its path segment or query
 * value: "a/b" becomes "a%2Fb".
 */
const identifier = (value: unknown) =>
  isString(value) || typeof value === "number" ? encodeURIComponent(value) : unexpectedResponse();

/** OpenAI's protocol, which custom servers speak too. */
const openAiVideos: VideoProtocol = async ({ model, url, get, post }, { prompt, aspectRatio, seconds }) => {
  // "9:16" is upright and any other given ratio is landscape. Without a ratio the size stays
  // undefined.
  const size = aspectRatio && (aspectRatio === "9:16" ? "720x1280" : "1280x720");
  const started = await post("/videos", { model, prompt, size, seconds: seconds?.toString() });
  const route = `/videos/${identifier(valueAt(started, "id"))}`;
  return async () => {
    const status = valueAt(await get(route), "status");
    // Gives the address instead of the bytes. It is on the provider's own origin, so the download
    // carries the key.
    if (status === "completed") return url(`${route}/content`).href;
    // A status outside these two, even an unknown one, ends the task as failed.
    return isOneOf(status, ["queued", "in_progress"]) ? undefined : generationFailed();
  };
};

/** Google's earlier protocol, which its Veo models keep. */
const veo: VideoProtocol = async ({ model, get, post }, { prompt, aspectRatio, seconds }) => {
  const started = await post(`/models/${encodeURIComponent(model)}:predictLongRunning`, {
    instances: [{ prompt }],
    parameters: { aspectRatio, durationSeconds: seconds },
  });
  const name = valueAt(started, "name");
  // The name is itself a path, so its parts are encoded one by one to keep the slashes:
  // "operations/1" becomes "/operations/1".
  const route = `/${isString(name) ? name.split("/").map(identifier).join("/") : unexpectedResponse()}`;
  return async () => {
    const operation = await get(route);
    if (valueAt(operation, "done") !== true) return undefined;
    const samples = valueAt(operation, "response", "generateVideoResponse", "generatedSamples");
    // A finished operation without a sample counts as rejected, not as still running.
    return valueAt(samples, 0, "video", "uri") ?? generationFailed();
  };
};

/** MiniMax's earlier protocol, which models before H3 keep. */
const hailuo: VideoProtocol = async ({ model, get, post }, { prompt, seconds }) => {
  const started = requireMiniMaxSuccess(
    await post("/video_generation", { model, prompt, duration: seconds }),
  );
  const route = `/query/video_generation?task_id=${identifier(valueAt(started, "task_id"))}`;
  return async () => {
    const task = requireMiniMaxSuccess(await get(route));
    // `generationFailed` throws, so nothing below runs for a failed task. Any status other than
    // these two means that the task is still running.
    if (valueAt(task, "status") === "Fail") generationFailed();
    if (valueAt(task, "status") !== "Success") return undefined;
    // A finished task names only a file, whose address takes a second request. If that fails in
    // passing, the next poll repeats both.
    const file = await get(`/files/retrieve?file_id=${identifier(valueAt(task, "file_id"))}`);
    return valueAt(file, "file", "download_url") ?? unexpectedResponse();
  };
};

/**
 * Providers without an entry here use `openAiVideos`.
 */
const PROTOCOLS: Partial<Record<ModelProviderId, VideoProtocol>> = {
  async GOOGLE(api, request) {
    const { model, get, post } = api;
    if (model.startsWith("veo")) return veo(api, request);
    const { prompt, aspectRatio, seconds } = request;
    let interaction = await post("/interactions", {
      model,
      input: prompt,
      response_format: {
        type: "video",
        aspect_ratio: aspectRatio,
        duration: seconds && `${seconds}s`,
        delivery: "uri",
      },
    });
    // Reads the variable anew at each call, so it reflects the latest response.
    const isRunning = () => isOneOf(valueAt(interaction, "status"), ["queued", "in_progress"]);
    // The identifier is required only while the task runs. An interaction that is finished at once
    // may lack it, and its empty route is never requested.
    const route = isRunning() ? `/interactions/${identifier(valueAt(interaction, "id"))}` : "";
    return async () => {
      // The first check avoids a request when the start already brought the result, and the second
      // judges the new response. If the request throws, the old running state remains and the next
      // poll asks again.
      if (isRunning()) interaction = await get(route);
      if (isRunning()) return undefined;
      const video = valueAt(interaction, "output_video");
      const data = valueAt(video, "data");
      return isString(data) ? Buffer.from(data, "base64") : (valueAt(video, "uri") ?? generationFailed());
    };
  },

  async MINIMAX(api, request) {
    const { model, get, post } = api;
    // "MiniMax-H3" matches in any case, while a name without a digit after the H takes the earlier
    // protocol.
    if (!/^MiniMax-H\d/i.test(model)) return hailuo(api, request);
    const { prompt, aspectRatio, seconds } = request;
    const started = requireMiniMaxSuccess(
      // Its configured address ends in the earlier version.
      await post("/../v2/video_generation", {
        model,
        content: [{ type: "text", text: prompt }],
        duration: seconds,
        ratio: aspectRatio,
        resolution: "768P",
      }),
    );
    const route = `/../v2/query/video_generation/${identifier(valueAt(started, "task_id"))}`;
    return async () => {
      const task = valueAt(requireMiniMaxSuccess(await get(route)), "task");
      // These three states are final. Others except "succeeded" keep the loop waiting.
      if (isOneOf(valueAt(task, "status"), ["failed", "cancelled", "expired"])) generationFailed();
      return valueAt(task, "status") === "succeeded"
        ? (valueAt(task, "content", "url") ?? unexpectedResponse())
        : undefined;
    };
  },

  async BYTEDANCE({ model, get, post }, { prompt, aspectRatio, seconds }) {
    const body = { model, content: [{ type: "text", text: prompt }], ratio: aspectRatio, duration: seconds };
    const started = await post("/contents/generations/tasks", body);
    const route = `/contents/generations/tasks/${identifier(valueAt(started, "id"))}`;
    return async () => {
      const task = await get(route);
      if (isOneOf(valueAt(task, "status"), ["queued", "running"])) return undefined;
      // A task that is neither waiting nor running has ended, so a missing address means that it
      // failed.
      return valueAt(task, "content", "video_url") ?? generationFailed();
    };
  },
};

/**
 * Errors of other kinds, such as an abort, are not retried.
 */
const isTransient = (failure: unknown) =>
  failure instanceof ProviderFailure && isPassingModelFailure(failure.message);

export async function generateVideo(
  upstream: Upstream,
  request: VideoGenerationRequest,
  signal: AbortSignal,
) {
  const headers = nativeHeaders(upstream);
  const url = (route: string) => nativeUrl(upstream, route);
  const api: VideoApi = {
    model: upstream.model,
    url,
    get: (route) => requestJson({ url: url(route), headers }, signal),
    post: (route, body) => requestJson(jsonRequest(upstream, url(route), body, headers), signal),
  };
  // Outside the `try` below, so a failed start is thrown at once. Repeating it could start a
  // second task.
  const poll = await (PROTOCOLS[upstream.provider] ?? openAiVideos)(api, request);
  let failures = 0;
  for (let wait = FIRST_POLL_MS; ; wait = Math.min(wait * 2, MAX_POLL_MS)) {
    // Rejects on abort, and as it stands before the `try`, this ends the loop directly.
    await delay(wait, undefined, { signal });
    try {
      const result = await poll();
      if (result !== undefined) {
        // `url("")` is the base for relative addresses and decides whether the headers are sent.
        const content = Buffer.isBuffer(result)
          ? result
          : await downloadResult(result, { url: url(""), headers }, signal);
        return generatedMedia(content, "video");
      }
      // Reached only when a poll says "not yet". A download that keeps failing therefore adds up,
      // although the polls before it succeed.
      failures = 0;
    } catch (failure) {
      // The video is paid for by now, so a hiccup must not lose it.
      failures += 1;
      if (!isTransient(failure) || failures > MAX_POLL_FAILURES) throw failure;
    }
  }
}
