import { randomBytes } from "node:crypto";
import type { ModelAccess } from "@corvane/client-sdk/agentRuntime/modelSettings.ts";
import { bindWorkbenchAccess } from "../../main/identity/ownerAccess.ts";
import type {
  WorkspaceModelRequest,
  WorkspaceModelResolver,
} from "../../main/modelProviders/gatewayResolver.ts";
import { currentWorkbenchUsageSource } from "../../main/workbench/usageSource.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { openLoopbackServer } from "../network/loopbackServer.ts";
import type { Fetch } from "../network/proxiedFetch.ts";
import { relayModelRequest, type ModelRoute } from "./relay.ts";

export interface ModelGatewayRequest extends WorkspaceModelRequest {
  /** For which part of the product the model works; that of the caller when left out. */
  readonly usageSource?: string | undefined;
  /** For which worker, when it isn't the session's own agent. */
  readonly usageContext?: object | undefined;
}

export interface WorkspaceModelGatewayLease extends ModelAccess {
  close(): Promise<void>;
}

/** Header values are plain characters, while a worker's name is whatever people have written. */
const plainJson = (value: object) =>
  JSON.stringify(value).replace(
    /[^\x20-\x7e]/g,
    (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );

/**
 * Gives agents their models without the member's login or the workspace's keys: each model that a session
 * uses has a small server of its own, which forwards its requests to the control plane in the member's name.
 */
export class WorkspaceModelGatewayBroker {
  readonly #resolver: WorkspaceModelResolver;
  readonly #fetch: Fetch;
  readonly #report: typeof recordDesktopError;
  readonly #ruledWorkspaces = new Set<string>();

  constructor(
    resolver: WorkspaceModelResolver,
    // Looked up with each call: start-up replaces it for the whole process.
    fetchImpl: Fetch = (...request) => globalThis.fetch(...request),
    report = recordDesktopError,
  ) {
    this.#resolver = resolver;
    this.#fetch = fetchImpl;
    this.#report = report;
  }

  /** By the latest answer of a model. */
  hasStepRules(workspaceId: string): boolean {
    return this.#ruledWorkspaces.has(workspaceId);
  }

  async open(request: ModelGatewayRequest): Promise<WorkspaceModelGatewayLease> {
    const { usageSource = currentWorkbenchUsageSource(), usageContext } = request;
    const resolution = await this.#resolver.resolve(request);
    const apiKey = randomBytes(32).toString("base64url");
    const route: ModelRoute = {
      apiKey,
      selection: request,
      resolution,
      resolver: this.#resolver,
      usage: {
        "X-Corvane-Usage-Source": usageSource,
        ...(usageContext && { "X-Corvane-Usage-Context": plainJson(usageContext) }),
      },
      noteStepRules: (hasRules) => {
        if (hasRules) this.#ruledWorkspaces.add(request.workspaceId);
        else this.#ruledWorkspaces.delete(request.workspaceId);
      },
      fetch: this.#fetch,
      report: this.#report,
    };
    // Requests arrive on the agent's connection, and run as the user who opened the session.
    const relay = bindWorkbenchAccess(relayModelRequest);
    const server = await openLoopbackServer(
      (...exchange) => void relay(route, ...exchange),
      "WORKBENCH_MODEL_GATEWAY_START_FAILED",
    );
    return {
      baseUrl: server.baseUrl,
      apiKey,
      vision: resolution.vision,
      streamIdleTimeoutMs: resolution.streamIdleTimeoutMs,
      contextWindowTokens: resolution.contextWindowTokens ?? 128_000,
      autoCompact: resolution.autoCompact ?? true,
      autoCompactThresholdPercent: resolution.autoCompactThresholdPercent ?? 80,
      reasoningEffort: resolution.reasoningEffort,
      compatibilityProfile: resolution.compatibilityProfile ?? "CONSERVATIVE",
      close: () => server.close(),
    };
  }
}
