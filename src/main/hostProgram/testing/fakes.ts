/*
 * Builds a real supervisor and manager on top of an in-memory host and identity, so tests exercise
 * the actual control flow without a daemon or network. Tests steer it through the returned port
 * and server objects and then read the host state, the recorded calls or the parsed log. Each
 * context has its own state, so several can stand for several workspaces side by side.
 */
import type { ExecutionLocationRollout } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { onTestFinished, vi } from "vitest";
import type { DesktopAuthState } from "../../../shared/identity/authState.ts";
import type { DesktopRuntimeIdentitySnapshot } from "../../../shared/runtimeIdentity/snapshot.ts";
import type { LentRegistration } from "../../runtimeIdentity/supervisor/supervisor.ts";
import {
  START_ABANDONED,
  type DesktopHostPort,
  type HostRegistration,
  type RequesterRuntimeRegistration,
} from "../hostPort.ts";
import type { HostIdentityPort } from "../identityPort.ts";
import { DesktopHostManager } from "../manager/hostManager.ts";
import {
  requesterRuntimeIdentity,
  signedInBinding,
  type DesktopHostSnapshot,
  type HostBinding,
} from "../snapshot.ts";
import { DesktopHostSupervisor } from "../supervisor/hostSupervisor.ts";
import type { DesktopHostSupervisorOptions } from "../supervisor/options.ts";

/**
 * Needs a running test or a beforeEach hook, because the real clock is restored through that
 * test's finish handler.
 */
export function useFakeClock(): void {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
}

/** A host in memory, which records what is done to it. */
export class FakePort implements DesktopHostPort {
  host: DesktopHostSnapshot = { state: "stopped", cliState: "ready" };
  readonly calls: string[] = [];

  async inspect() {
    return this.host;
  }
  async register({ actorId, workspaceId }: HostRegistration) {
    this.#apply("register", { binding: { actorId, workspaceId } });
  }
  async start() {
    this.#apply("start", { state: "running" });
  }
  async bindRequesterRuntime(binding: HostBinding) {
    this.#apply("bind", { binding });
  }
  /** Set, a worker never becomes ready. */
  hangs = false;
  /**
   * The pending start of a hanging worker, kept so that it can be rejected from outside.
   */
  #starting: PromiseWithResolvers<void> | undefined;
  async startRequesterRuntime(registration: RequesterRuntimeRegistration) {
    // The promise stays open and nothing is applied, so a hanging start changes no state and does
    // not appear in the calls.
    if (this.hangs) return (this.#starting = Promise.withResolvers<void>()).promise;
    this.#apply("startWorker", {
      state: "running",
      requesterRuntime: requesterRuntimeIdentity(registration),
    });
  }
  abandonStart() {
    // Has no effect when no start is pending or the last one has already been settled.
    this.#starting?.reject(new Error(START_ABANDONED));
  }
  async stop() {
    // Keeps the binding, unlike disconnect, which also removes it.
    this.#apply("stop", { state: "stopped", requesterRuntime: undefined });
  }
  async disconnect() {
    this.#apply("disconnect", { state: "stopped", requesterRuntime: undefined, binding: undefined });
  }
  async logs() {
    return "";
  }
  change(changes: Partial<DesktopHostSnapshot>) {
    // Replaces the object instead of changing it, so a snapshot that a test or the manager took
    // earlier keeps its values.
    this.host = { ...this.host, ...changes };
  }
  #apply(call: string, changes: Partial<DesktopHostSnapshot>) {
    this.calls.push(call);
    this.change(changes);
  }
}

export const lentRegistration = (workspaceId: string, registrationId = "r1"): LentRegistration => ({
  tenantId: "t1",
  actorId: "ann",
  workspaceId,
  logicalRuntimeId: "l1",
  registrationId,
  processBootId: "boot",
  credentialGeneration: 1,
  totalSlots: 1024,
  // The credential names its registration, for example `credential-r1`, so a test can tell which
  // one was lent.
  useCredential: (consumer) => consumer(`credential-${registrationId}`),
});

/**
 * The fake identity compares this object by reference; an equal copy would not count as the
 * requester rollout.
 */
