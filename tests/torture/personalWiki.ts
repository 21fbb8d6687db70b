/**
 * `npm run node -- tests/torture/personalWiki.ts`: notes are saved 500 times while another program adds to the
 * same files, the folder is pulled away and the saving process is killed. No acknowledged text may be lost, no
 * change of the other program overwritten, and no temporary file listed. A change in the very instant of a save
 * can't be seen; there may be a few.
 */
import { fork, type ChildProcess } from "node:child_process";
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { PersonalWikiIndex } from "../../src/host/personalWiki/index/personalWikiIndex.ts";

const SAVES = 500;
const NOTES = 8;
const MAX_UNSEEN = SAVES / 100;

const folder = mkdtempSync(path.join(tmpdir(), "corvane-wiki-"));
const root = path.join(folder, "notes");
mkdirSync(root);
const nameOf = (note: number) => `note ${note % NOTES}.md`;
for (let note = 0; note < NOTES; note += 1) writeFileSync(path.join(root, nameOf(note)), "");

const saved: { readonly name: string; readonly line: string }[] = [];
const failures = new Map<string, number>();
let next = 0;
let kills = 0;

function startSaver(): ChildProcess {
  const saver = fork(path.join(import.meta.dirname, "noteSaver.ts"), [root, String(NOTES), String(next)]);
  saver.on("message", (message: { save?: number; name?: string; failure?: string }) => {
    if (message.failure !== undefined) {
      const code = message.failure.replace(/:.*/, "");
      failures.set(code, (failures.get(code) ?? 0) + 1);
    } else {
      saved.push({ name: message.name ?? "", line: `own ${message.save}` });
      next = (message.save ?? 0) + 1;
    }
  });
  return saver;
}

let saver = startSaver();
const foreign: { readonly name: string; readonly line: string }[] = [];
for (let step = 1; saved.length < SAVES; step += 1) {
  await sleep(Math.random() * 15);
  const [name, line] = [nameOf(step * 5), `foreign ${step}`];
  appendFileSync(path.join(root, name), `${line}\n`);
  foreign.push({ name, line });
  if (step % 40 === 0) {
    renameSync(root, `${root}-away`);
    await sleep(30);
    renameSync(`${root}-away`, root);
  }
  if (saved.length > (kills + 1) * 45) {
    kills += 1;
    saver.kill("SIGKILL");
    // Whatever it was saving has other numbers than what comes next.
    next += 10;
    saver = startSaver();
  }
}
saver.kill("SIGKILL");
await sleep(100);

const texts = new Map(
  Array.from({ length: NOTES }, (_, note) => [
    nameOf(note),
    new Set(readFileSync(path.join(root, nameOf(note)), "utf8").split("\n")),
  ]),
);
const lost = (lines: typeof saved) => lines.filter(({ name, line }) => !texts.get(name)?.has(line));
const index = new PersonalWikiIndex(root, path.join(folder, "index/wiki.sqlite"));
while (index.status().state !== "READY") await sleep(5);
const listed = index.status().discovered;
await index.close();
rmSync(folder, { recursive: true });

const [lostSaves, unseen] = [lost(saved), lost(foreign)];
console.log(`${saved.length} saves, ${kills} kills, ${foreign.length} changes by the other program`);
console.log(`refused saves: ${JSON.stringify(Object.fromEntries(failures))}`);
console.log(
  `lost saves: ${lostSaves.length}; changes in the instant of a save: ${unseen.length}; listed: ${listed}`,
);
if (lostSaves.length > 0 || unseen.length > MAX_UNSEEN || listed !== NOTES) process.exitCode = 1;
