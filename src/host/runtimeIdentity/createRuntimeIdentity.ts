import { hostname } from "node:os";
import path from "node:path";
import type { RuntimeToolCapability } from "@corvane/client-sdk/runtimeIdentity/metadata.ts";
import { hasControlCharacter } from "@corvane/client-sdk/validation/values.ts";
import {
  RuntimeIdentityClient,
  type RuntimeIdentityClientOptions,
} from "../../main/runtimeIdentity/client.ts";
import { runtimeCapabilityAttestation } from "../../main/runtimeIdentity/digests.ts";
import type { AccessTokenSource } from "../../main/runtimeIdentity/ports.ts";
import { DesktopRuntimeIdentitySupervisor } from "../../main/runtimeIdentity/supervisor/supervisor.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { RuntimeIdentitySecureStore } from "./identityStore.ts";
import { ApplicationRuntimeMachineIdentityStore } from "./machineKeys.ts";
import { runtimeIdentityPlatform } from "./platform.ts";

/** The protocol's maximum: the limits of agents and tenant bound concurrency, not the desktop. */
export const DESKTOP_REQUESTER_RUNTIME_TOTAL_SLOTS = 1024;

export interface ShellRuntimeIdentityOptions {
  readonly userData: string;
  readonly baseUrl: string;
  readonly accessTokens: AccessTokenSource;
  /** The isolated control-plane channel "runtime-identity". */
  readonly fetch?: RuntimeIdentityClientOptions["fetch"];
  /** As in `process.platform`. */
  readonly platform: string;
  readonly runnerVersion: string;
  readonly agenticRuntimeVersion?: string;
  readonly agenticRuntimePath: string;
  readonly agenticModels?: readonly string[];
  readonly displayName?: string;
  readonly binaryHashes?: Readonly<Record<string, string>>;
  readonly capabilityAttestation?: string;
  readonly totalSlots?: number;
  /** A function is called for every proof and heartbeat. */
  readonly availableSlots?: number | (() => number);
  /** Whether the packaged script runtime was found and verified. */
  readonly requesterV2RuntimeAvailable?: boolean;
}

function openStores(root: string, platform: string) {
  const registrations = new RuntimeIdentitySecureStore(root, platform, (diagnostic) =>
    recordDesktopError("RUNTIME_IDENTITY_STORAGE_DIAGNOSTIC", new Error(JSON.stringify(diagnostic))),
  );
  const keys = new ApplicationRuntimeMachineIdentityStore(
    path.join(root, "application-machine-keys"),
    registrations,
  );
  return { registrations, keys };
}

/** All contexts share one pair of stores, so that an installation id or a key is created only once. */
const storesByRoot = new Map<string, ReturnType<typeof openStores>>();

function displayNameOf(name: string): string {
  const printable = Array.from(name, (character) => (hasControlCharacter(character) ? " " : character));
  return printable.join("").trim().slice(0, 120) || "Corvane Desktop";
}

/** Builds the runtime identity of one execution-host context. It starts nothing. */
export function createShellRuntimeIdentity(
  options: ShellRuntimeIdentityOptions,
): DesktopRuntimeIdentitySupervisor {
  const {
    runnerVersion,
    agenticRuntimeVersion = "",
    totalSlots = DESKTOP_REQUESTER_RUNTIME_TOTAL_SLOTS,
  } = options;
  const { availableSlots = totalSlots } = options;
  const platform = runtimeIdentityPlatform(options.platform);
  const root = path.join(options.userData, "runtime-identity-v2");
  const stores = storesByRoot.get(root) ?? openStores(root, platform);
  storesByRoot.set(root, stores);
  const tools: RuntimeToolCapability[] = [
    {
      protocolFamily: "CV_AGENT",
      health: "HEALTHY",
      executablePath: options.agenticRuntimePath,
      version: agenticRuntimeVersion || runnerVersion,
      models: [...new Set(options.agenticModels)].toSorted(),
    },
  ];
  const metadata = {
    displayName: displayNameOf(options.displayName ?? hostname()),
    runnerVersion,
    agenticRuntimeVersion,
    binaryHashes: { ...options.binaryHashes },
    capabilityAttestation: options.capabilityAttestation ?? runtimeCapabilityAttestation(tools),
    totalSlots,
    tools,
  };
  return new DesktopRuntimeIdentitySupervisor(
    new RuntimeIdentityClient(options.baseUrl, options.accessTokens, { fetch: options.fetch }),
    stores.keys,
    stores.registrations,
    () => ({
      ...metadata,
      availableSlots: typeof availableSlots === "function" ? availableSlots() : availableSlots,
    }),
    {
      platform,
      v2RuntimeFailureCode: options.requesterV2RuntimeAvailable
        ? undefined
        : "DESKTOP_V2_AGENTIC_NODE_UNVERIFIED",
    },
  );
}
