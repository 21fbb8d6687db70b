/*
 * Exercises the sealed storage with real key files, each test in a root of its own. The first test
 * lets several storages share one root and checks that a sealed text opens only unchanged and with
 * the same key. The second puts something unusable in the key's place and checks that the storage
 * is unavailable until it is moved away.
 */
import { chmod, mkdir, readdir, readFile, rename, stat, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { ApplicationDesensitizationSecureStorage } from "./sealedStorage.ts";

const open = (root: string) => ApplicationDesensitizationSecureStorage.open(root);
const UNAVAILABLE = "DESENSITIZATION_LOCAL_STORAGE_UNAVAILABLE";
const KEY = "local-storage-v1.key";

test("what one process seals, each process of the same root opens, and nobody else", async () => {
  const root = path.join(await temporaryFolder(), "state", "keys");
  // All eight look for a key that does not exist yet. Those that lose the race must take the
  // winner's key, or the texts could not be exchanged below.
  const [first, ...others] = await Promise.all(Array.from({ length: 8 }, () => open(root)));
  const sealed = first!.encrypt("密 rules");
  expect(sealed.includes("rules")).toBe(false);
  // Each call draws a new nonce, so equal texts look different once sealed.
  expect(first!.encrypt("密 rules")).not.toEqual(sealed);
  for (const other of others) expect(other.decrypt(sealed)).toBe("密 rules");
  expect((await open(root)).decrypt(new Uint8Array(sealed))).toBe("密 rules");
  // 6 bytes of format, 12 of nonce and 16 of tag, with no text after them.
  expect(first!.encrypt("")).toHaveLength(34);
  expect(first!.decrypt(first!.encrypt(""))).toBe("");

  // The losers of the race must not leave temporary files beside the key.
  expect(await readdir(root)).toEqual([KEY]);
  if (process.platform !== "win32") {
    await chmod(path.join(root, KEY), 0o644);
    await open(root);
    expect((await stat(path.join(root, KEY))).mode & 0o777).toBe(0o600);
  }

  const stranger = await open(await temporaryFolder());
  expect(() => stranger.decrypt(sealed)).toThrow(UNAVAILABLE);
  expect(() => first!.decrypt(sealed.subarray(0, 33))).toThrow(UNAVAILABLE);
  // Flips one bit in each byte in turn, so that format, nonce, tag and text are all covered.
  for (let index = 0; index < sealed.length; index++) {
    const changed = Buffer.from(sealed);
    changed[index]! ^= 1;
    expect(() => first!.decrypt(changed)).toThrow(UNAVAILABLE);
  }
});

test.each<[string, (file: string) => Promise<unknown>]>([
  ["too short", (file) => writeFile(file, Buffer.alloc(31))],
  ["a folder", (file) => mkdir(file)],
  [
    "a link",
    async (file) => {
      // The target has the right size, so being a link is the only thing wrong with it.
      await writeFile(`${file}.real`, Buffer.alloc(32));
      await symlink(`${file}.real`, file);
    },
  ],
])("a key file that is %s is neither used nor replaced", async (_, damage) => {
  const root = await temporaryFolder();
  const file = path.join(root, KEY);
  await damage(file);
  const storage = await open(root);
  expect(storage.isAvailable()).toBe(false);
  expect(() => storage.encrypt("")).toThrow(UNAVAILABLE);
  // Had the first opening replaced the file, this one would find a usable key.
  expect((await open(root)).isAvailable()).toBe(false);

  await rename(file, `${file}.old`);
  expect((await open(root)).isAvailable()).toBe(true);
  expect(await readFile(file)).toHaveLength(32);
});
