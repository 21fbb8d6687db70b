import { randomUUID } from "node:crypto";
import { constants } from "node:fs";
import { chmod, lstat, mkdir, mkdtemp, open, readdir, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import type { RedactionFiles, WorkingFolder } from "../../main/desensitization/ports.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { isMissing } from "../files/readText.ts";

const PRIVATE_FOLDER = { recursive: true, mode: 0o700 } as const;
const RECEIPT_MS = 90 * 24 * 60 * 60_000;
const REMOVE = { recursive: true, force: true, maxRetries: 5 } as const;

/** Opens nothing that a link points to. */
async function readRegularFile(file: string, maxBytes: number): Promise<Uint8Array> {
  const handle = await open(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    const status = await handle.stat();
    if (!status.isFile() || status.size > maxBytes) throw new Error("DESENSITIZATION_OUTPUT_INVALID");
    return await handle.readFile();
  } finally {
    await handle.close();
  }
}

const workingFolder = (folder: string): WorkingFolder => ({
  path: folder,
  write: (name, bytes) => writeFile(path.join(folder, name), bytes, { mode: 0o600, flag: "wx" }),
  async writeForConversion(name, bytes) {
    const { withoutOutsideLinks } = await import("@corvane/office/withoutOutsideLinks.ts");
    const harmless = await withoutOutsideLinks(bytes).catch(() => undefined);
    // The engine says of a file that it can't open, and of no other, that it failed.
    if (harmless) await this.write(name, harmless);
    return harmless ?? bytes;
  },
  read: (name, maxBytes) => readRegularFile(path.join(folder, name), maxBytes),
  // What another program holds open goes with the next start.
  remove: () => rm(folder, REMOVE).catch(() => undefined),
});

interface Roots {
  readonly home: string;
  readonly stateHome: string;
}

/** Removes what an earlier run was working on when it was killed. Nothing else may be using these folders. */
async function removeWorkingCopies(home: string): Promise<void> {
  await Promise.all(["jobs", "t"].map((name) => rm(path.join(home, name), REMOVE).catch(() => undefined)));
}

/** Nobody asks for the account of a copy that left long ago. */
async function removeOldReceipts(stateHome: string): Promise<void> {
  const root = path.join(stateHome, "artifacts");
  const before = Date.now() - RECEIPT_MS;
  for (const name of await readdir(root, { recursive: true }).catch(() => [])) {
    const file = path.join(root, name);
    const status = await lstat(file).catch(() => undefined);
    if (status?.isFile() && status.mtimeMs < before) await rm(file, { force: true }).catch(() => undefined);
  }
}

/** What is stored for one scope: the member's rules, and an account of each produced file. */
export const redactionPlaces = (stateHome: string, key: string) => ({
  profile: path.join(stateHome, "profiles", `${key}.bin`),
  receipts: path.join(stateHome, "artifacts", key),
});

/** The service's own files. Creating it removes the working copies of an earlier run. */
export function createRedactionFiles({ home, stateHome }: Roots): RedactionFiles {
  const jobs = path.join(home, "jobs");
  const cleaned = removeWorkingCopies(home);
  void removeOldReceipts(stateHome);
  const profilePath = (key: string) => redactionPlaces(stateHome, key).profile;
  const corruptPath = (key: string) => `${profilePath(key)}.corrupt-${randomUUID()}`;
  return {
    profiles: {
      read: (key) =>
        readFile(profilePath(key)).catch((failure: unknown) => {
          if (!isMissing(failure)) throw failure;
          return undefined;
        }),
      async write(key, content, verify) {
        const file = profilePath(key);
        await mkdir(path.dirname(file), PRIVATE_FOLDER);
        const temporary = path.join(path.dirname(file), `${key}.${randomUUID()}.tmp`);
        try {
          await writeFile(temporary, content, { mode: 0o600, flag: "wx", flush: true });
          await verify();
          await moveWhenFree(temporary, file);
        } finally {
          await rm(temporary, { force: true });
        }
      },
      isRegularFile: (key) =>
        lstat(profilePath(key)).then(
          (status) => status.isFile(),
          () => false,
        ),
      backUp: (key, content) => writeFile(corruptPath(key), content, { mode: 0o600, flag: "wx" }),
      setAside: (key) => moveWhenFree(profilePath(key), corruptPath(key)),
    },
    async createFolder(prefix) {
      await cleaned;
      await mkdir(jobs, PRIVATE_FOLDER);
      const folder = await mkdtemp(path.join(jobs, prefix));
      await chmod(folder, 0o700);
      return workingFolder(folder);
    },
    async clearTemporary() {
      const temporary = path.join(home, "t");
      const names = await readdir(temporary).catch(() => []);
      // The folder itself stays: an engine may be starting.
      await Promise.all(names.map((name) => rm(path.join(temporary, name), REMOVE).catch(() => undefined)));
    },
    saveReceipt: (scopeKey, sha256, content) =>
      writeFileAtomically(path.join(redactionPlaces(stateHome, scopeKey).receipts, `${sha256}.bin`), content),
  };
}
