import { createHash } from "node:crypto";
import path from "node:path";
import {
  createControlPlaneClient,
  type ControlPlaneClient,
} from "@corvane/client-sdk/controlPlane/client.ts";
import { withDesktopKey } from "@corvane/client-sdk/controlPlane/desktopKey.ts";
import { createDesktopAuthService, type DesktopAuthService } from "../../main/identity/auth/authService.ts";
import { createLoopbackDevelopmentCodeReader } from "../../main/identity/auth/login/developmentCodes.ts";
import type { ChangeSink } from "../../main/identity/ports.ts";
import { lazy, type Lazy } from "../../shared/async/lazy.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import { DESKTOP_AUTH_STATE_CHANGED_CHANNEL } from "../../shared/ipc/channels.ts";
import { desktopTelemetryConfiguration, recordDesktopError } from "../diagnostics/log.ts";
import { applicationEndpoints } from "../configuration/configuration.ts";
import { serviceToken, type DesktopHost, type StartStep } from "../lifecycle/host.ts";
import type { OwnerLedger } from "../ownerData/ledger.ts";
import { announceIdentity } from "../requests/identityFollowers.ts";
import { sendToLiveWindow } from "../window/sendToLiveWindow.ts";
import { DesktopFingerprintStore } from "./fingerprint.ts";
import { LocalDesktopRememberedLoginStore } from "./rememberedLogin.ts";
import { createDesktopAuthSessionStore, identityDirectory } from "./sessionStore.ts";

/** The dependencies of every service that calls the control plane as the signed-in user. */
export interface ShellAuthRuntime {
  readonly service: DesktopAuthService;
  readonly accessTokens: { load(): Promise<string> };
  readonly baseUrl: string;
  readonly client: ControlPlaneClient;
  /** A separate client that sends requests on behalf of the workspace. */
  readonly workspaceClient: (workspaceId: string) => ControlPlaneClient;
  /** Kept by the realtime connection, which notices first when a network swallows everything. */
  readonly network: { isSilent: boolean };
}

export const desktopAuth = serviceToken<ShellAuthRuntime>("IPC_CAPABILITY_UNAVAILABLE");
export const ownerLedger = serviceToken<Lazy<OwnerLedger>>("IPC_CAPABILITY_UNAVAILABLE");

/** Each control plane has its own remembered login. */
function rememberedLoginFile(baseUrl: string): string {
  const origin = createHash("sha256").update(new URL(baseUrl).origin).digest("hex");
  return `remembered-login-${origin}.json`;
}

/** Touches neither files nor network by itself. */
export function createShellAuthRuntime(host: DesktopHost): ShellAuthRuntime {
  const { application, secrets } = host.shell;
  const { userData } = application.paths;
  const baseUrl = host.use(applicationEndpoints).apiUrl;
  const inIdentityDirectory = (name: string) => path.join(identityDirectory(userData), name);
  const network = { isSilent: false };
  const options = {
    baseUrl,
    isSilent: () => network.isSilent,
    allowInsecureHttp: host.environment.CORVANE_ALLOW_INSECURE_HTTP === "true",
    surface: "desktop",
    languages: () => application.preferredLanguages(),
    telemetry: desktopTelemetryConfiguration(),
  };
  // Looked up with each call: another step replaces it for the whole process.
  const plainFetch: typeof fetch = (...request) => globalThis.fetch(...request);
  // `npm start` tells the key of the control plane that it runs.
  const { CORVANE_DEV_DESKTOP_KEY: desktopKey } = host.environment;
  const fetchImpl = desktopKey ? withDesktopKey(desktopKey, plainFetch) : plainFetch;
  const client = createControlPlaneClient({ ...options, fetch: fetchImpl });
  /** A client has hundreds of methods, and services ask for theirs with every call. */
  const workspaceClients = new Map<string, ControlPlaneClient>();
  const fingerprint = new DesktopFingerprintStore(inIdentityDirectory("fingerprint"));
  const ledger = lazy(async () => {
    const { OwnerLedger: Ledger } = await import("../ownerData/ledger.ts");
    return new Ledger(path.join(userData, "local-owners.json"), baseUrl);
  });
  host.provide(ownerLedger, ledger);
  const service = createDesktopAuthService({
    client,
    sessions: createDesktopAuthSessionStore(userData),
    fingerprint: () => fingerprint.load(),
    now: Date.now,
    readDevelopmentCode: createLoopbackDevelopmentCodeReader(baseUrl, host.identity, fetchImpl),
    baseUrl,
    fetchImpl,
    async deleted(identity) {
      try {
        await (await ledger.load()).markDeleted(identity);
      } catch (failure) {
        recordDesktopError("DESKTOP_OWNER_LEDGER_WRITE_FAILED", failure);
      }
    },
    passwordClientVersion: application.version,
    rememberedLogin: new LocalDesktopRememberedLoginStore(
      inIdentityDirectory(rememberedLoginFile(baseUrl)),
      secrets,
    ),
  });
  return {
    service,
    accessTokens: { load: () => service.loadAccessToken() },
    baseUrl,
    client,
    network,
    workspaceClient(workspaceId) {
      const known =
        workspaceClients.get(workspaceId) ?? createControlPlaneClient({ ...options, workspaceId });
      workspaceClients.set(workspaceId, known);
      return known;
    },
  };
}

/** For a state change that no request returns; its follow-up work is not awaited. */
const identityEvents = (host: DesktopHost): ChangeSink<DesktopAuthState> => ({
  changed(state) {
    announceIdentity(host.identityFollowers, state, () =>
      sendToLiveWindow(host.mainWindow, DESKTOP_AUTH_STATE_CHANGED_CHANNEL, state),
    );
  },
});

export const authRuntime: StartStep = {
  name: "signed-in session",
  run(host) {
    const runtime = createShellAuthRuntime(host);
    host.provide(desktopAuth, runtime);
    host.services.identity = runtime.service;
    host.services.identityEvents = identityEvents(host);
  },
};
