import { readdir, rm } from "node:fs/promises";
import path from "node:path";
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import type { DesktopAuthSessionStore } from "../../main/identity/auth/core.ts";
import { isDesktopAuthSession } from "../../main/identity/auth/records.ts";
import { parseAuthState } from "../../main/identity/auth/storedState.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { readTextIfPresent } from "../files/readText.ts";

export const identityDirectory = (userDataRoot: string): string => path.join(userDataRoot, "identity");

async function readJson(file: string): Promise<unknown> {
  const text = await readTextIfPresent(file);
  return text === undefined ? undefined : (JSON.parse(text) as unknown);
}

async function readSession(file: string): Promise<LoginSession | undefined> {
  const session = await readJson(file);
  if (session === undefined || isDesktopAuthSession(session)) return session;
  throw new Error("DESKTOP_AUTH_SESSION_INVALID");
}

/** Also when another program is just reading it, which Windows minds. */
const remove = (file: string) => rm(file, { force: true, recursive: true, maxRetries: 4, retryDelay: 50 });

/** With what a process that was killed while it wrote the file has left beside it. */
async function removeWritten(file: string): Promise<void> {
  const folder = path.dirname(file);
  const names = await readdir(folder).catch(() => []);
  const unfinished = names.filter(
    (name) => name.startsWith(`${path.basename(file)}.`) && name.endsWith(".tmp"),
  );
  await Promise.all([file, ...unfinished.map((name) => path.join(folder, name))].map(remove));
}

type Write = () => Promise<LoginSession | null>;

/**
 * The login in a private file. It is read once a run and then kept in memory. After a failed write nothing
 * is returned until it succeeds, or another one does: what is on the disk is not what counts.
 */
export class LocalDesktopAuthSessionStore implements DesktopAuthSessionStore {
  readonly #file: string;
  readonly #legacyFiles: readonly string[];
  readonly #obsoleteFiles: readonly string[];
  readonly #stateFile: string | undefined;
  readonly #serialized = createSerialQueue();
  #session: Promise<LoginSession | null> | undefined;
  /** Retried on the next load: there may be disk space by then. */
  #unfinished: Write | undefined;
  /** As it was written last. */
  #state: string | undefined;
  #isSignedOut = false;
  /** Detects a read that a save or clear has overtaken. */
  #generation = 0;

  constructor(
    file: string,
    legacyFiles: readonly string[] = [],
    obsoleteFiles: readonly string[] = [],
    stateFile?: string,
  ) {
    this.#file = file;
    this.#legacyFiles = legacyFiles;
    this.#obsoleteFiles = obsoleteFiles;
    this.#stateFile = stateFile;
  }

  async load(): Promise<LoginSession | null> {
    const generation = this.#generation;
    const reading = (this.#session ??= this.#unfinished
      ? this.#change(this.#unfinished)
      : this.#read(generation));
    try {
      const session = await reading;
      if (generation === this.#generation) return session && { ...session };
    } catch (failure) {
      if (generation === this.#generation) {
        if (this.#session === reading) this.#session = undefined;
        throw failure;
      }
    }
    return this.load();
  }

  async save(session: LoginSession): Promise<void> {
    const saved = { ...session };
    await this.#change(async () => {
      await writeFileAtomically(this.#file, JSON.stringify(saved));
      return saved;
    });
  }

  async clear(): Promise<void> {
    await this.#change(async () => {
      const others = [...this.#legacyFiles, ...this.#obsoleteFiles].map(remove);
      const removals = await Promise.allSettled([removeWritten(this.#file), this.#removeState(), ...others]);
      const failure = removals.find((removal) => removal.status === "rejected");
      if (failure) throw failure.reason;
      return null;
    });
  }

  async loadState(): Promise<DesktopAuthState | null> {
    const state = this.#stateFile === undefined ? undefined : await readJson(this.#stateFile);
    return state === undefined ? null : parseAuthState(state);
  }

  async saveState(state: DesktopAuthState): Promise<void> {
    const file = this.#stateFile;
    if (file === undefined) return;
    const text = JSON.stringify(state);
    // In turn with the login: a state that comes around the time of a sign-out must not outlast it.
    await this.#serialized(async () => {
      if (this.#isSignedOut || text === this.#state) return;
      await writeFileAtomically(file, text);
      this.#state = text;
    });
  }

  /** Leaves what this run has written: whoever found nothing to restore may be overtaken by the first reading. */
  async clearState(): Promise<void> {
    await this.#serialized(async () => {
      if (this.#state === undefined) await this.#removeState();
    });
  }

  async #removeState(): Promise<void> {
    this.#state = undefined;
    if (this.#stateFile !== undefined) await removeWritten(this.#stateFile);
  }

  #change(write: Write): Promise<LoginSession | null> {
    this.#generation += 1;
    this.#session = this.#serialized(async () => {
      this.#unfinished = write;
      const session = await write();
      this.#unfinished = undefined;
      this.#isSignedOut = session === null;
      return session;
    });
    return this.#session;
  }

  async #read(generation: number): Promise<LoginSession | null> {
    const current = await readSession(this.#file);
    if (current) return current;
    for (const file of this.#legacyFiles) {
      const session = await readSession(file);
      if (!session) continue;
      if (generation !== this.#generation) return null;
      await this.save(session);
      return session;
    }
    return null;
  }
}

export function createDesktopAuthSessionStore(userDataRoot: string): LocalDesktopAuthSessionStore {
  const file = (name: string) => path.join(identityDirectory(userDataRoot), name);
  return new LocalDesktopAuthSessionStore(
    file("session.local.json"),
    [file("session.development.json")],
    [file("session.bin")],
    file("state.local.json"),
  );
}
