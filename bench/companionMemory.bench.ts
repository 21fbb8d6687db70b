/**
 * What the companion adds to a prompt when it knows 2,000 facts and all of them match, against the same requests
 * sent bare and one synchronous read of its record and of the mirrored files.
 */
import { spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { createControlPlane } from "../platform/control-plane/controlPlane.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { createCompanionMemoryEditQueue } from "../src/host/digitalCompanion/editQueue.ts";
import { createDigitalCompanionStore } from "../src/host/digitalCompanion/store.ts";
import { createCompanionFrame } from "../src/main/digitalCompanion/companionFrame.ts";
import { createCompanionMemoryService } from "../src/main/digitalCompanion/memory/requests.ts";
import type { CompanionPorts } from "../src/main/digitalCompanion/ports.ts";
import { createCompanionRecall } from "../src/main/digitalCompanion/memory/recall.ts";
import { createDesktopProductSettingsService } from "../src/main/productSettings/service.ts";
import { testSignedInState, testWorkspace } from "../src/shared/testing/authState.ts";
import { median, report } from "./report.ts";
import { longestTurn, timed } from "./support/longestTurn.ts";

const FACTS = 2000;
const ROUNDS = 15;
const MAX_BLOCKED_MS = 50;
const MAX_CHARACTERS = 4000;
const SERVER = path.join(import.meta.dirname, "../platform/control-plane/main.ts");

// Next to the sources, because the system's temporary folder may be in memory.
const dist = path.join(import.meta.dirname, "../dist");
mkdirSync(dist, { recursive: true });
const folder = mkdtempSync(path.join(dist, "bench-"));

/**
 * This plane in the same process only prepares the data. It is closed below, and a child process
 * then serves the same folder.
 */
const plane = createControlPlane({ dataRoot: path.join(folder, "plane") });
await plane.listen(0);
/**
 * Port 0 lets the system choose. The address stays in use after this plane has closed, because the
 * child is started on the same port.
 */
const baseUrl = plane.baseUrl();
const client = createControlPlaneClient({ baseUrl, surface: "bench" });
/**
 * The session is kept in the plane's data folder, so the token is still accepted once the child
 * serves that folder.
 */
const { actorId, accessToken } = openLoginSession(plane, createAccount(plane, "ada@example.com").id);
const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, accessToken);
const at = new Date().toISOString();
/**
 * Each fact speaks of the work of the team, which the question in recalled() asks about. Their
 * contents add up to about 449,000 characters, over a hundred times what may be added to the
 * prompt, so the recall has to choose.
 */
const facts = Array.from({ length: FACTS }, (_value, index) => ({
  id: crypto.randomUUID(),
  kind: "context",
  status: "active",
  scope: "workspace",
  workspaceId,
  summary: `Fact ${index}`,
  content: `Fact ${index} about the work of the team. `.repeat(6),
  memoryKey: `context:${index}`,
  confidence: 1,
  reasonCode: "EXPLICIT_REQUEST",
  source: "explicit",
  pinned: true,
  learnedAt: at,
  updatedAt: at,
  lastConfirmedAt: at,
  recallCount: 0,
  sourceSessionId: "session",
  sourceSequence: 1,
}));
const memories = JSON.stringify(facts);
await client.updateTodayCompanionMemoriesV1(workspaceId, '"0"', { memories }, accessToken);
// Has to be closed before the child starts, which needs both its port and its data folder.
await plane.close();

/**
 * In a process of its own, so that the server's work doesn't count as time in which this event
 * loop is held up. Its errors stay visible, while its normal output is dropped.
 */
const server = spawn(
  process.execPath,
  [SERVER, "--data", path.join(folder, "plane"), "--port", new URL(baseUrl).port],
  { stdio: ["pipe", "ignore", "inherit"] },
);
/**
 * Any failure counts as not up yet, also the refused connections before the server listens. A
 * success shows in addition that it knows the token and the workspace.
 */
const isUp = () =>
  client.getPersonalProductPreferencesV1(workspaceId, accessToken).then(
    () => true,
    () => false,
  );
while (!(await isUp())) await delay(50);

/**
 * The test state brings ids of its own. Actor and tenant are replaced by the real ones, since the
 * requests and the folder names depend on them.
 */
