import { expect, test } from "vitest";
import { browserCandidates } from "./find.mjs";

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
