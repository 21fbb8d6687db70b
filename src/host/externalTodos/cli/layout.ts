import { stat } from "node:fs/promises";
import path from "node:path";
import type { OstrelCliRelease } from "../../../main/shell/ostrelCliRelease.ts";
import {
  desktopToolLocations,
  pathDelimiter,
  readEnvironmentValue,
  splitPath,
  type DesktopToolLocations,
  type Environment,
} from "../../processes/searchPath.ts";

/** Where the vendor's tool, npm and the script runtime lie on a user's machine. */

export const CLI_PACKAGE = "ostrel-work-cli";

export interface OstrelCliOptions {
  /** The application's own: its search path grows by what is installed. */
  readonly environment: Environment;
  /** Decides how folders are laid out: a run from source on Linux has those of macOS. */
  readonly platform: NodeJS.Platform;
  /** False where the user's terminals are left as they are. */
  readonly publishesToTerminals: boolean;
  /** The official archive for this machine. */
  readonly nodeTarget: string;
  readonly release: OstrelCliRelease;
  readonly fetchImpl?: typeof fetch;
}

type Layout = Pick<OstrelCliOptions, "platform">;

const isWindows = ({ platform }: Layout) => platform === "win32";

export const toolLocations = ({
  environment,
  platform,
}: OstrelCliOptions): DesktopToolLocations | undefined => desktopToolLocations(environment, platform);

export const globalModules = (layout: Layout, prefix: string): string =>
  path.join(prefix, isWindows(layout) ? "node_modules" : "lib/node_modules");

/** The prefix whose commands lie in the directory. */
export const prefixOf = (layout: Layout, commands: string): string =>
  isWindows(layout) ? commands : path.dirname(commands);

export const cliEntry = (modules: string): string => path.join(modules, CLI_PACKAGE, "dist", "index.js");

export const managedEntry = (layout: Layout, prefix: string): string =>
  cliEntry(globalModules(layout, prefix));

export const cliCommand = (layout: Layout, directory: string): string =>
  path.join(directory, isWindows(layout) ? `${CLI_PACKAGE}.cmd` : CLI_PACKAGE);

export const nodeExecutable = (layout: Layout, directory: string): string =>
  path.join(directory, isWindows(layout) ? "node.exe" : "node");

export const npmEntry = (layout: Layout, prefix: string): string =>
  path.join(globalModules(layout, prefix), "npm", "bin", "npm-cli.js");

export const isFile = (file: string): Promise<boolean> =>
  stat(file).then(
    (found) => found.isFile(),
    () => false,
  );

export const searchPathOf = (environment: Environment): string =>
  readEnvironmentValue(environment, "PATH") ?? "";

/** Without folders of projects, whose tools are not the user's own. */
export const pathDirectories = ({ environment, platform }: OstrelCliOptions): string[] =>
  splitPath(searchPathOf(environment), pathDelimiter(platform))
    .map((entry) => entry.replace(/^"(.*)"$/, "$1"))
    .filter(
      (entry) => path.isAbsolute(entry) && !entry.toLowerCase().split(/[\\/]/).includes("node_modules"),
    );

export function userHome({ environment, platform }: OstrelCliOptions): string | undefined {
  const home = environment[platform === "win32" ? "USERPROFILE" : "HOME"];
  return home !== undefined && path.isAbsolute(home) ? home : undefined;
}
