/*
 * Keeps skills on disk for the length of a session. Each scope id has a queue, a folder made on
 * first use and a record of the personal skills written there. Personal skills are written once
 * for each version and made read-only, while connected ones are written anew at each call. A
 * release drops the scope and queues the removal of its folder behind the steps already waiting.
 */
import { randomUUID } from "node:crypto";
import { chmod, lstat, mkdir, mkdtemp, readdir } from "node:fs/promises";
import path from "node:path";
import type { SkillResource } from "@corvane/client-sdk/skills/resourceBundle.ts";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import type { SkillDirectory, SkillMaterializations, SkillVersion } from "../../main/skills/ports.ts";
import { createSerialQueue, type SerialQueue } from "../../shared/async/serialQueue.ts";
import { sha256Bytes } from "../files/digests.ts";
import { removeSkillTree, setFolderModes, writeSkillTree } from "./skillTree.ts";

const STALE_MS = 24 * 60 * 60 * 1000;
/**
 * Fits the names that mkdtemp makes below, so that the sweep leaves other entries of the root
 * alone.
 */
const SCOPE_NAME = /^session-[\w.-]+$/;
/**
 * Parameters may follow the type: "text/javascript; charset=utf-8" matches, "text/javascript2"
 * doesn't.
 */
const SCRIPT_TYPE =
  /^\s*(?:text\/(?:javascript|typescript|x-python|x-shellscript)|application\/javascript)\s*(?:;|$)/i;
const SCRIPT_PATH = /\.(?:[cm]?js|ts|py|sh|bash|zsh|ps1)$/i;

/**
 * Either sign is enough: run.py counts as a script even when it is declared as text/plain.
 */
const isScript = (file: Pick<SkillResource, "path" | "mediaType">) =>
  SCRIPT_TYPE.test(file.mediaType) || SCRIPT_PATH.test(file.path);

const describe = ({ path: name, mediaType, sha256, size }: SkillResource, executable: boolean) => ({
  path: name,
  mediaType,
  sha256,
  size,
  executable,
});

interface Scope {
  /** One step at a time, so that two calls never write one folder and a release comes after both. */
  readonly enqueue: SerialQueue;
  /**
   * By id and version, as in "abc@3". Filled only after a successful write, so a failed load is
   * tried again.
   */
  readonly written: Map<string, SkillDirectory>;
  directory?: string;
}

async function writePersonal(
  folder: string,
  skill: SkillVersion,
  resources: readonly SkillResource[],
): Promise<SkillDirectory> {
  const files = resources.map((file) => describe(file, isScript(file)));
  const schema = "corvane.personal-skill-materialization.v1";
  // The manifest doesn't list itself; its digest is taken from this very string, the one that is
  // written.
  const manifest = JSON.stringify({ schema, skillId: skill.id, version: skill.version, files });
  const manifestFile = {
    path: ".corvane-manifest.json",
    mediaType: "application/json",
    bytes: Buffer.from(manifest),
  };
  // The tree grows under a random name and is moved when complete, so the final path doesn't show
  // a half-written skill.
  const staging = path.join(folder, `.staging-${randomUUID()}`);
  const rootPath = path.join(folder, `${skill.id}-${skill.version}`);
  const workDirectory = `${rootPath}-work`;
  try {
    await mkdir(staging, { mode: 0o700 });
    await writeSkillTree(staging, [...resources, manifestFile], (file) => (isScript(file) ? 0o500 : 0o400));
    // macOS can't rename a read-only folder.
    await moveWhenFree(staging, rootPath);
    // Closes the folders to new entries; the work folder beside them stays writable.
    await setFolderModes(rootPath, 0o500);
    await mkdir(workDirectory, { mode: 0o700 });
  } catch (failure) {
    // Any of the three may be missing or read-only. The removal swallows its own errors, so the
    // first failure is the one thrown.
    await Promise.all([staging, rootPath, workDirectory].map(removeSkillTree));
    throw failure;
  }
  return { rootPath, workDirectory, manifestSha256: sha256Bytes(manifest), files };
}

