import { randomUUID } from "node:crypto";
import { mkdir, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";

const NAME = /^corvane-[0-9a-f]{12}$/;

/** Profiles that go with their browser. After a crash the next one that is made removes them. */
export class TemporaryProfiles {
  /** Holds the name of each. They lie elsewhere, since the browser puts a socket there, whose path must be short. */
  readonly #names: string;
  #cleaned: Promise<unknown> | undefined;

  constructor(names: string) {
    this.#names = names;
  }

  async create(): Promise<string> {
    this.#cleaned ??= this.#removeLeft();
    await this.#cleaned;
    const name = `corvane-${randomUUID().replaceAll("-", "").slice(0, 12)}`;
    await mkdir(this.#names, { recursive: true, mode: 0o700 });
    await writeFile(path.join(this.#names, name), "");
    const profile = path.join(tmpdir(), name);
    await mkdir(profile, { mode: 0o700 });
    return profile;
  }

  async remove(profile: string): Promise<void> {
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
    await rm(path.join(this.#names, path.basename(profile)), { force: true });
  }

  async #removeLeft(): Promise<void> {
    const names = await readdir(this.#names).catch((): string[] => []);
    const left = names.filter((name) => NAME.test(name)).map((name) => path.join(tmpdir(), name));
    await Promise.allSettled(left.map((profile) => this.remove(profile)));
  }
}
