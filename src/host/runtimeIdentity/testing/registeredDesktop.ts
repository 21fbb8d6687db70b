/*
 * Builds a desktop's runtime identity for tests out of the real client, key store and supervisor,
 * with fixture metadata and a fixture signed-in state. Time comes from the control plane that the
 * caller passes in, and one `reconcile` has finished before the parts are returned. Passing a
 * returned `root` to a second call starts another desktop on the same files.
 */
import { onTestFinished } from "vitest";
import type { RuntimeIdentityScope } from "../../../main/runtimeIdentity/scope.ts";
import type { SignedInState } from "../../../shared/identity/authState.ts";
import { testSignedInState, testWorkspace } from "../../../shared/testing/authState.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { RuntimeIdentityClient } from "../../../main/runtimeIdentity/client.ts";
import { runtimeCapabilityAttestation } from "../../../main/runtimeIdentity/digests.ts";
import type { SupervisorOptions } from "../../../main/runtimeIdentity/supervisor/options.ts";
import { DesktopRuntimeIdentitySupervisor } from "../../../main/runtimeIdentity/supervisor/supervisor.ts";
import { RuntimeIdentitySecureStore } from "../identityStore.ts";
import { ApplicationRuntimeMachineIdentityStore } from "../machineKeys.ts";

export const signedInTo = ({ tenantId, workspaceId, actorId }: RuntimeIdentityScope): SignedInState => ({
  ...testSignedInState([workspaceId]),
  actorId,
  workspaces: [testWorkspace(workspaceId, { tenantId })],
});

const tools = [
  { protocolFamily: "CV_AGENT", health: "HEALTHY", executablePath: "/opt/agent", models: [] },
] as const;

/**
 * The attestation is computed from the same `tools` array that is reported beside it, so a change
 * to the tools keeps the two in step.
 */
export const testMetadata = {
  displayName: "Test desktop",
  runnerVersion: "1.0.0",
  binaryHashes: {},
  capabilityAttestation: runtimeCapabilityAttestation(tools),
  totalSlots: 4,
  availableSlots: 4,
  tools,
};

interface DesktopOptions extends Partial<SupervisorOptions> {
  /** The identity files of an earlier desktop, to restart it. */
  readonly root?: string;
  readonly fetch?: (url: string, init: RequestInit) => Promise<Response>;
}

/** A real runtime identity on the control plane's clock. `identity.withOriginAssertion` signs for services. */
export async function registerTestDesktop(
  plane: { baseUrl(): string; now(): number },
  scope: RuntimeIdentityScope & { readonly accessToken: string },
  { root: given, fetch, ...options }: DesktopOptions = {},
) {
  const root = given ?? (await temporaryFolder());
  const store = new RuntimeIdentitySecureStore(root, "macos");
  const keys = new ApplicationRuntimeMachineIdentityStore(`${root}/keys`, store);
  const client = new RuntimeIdentityClient(
    plane.baseUrl(),
    { load: async () => scope.accessToken },
    { fetch },
  );
  // A timer left pending would fire after its test has ended, so each one made by the default
  // `schedule` is kept here for clearing.
  const timers = new Set<NodeJS.Timeout>();
  onTestFinished(() => timers.forEach((timer) => clearTimeout(timer)));
  // `options` is spread last and can replace the platform, clock or scheduler. Timers from a
  // caller's own scheduler are not in `timers`, so the caller has to clear them.
  const identity = new DesktopRuntimeIdentitySupervisor(client, keys, store, () => testMetadata, {
    platform: "macos",
    now: () => plane.now(),
    // Delays run in real time, even though `now` reads the plane's clock.
    schedule: (callback, delayMs) => {
      const timer = setTimeout(callback, delayMs);
      timers.add(timer);
      return timer;
    },
    ...options,
  });
  const state = signedInTo(scope);
  await identity.reconcile(state);
  return { identity, state, root, store, keys, client };
}