/** Private folders under one root, a folder for each session. */
export class PersonalSkillCache implements SkillMaterializations {
  readonly #root: string;
  readonly #scopes = new Map<string, Scope>();
  /**
   * Shared by all scopes, so that stale folders are looked for once in the life of a cache.
   */
  #sweep: Promise<unknown> | undefined;

  constructor(root: string) {
    this.#root = root;
  }

  personal(
    scopeId: string,
    skill: SkillVersion,
    load: () => Promise<readonly SkillResource[]>,
  ): Promise<SkillDirectory> {
    const scope = this.#scope(scopeId);
    const key = `${skill.id}@${skill.version}`;
    // The lookup is inside the queue: a second call for the same version waits, finds the first
    // one's result and doesn't load again.
    return scope.enqueue(async () => {
      const held = scope.written.get(key);
      if (held) return held;
      const resources = await load();
      const written = await writePersonal(await this.#directory(scope), skill, resources);
      scope.written.set(key, written);
      return written;
    });
  }

  connected(scopeId: string, id: string, resources: readonly SkillResource[]): Promise<SkillDirectory> {
    const scope = this.#scope(scopeId);
    return scope.enqueue(async () => {
      const rootPath = path.join(await this.#directory(scope), `${id}-1`);
      const workDirectory = `${rootPath}-work`;
      // The old tree has to go first, since writeSkillTree refuses existing files. The work folder
      // is left as it is, with what earlier calls put there.
      await removeSkillTree(rootPath);
      await writeSkillTree(rootPath, resources, () => 0o600);
      await mkdir(workDirectory, { recursive: true, mode: 0o700 });
      const files = resources.map((file) => describe(file, false));
      return { rootPath, workDirectory, manifestSha256: sha256Bytes(JSON.stringify(files)), files };
    });
  }

  async release(scopeId: string): Promise<void> {
    const scope = this.#scopes.get(scopeId);
    // Removed before the wait, so that a later call with this id opens a new scope instead of
    // using a folder about to be deleted.
    this.#scopes.delete(scopeId);
    // The folder is read only when the step runs, because a step still waiting may be the one that
    // creates it.
    await scope?.enqueue(() =>
      scope.directory === undefined ? undefined : removeSkillTree(scope.directory),
    );
  }

  #scope(scopeId: string): Scope {
    const scope = this.#scopes.get(scopeId) ?? { enqueue: createSerialQueue(), written: new Map() };
    this.#scopes.set(scopeId, scope);
    return scope;
  }

  async #directory(scope: Scope): Promise<string> {
    // Called from queued steps only, so one scope can't make two folders.
    if (scope.directory !== undefined) return scope.directory;
    await mkdir(this.#root, { recursive: true, mode: 0o700 });
    // In a shared temporary folder, another user could have put a link or a folder of their own here.
    const root = await lstat(this.#root);
    // lstat doesn't follow a link, so a link fails as no directory. Without getuid the owner is
    // compared with itself and passes.
    if (!root.isDirectory() || root.uid !== (process.getuid?.() ?? root.uid)) {
      throw new Error("DESKTOP_PERSONAL_SKILL_CACHE_UNAVAILABLE");
    }
    // The mode given to mkdir has no effect on a folder that was there already.
    await chmod(this.#root, 0o700);
    await (this.#sweep ??= this.#removeStaleScopes());
    return (scope.directory = await mkdtemp(path.join(this.#root, "session-")));
  }

  /** What a run that was killed left behind. */
  async #removeStaleScopes(): Promise<void> {
    const names = await readdir(this.#root).catch(() => []);
    const removals = names
      .filter((name) => SCOPE_NAME.test(name))
      .map(async (name) => {
        const folder = path.join(this.#root, name);
        const stats = await lstat(folder);
        if (stats.isDirectory() && Date.now() - stats.mtimeMs > STALE_MS) await removeSkillTree(folder);
      });
    // A folder that vanishes between the listing and lstat must not fail the session that waits
    // for the sweep.
    await Promise.allSettled(removals);
  }
}
