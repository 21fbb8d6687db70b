/*
 * Runs `removeLeftovers` on a user data folder and a temporary folder filled with leftovers and
 * lookalikes. Files keep their real times, and `left` moves the clock ahead instead. Its calls
 * build on each other, since what one removes is missing for the next, so the hours must rise.
 */
import { mkdir, readdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { removeLeftovers } from "./leftovers.ts";

test("what killed processes have left goes after a day, and nothing else", async () => {
  const [userData, temporary] = [await temporaryFolder(), await temporaryFolder()];
  const unfinished = "state.json.0b6ad8a2-7d58-4a6e-9a3c-2f4f0c1f9d11.tmp";
  const videos = path.join(userData, "media-generation/owner");
  for (const folder of [path.join(userData, "tabs"), videos]) await mkdir(folder, { recursive: true });
  await writeFile(path.join(videos, "job.bin"), "");
  // `my.tmp` has no UUID before its ending and must stay.
  for (const name of ["state.json", unfinished, "my.tmp"])
    await writeFile(path.join(userData, "tabs", name), "{}");
  // Only the first name matches: "notes" has five characters instead of six, and the last name
  // lacks the middle part.
  for (const name of ["corvane-runtime-handoff-aB3dE6", "corvane-runtime-handoff-notes", "corvane-aB3dE6"])
    await mkdir(path.join(temporary, name));
  const skill = path.join(userData, "room/.corvane-agentic/runtime/skills", "0".repeat(64));
  await mkdir(path.join(skill, "files-aB3dE6"), { recursive: true });
  const left = async (hours: number) => {
    await removeLeftovers(userData, { temporary, now: Date.now() + hours * 60 * 60_000 });
    return [...(await readdir(path.join(userData, "tabs"))), ...(await readdir(temporary))].length;
  };

  // Three names in `tabs` and three in the temporary folder; after 25 hours one of each is gone.
  expect(await left(23)).toBe(6);
  expect(await readdir(videos)).toHaveLength(1);
  expect(await left(25)).toBe(4);
  expect(await readdir(path.join(userData, "tabs"))).not.toContain(unfinished);
  expect(await readdir(videos)).toEqual([]);
  // Copies of skills stay for 30 days, so only the 31 days below remove this one.
  expect(await readdir(skill)).toHaveLength(1);
  await left(31 * 24);
  expect(await readdir(skill)).toEqual([]);
});
