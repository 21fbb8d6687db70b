import { createHash } from "node:crypto";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { serviceToken, type StartStep } from "../lifecycle/host.ts";
import { addressOf, createProxiedFetch, type Fetch } from "./proxiedFetch.ts";
import type { ProxySettings } from "./proxyRules.ts";
import { readProxySettings } from "./systemProxy.ts";

/** Node refuses a response with a malformed header; support learns which server sent it, and nothing of its content. */
function recordMalformedHeaders(failure: unknown, { origin, pathname }: URL): void {
  const cause = failureField(failure, "cause");
  const reason = failureField(cause, "message");
  if (failureField(cause, "name") !== "HTTPParserError" || !/header/i.test(String(reason))) return;
  const pathHash = createHash("sha256").update(pathname).digest("hex");
  const report = JSON.stringify({ origin, pathHash, reason });
  recordDesktopError("DESKTOP_RESPONSE_HEADERS_INVALID", new Error(report));
}

/** Mirrors what the host sends to where developers look. */
export interface NetworkDiagnostics {
  wrap(send: Fetch): Fetch;
}

/** Gives requests to the control plane that may take long connections of their own; one kind shares them. */
export type IsolatedControlPlaneFetch = (channel: string) => Fetch;

export const isolatedControlPlaneFetch = serviceToken<IsolatedControlPlaneFetch>(
  "DESKTOP_NETWORK_UNAVAILABLE",
);

/**
 * From here on all that the host asks over HTTP follows the system's proxy. Nothing of the network client
 * is loaded before the first request.
 */
export function installShellMainProcessFetch(
  readSettings: () => Promise<ProxySettings>,
  diagnostics?: NetworkDiagnostics,
): IsolatedControlPlaneFetch {
  const send = globalThis.fetch;
  const guarded = (proxied: Fetch): Fetch => {
    return async (input, init) => {
      try {
        return await proxied(input, init);
      } catch (failure) {
        const address = addressOf(input);
        if (address) recordMalformedHeaders(failure, address);
        throw failure;
      }
    };
  };
  const usual = guarded(createProxiedFetch(send, readSettings));
  globalThis.fetch = diagnostics?.wrap(usual) ?? usual;
  const channels = new Map<string, Fetch>();
  return function createShellIsolatedControlPlaneFetch(channel) {
    const isolated = channels.get(channel) ?? guarded(createProxiedFetch(send, readSettings, true));
    channels.set(channel, isolated);
    return isolated;
  };
}

export const network: StartStep = {
  name: "network",
  run(host) {
    const { environment, shell } = host;
    const createFetch = installShellMainProcessFetch(() =>
      readProxySettings(environment, shell.application.platform),
    );
    host.provide(isolatedControlPlaneFetch, createFetch);
  },
};
