/*
 * Wires the realtime hub to the host's identity, network, proxy settings and main window. Messages
 * go from the hub through the interceptors to the page, and connection states go to the log, the
 * shared network state and the online listeners. The interceptor and listener collections are read
 * at each message or state, so entries added to them later take part too.
 */
import { isNetworkSilent, isRealtimeAccessLost } from "@corvane/client-sdk/realtime/realtimeFailure.ts";
import { createEventStreamProxy } from "../../main/realtime/eventStreamProxy.ts";
import { DesktopRealtimeHubService } from "../../main/realtime/hubService.ts";
import { desktopRealtimeWebSocketUrl } from "../../main/realtime/validation.ts";
import { applicationEndpoints } from "../configuration/configuration.ts";
import { recordDesktopRealtimeFailure } from "../diagnostics/log.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { isolatedControlPlaneFetch } from "../network/mainProcessFetch.ts";
import { createProxyRouter } from "../network/proxiedFetch.ts";
import { readProxySettings } from "../network/systemProxy.ts";
import { sendToLiveWindow } from "../window/sendToLiveWindow.ts";
import { JsonDesktopRealtimeCursorStore } from "./cursorStore.ts";
import { joinRealtimeEvents } from "./joinedEvents.ts";
import { createHostWebSocketFactory } from "./socketRelay.ts";
import type { HostRealtime } from "./start.ts";

export function createRealtimeHub(
  host: DesktopHost,
  { interceptors, onlineListeners }: Omit<HostRealtime, "hub">,
  cursors: string,
): DesktopRealtimeHubService {
  const { client, service: identity, baseUrl, network } = host.use(desktopAuth);
  const { platform } = host.shell.application;
  const streamFetch = host.use(isolatedControlPlaneFetch)("realtime");
  /** An outage repeats its state with every retry, and one record of it is enough. */
  const lastRecorded = new Map<string, string>();
  const sendToPage = joinRealtimeEvents((channel, payload) =>
    sendToLiveWindow(host.mainWindow, channel, payload),
  );

  return new DesktopRealtimeHubService({
    client,
    identity,
    baseUrl,
    cursorStore: new JsonDesktopRealtimeCursorStore(cursors),
    streams: { stream: createEventStreamProxy(client, identity, baseUrl, streamFetch) },
    webSocketFactory: createHostWebSocketFactory(
      desktopRealtimeWebSocketUrl(baseUrl),
      host.use(applicationEndpoints).appUrl,
      createProxyRouter(() => readProxySettings(host.environment, platform), true),
    ),
    // The first interceptor that claims a message ends the search: later ones don't see it, and
    // neither does the page.
    publish(message) {
      if (!interceptors.some((claims) => claims(message))) sendToPage(message);
    },
    onConnectionState(workspaceId, state) {
      // This is set before the listeners run, so they already find the new value.
      network.isSilent = isNetworkSilent(state);
      // Two degraded states with the same reason make one record. Degraded, online and degraded
      // again make three, because the map keeps only the last state of each workspace.
      const key = `${state.kind}:${state.reason}`;
      if (lastRecorded.get(workspaceId) !== key) {
        void recordDesktopRealtimeFailure(workspaceId, state);
        // The page reads the identity when it gets this state, and must not be given the cached one.
        if (isRealtimeAccessLost(state)) identity.invalidateStatusCache();
      }
      lastRecorded.set(workspaceId, key);
      // Repeated states get here as well, so listeners may be called again without a change in
      // between and must bear that.
      if (state.kind !== "online" && state.kind !== "fallback") return;
      for (const listener of onlineListeners) listener(workspaceId);
    },
    onEventDropped(workspaceId, diagnostic) {
      const { transport } = diagnostic;
      // Dropped events bypass `lastRecorded`: each one is recorded, and none changes which
      // connection state counts as the last.
      void recordDesktopRealtimeFailure(workspaceId, { kind: "degraded", transport, attempt: 0, diagnostic });
    },
  });
}