const state = {
  ...testSignedInState([workspaceId]),
  actorId,
  workspaces: [testWorkspace(workspaceId, { tenantId })],
};
const login = { actorId, sessionId: "session" };
/**
 * Stands in for the application's login with just these four methods, hence the cast. Each answers
 * at once, so signing in adds nothing to the figures.
 */
const identity = {
  status: async () => state,
  localStatus: async () => state,
  localSessionIdentity: async () => login,
  requireSession: async () => ({ ...login, accessToken }),
} as unknown as Parameters<typeof createCompanionMemoryService>[0]["identity"];
const root = path.join(folder, "companions");
const store = createDigitalCompanionStore(root);
const queue = createCompanionMemoryEditQueue(path.join(folder, "edits"));
/**
 * The preferences join two services in one object. Where both have a method of the same name, the
 * one spread last wins.
 */
const frame = createCompanionFrame({
  identity,
  store,
  preferences: {
    ...createDesktopProductSettingsService(client, identity),
    ...createCompanionMemoryService({ client, identity, baseUrl, fetchImpl: fetch, queue }),
  },
  // Prints failures that the frame reports instead of throwing, which would otherwise pass unseen
  // behind a good figure.
  reportFailure: (code: string, failure: unknown) => console.error(code, failure),
} as unknown as CompanionPorts);
const recall = createCompanionRecall(frame);
const scope = await frame.scope(workspaceId);

async function recalled(): Promise<string> {
  // The argument is awaited first, so the memory is synchronized before the context is built from
  // it. Both parts count in the measured time.
  return recall.runtimeContext(scope, await frame.loadSynchronized(scope), "How does the team work?");
}

async function prepare(): Promise<void> {
  await recalled();
}

/**
 * The store keeps a companion under its tenant and actor. The folder is filled by the first
 * prepare(), so bare() can't run before that.
 */
const directory = path.join(root, tenantId, actorId);
async function bare(): Promise<void> {
  const record = JSON.parse(readFileSync(path.join(directory, "companion.json"), "utf8")) as {
    readonly factCursor: { readonly records: Readonly<Record<string, { readonly revision: string }>> };
  };
  const { records } = record.factCursor;
  // Reduces the record to a revision for each fact, as the sync request wants it: {"a":
  // {"revision": "r1"}} becomes {"a": "r1"}. With all revisions known, the server gets the same
  // question as from a companion that is up to date.
  const revisions = Object.entries(records).map(([id, { revision }]) => [id, revision]);
  const known = JSON.stringify(Object.fromEntries(revisions));
  // The requests go out one after another, so the yardstick is the sum of their times.
  await client.syncTodayCompanionFactsV1(workspaceId, { known }, accessToken);
  await client.requestCompanionMemoryV1(workspaceId, { operation: "state", locale: "zh-CN" }, accessToken);
  await client.getPersonalProductPreferencesV1(workspaceId, accessToken);
  const query = { page: 1, pageSize: 100, category: "all", search: "", sort: "updated_desc" } as const;
  const library = { operation: "library-page", locale: "zh-CN", query } as const;
  await client.requestCompanionMemoryV1(workspaceId, library, accessToken);
  const mirror = path.join(directory, "memory");
  // The recursive listing contains folders as well, which can't be read as files.
  for (const name of readdirSync(mirror, { recursive: true, withFileTypes: true }))
    if (name.isFile()) readFileSync(path.join(name.parentPath, name.name), "utf8");
}

await prepare();
/**
 * Taken from a second run, when the facts have already been synchronized and mirrored.
 */
const { length } = await recalled();
await bare();
const [product, yardstick]: [number[], number[]] = [[], []];
const turns: number[] = [];
// The two sides alternate, so that a slow phase of the machine weighs on both. The longest turn is
// taken in a separate run, which keeps its measuring out of the times.
for (let round = 0; round < ROUNDS; round += 1) {
  product.push(await timed(prepare));
  yardstick.push(await timed(bare));
  turns.push(await longestTurn(prepare));
}
report(`a prompt's ${FACTS} facts`, median(product), "ms", 2 * median(yardstick));
report("added to the prompt", length, "characters", MAX_CHARACTERS);
// The worst round counts here and not the median, since a single long turn is enough to hold up
// the host.
report("the host held up by them", Math.max(...turns), "ms", MAX_BLOCKED_MS);
server.kill();
// The child has only been told to stop and may still have files open, so the removal is tried
// again if the folder is busy.
rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
