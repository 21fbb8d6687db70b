/** One desktop of `companionMemory.ts`: edits each fact once, and says on standard output what was accepted. */
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { createCompanionMemoryEditQueue } from "../../src/host/digitalCompanion/editQueue.ts";
import { createDigitalCompanionStore } from "../../src/host/digitalCompanion/store.ts";
import { createRandom } from "../../src/host/testing/random.ts";
import { createCompanionMemoryService } from "../../src/main/digitalCompanion/memory/requests.ts";
import type { CompanionPorts } from "../../src/main/digitalCompanion/ports.ts";
import { createDesktopDigitalCompanionService } from "../../src/main/digitalCompanion/service.ts";
import { testSignedInState, testWorkspace } from "../../src/shared/testing/authState.ts";

/**
 * Arrives as one JSON argument, so its fields must survive `JSON.stringify`.
 */
export interface EditorJob {
  readonly baseUrl: string;
  readonly folder: string;
  readonly name: string;
  readonly workspaceId: string;
  readonly tenantId: string;
  readonly actorId: string;
  readonly accessToken: string;
  readonly seed: number;
  /** The facts that are still to be edited; none for a last synchronisation over a good connection. */
  readonly factIds: readonly string[];
}

const job = JSON.parse(process.argv[2] as string) as EditorJob;
const { baseUrl, folder, name, workspaceId, tenantId, actorId, accessToken, factIds } = job;
const { below } = createRandom(job.seed);
const isLast = factIds.length === 0;

/** Loses the request or its response, now and then for a while. */
let isOffline = false;
/**
 * Each request has one chance in fifteen to switch between offline and online, so an outage spans
 * several requests. Offline, the request never leaves; online, one response in eight is dropped
 * after the server has answered. The caller sees the same error for both and can't tell whether
 * its edit arrived.
 */
async function unreliableFetch(url: string | URL | Request, init?: RequestInit): Promise<Response> {
  if (isLast) return fetch(url, init);
  if (below(15) === 0) isOffline = !isOffline;
  if (isOffline) throw new TypeError("fetch failed");
  const response = await fetch(url, init);
  if (below(8) > 0) return response;
  await response.body?.cancel();
  throw new TypeError("fetch failed");
}

const login = { actorId, sessionId: "session" };
const state = {
  ...testSignedInState([workspaceId]),
  actorId,
  workspaces: [testWorkspace(workspaceId, { tenantId })],
};
/**
 * Has only these four methods; the cast hides that from the compiler, and a service that calls
 * another one fails when it runs.
 */
const identity = {
  status: async () => state,
  localStatus: async () => state,
  localSessionIdentity: async () => login,
  requireSession: async () => ({ ...login, accessToken }),
} as unknown as Parameters<typeof createCompanionMemoryService>[0]["identity"];
/**
 * The client and the direct requests both go through `unreliableFetch`, so neither has a better
 * connection than the other.
 */
const memory = createCompanionMemoryService({
  client: createControlPlaneClient({ baseUrl, surface: "test", fetch: unreliableFetch }),
  identity,
  baseUrl,
  fetchImpl: unreliableFetch,
  queue: createCompanionMemoryEditQueue(path.join(folder, "edits")),
});
const companion = createDesktopDigitalCompanionService({
  identity,
  store: createDigitalCompanionStore(path.join(folder, "companions")),
  preferences: memory,
  reportFailure: (code: string, failure: unknown) => console.error(code, failure),
} as unknown as CompanionPorts);

/**
 * Edits that wait in the queue go first, so that the files are then written from a state that
 * includes them. If draining throws, the files are not refreshed.
 */
async function refresh(): Promise<void> {
  await memory.drainCompanionMemoryEdits(workspaceId, actorId);
  await companion.refreshMemoryFiles(workspaceId);
}

/**
 * Keeps the last version that could be read. After reading 7 and then losing the connection, the
 * next edit still names 7, even if another desktop has moved on.
 */
let version = 1;
for (const id of factIds) {
  // A failure is expected here and the edit is tried nonetheless, as a user may also edit without
  // a connection.
  await refresh().catch(() => undefined);
  // As a page does, which shows what it has read while there was a connection.
  const read = await memory.getTodayCompanionMemories(workspaceId).catch(() => undefined);
  version = read?.version ?? version;
  // One fact in five is forgotten and the others are edited, never both in one request. The new
  // text holds the editor's name and the fact's ID, which shows whose edit won.
  const isForgotten = below(5) === 0;
  const content = `${name} ${id}`;
  const edits = isForgotten ? [] : [{ id, summary: content, content }];
  const request = { operation: "edit", version, edits, forgetIds: isForgotten ? [id] : [] };
  // Stays so unless the request resolves, so `edited` and `forgotten` are reported only for what
  // was accepted.
  let outcome = "refused";
  try {
    await memory.companionMemoryRequest(workspaceId, actorId, request);
    outcome = isForgotten ? "forgotten" : "edited";
  } catch {
    // The page shows it, and the user knows that nothing was saved.
  }
  // Written once the outcome is known. A kill between the request and this line leaves an accepted
  // edit unreported.
  process.stdout.write(`${JSON.stringify({ id, outcome })}\n`);
  await delay(below(20));
}
// Not caught, unlike the refreshes above: over the good connection a failure must end the process
// with an error.
if (isLast) await refresh();
