/*
 * Checks on a real folder that an atomic write replaces content, keeps files private and leaves no
 * temporary file behind.
 */
import { mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { writeFileAtomically } from "./atomicWrite.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";

test("replaces a file whole, or leaves everything as it was", async () => {
  const folder = path.join(await temporaryFolder(), "state");
  const file = path.join(folder, "session.json");
  await writeFileAtomically(file, "old");
  // Both writes share a target, so they succeed only with temporary names of their own.
  await Promise.all([writeFileAtomically(file, "new"), writeFileAtomically(file, "new")]);
  expect(await readFile(file, "utf8")).toBe("new");
  if (process.platform !== "win32") {
    expect([(await stat(folder)).mode & 0o777, (await stat(file)).mode & 0o777]).toEqual([0o700, 0o600]);
  }

  // A folder with something in it can't be replaced by a file, which makes the final move fail.
  const occupied = path.join(folder, "occupied");
  await mkdir(occupied);
  await writeFile(path.join(occupied, "kept"), "");
  // 85 characters of three bytes make 255, the longest usual name. Uncut, the temporary name's
  // suffix would exceed that.
  const long = path.join(folder, "名".repeat(85));
  await writeFileAtomically(long, "x");
  await rm(long);
  await expect(writeFileAtomically(occupied, "x")).rejects.toThrow();
  expect((await readdir(folder)).toSorted()).toEqual(["occupied", "session.json"]);
});
