/**
 * Collecting the member's conversations with other coding agents from 2,000 files (1 GB), against listing them bare and
 * reading and parsing the same bytes.
 */
import { closeSync, fstatSync, mkdirSync, openSync, readSync, utimesSync, writeFileSync } from "node:fs";
import { lstat, mkdtemp, readdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { DesktopTodayAgentSources } from "../src/host/todayHome/agentSources/agentSources.ts";
import { median, report } from "./report.ts";
import { longestTurn, timed } from "./support/longestTurn.ts";

const FILES = 2000;
const FOLDERS = 40;
/**
 * A transcript stops growing at the first line that brings it to this length. Characters are
 * counted, without the newlines between lines, so a file ends up slightly longer than this.
 */
const FILE_BYTES = 500_000;
/**
 * Both sides handle this many files: collect() throws on any other number of conversations, and
 * bare() cuts its sorted list to it.
 */
const READ_FILES = 12;
const ROUNDS = 7;
const MAX_BLOCKED_MS = 50;

const home = await mkdtemp(path.join(tmpdir(), "brief-sources-"));
const root = path.join(home, ".claude/projects");
const words = "The till rounds the totals of a basket wrongly when a voucher is used. ".repeat(8);

function transcript(index: number): string {
  const lines: string[] = [];
  for (let length = 0, line = 0; length < FILE_BYTES; line += 1) {
    const isTool = line % 5 !== 0;
    const text = JSON.stringify({
      type: isTool ? "tool_result" : "message",
      timestamp: "2026-12-27T08:00:00Z",
      ...(isTool
        ? { output: words.repeat(6) }
        : { message: { role: line % 10 === 0 ? "user" : "assistant", content: `${index}: ${words}` } }),
    });
    lines.push(text);
    length += text.length;
  }
  return lines.join("\n");
}

/**
 * In seconds, because utimesSync takes seconds where Date.now() gives milliseconds.
 */
const now = Date.now() / 1000;
for (let index = 0; index < FILES; index += 1) {
  const folder = path.join(root, `project-${index % FOLDERS}`);
  mkdirSync(folder, { recursive: true });
  const file = path.join(folder, `${index}.jsonl`);
  writeFileSync(file, transcript(index));
  // Each file is one second older than the one before it, so the newest twelve are 0 to 11, spread
  // over twelve folders. Without distinct times, which files count as newest would be left to
  // chance.
  utimesSync(file, now - index, now - index);
}

let members = 0;
const sources = new DesktopTodayAgentSources(home);
async function collect(): Promise<void> {
  // What was read for another member isn't used.
  const owner = { tenantId: "t", workspaceId: "w", actorId: String((members += 1)) };
  const { conversations } = await sources.load(owner, "brief");
  if (conversations.length !== READ_FILES) throw new Error(`${conversations.length} conversations`);
}

async function bare(): Promise<void> {
  const files: { file: string; time: number }[] = [];
  for (const folder of await readdir(root)) {
    const names = await readdir(path.join(root, folder));
    // The files of one folder are looked up at once, but the folders one after another.
    const stats = await Promise.all(
      names.map(async (name) => {
        const file = path.join(root, folder, name);
        return { file, time: (await lstat(file)).mtimeMs };
      }),
    );
    files.push(...stats);
  }
  for (const { file } of files.sort((one, other) => other.time - one.time).slice(0, READ_FILES)) {
    const descriptor = openSync(file, "r");
    const bytes = Buffer.allocUnsafe(fstatSync(descriptor).size);
    readSync(descriptor, bytes);
    closeSync(descriptor);
    // The transcript has no newline at its end. An empty last line would make JSON.parse throw.
    for (const line of bytes.toString().split("\n")) JSON.parse(line);
  }
}

try {
  // One unmeasured run of each side, so that loading code and filling the file cache doesn't count
  // in the first round.
  await collect();
  await bare();
  const turns: number[] = [];
  const [product, yardstick]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round += 1) {
    // The longest turn is taken in a run of its own, apart from the timed one. Product and
    // yardstick then alternate, so that a slow phase of the machine touches both.
    turns.push(await longestTurn(collect));
    product.push(await timed(collect));
    yardstick.push(await timed(bare));
  }
  report(
    "a brief's conversations of other agents, from 2,000 files",
    median(product),
    "ms",
    2 * median(yardstick),
  );
  report("the host held up by it", Math.max(...turns), "ms", MAX_BLOCKED_MS);
} finally {
  await rm(home, { recursive: true });
}
