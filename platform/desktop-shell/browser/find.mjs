// Plain JavaScript: the set-up runs it before anything is installed.
import { accessSync, constants, readFileSync, realpathSync, statSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";

const MAX_SCRIPT_BYTES = 10_000;

const names = [
  "chromium",
  "google-chrome-stable",
  "google-chrome",
  "microsoft-edge-stable",
  "microsoft-edge",
  "chrome",
  "msedge",
  "chromium-browser",
];

/** Below the folder of programs; on macOS and Windows many are installed for one user only. */
const installed = {
  darwin: ["Chromium", "Google Chrome", "Microsoft Edge"].map((name) => `${name}.app/Contents/MacOS/${name}`),
  win32: [
    "Chromium\\Application\\chrome.exe",
    "Google\\Chrome\\Application\\chrome.exe",
    "Microsoft\\Edge\\Application\\msedge.exe",
  ],
};

/**
 * @param {NodeJS.ProcessEnv} environment
 * @param {NodeJS.Platform} platform
 */
export function* browserCandidates(environment, platform, home = homedir()) {
  if (environment.CORVANE_BROWSER) yield environment.CORVANE_BROWSER;
  const windows = platform === "win32";
  const { delimiter, isAbsolute, join } = windows ? path.win32 : path.posix;
  // A copy of the environment has the name as Windows writes it.
  const searchPath = environment.PATH ?? environment.Path ?? "";
  const folders = searchPath.split(delimiter).filter((folder) => isAbsolute(folder));
  for (const name of names) {
    for (const folder of folders) yield join(folder, windows ? `${name}.exe` : name);
  }
  if (platform !== "darwin" && !windows) return;
  const roots = windows
    ? ["ProgramFiles", "ProgramFiles(x86)", "LOCALAPPDATA"].map((name) => environment[name])
    : ["/Applications", join(home, "Applications")];
  for (const file of installed[platform]) {
    for (const root of roots) if (root) yield join(root, file);
  }
}

/**
 * A browser in a snap may not write below ~/.config, where the application's data is. Ubuntu also has a script
 * in /usr/bin that starts it.
 */
function isSnap(/** @type {string} */ file) {
  if (/^\/snap\/|\/bin\/snap$/.test(realpathSync(file))) return true;
  return statSync(file).size < MAX_SCRIPT_BYTES && readFileSync(file, "utf8").includes("/snap/bin/");
}

/**
 * The Chromium-family browser that draws the windows: `CORVANE_BROWSER`, else the first installed.
 * @param {NodeJS.ProcessEnv} [environment]
 * @returns {string | undefined}
 */
export function findBrowser(environment = process.env) {
  for (const file of browserCandidates(environment, process.platform)) {
    try {
      accessSync(file, constants.X_OK);
      if (file === environment.CORVANE_BROWSER || process.platform !== "linux" || !isSnap(file)) return file;
    } catch {
      // Not there: the next one.
    }
  }
  return undefined;
}
