import { mkdir, readFile, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import {
  assertWindowsPathBudget,
  claimComponentPath,
  componentPathMatches,
  desensitizationStorageRoots,
} from "./storage.ts";

const INVALID = "DESENSITIZATION_MANIFEST_INVALID";
const [id, twin] = ["0".repeat(63), "0".repeat(62) + "1"].map((start) => start.padEnd(64, "a"));

test("two ids that begin alike never share a short directory", async () => {
  const home = await temporaryFolder();
  const directory = await claimComponentPath(home, "ocr", id!, "compact-v1");
  expect(path.relative(home, directory)).toBe(path.join("c", "o", "0".repeat(16)));
  await expect(claimComponentPath(home, "ocr", twin!, "compact-v1")).rejects.toThrow(INVALID);
  expect(await readFile(`${directory}.id`, "utf8")).toBe(id);

  await writeFile(`${directory}.id`, `${id}\n`);
  expect(await componentPathMatches(home, "ocr", id!, "compact-v1")).toBe(false);
});

test("leaves alone what the installer hasn't made", async () => {
  const home = await temporaryFolder();
  await mkdir(path.join(home, "c", "f", "0".repeat(16)), { recursive: true });
  await expect(claimComponentPath(home, "fonts", id!, "compact-v1")).rejects.toThrow(INVALID);
  await symlink(home, path.join(home, "components"));
  await expect(claimComponentPath(home, "fonts", id!, "legacy")).rejects.toThrow(
    "DESENSITIZATION_PATH_UNAVAILABLE",
  );
});

test("keeps components under short paths on Windows", () => {
  const roots = desensitizationStorageRoots("C:\\Users\\a", "C:\\Users\\a\\Data", "development", "win32");
  expect(roots).toEqual({
    home: "C:\\Users\\a\\.cv\\d",
    stateHome: "C:\\Users\\a\\Data\\desensitization",
    legacyHome: "C:\\Users\\a\\Data\\desensitization",
  });
  const name = "x".repeat(247 - roots.home.length - 1);
  assertWindowsPathBudget(roots.home, [name], "win32");
  expect(() => assertWindowsPathBudget(roots.home, [`${name}x`], "win32")).toThrow(
    "DESENSITIZATION_PATH_TOO_LONG",
  );
});
