/*
 * Runs the opener against small shell scripts that take the place of the desktop's programs, and
 * against real files in a temporary folder. The scripts write down what they receive, so a test
 * can compare the exact arguments, or find no log where nothing may start. The macOS test only
 * compares computed parameters and starts nothing.
 */
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { macOpenParameters, Opener } from "./opener.ts";

let folder: string;
let opener: Opener;

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), "opener-"));
  // The folder comes first, so scripts installed there hide the system's programs of the same
  // name.
  opener = new Opener("linux", { PATH: `${folder}:/usr/bin:/bin`, CORVANE_TOKEN: "secret" });
});
afterEach(() => rm(folder, { recursive: true }));

async function install(name: string, script: string): Promise<void> {
  await writeFile(path.join(folder, name), `#!/bin/sh\n${script}\n`);
  await chmod(path.join(folder, name), 0o755);
}

/**
 * Logs the number of arguments, then each argument on its own line, and last the token, which
 * leaves an empty line if it was not passed on.
 */
const record = (name: string) => `printf '%s\\n' "$#" "$@" "$CORVANE_TOKEN" > "${folder}/${name}.log"`;
const log = (name: string) => readFile(path.join(folder, `${name}.log`), "utf8");

test("an address reaches the system's opener as one argument, and none of our settings with it", async () => {
  await install("xdg-open", record("open"));
  await opener.openUrl("https://example.com/a b?q=$(id);`id`&x='1'");
  expect(await log("open")).toBe("1\nhttps://example.com/a%20b?q=$(id);`id`&x=%271%27\n\n");
});

test("what is no address, or could show or run something local, is refused", async () => {
  await install("xdg-open", record("open"));
  // The first and the last do not parse as addresses without a base; the two between have refused
  // schemes.
  for (const url of ["--help", "file:///etc/passwd", "javascript:alert(1)", "/bin/sh"]) {
    await expect(opener.openUrl(url)).rejects.toThrow();
  }
  await expect(opener.openPath("xdg-open")).rejects.toThrow("absolute");
  await expect(opener.openPath(path.join(folder, "missing"))).rejects.toThrow("ENOENT");
  await expect(log("open")).rejects.toThrow("ENOENT");
});

test("a file that the system cannot open is a failure", async () => {
  // It ends well within the three seconds after which the opener would take the file for opened.
  await install("xdg-open", "exit 3");
  await expect(opener.openPath(path.join(folder, "xdg-open"))).rejects.toThrow("xdg-open ended with 3");
});

test("the file manager shows a file, or its folder where it cannot", async () => {
  const file = path.join(folder, "a, b's 文件.txt");
  await writeFile(file, "");
  await install("xdg-open", record("open"));
  await install("dbus-send", record("bus"));
  await opener.revealPath(file);
  // The comma has to arrive as %2C, which pathToFileURL alone would not do; the empty string is
  // the call's second value.
  expect(await log("bus")).toContain(`${encodeURI(folder)}/a%2C%20b's%20%E6%96%87%E4%BB%B6.txt\nstring:\n`);
  await install("dbus-send", "exit 1");
  await opener.revealPath(file);
  expect(await log("open")).toBe(`1\n${folder}\n\n`);
});

test("files of one name lie side by side in the trash, each with where it came from", async () => {
  const trash = path.join(folder, "data/Trash");
  const user = new Opener("linux", { XDG_DATA_HOME: path.join(folder, "data") });
  const note = path.join(folder, "计划 %.md");
  // 84 characters of 3 bytes each and the ending make 255 bytes, the usual limit for a file name,
  // so there is no room to append .trashinfo to it.
  const long = path.join(folder, `${"文".repeat(84)}.md`);
  for (const text of ["one", "two"]) {
    await writeFile(note, text);
    await user.trashPath(note);
  }
  await mkdir(long);
  await user.trashPath(long);
  expect(await readFile(path.join(trash, "files/计划 %.2.md"), "utf8")).toBe("two");
  expect(await readFile(path.join(trash, "info/计划 %.md.trashinfo"), "utf8")).toContain(
    `${encodeURIComponent("计划 %.md")}\nDeletionDate=2`,
  );
  // The three are both notes and the long folder; nothing but the trash's own parent is left
  // behind.
  expect([(await readdir(path.join(trash, "files"))).length, (await readdir(folder)).toSorted()]).toEqual([
    3,
    ["data"],
  ]);
});

test.each([
  ["another browser", "/Applications/Safari.app", ["https://example.com"]],
  ["no known program", "", ["https://example.com"]],
  [
    "the browser of the application's windows",
    "/Applications/Google Chrome.app",
    ["-n", "-a", "/Applications/Google Chrome.app", "--args", "https://example.com"],
  ],
])("on macOS a link for %s reaches the user", (_, handler, expected) => {
  // This program lies inside the bundle that macOS names as the handler, so the two match by the
  // path up to the slash.
  const own = "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome";
  expect(macOpenParameters("https://example.com", handler, own)).toEqual(expected);
});
