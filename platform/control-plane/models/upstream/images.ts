/*
 * Generates an image from a prompt and returns its bytes with their media type, or probes a
 * provider without generating one. `generation` chooses route and body by provider and pairs the
 * request with a function that finds the image in that provider's response. `generateImage` sends
 * the request, then decodes the base64 or fetches the address it was given. The media type comes
 * from the first bytes, not from anything the provider says about them.
 */
import type { MediaGenerationRequest } from "@corvane/client-sdk/controlPlane/operations/media.ts";
import { isString, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { authorization, nativeUrl, type Upstream } from "./endpoints.ts";
import {
  jsonRequest,
  ProviderFailure,
  requestBytes,
  requestJson,
  statusFailure,
  unexpectedResponse,
  type ProviderRequest,
} from "./http.ts";
import { listProviderModels } from "./modelList.ts";

const SIZES = { "1:1": "1024x1024", "3:2": "1536x1024", "2:3": "1024x1536" } as const;
/**
 * These only come near the ratio: 1216 / 832 is about 1.46, not 1.5.
 */
const STABILITY_SIZES = { "1:1": [1024, 1024], "3:2": [1216, 832], "2:3": [832, 1216] } as const;

/**
 * Tested against latin1 text, in which each byte is one character. WebP has four bytes of length
 * between its two words, and the `s` flag lets them include a line break.
 */
const SIGNATURES = [
  ["image/png", /^\x89PNG/],
  ["image/jpeg", /^\xff\xd8\xff/],
  ["image/webp", /^RIFF.{4}WEBP/s],
] as const;

const googleKey = ({ apiKey }: Upstream) => ({ "x-goog-api-key": apiKey });

/** The request, and where its response has the image as base64 or as a URL. */
function generation(
  upstream: Upstream,
  { prompt, aspectRatio }: MediaGenerationRequest,
): [ProviderRequest, (response: unknown) => unknown] {
  const { provider, model } = upstream;
  // Without `headers`, the default of `jsonRequest` applies and the key goes as a bearer token.
  const post = (route: string, body: object, headers?: Record<string, string>) =>
    jsonRequest(upstream, nativeUrl(upstream, route), body, headers);
  if (provider === "GOOGLE") {
    const generationConfig = {
      responseModalities: ["TEXT", "IMAGE"],
      ...(aspectRatio && { imageConfig: { aspectRatio } }),
    };
    // Text parts may come before the image, so the first part with string data wins. With no such
    // part the result is undefined, which `generateImage` rejects.
    return [
      post(
        `/models/${encodeURIComponent(model)}:generateContent`,
        { contents: [{ parts: [{ text: prompt }] }], generationConfig },
        googleKey(upstream),
      ),
      (response) =>
        [valueAt(response, "candidates", 0, "content", "parts")]
          .flat()
          .map((part) => valueAt(part, "inlineData", "data"))
          .find(isString),
    ];
  }
  // Without an aspect ratio the field is undefined, and `JSON.stringify` leaves it out.
  if (provider === "MINIMAX") {
    return [
      post("/image_generation", { model, prompt, aspect_ratio: aspectRatio, response_format: "base64" }),
      (response) => valueAt(response, "data", "image_base64", 0),
    ];
  }
  if (provider === "STABILITY") {
    // Width and height are sent in every case; a missing ratio gives 1024 by 1024.
    const [width, height] = STABILITY_SIZES[aspectRatio ?? "1:1"];
    return [
      post(`/generation/${encodeURIComponent(model)}/text-to-image`, {
        text_prompts: [{ text: prompt }],
        width,
        height,
      }),
      (response) => valueAt(response, "artifacts", 0, "base64"),
    ];
  }
  return [
    post("/images/generations", { model, prompt, size: aspectRatio && SIZES[aspectRatio] }),
    (response) => valueAt(response, "data", 0, "b64_json") ?? valueAt(response, "data", 0, "url"),
  ];
}

export async function generateImage(upstream: Upstream, input: MediaGenerationRequest, signal: AbortSignal) {
  const [request, imageOf] = generation(upstream, input);
  const image = imageOf(await requestJson(request, signal));
  if (!isString(image)) return unexpectedResponse();
  // Base64 has no colon, so encoded data can't be mistaken for an address.
  const url = /^https?:/.test(image) ? URL.parse(image) : null;
  if (url && url.protocol !== "https:" && url.origin !== request.url.origin) unexpectedResponse();
  // The download carries no headers of the provider's request, so the key doesn't go to the
  // address in the response.
  const content = url ? await requestBytes({ url }, signal) : Buffer.from(image, "base64");
  // Twelve bytes are enough for the longest signature, WebP: 4 + 4 + 4.
  const head = content.toString("latin1", 0, 12);
  return {
    content,
    mediaType: SIGNATURES.find(([, signature]) => signature.test(head))?.[0] ?? unexpectedResponse(),
  };
}

/** Checks key and model without paying for an image. */
export async function probeImageProvider(upstream: Upstream, signal: AbortSignal): Promise<void> {
  const { provider, model } = upstream;
  const get = (route: string, headers = authorization(upstream)) =>
    requestJson({ url: nativeUrl(upstream, route), headers }, signal);
  // Asking for the model's own entry tests key and model in one call.
  if (provider === "GOOGLE")
    return get(`/models/${encodeURIComponent(model)}`, googleKey(upstream)).then(() => undefined);
  if (provider === "MINIMAX" || provider === "BYTEDANCE") {
    // They list no image models; a request without a prompt fails only after the key has been accepted.
    const [request] = generation(upstream, { prompt: "" });
    // A rejected request is the expected outcome and leaves `response` undefined, so the check of
    // codes below finds nothing. Other failures, such as a refused key, go on to the caller.
    const response = await requestJson(request, signal).catch((failure: ProviderFailure) => {
      if (failure.message !== "MODEL_PROVIDER_REQUEST_REJECTED") throw failure;
    });
    // Either code in the body of a successful response is reported just like a status of 401.
    if ([1004, 2049].includes(Number(valueAt(response, "base_resp", "status_code"))))
      throw statusFailure(401);
    return;
  }
  const models =
    provider === "STABILITY"
      ? [await get("/engines/list")].flat().map((engine) => valueAt(engine, "id"))
      : await listProviderModels(upstream, signal);
  if (model !== "" && !models.includes(model))
    throw new ProviderFailure("MODEL_PROVIDER_MODEL_NOT_AVAILABLE");
}
