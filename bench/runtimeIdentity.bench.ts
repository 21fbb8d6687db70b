/** What heartbeats cost an idle desktop. The control plane runs in this process, so its share counts too. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { startControlPlane } from "../platform/control-plane/controlPlane.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { createShellRuntimeIdentity } from "../src/host/runtimeIdentity/createRuntimeIdentity.ts";
import { testSignedInState, testWorkspace } from "../src/shared/testing/authState.ts";
import { report } from "./report.ts";

/**
 * The heartbeats follow one another without a pause. The interval is only used to spread their
 * cost over the time that they would cover in an idle application.
 */
const HEARTBEATS = 100;
const INTERVAL_MS = 30_000;
/** A tenth of what the idle application may use. */
const LIMIT_PERCENT = 0.1;

/**
 * One folder serves both the control plane and the desktop's user data, so it can be removed only
 * when both have stopped.
 */
const root = mkdtempSync(path.join(tmpdir(), "corvane-bench-"));
const plane = await startControlPlane({ dataRoot: root });
const baseUrl = plane.baseUrl();
const { actorId, accessToken } = openLoginSession(plane, createAccount(plane, "owner@example.com").id);
const { id, tenantId } = await createControlPlaneClient({ baseUrl, surface: "bench" }).createWorkspaceV1(
  { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null },
  accessToken,
);
const identity = createShellRuntimeIdentity({
  userData: root,
  baseUrl,
  accessTokens: { load: () => Promise.resolve(accessToken) },
  platform: "darwin",
  runnerVersion: "1.0.0",
  agenticRuntimePath: "/opt/agent",
  requesterV2RuntimeAvailable: true,
});
// The test state is overlaid with the real actor, workspace and tenant, because the control plane
// knows only those. This comes before the first heartbeat, which has to find the identity READY.
await identity.reconcile({
  ...testSignedInState([id]),
  actorId,
  workspaces: [testWorkspace(id, { tenantId })],
});

const start = process.cpuUsage();
for (let count = 0; count < HEARTBEATS; count += 1) {
  const { state, failureCode } = await identity.refreshRuntimeMetadata();
  // A heartbeat that fails may cost less than one that succeeds, so a single one ends the
  // benchmark.
  if (state !== "READY") throw new Error(failureCode ?? state);
}
const { user, system } = process.cpuUsage(start);
/**
 * `cpuUsage` counts microseconds. 1,500,000 of them over 100 heartbeats are 15 ms each, which is
 * 0.05 % of a 30 s interval; the limit is reached at 30 ms.
 */
const cpuMs = (user + system) / 1000 / HEARTBEATS;
report("heartbeats of an idle desktop", (cpuMs / INTERVAL_MS) * 100, "% of a core", LIMIT_PERCENT);

// The identity is stopped while the control plane still answers, then the plane, and the folder
// they share goes last.
await identity.prepareForQuit();
await plane.close();
rmSync(root, { recursive: true, force: true });
