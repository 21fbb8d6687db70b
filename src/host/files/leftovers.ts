import { lstat, readdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { StartStep } from "../lifecycle/host.ts";

/** Longer than anything uses them. */
const KEPT_FOR_MS = 24 * 60 * 60_000;
const TEMPORARY_FOLDER =
  /^corvane-(?:desktop-host-command|development|error|markitdown|office-preview|presentation-preview|runtime-handoff|sample|sandbox|screen|shown|wiki-attachment)-\w{6}$/;
/** See `writeFileAtomically`. */
const UNFINISHED_FILE = /\.[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/;
/** Pictures and videos, which agents have copied to where they belong. */
const GENERATED_FILE = /[\\/]media-generation[\\/].+\.bin$/;
/** Each run of the application makes its own copy of a worker's skill, with all that the skill needs. */
const SKILL_COPY = /[\\/]runtime[\\/]skills[\\/][0-9a-f]{64}[\\/]files-\w{6}$/;
/** A conversation that goes on may still name it. */
const SKILL_KEPT_FOR_MS = 30 * 24 * 60 * 60_000;
/** Large, and not written by this application itself. */
const FOREIGN_FOLDERS = new Set(["browser", "node_modules"]);

async function* leftBehind(root: string): AsyncGenerator<string> {
  const folders = [root];
  for (const folder of folders) {
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      const full = path.join(folder, entry.name);
      const isLeft = entry.isDirectory()
        ? SKILL_COPY.test(full)
        : entry.isFile() && (UNFINISHED_FILE.test(entry.name) || GENERATED_FILE.test(full));
      if (isLeft) yield full;
      else if (entry.isDirectory() && !FOREIGN_FOLDERS.has(entry.name)) folders.push(full);
    }
  }
}

/** Removes what nobody needs any more, and what processes that were killed have left in the middle of their work. */
export async function removeLeftovers(
  userData: string,
  { temporary = tmpdir(), now = Date.now() } = {},
): Promise<void> {
  const removeIfOld = async (place: string) => {
    const { mtimeMs, uid } = await lstat(place);
    const isOwn = process.getuid === undefined || uid === process.getuid();
    const keptFor = SKILL_COPY.test(place) ? SKILL_KEPT_FOR_MS : KEPT_FOR_MS;
    if (isOwn && now - mtimeMs > keptFor) await rm(place, { recursive: true, force: true });
  };
  const folders = (await readdir(temporary).catch(() => [])).filter((name) => TEMPORARY_FOLDER.test(name));
  for (const name of folders) await removeIfOld(path.join(temporary, name)).catch(() => undefined);
  for await (const file of leftBehind(userData)) await removeIfOld(file).catch(() => undefined);
}

export const leftovers: StartStep = {
  name: "leftovers",
  run(host) {
    void host.calm.then(async () => {
      if (!host.quitRequested) await removeLeftovers(host.shell.application.paths.userData);
    });
  },
};
