/*
 * Assembles the workspace host supervisor from the services of the desktop host. One set of
 * options is gathered first and shared by all contexts, including the log sink and the
 * preferences. The initial context works at the storage root itself; the supervisor receives a
 * factory for the others, which have a directory for each actor and workspace. Two subscriptions
 * then pass snapshots on, one to the host's event service and one to the window.
 */
import path from "node:path";
import { isLoopback, present } from "@corvane/client-sdk/validation/values.ts";
import { DesktopWorkspaceHostSupervisor } from "../../main/hostProgram/workspaces/workspaceHostSupervisor.ts";
import { managedHostSnapshot } from "../../main/identity/hostBinding.ts";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { runtimeScopeFromAuthState } from "../../main/runtimeIdentity/scope.ts";
import { DESKTOP_RUNTIME_IDENTITY_CHANGED_CHANNEL } from "../../shared/ipc/channels.ts";
import { applicationEndpoints } from "../configuration/configuration.ts";
import { requesterRuntimeBridge } from "../controlPlaneBridge/start.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { isolatedControlPlaneFetch } from "../network/mainProcessFetch.ts";
import { findProxy } from "../network/proxyScript.ts";
import { readProxySettings } from "../network/systemProxy.ts";
import { sendToLiveWindow } from "../window/sendToLiveWindow.ts";
import { createWorkspaceHostContext, type HostContextOptions } from "./context.ts";
import { resolveDesktopSystemProxyEnvironment } from "./port/proxyEnvironment.ts";
import { resolveDesktopExecutionSigningKeyFile } from "./storage/signingKey.ts";
import { JsonlDesktopHostStructuredLogSink } from "./storage/logSink.ts";
import { JsonDesktopHostPreferencesStore } from "./storage/preferencesStore.ts";
import { webSearchCredentials } from "../modelGateway/webSearchEnvironment.ts";
import { hostProgramResources } from "./tokens.ts";

/** The system's decision for a URL, as a proxy auto-configuration result. */
async function resolveProxy({ environment, shell }: DesktopHost, address: string): Promise<string> {
  const url = new URL(address);
  // A loopback address goes direct without reading the system's proxy settings.
  const proxy =
    !isLoopback(url) &&
    (await findProxy(url, await readProxySettings(environment, shell.application.platform)));
  if (!proxy) return "DIRECT";
  const { protocol, hostname, port } = new URL(proxy);
  return `${protocol.slice(0, -1).toUpperCase()} ${hostname}:${port || (protocol === "https:" ? 443 : 80)}`;
}

interface SupervisionRoots {
  readonly storageRoot: string;
  readonly sharedCliConfigRoot: string;
}

/**
 * Holds what does not depend on who is signed in. The log sink has to be made here and not for
 * each context, because its queue orders only its own writes.
 */
async function contextOptions(
  host: DesktopHost,
  { storageRoot, sharedCliConfigRoot }: SupervisionRoots,
): Promise<HostContextOptions> {
  const { environment, shell } = host;
  const { version, paths, packaged } = shell.application;
  const { apiUrl, appUrl } = host.use(applicationEndpoints);
  return {
    platform: host.platform,
    version,
    userData: paths.userData,
    endpoints: { serverUrl: apiUrl, appUrl },
    session: host.use(desktopAuth).service,
    fetch: runtimeIdentityFetch(host),
    resources: await host.use(hostProgramResources).load(),
    preferences: new JsonDesktopHostPreferencesStore(storageRoot),
    logSink: new JsonlDesktopHostStructuredLogSink(path.join(storageRoot, "host-supervisor.jsonl")),
    port: {
      environment,
      legacyConfigRoot: sharedCliConfigRoot,
      executionSigningKeyFile: resolveDesktopExecutionSigningKeyFile(
        apiUrl,
        environment,
        packaged,
        paths.temporary,
        process.getuid?.(),
      ),
      requesterRuntimeBridge: host.use(requesterRuntimeBridge),
      workspaceWebSearchCredential: host.find(webSearchCredentials),
      async resolveProxyEnvironment(serverUrl) {
        // This precedes every start of a worker, which must inherit the user's own PATH.
        await host.searchPath;
        // The callback reads the proxy settings when a URL is looked up, not when these options
        // are built.
        return resolveDesktopSystemProxyEnvironment(serverUrl, environment, (url) => resolveProxy(host, url));
      },
      // A rejection is turned into its text, so this promise fulfils either way.
      openPath: (file) => shell.opener.openPath(file).then(() => "", String),
    },
  };
}

/** An execution speaks the language of the request that has enqueued it. */
function runtimeIdentityFetch(host: DesktopHost): typeof fetch {
  const send = host.use(isolatedControlPlaneFetch)("runtime-identity");
  return (url, init) => {
    // A new Headers object accepts each form that init.headers may have and leaves the caller's
    // own untouched.
    const headers = new Headers(init?.headers);
    // The languages are asked for on each request. A list of de-DE and en is sent as de-DE,en and
    // replaces a value set by the caller.
    headers.set("Accept-Language", host.shell.application.preferredLanguages().join(","));
    // The headers come after the spread; otherwise those of init would win.
    return send(url, { ...init, headers });
  };
}

/** Builds the workspace host supervisor and connects it to the pages. */
export async function createHostSupervision(
  host: DesktopHost,
  roots: SupervisionRoots,
): Promise<DesktopWorkspaceHostSupervisor> {
  const options = await contextOptions(host, roots);
  // No actor id is passed here, unlike in the factory below.
  const initial = createWorkspaceHostContext(options, roots.storageRoot);
  const createContext = (state: SignedInState) => {
    const scope = runtimeScopeFromAuthState(state);
    // Without a scope there are no ids to build the directory from, so no context is created
    // rather than one that shares the initial root.
    if (!scope) throw new Error("DESKTOP_RUNTIME_IDENTITY_SCOPE_REQUIRED");
    const root = path.join(roots.storageRoot, "workspaces", scope.actorId, scope.workspaceId);
    return createWorkspaceHostContext(options, root, scope.actorId);
  };
  const supervisor = new DesktopWorkspaceHostSupervisor(initial, createContext, () =>
    host.use(desktopAuth).service.status(),
  );

  // Without an event service the snapshot is simply dropped. The message is set after the spread,
  // so it is the one from the supervisor's own snapshot.
  supervisor.subscribe((snapshot) =>
    host.services.desktopHostEvents?.changed(
      present({ ...managedHostSnapshot(snapshot), message: snapshot.message }),
    ),
  );
  supervisor.runtimeIdentity.subscribe((snapshot) => {
    // Once quitting has been requested, identity changes no longer go to the window.
    if (!host.quitRequested)
      sendToLiveWindow(host.mainWindow, DESKTOP_RUNTIME_IDENTITY_CHANGED_CHANNEL, snapshot);
  });
  return supervisor;
}
