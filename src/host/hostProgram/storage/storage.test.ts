/*
 * Runs the storage modules on real temporary folders, so that links, modes and renames are those
 * of the file system; the signing key path is only computed. The platform is an argument, so the
 * Windows fallback is tested without Windows.
 */
import { readFile, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { expectMode } from "../../testing/fileMode.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { resolveDesktopExecutionSigningKeyFile } from "./signingKey.ts";
import { JsonlDesktopHostStructuredLogSink } from "./logSink.ts";
import { JsonDesktopHostPreferencesStore } from "./preferencesStore.ts";
import { resolveDesktopHostStorageRoot } from "./root.ts";

test("a link in place of the storage root is refused; Windows falls back to the recovery directory", async () => {
  const userData = await temporaryFolder();
  // The link leads to a real directory, so a check that followed it would find nothing wrong.
  await symlink(await temporaryFolder(), path.join(userData, "runtime-host"));
  await expect(resolveDesktopHostStorageRoot(userData, "darwin")).rejects.toThrow(
    "DESKTOP_HOST_STORAGE_ROOT_UNSAFE",
  );
  using warn = vi.spyOn(console, "warn").mockReturnValue();
  const root = await resolveDesktopHostStorageRoot(userData, "win32");
  expect(path.basename(root)).toBe("runtime-host-recovered-v1");
  expectMode(root, 0o700);
  expect(warn).toHaveBeenCalledWith(expect.any(String), "DESKTOP_HOST_STORAGE_ROOT_UNSAFE");
});

test("incomplete preferences count as absent, and simultaneous saves do not collide", async () => {
  const root = await temporaryFolder();
  const store = new JsonDesktopHostPreferencesStore(root);
  await writeFile(path.join(root, "desktop-preferences.json"), '{"autoStart":false}');
  expect(await store.load()).toBeUndefined();
  const preferences = { autoStart: false, autoStop: true };
  // Both saves write the same content, so the result does not depend on which ends last.
  await Promise.all([store.save(preferences), store.save(preferences)]);
  expect(await store.load()).toEqual(preferences);
});

test("the log takes only known keys, stays private and rotates just before it would overflow", async () => {
  const file = path.join(await temporaryFolder(), "log.jsonl");
  const line = '{"event":"A"}\n';
  // Leaves room for exactly one line: 16384 - 14 = 16370 bytes.
  const old = "x".repeat(16_384 - line.length);
  await writeFile(file, old, { mode: 0o644 });
  const sink = new JsonlDesktopHostStructuredLogSink(file, 16_384);
  // The first three are dropped: an unlisted key, an array, two lines in one string. The other two
  // form a batch of 28 bytes, which would overflow, so they are written singly: one fills the file
  // to exactly 16384, the next rotates it.
  for (const each of ['{"actorId":"ann"}\n', "[]\n", "{}\n{}\n", line, line]) sink.append(each);
  await sink.flush();
  expect(await readFile(`${file}.1`, "utf8")).toBe(old + line);
  expect(await readFile(file, "utf8")).toBe(line);
  // The file began as 0644; the first append corrected the mode, and the rename kept it.
  expectMode(`${file}.1`, 0o600);
});

// Each row after the first breaks one condition: unpackaged build, plain http, local host name.
test.each([
  ["http://localhost:8080", false, "/tmp/corvane-development-secrets-501/execution-signing.key"],
  ["http://localhost:8080", true, undefined],
  ["https://localhost", false, undefined],
  ["http://example.com", false, undefined],
])("the development signing key for %s (packaged: %s)", (url, packaged, expected) => {
  expect(resolveDesktopExecutionSigningKeyFile(url, {}, packaged, "/tmp", 501)).toBe(
    expected && path.normalize(expected),
  );
});
