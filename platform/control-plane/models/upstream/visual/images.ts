/*
 * Builds a provider-specific image request, sends it and turns the answer into checked image
 * bytes. Request and response reader are made together as a pair, so each provider's field names
 * stay in one branch. The reader may give base64 or an address; only the caller decodes or
 * downloads it and then checks the signature. The probe reuses the request half of the pair for a
 * cheap test of the key, and the check for errors in the body also serves the video protocols.
 */
import type { ImageGenerationRequest } from "@corvane/client-sdk/controlPlane/operations/media.ts";
import type { VisualKind } from "@corvane/client-sdk/modelProviders/visualModels.ts";
import { isString, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { nativeHeaders, nativeUrl, type Upstream } from "../endpoints.ts";
import {
  jsonRequest,
  ProviderFailure,
  requestJson,
  statusFailure,
  unexpectedResponse,
  type ProviderRequest,
} from "../http.ts";
import { listProviderModels } from "../modelList.ts";
import { downloadResult, generatedMedia, generationFailed } from "./content.ts";

const SIZES = { "1:1": "1024x1024", "3:2": "1536x1024", "2:3": "1024x1536" } as const;
/**
 * Width and height apart, because this provider takes two numbers: "3:2" gives 1216 by 832, not
 * the 1536 by 1024 used above.
 */
const STABILITY_SIZES = { "1:1": [1024, 1024], "3:2": [1216, 832], "2:3": [832, 1216] } as const;

/**
 * Translates codes in the body to HTTP statuses, so that `statusFailure` can treat them like real
 * ones: 1002 becomes 429. A code without an entry becomes 400.
 */
const MINIMAX_STATUSES: Readonly<Record<number, number>> = {
  1000: 502,
  1001: 504,
  1002: 429,
  1004: 401,
  1008: 402,
  2049: 401,
};

/** MiniMax responds with 200 to everything, and has the real status in the body. */
export function requireMiniMaxSuccess(response: unknown): unknown {
  // A body without `base_resp` counts as 0, thus success, which lets the probe run this on other
  // providers' responses too. A code that is not numeric becomes NaN and fails as 400.
  const code = Number(valueAt(response, "base_resp", "status_code") ?? 0);
  if (code !== 0) throw statusFailure(MINIMAX_STATUSES[code] ?? 400, "{}");
  return response;
}

/** The request, and where its response has the image as base64 or as a URL. */
function generation(
  upstream: Upstream,
  { prompt, aspectRatio }: ImageGenerationRequest,
): [ProviderRequest, (response: unknown) => unknown] {
  const { provider, model } = upstream;
  // Only builds the request. Sending is left to the caller, so the probe can take the request
  // without its reader.
  const post = (route: string, body: object) =>
    jsonRequest(upstream, nativeUrl(upstream, route), body, nativeHeaders(upstream));
  if (provider === "GOOGLE") {
    const generationConfig = {
      responseModalities: ["TEXT", "IMAGE"],
      ...(aspectRatio && { imageConfig: { aspectRatio } }),
    };
    return [
      post(`/models/${encodeURIComponent(model)}:generateContent`, {
        contents: [{ parts: [{ text: prompt }] }],
        generationConfig,
      }),
      (response) => {
        // A body with neither field is malformed. One with only `promptFeedback` goes on, finds no
        // image and ends as a rejected generation.
        if (!valueAt(response, "candidates") && !valueAt(response, "promptFeedback")) unexpectedResponse();
        // `flat()` turns the wrapped list into its parts, and a missing list into `[undefined]`,
        // so the steps below have an array either way.
        const image = [valueAt(response, "candidates", 0, "content", "parts")]
          .flat()
          // Models that think send their sketches too.
          .filter((part) => valueAt(part, "thought") !== true)
          .map((part) => valueAt(part, "inlineData", "data"))
          .find(isString);
        return image ?? generationFailed();
      },
    ];
  }
  // The status in the body is checked before the count. A missing `failed_count` becomes NaN,
  // which is not above 0, so it is no failure.
  if (provider === "MINIMAX") {
    return [
      post("/image_generation", { model, prompt, aspect_ratio: aspectRatio, response_format: "base64" }),
      (response) =>
        Number(valueAt(requireMiniMaxSuccess(response), "metadata", "failed_count")) > 0
          ? generationFailed()
          : valueAt(response, "data", "image_base64", 0),
    ];
  }
  if (provider === "STABILITY") {
    // Without an aspect ratio the image is square, 1024 by 1024.
    const [width, height] = STABILITY_SIZES[aspectRatio ?? "1:1"];
    return [
      post(`/generation/${encodeURIComponent(model)}/text-to-image`, {
        text_prompts: [{ text: prompt }],
        width,
        height,
      }),
      // A filtered image still arrives, blurred.
      (response) =>
        (valueAt(response, "artifacts", 0, "finishReason") ?? "SUCCESS") === "SUCCESS"
          ? valueAt(response, "artifacts", 0, "base64")
          : generationFailed(),
    ];
  }
  // The remaining providers share this form. Base64 is preferred, and the address is read only
  // when there is none.
  return [
    post("/images/generations", { model, prompt, size: aspectRatio && SIZES[aspectRatio] }),
    (response) => valueAt(response, "data", 0, "b64_json") ?? valueAt(response, "data", 0, "url"),
  ];
}

export async function generateImage(upstream: Upstream, input: ImageGenerationRequest, signal: AbortSignal) {
  const [request, imageOf] = generation(upstream, input);
  const image = imageOf(await requestJson(request, signal));
  if (!isString(image)) return unexpectedResponse();
  // Base64 has no colon, so encoded data can't be taken for an address. The download gets the
  // request's URL but no headers, so the key isn't sent along, even to the provider's own origin.
  const content = /^https?:/.test(image)
    ? await downloadResult(image, { url: request.url }, signal)
    : Buffer.from(image, "base64");
  return generatedMedia(content, "image");
}

/** Checks key and model without paying for an image or a video. */
export async function probeVisualModel(
  upstream: Upstream,
  kind: VisualKind,
  signal: AbortSignal,
): Promise<void> {
  const { provider, model } = upstream;
  const get = (route: string) =>
    requestJson({ url: nativeUrl(upstream, route), headers: nativeHeaders(upstream) }, signal);
  if (provider === "GOOGLE") return get(`/models/${encodeURIComponent(model)}`).then(() => undefined);
  if (provider === "MINIMAX" || provider === "BYTEDANCE") {
    // They list no such models. A request for nothing is rejected only after the key has been accepted.
    const response =
      kind === "IMAGE"
        ? requestJson(generation(upstream, { prompt: "" })[0], signal)
        : get(provider === "MINIMAX" ? "/query/video_generation?task_id=0" : "/contents/generations/tasks");
    // Being rejected for the content of the request is the expected outcome and passes. Other
    // failures, such as 1004 mapped to 401, go through this check first and are thrown on unless
    // they carry that same code.
    await response.then(requireMiniMaxSuccess).catch((failure: ProviderFailure) => {
      if (failure.message !== "MODEL_PROVIDER_REQUEST_REJECTED") throw failure;
    });
    return;
  }
  const models =
    provider === "STABILITY"
      ? [await get("/engines/list")].flat().map((engine) => valueAt(engine, "id"))
      : (await listProviderModels(upstream, signal)).map(({ name }) => name);
  // An empty model name skips this check, so the successful listing above is then the whole probe.
  if (model !== "" && !models.includes(model))
    throw new ProviderFailure("MODEL_PROVIDER_MODEL_NOT_AVAILABLE");
}
