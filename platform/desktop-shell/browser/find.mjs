// Plain JavaScript: the set-up runs it before anything is installed.
import { accessSync, constants } from "node:fs";
import path from "node:path";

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

/** @param {NodeJS.ProcessEnv} environment */
function* candidates(environment) {
  if (environment.CORVANE_BROWSER) yield environment.CORVANE_BROWSER;
  const windows = process.platform === "win32";
  const folders = (environment.PATH ?? "").split(path.delimiter).filter((folder) => path.isAbsolute(folder));
  // A browser in a snap may not read the application's folders: only when there is no other.
  const isSnap = (/** @type {string} */ folder) => folder.startsWith("/snap/");
  for (const group of [folders.filter((folder) => !isSnap(folder)), folders.filter(isSnap)]) {
    for (const name of names) {
      for (const folder of group) yield path.join(folder, windows ? `${name}.exe` : name);
    }
  }
  if (process.platform === "darwin") {
    for (const application of ["Google Chrome", "Chromium", "Microsoft Edge"]) {
      yield `/Applications/${application}.app/Contents/MacOS/${application}`;
    }
  }
  if (windows) {
    for (const root of ["ProgramFiles", "ProgramFiles(x86)", "LOCALAPPDATA"]) {
      const base = environment[root];
      if (!base) continue;
      yield path.join(base, "Google", "Chrome", "Application", "chrome.exe");
      yield path.join(base, "Microsoft", "Edge", "Application", "msedge.exe");
    }
  }
}

/**
 * The Chromium-family browser that draws the windows: `CORVANE_BROWSER`, else the first installed.
 * @param {NodeJS.ProcessEnv} [environment]
 * @returns {string | undefined}
 */
export function findBrowser(environment = process.env) {
  for (const file of candidates(environment)) {
    try {
      accessSync(file, constants.X_OK);
      return file;
    } catch {
      // Not there: the next one.
    }
  }
  return undefined;
}
