/**
 * What the redaction service adds to a send while redaction is off: the gate's whole work for one attachment,
 * against the two policy requests that it has to make.
 */
import { mkdtempDisposableSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { startControlPlane } from "../platform/control-plane/controlPlane.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { createDesensitizationEngine } from "../src/host/desensitization/engineRunner.ts";
import { createRedactionFiles } from "../src/host/desensitization/files.ts";
import { ApplicationDesensitizationSecureStorage } from "../src/host/files/sealedStorage.ts";
import { createDesktopAuthSessionStore } from "../src/host/identity/sessionStore.ts";
import {
  configureDesensitizationPreparation,
  desensitizationContextKey,
  desensitizationRequiresOriginals,
  invokeDesensitizationOperation,
  prepareDesensitizationFiles,
  runDesensitizationFileTransfer,
} from "../src/main/desensitization/gateway.ts";
import type { DesensitizationInstallerPort } from "../src/main/desensitization/installer.ts";
import { DesktopDesensitizationService } from "../src/main/desensitization/service.ts";
import { createDesktopAuthService } from "../src/main/identity/auth/authService.ts";
import { median, report } from "./report.ts";

/**
 * Together with the warm-up this makes 550 rounds, of which the last 500 count.
 */
const ROUNDS = 500;
const WARM_UP = 50;
const contextId = "session:bench";

const plane = await startControlPlane({});
// `using` deletes the folder when the module ends, so it has to outlive everything below that
// keeps data in it: the stored login session and the redaction home.
using userData = mkdtempDisposableSync(path.join(tmpdir(), "corvane-bench-"));
const baseUrl = plane.baseUrl();
const client = createControlPlaneClient({ baseUrl, surface: "desktop" });
const session = openLoginSession(plane, createAccount(plane, "ann@example.com").id);
const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
const { id: workspaceId } = await client.createWorkspaceV1(names, session.accessToken);
const identity = createDesktopAuthService({
  client,
  sessions: createDesktopAuthSessionStore(userData.path),
  fingerprint: async () => "bench",
  now: Date.now,
  baseUrl,
  fetchImpl: fetch,
});
// The redaction service is given this identity, not a token, so the session and the selected
// workspace have to be in place before the first operation asks for them.
await identity.saveSession(session);
await identity.selectWorkspace(workspaceId);

const home = path.join(userData.path, "desensitization");
/**
 * The assertion hides that only these two paths are given. Any other member of the port is
 * undefined here, so a path through the gate that installs something would fail.
 */
const installer = { home, stateHome: home } as DesensitizationInstallerPort;
// The gateway functions below take no service as an argument. They work with the one configured
// here, so this has to come before the first `send`.
configureDesensitizationPreparation(
  new DesktopDesensitizationService({
    apiUrl: baseUrl,
    client,
    identity,
    installer,
    engine: createDesensitizationEngine(),
    storage: await ApplicationDesensitizationSecureStorage.open(home),
    files: createRedactionFiles(installer),
  }),
);

/**
 * Asks with the same client, workspace and context as `send`, so that the subtraction leaves only
 * the gate's own work.
 */
const askPolicy = () =>
  client.manageFileDesensitizationGovernanceV1(
    workspaceId,
    { operation: "resolve", contextId },
    session.accessToken,
  );

/**
 * One after the other, not in parallel: the time to subtract is the sum of both round trips.
 */
async function policyRequests(): Promise<void> {
  await askPolicy();
  await askPolicy();
}

/**
 * A single object of 1 MiB serves all rounds, because `send` checks that it gets this very object
 * back.
 */
const file = { fileName: "notes.txt", mediaType: "text/plain", bytes: new Uint8Array(1024 * 1024) };
const send = () =>
  invokeDesensitizationOperation(
    "workbench:run",
    async () => {
      await desensitizationContextKey();
      // With redaction on, the rounds would measure other work, so the benchmark stops instead of
      // reporting a figure.
      if (await desensitizationRequiresOriginals(workspaceId)) throw new Error("Redaction is on.");
      const [sent] = await prepareDesensitizationFiles(workspaceId, [file]);
      // Compares references, not contents: even an identical copy of the 1 MiB counts as a change.
      if (sent !== file) throw new Error("The file has changed.");
      // The transfer itself does nothing, so only what the gate puts around it is timed.
      await runDesensitizationFileTransfer(async () => undefined);
    },
    { desensitizationContextId: contextId },
  );

const time = async (run: () => Promise<unknown>) => {
  const start = performance.now();
  await run();
  return performance.now() - start;
};

const beyond: number[] = [];
for (let round = 0; round < ROUNDS + WARM_UP; round += 1) {
  // In turns, so that whatever else the machine does slows both.
  const difference = (await time(send)) - (await time(policyRequests));
  // Rounds 0 to 49 are dropped and rounds 50 to 549 are kept. A send of 3.4 ms beside policy
  // requests of 2.9 ms adds 0.5, and a single difference may well be negative.
  if (round >= WARM_UP) beyond.push(difference);
}
await plane.close();
report("a send with redaction off, beyond its policy requests", median(beyond), "ms", 1);
