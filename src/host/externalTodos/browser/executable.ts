/*
 * Finds a browser by probing known install locations one after another. The platform, environment
 * and file check are parameters, so the choice can be tried for any system.
 */
import { access } from "node:fs/promises";
import path from "node:path";
import type { Environment } from "../../processes/searchPath.ts";

const CHROME = "Google Chrome.app/Contents/MacOS/Google Chrome";
const EDGE = "Microsoft Edge.app/Contents/MacOS/Microsoft Edge";

/**
 * The order is the preference. On macOS, Edge in /Applications comes before a Chrome in the user's
 * own folder.
 */
function candidates(platform: NodeJS.Platform, environment: Environment): readonly string[] {
  if (platform === "darwin") {
    const { HOME } = environment;
    const installed = [`/Applications/${CHROME}`, `/Applications/${EDGE}`];
    return HOME ? [...installed, path.posix.join(HOME, "Applications", CHROME)] : installed;
  }
  if (platform === "linux")
    return ["google-chrome", "google-chrome-stable", "microsoft-edge", "chromium", "chromium-browser"].map(
      (name) => `/usr/bin/${name}`,
    );
  // Any platform but macOS and Linux gets the Windows locations. With LOCALAPPDATA set there are
  // five: three for Chrome, then two for Edge.
  const programs = environment["ProgramFiles"] ?? "C:\\Program Files";
  const programs32 = environment["ProgramFiles(x86)"] ?? "C:\\Program Files (x86)";
  const local = environment["LOCALAPPDATA"];
  const below = (folder: string, vendor: string) => path.win32.join(folder, vendor);
  return [
    ...[programs, programs32, ...(local ? [local] : [])].map((folder) =>
      below(folder, "Google\\Chrome\\Application\\chrome.exe"),
    ),
    ...[programs, programs32].map((folder) => below(folder, "Microsoft\\Edge\\Application\\msedge.exe")),
  ];
}

/** The first installed of Chrome and Edge. */
export async function resolveChromiumExecutable(
  platform: NodeJS.Platform = process.platform,
  environment: Environment = process.env,
  exists: (file: string) => Promise<boolean> = (file) =>
    access(file).then(
      () => true,
      () => false,
    ),
): Promise<string> {
  // Checked in turn, not at once, so that the earliest in the list wins and not the quickest
  // answer.
  for (const file of candidates(platform, environment)) if (await exists(file)) return file;
  throw new Error("OSTREL_KELT_EXTERNAL_BROWSER_UNAVAILABLE");
}
