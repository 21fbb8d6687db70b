/*
 * Replaces the global `fetch` with layers around the original: the innermost picks the route, the
 * next mirrors to the developer tools if diagnostics are given, and the outermost renews a refused
 * token. The returned function builds the same chain per channel, without the mirror and with
 * connections of its own. The start step supplies the proxy settings and the token renewal from
 * the host.
 */
import { readFile } from "node:fs/promises";
import { createDevelopmentLoopbackCertificateVerifier } from "../../main/shell/loopbackCertificate.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import { serviceToken, type StartStep } from "../lifecycle/host.ts";
import { diagnosticsPage } from "./diagnostics/start.ts";
import { createRenewingFetch, type RenewToken } from "./renewingFetch.ts";
import { createProxiedFetch, verifyLoopbackCertificates, type Fetch } from "./proxiedFetch.ts";
import type { ProxySettings } from "@corvane/web/proxyRules.ts";
import { installResponseHeaderGuard } from "./responseHeaderGuard.ts";
import { readProxySettings } from "./systemProxy.ts";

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
 * From here on every HTTP request of the host follows the system's proxy. Nothing of the network client
 * is loaded before the first request.
 */
export function installShellMainProcessFetch(
  readSettings: () => Promise<ProxySettings>,
  diagnostics?: NetworkDiagnostics,
  renewToken: RenewToken = async () => undefined,
): IsolatedControlPlaneFetch {
  installResponseHeaderGuard((failure) =>
    recordDesktopError("DESKTOP_RESPONSE_HEADERS_INVALID", new Error(JSON.stringify(failure))),
  );
  // Taken before the global is replaced, so that the isolated channels build on the original and
  // not on the wrapped one.
  const send = globalThis.fetch;
  const usual = createProxiedFetch(send, readSettings);
  // The mirror sits inside the renewing layer, so it sees what that layer actually sends.
  globalThis.fetch = createRenewingFetch(diagnostics?.wrap(usual) ?? usual, renewToken);
  const channels = new Map<string, Fetch>();
  return function createShellIsolatedControlPlaneFetch(channel) {
    // The first use of a channel name creates its fetch, and later uses get the same one with its
    // connections.
    const isolated =
      channels.get(channel) ?? createRenewingFetch(createProxiedFetch(send, readSettings, true), renewToken);
    channels.set(channel, isolated);
    return isolated;
  };
}

export const installShellDevelopmentLoopbackCertificate = (pem: string): void =>
  verifyLoopbackCertificates(createDevelopmentLoopbackCertificateVerifier(pem, true));

export const network: StartStep = {
  name: "network",
  async run(host) {
    const { environment, identity, shell } = host;
    const { packaged, platform } = shell.application;
    // Diagnostics are looked up once, here, so their step must run before this one. The sign-in
    // service is looked up at each renewal and may come later; until then a renewal yields no
    // token.
    const createFetch = installShellMainProcessFetch(
      () => readProxySettings(environment, platform),
      host.find(diagnosticsPage)?.diagnostics,
      async (...refused) => host.find(desktopAuth)?.service.renewAccessToken(...refused),
    );
    host.provide(isolatedControlPlaneFetch, createFetch);
    host.preloads.push(() => import("./dispatchers.ts"));
    const certificateFile = environment.NODE_EXTRA_CA_CERTS;
    // All three conditions must hold, so a packaged application never adds this trust, even with
    // the variable set.
    if (certificateFile && !packaged && identity.variant === "development") {
      installShellDevelopmentLoopbackCertificate(await readFile(certificateFile, "utf8"));
    }
  },
};
