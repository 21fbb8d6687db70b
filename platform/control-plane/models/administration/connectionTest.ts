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
import { completeChat } from "../upstream/forwardChat.ts";
import { jsonRequest, ProviderFailure, requestJson, unexpectedResponse } from "../upstream/http.ts";
import { probeVisualModel } from "../upstream/visual/images.ts";
import { listProviderModels } from "../upstream/modelList.ts";
import { openRecognizer } from "../upstream/speech/recognizer.ts";

const PROVIDER_TIMEOUT_MS = 30_000;
const SAMPLE_RATE = 16_000;

export const withProviderTimeout = (signal: AbortSignal) =>
  AbortSignal.any([signal, AbortSignal.timeout(PROVIDER_TIMEOUT_MS)]);

interface Probe {
  readonly plane: ControlPlane;
  readonly configuration: Configuration;
  readonly connection: Connection;
  readonly upstream: Upstream;
  readonly signal: AbortSignal;
}

async function expectList({ upstream, signal }: Probe, url: URL, body: object): Promise<void> {
  const response = await requestJson(
    jsonRequest(upstream, url, { model: upstream.model || undefined, ...body }),
    signal,
  );
  if (!Array.isArray(valueAt(response, "data") ?? valueAt(response, "results"))) unexpectedResponse();
}

const routeOf = ({ configuration }: Probe, key: string, usual: string) =>
  `/${(configuration.settings[key] || usual).replace(/^\/+/, "")}`;

function chat({ upstream, signal }: Probe): Promise<unknown> {
  if (upstream.model === "") return listProviderModels(upstream, signal);
  return completeChat(upstream, "Reply with OK.", signal, {
    [upstream.provider === "OPENAI" ? "max_completion_tokens" : "max_tokens"]: 256,
  });
}

/** The cheapest request of each capability that proves address, key and model. */
const probes: Readonly<Record<ModelCapability, (probe: Probe) => Promise<unknown>>> = {
  CHAT: chat,
  DECISION: chat,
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
    await expectList(probe, new URL("/v1/moderations", FIXED_BASE_URLS.OPENAI), { input: "test" });
  },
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
    return result(false, providerStatus === undefined ? message : `${message}: HTTP ${providerStatus}`);
  }
}
