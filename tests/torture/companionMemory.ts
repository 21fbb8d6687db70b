/**
 * `npm run node -- tests/torture/companionMemory.ts [EDITS] [SEED]`: two desktops of one member change the
 * same facts while their hosts are killed and their connections cut. Each accepted edit must be made once or
 * be shown as a conflict, nothing forgotten may come back, and both desktops must end with the same list.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempDisposableSync, readdirSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as delay } from "node:timers/promises";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { DigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import { startControlPlane } from "../../platform/control-plane/controlPlane.ts";
import { subscribeToEvents } from "../../platform/control-plane/events/eventLog.ts";
import { createAccount } from "../../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../../platform/control-plane/login/sessions.ts";
import { createRandom } from "../../src/host/testing/random.ts";
import type { EditorJob } from "./memoryEditor.ts";

const EDITOR = path.join(import.meta.dirname, "memoryEditor.ts");
const MAX_LIFE_MS = 1500;

const [edits = 200, seed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
console.log(`${edits} edits, seed ${seed}`);
const { below } = createRandom(seed);

using folder = mkdtempDisposableSync(path.join(tmpdir(), "corvane-torture-"));
const plane = await startControlPlane({});
const baseUrl = plane.baseUrl();
const client = createControlPlaneClient({ baseUrl, surface: "test" });
const { actorId, accessToken } = openLoginSession(plane, createAccount(plane, "ada@example.com").id);
const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, accessToken);

const at = new Date().toISOString();
/**
 * Both desktops go through the same facts, so half as many facts as edits are needed: 200 edits
 * make 100 facts, and 201 make 101.
 */
