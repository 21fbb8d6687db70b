/*
 * Checks whether a connection works by sending a small real request for its capability.
 * `testConnection` builds the upstream, picks the probe by capability and turns the outcome into a
 * result with a message and a time. Probes signal trouble by throwing: a `ProviderFailure` becomes
 * an unavailable result, and other errors pass through to the caller.
 */
import type { ModelProviderTestResult } from "@corvane/client-sdk/controlPlane/operations/modelProviders.ts";
import { FIXED_BASE_URLS, type ModelCapability } from "@corvane/client-sdk/modelProviders/catalog.ts";
import {
  parseWebSearchResults,
  webSearchRequest,
} from "@corvane/client-sdk/modelProviders/webSearchProtocols.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { ControlPlane } from "../../module.ts";
import type { Configuration, Connection } from "../configurations.ts";
import { generatedKind } from "../modelTraits.ts";
import { upstreamOf } from "../offerings.ts";
import { currentSpeechEndpoint, speechUpstreamOf } from "../speechOfferings.ts";
import { compatibleUrl, nativeUrl, type Upstream } from "../upstream/endpoints.ts";
import { answerChat, requireAnswer } from "../upstream/forwardChat.ts";
import { jsonRequest, ProviderFailure, requestJson, unexpectedResponse } from "../upstream/http.ts";
import { probeVisualModel } from "../upstream/visual/images.ts";
import { listProviderModels } from "../upstream/modelList.ts";
import { openRecognizer } from "../upstream/speech/recognizer.ts";

import { listServingModels, withProviderTimeout } from "./modelSync.ts";

/**
 * Samples per second. The speech probe also uses the number as a byte count: at two bytes a
 * sample, 16,000 bytes are 8,000 samples, or half a second.
 */
const SAMPLE_RATE = 16_000;

interface Probe {
  readonly plane: ControlPlane;
  readonly configuration: Configuration;
  readonly connection: Connection;
  readonly upstream: Upstream;
  readonly signal: AbortSignal;
}

async function expectList({ upstream, signal }: Probe, url: URL, body: object): Promise<void> {
  // An empty model name becomes undefined, which JSON leaves out, so the provider sees no `model`
  // field instead of a blank one.
  const response = await requestJson(
    jsonRequest(upstream, url, { model: upstream.model || undefined, ...body }),
    signal,
  );
  // Either field name is accepted. Only the shape is checked, so an empty list passes too.
  if (!Array.isArray(valueAt(response, "data") ?? valueAt(response, "results"))) unexpectedResponse();
}

/**
 * An empty setting falls back to the usual route. Leading slashes are reduced to one, so
 * `v2/rerank` and `//v2/rerank` both give `/v2/rerank`.
 */
const routeOf = ({ configuration }: Probe, key: string, usual: string) =>
  `/${(configuration.settings[key] || usual).replace(/^\/+/, "")}`;

const TEST_TOOL = {
  type: "function",
  function: {
    name: "read_file",
    description: "Reads a file.",
    parameters: { type: "object", properties: { path: { type: "string" } }, required: ["path"] },
  },
};

const ask = async (upstream: Upstream, signal: AbortSignal, options: object) =>
  requireAnswer(await answerChat(upstream, "Reply with OK.", signal, options));

/** Sends what an agent sends: providers refuse streams or tools of models that answer a plain question. */
async function chat({ configuration, upstream: given, signal }: Probe): Promise<unknown> {
  // A connection without a chosen model is tested with the first one that the provider lists.
  const model = given.model || (await listServingModels(given, configuration.capability, signal))[0]?.name;
  if (model === undefined) throw new ProviderFailure("MODEL_PROVIDER_MODEL_REQUIRED");
  const upstream = { ...given, model };
  try {
    return await ask(upstream, signal, { stream: true, tools: [TEST_TOOL] });
  } catch (failure) {
    // Only a rejected request can be due to the tools. Other failures would say nothing about
    // them, so they are passed on as they are.
    if (!(failure instanceof ProviderFailure) || failure.message !== "MODEL_PROVIDER_REQUEST_REJECTED")
      throw failure;
    // The same question without tools tells the two causes apart. If it fails as well, that
    // failure leaves the function and the line below isn't reached.
    await ask(upstream, signal, { stream: true });
    throw new ProviderFailure("MODEL_PROVIDER_TOOLS_UNSUPPORTED");
  }
}