export const REQUESTER_ROLLOUT = {
  mode: "REQUESTER_RUNTIME_CV_AGENT_ONLY",
  identityV2Enabled: true,
  executionSpecV2Enabled: true,
  macosDesktopV2Ready: true,
  requesterPolicyEnforced: true,
} as ExecutionLocationRollout;
export const LEGACY_ROLLOUT = { mode: "MEMBER_SELECTABLE" } as ExecutionLocationRollout;

function fakeIdentity() {
  const stopped: DesktopRuntimeIdentitySnapshot = {
    state: "STOPPED",
    platform: "macos",
    processBootId: "boot",
  };
  // Shared by the methods below: a reconcile replaces it, and a drain puts the stopped one back.
  let snapshot = stopped;
  let actorId = "ann";
  /** What the control plane says at the next reconcile. */
  const server = {
    rollout: REQUESTER_ROLLOUT as ExecutionLocationRollout | undefined,
    outcome: {} as Partial<DesktopRuntimeIdentitySnapshot>,
    hasLeases: false,
  };
  // One mock serves both quit and session end, so its call count does not tell them apart.
  const drain = vi.fn(async () => (snapshot = stopped));
  const identity = {
    snapshot: () => snapshot,
    subscribe: () => () => undefined,
    reconcile: vi.fn(async (state: DesktopAuthState) => {
      // Needs a signed-in state; without a binding the next line throws.
      const binding = signedInBinding(state)!;
      actorId = binding.actorId;
      const ready = {
        state: "READY",
        readiness: "READY",
        registrationId: "r1",
        logicalRuntimeId: "l1",
      } as const;
      // False for another rollout, and spreading false adds nothing, so the identity then stays
      // STOPPED.
      const registered = server.rollout === REQUESTER_ROLLOUT && ready;
      // The outcome is spread last, so a test can override any field, for instance the state or
      // the readiness, for later reconciles.
      return (snapshot = { ...stopped, ...registered, workspaceId: binding.workspaceId, ...server.outcome });
    }),
    currentExecutionLocationRollout: () => server.rollout,
    refreshRuntimeMetadata: vi.fn(async () => snapshot),
    prepareForQuit: drain,
    prepareForSessionEnd: drain,
    retireIfIdle: vi.fn(async (canRetire: () => boolean) => canRetire() && !server.hasLeases),
    // Lends the registration to the actor of the latest reconcile, or to ann before the first.
    withDaemonRegistration: async (
      workspaceId: string,
      consume: (registration: LentRegistration) => unknown,
    ) => consume({ ...lentRegistration(workspaceId), actorId }),
    // The id contains the workspace, as in `assertion-w2`, which shows which context answered.
    withOriginAssertion: async (
      workspaceId: string,
      _digest: string,
      consume: (assertion: object) => unknown,
    ) => consume({ id: `assertion-${workspaceId}` }),
  };
  return { identity: identity as typeof identity & HostIdentityPort, server };
}

export const createManager = (port: DesktopHostPort) =>
  new DesktopHostManager(
    port,
    { load: async () => "token" },
    { serverUrl: "https://api", appUrl: "https://app" },
  );

/** A real supervisor and manager over an in-memory host and identity. */
export function fakeContext(options: Partial<DesktopHostSupervisorOptions> = {}) {
  const port = new FakePort();
  const { identity, server } = fakeIdentity();
  const supervisor = new DesktopHostSupervisor(createManager(port), identity, {
    // Makes the retry jitter neutral: 0.75 + 0.5 * 0.5 = 1, so waits last exactly their nominal
    // delay. Options passed by a test are spread last and take precedence.
    random: () => 0.5,
    doctor: {
      runnerVersion: "1.0.0",
      agenticRuntimeVersion: "1.0.0",
      sandbox: { mode: "UNSUPPORTED", status: "UNAVAILABLE" },
      modelEgress: { mode: "UNAVAILABLE", status: "UNAVAILABLE" },
    },
    ...options,
  });
  // Matches each non-empty line and parses it; an empty log has no match and yields an empty list.
  const log = async () =>
    (await supervisor.structuredLogs())
      .match(/.+/g)
      ?.map((line) => JSON.parse(line) as Record<string, unknown>) ?? [];
  const events = async () => (await log()).map(({ event }) => event);
  return {
    port,
    identity,
    server,
    supervisor,
    log,
    events,
    runningExecutions: async () => 0,
    setForeground: vi.fn(),
  };
}