const ids = Array.from({ length: Math.ceil(edits / 2) }, (_value, index) => `fact-${index}`);
const facts = ids.map((id) => ({
  id,
  kind: "context",
  status: "active",
  scope: "workspace",
  workspaceId,
  summary: id,
  content: `First ${id}`,
  memoryKey: `context:${id}`,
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
/**
 * The list travels as a JSON string inside the response, so it has to be parsed once more.
 */
const readFacts = async () => {
  const { memories } = await client.getTodayCompanionMemoriesV1(workspaceId, accessToken);
  return JSON.parse(memories) as DigitalCompanionMemory[];
};
await client.updateTodayCompanionMemoriesV1(
  workspaceId,
  '"0"',
  { memories: JSON.stringify(facts) },
  accessToken,
);

/** How often each text has become a fact's content. */
const made = new Map<string, number>();
/**
 * Begins with the contents written above, so that these do not count as edits.
 */
let last = new Map(facts.map(({ id, content }) => [id, content]));
// Compares the table with its previous state at each event and counts a text only when a fact
// changes to it. If fact-3 goes from "desk fact-3" to "laptop fact-3" and back, "desk fact-3"
// counts twice, which reveals an edit that was made again.
subscribeToEvents(plane, () => {
  const rows = plane.sql.all`SELECT id, fact ->> '$.content' AS content FROM companion_facts`;
  const now = new Map(rows.map(({ id, content }) => [id as string, content as string]));
  for (const [id, content] of now)
    if (last.get(id) !== content) made.set(content, (made.get(content) ?? 0) + 1);
  last = now;
});

let kills = 0;
/**
 * The folder depends only on the desktop's name, so a restarted editor finds what its killed
 * predecessor left on disk. The seed is drawn anew for each start.
 */
const start = (name: string, factIds: readonly string[]) => {
  const job: EditorJob = {
    baseUrl,
    name,
    workspaceId,
    tenantId,
    actorId,
    accessToken,
    factIds,
    folder: path.join(folder.path, name),
    seed: below(1_000_000),
  };
  return spawn(process.execPath, [EDITOR, JSON.stringify(job)], { stdio: ["ignore", "pipe", "inherit"] });
};

interface Outcome {
  readonly id: string;
  readonly outcome: "edited" | "forgotten" | "refused";
}

async function edit(name: string): Promise<readonly Outcome[]> {
  const outcomes: Outcome[] = [];
  // A random comparison shuffles the facts for each desktop separately, so that the two meet at
  // different points of the list.
  let left: readonly string[] = ids.toSorted(() => below(3) - 1);
  while (left.length > 0) {
    const desktop = start(name, left);
    // Marks where this life's outcomes begin. The facts to skip are found by counting, so the
    // editor must report in the order it was given. With five facts left and two reported, three
    // are dropped: the two and the one that was under way.
    const before = outcomes.length;
    const lines = createInterface({ input: desktop.stdout });
    lines.on("line", (line) => outcomes.push(JSON.parse(line) as Outcome));
    // Set up before any waiting, because the event would be missed if the editor ended in the
    // meantime.
    const ended = once(lines, "close");
    // At least one outcome per life guarantees that the list gets shorter and the loop ends.
    while (outcomes.length === before) await delay(5);
    await Promise.race([ended, delay(below(MAX_LIFE_MS))]);
    // An editor that has already exited is not counted as killed.
    if (desktop.exitCode === null && desktop.kill("SIGKILL")) kills += 1;
    // Lines still in the pipe are read before the outcomes are counted; otherwise a fact already
    // reported would be given out again.
    await ended;
    // The one that was under way may have been saved, but nobody was told so.
    left = left.slice(outcomes.length - before + 1);
  }
  return outcomes;
}

const desktops = ["desk", "laptop"];
const outcomes = await Promise.all(desktops.map(edit));
// With no facts to change, an editor must end by itself with code 0. The order is desk, laptop,
// desk, laptop, so that desk starts once more after laptop and can take in what laptop brought. A
// killed process would give null as its code.
for (const name of [...desktops, ...desktops]) {
  const [code] = await once(start(name, []), "exit");
  assert.equal(code, 0);
}

function readJson(name: string, ...directory: readonly string[]): unknown[] {
  const place = path.join(folder.path, name, ...directory);
  return readdirSync(place)
    .filter((file) => file.endsWith(".json"))
    .map((file) => JSON.parse(readFileSync(path.join(place, file), "utf8")) as unknown);
}

const final = await readFacts();
for (const name of desktops) {
  // The comparison includes the order of the facts, not just their contents.
  const [record] = readJson(name, "companions", tenantId, actorId) as [{ memories: unknown }];
  assert.deepEqual(record.memories, final, `${name} has another list`);
}
let conflicts = 0;
desktops.forEach((name, index) => {
  // The files' lists are joined into one queue. After the last starts only conflicts may remain in
  // it; an edit still waiting to be sent fails the test, and an empty queue passes.
  const queue = readJson(name, "edits").flat() as { conflict: boolean; request: unknown }[];
  assert.ok(queue.every(({ conflict }) => conflict));
  const shown = JSON.stringify(queue);
  for (const { id, outcome } of outcomes[index] ?? []) {
    // Desktop and fact together make the text unique, so its count in `made` belongs to exactly
    // one edit.
    const content = `${name} ${id}`;
    const times = made.get(content) ?? 0;
    // A forgotten fact stays in the list with a mark. One that is absent fails here too.
    if (outcome === "forgotten")
      assert.equal(final.find((fact) => fact.id === id)?.forgotten, true, `${id} came back`);
    if (outcome !== "edited") continue;
    // The quotation marks keep "desk fact-1" from matching "desk fact-10". An edit that was not
    // made must be shown; one that was made must have been made exactly once.
    const isShown = shown.includes(`"${content}"`);
    conflicts += Number(isShown);
    assert.ok(times === 1 || (times === 0 && isShown), `${content} was made ${times} times`);
  }
});
await plane.close();
/**
 * Forgotten facts count as accepted as well as edited ones.
 */
const accepted = outcomes.flat().filter(({ outcome }) => outcome !== "refused").length;
console.log(`${accepted} accepted edits, ${conflicts} of them conflicts, after ${kills} kills`);
process.exit();