async function decision({ upstream, signal }: Probe): Promise<unknown> {
  // Without a model there is nothing to ask, so listing the models has to do as the test of
  // address and key.
  return upstream.model === "" ? listProviderModels(upstream, signal) : ask(upstream, signal, {});
}

/** The cheapest request of each capability that proves address, key and model. */
const probes: Readonly<Record<ModelCapability, (probe: Probe) => Promise<unknown>>> = {
  CHAT: chat,
  DECISION: decision,
  EMBEDDING: (probe) =>
    expectList(probe, compatibleUrl(probe.upstream, routeOf(probe, "embeddingPath", "embeddings")), {
      input: ["test"],
    }),
  RERANK: (probe) =>
    expectList(probe, nativeUrl(probe.upstream, routeOf(probe, "rerankPath", "rerank")), {
      query: "test",
      documents: ["test", "other"],
    }),
  async MODERATION(probe) {
    if (probe.upstream.provider !== "OPENAI") throw new ProviderFailure("MODEL_PROVIDER_UNSUPPORTED");
    // The address is fixed because a moderation connection may be saved without one.
    await expectList(probe, new URL("/v1/moderations", FIXED_BASE_URLS.OPENAI), { input: "test" });
  },
  // All models are probed at the same time, and one failure fails the whole test. An empty list
  // still sends one probe, with an empty model name, as `Promise.all` would otherwise succeed
  // without a request.
  VISUAL: ({ configuration, connection: { models }, upstream, signal }) =>
    Promise.all(
      (models.length > 0 ? models : [""]).map((model) =>
        probeVisualModel({ ...upstream, model }, generatedKind(configuration, model), signal),
      ),
    ),
  async WEB_SEARCH({
    connection: { searchProtocol: protocol = "TAVILY", baseUrl, modelId },
    upstream,
    signal,
  }) {
    const request = webSearchRequest(
      { protocol, baseUrl, modelId, credential: upstream.apiKey },
      "weather",
      1,
    );
    return parseWebSearchResults(protocol, await requestJson(request, signal)) ?? unexpectedResponse();
  },
  async SPEECH({ plane, configuration, connection, signal }) {
    // The upstream that `testConnection` prepared isn't used here, because speech modes have
    // addresses of their own in the settings.
    const upstream = speechUpstreamOf(plane, {
      configuration,
      connection,
      model: connection.modelId,
      ...currentSpeechEndpoint(configuration),
    });
    const recognizer = await openRecognizer(upstream, SAMPLE_RATE, signal);
    // Half a second of silence.
    recognizer.write(Buffer.alloc(SAMPLE_RATE));
    return recognizer.finish();
  },
};

export async function testConnection(
  plane: ControlPlane,
  configuration: Configuration,
  connection: Connection,
  signal: AbortSignal,
): Promise<ModelProviderTestResult> {
  const result = (available: boolean, message: string) => ({
    available,
    message,
    testedAt: new Date(plane.now()).toISOString(),
  });
  try {
    // This stands inside the `try` so that a `ProviderFailure` thrown while the upstream is built
    // is also reported as a result.
    const upstream = upstreamOf(plane, { configuration, connection, model: connection.modelId });
    await probes[configuration.capability]({
      plane,
      configuration,
      connection,
      upstream,
      signal: withProviderTimeout(signal),
    });
    return result(true, "OK");
  } catch (failure) {
    if (!(failure instanceof ProviderFailure)) throw failure;
    const { message, providerStatus } = failure;
    // The status is added only if the provider answered with one: a failure `X` with status 429
    // reads `X: HTTP 429`.
    return result(false, providerStatus === undefined ? message : `${message}: HTTP ${providerStatus}`);
  }
}
