import { mkdir, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../src/host/testing/temporaryFolder.ts";
import { browserCandidates, findBrowser } from "./find.mjs";

test.each([
  [
    "win32",
    {
      Path: "C:\\Tools;relative",
      LOCALAPPDATA: "C:\\Users\\lin\\AppData\\Local",
      ProgramFiles: "C:\\Programs",
    },
    [
      "C:\\Tools\\msedge.exe",
      "C:\\Users\\lin\\AppData\\Local\\Google\\Chrome\\Application\\chrome.exe",
      "C:\\Programs\\Microsoft\\Edge\\Application\\msedge.exe",
    ],
  ],
  [
    "darwin",
    { PATH: "/opt/homebrew/bin" },
    [
      "/opt/homebrew/bin/chromium",
      "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
      "/home/lin/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
    ],
  ],
] as const)(
  "browsers are found where %s has them, also one user's own",
  (platform, environment, expected) => {
    const found = [...browserCandidates(environment, platform, "/home/lin")];
    expect(found.filter((file) => expected.some((each) => each === file))).toEqual(expected);
  },
);

test.runIf(process.platform === "linux")("a browser in a snap is left alone", async () => {
  const folder = await temporaryFolder();
  const program = async (name: string, script: string) => {
    const file = path.join(folder, name);
    await mkdir(path.dirname(file), { recursive: true });
    await writeFile(file, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    return file;
  };
  await symlink(await program("bin/snap", "exit 1"), path.join(folder, "chromium"));
  const starter = await program("chromium-browser", 'exec /snap/bin/chromium "$@"');
  expect(findBrowser({ PATH: folder })).toBeUndefined();
  // The user may know better.
  expect(findBrowser({ PATH: folder, CORVANE_BROWSER: starter })).toBe(starter);
  const edge = await program("microsoft-edge", "exit 1");
  expect(findBrowser({ PATH: folder })).toBe(edge);
});
