/**
 * `npm run node -- tests/torture/audit.ts [KILLS] [SEED]`: the control plane is killed while organizations
 * are renamed. Each of their versions must have exactly one audit record, and each record its version.
 */
import "../support/build.ts";
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempDisposableSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { createControlPlane } from "../../platform/control-plane/controlPlane.ts";
import { createAccount } from "../../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../../platform/control-plane/login/sessions.ts";
import { createRandom } from "../../src/host/testing/random.ts";

const SERVER = path.resolve(import.meta.dirname, "../../dist/control-plane/main.js");
const WRITERS = 4;
const MAX_KILL_DELAY_MS = 400;

/**
 * Defaults stand in only for arguments left out. The seed repeats the pauses before the kills, but
 * not how requests and kills fall together.
 */
const [kills = 100, seed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
console.log(`${kills} kills, seed ${seed}`);
const { below } = createRandom(seed);

using folder = mkdtempDisposableSync(path.join(tmpdir(), "corvane-torture-"));
/**
 * This plane runs in the test's own process to take a free port and set up the account and
 * workspace. It must be closed before a spawned server takes over the same port and folder; the
 * client and token are then used against those servers.
 */
const first = createControlPlane({ dataRoot: folder.path });
await first.listen(0);
const baseUrl = first.baseUrl();
const client = createControlPlaneClient({ baseUrl, surface: "test" });
const { accessToken } = openLoginSession(first, createAccount(first, "owner@example.com").id);
const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
const { id: workspaceId } = await client.createWorkspaceV1(names, accessToken);
await first.close();

let isOver = false;
let written = 0;

/** A failed request may have been carried out or not, so each round reads what there is. */
async function write(writer: number): Promise<void> {
  // The space at the end belongs to the match: without it, "Region 1" would also find the
  // organization of a writer 10.
  const prefix = `Region ${writer} `;
  for (let round = 0; !isOver; round += 1) {
    const input = { name: `${prefix}${round}`, description: "" };
    try {
      const all = await client.listOrganizationsV1(workspaceId, accessToken);
      const own = all.find(({ name }) => name.startsWith(prefix));
      if (own) await client.updateOrganizationV1(`"${own.version}"`, own.id, workspaceId, input, accessToken);
      else await client.createOrganizationV1(workspaceId, input, accessToken);
      // Counts confirmed requests only. One that was carried out but whose answer got lost is
      // missing here, so the final check relies on the database instead.
      written += 1;
    } catch {
      await delay(20);
    }
  }
}

const writers = Array.from({ length: WRITERS }, (_, writer) => write(writer));
for (let kill = 0; kill < kills; kill += 1) {
  const server = spawn(process.execPath, [SERVER, "--data", folder.path, "--port", new URL(baseUrl).port], {
    stdio: ["pipe", "ignore", "inherit"],
  });
  const before = written;
  // A confirmed write shows that the server is up, so a kill does not merely hit it while it
  // starts.
  while (written === before) await delay(5);
  await delay(below(MAX_KILL_DELAY_MS));
  server.kill("SIGKILL");
  // The next server needs the same port and data folder, so this one must be gone first.
  await once(server, "exit");
}
// No server runs any more, so a pending request fails, and its writer sees the flag after its
// pause and returns.
isOver = true;
await Promise.all(writers);

const plane = createControlPlane({ dataRoot: folder.path });
/**
 * The sum works as a count of changes because a version starts at 1 and rises by one with each
 * change. Organizations at versions 3 and 5 give 2 records and 8 changes, so the audit must hold 8
 * rows about 2 targets.
 */
const [versions] = plane.database
  .prepare("SELECT count(*) AS records, sum(data ->> '$.version') AS changes FROM organizations")
  .all();
const [audited] = plane.database
  .prepare(
    "SELECT count(*) AS changes, count(DISTINCT target_id) AS records FROM audit_index WHERE target_type = 'organization'",
  )
  .all();
plane.database.close();
// The copies are plain objects, and the differing column order of the two queries does not matter
// to the comparison.
assert.deepEqual({ ...audited }, { ...versions });
console.log(`${String(audited?.["changes"])} changes, each with its record`);
