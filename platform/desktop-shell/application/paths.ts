import { existsSync, readFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import path from "node:path";
import type { ShellPaths } from "../interface.ts";
import { applicationDataFolder, xdgFolder } from "./folders.mjs";
import { readWindowsFolders } from "./windowsFolders.ts";

export type UserFolder = "desktop" | "documents" | "downloads";
const folderNames = { desktop: "Desktop", documents: "Documents", downloads: "Downloads" } as const;
const xdgNames = { desktop: "DESKTOP", documents: "DOCUMENTS", downloads: "DOWNLOAD" } as const;

export interface PathsOptions {
  readonly platform: NodeJS.Platform;
  readonly environment: NodeJS.ProcessEnv;
  /** The folder that holds the application's `package.json`. */
  readonly application: string;
  /** Names the application's folder among those of the user's other applications. */
  name(): string;
}

/** Where things are on this machine for this user. */
export class ApplicationPaths implements ShellPaths {
  readonly executable = process.execPath;
  readonly home = homedir();
  readonly temporary = tmpdir();
  readonly application: string;
  readonly resources: string;
  readonly packaged: boolean;
  readonly #options: PathsOptions;
  #userData: string | undefined;
  #windowsFolders: Partial<Record<UserFolder, string>> = {};

  constructor(options: PathsOptions) {
    this.#options = options;
    this.application = options.application;
    // When installed, the application is inside its resources folder; in a checkout it is the reverse.
    const parent = path.dirname(options.application);
    this.packaged = path.basename(parent).toLowerCase() === "resources";
    this.resources = this.packaged ? parent : path.join(options.application, "resources");
  }

  /** Until then, the user's folders are where most have them. */
  async read(): Promise<void> {
    const { platform, environment } = this.#options;
    if (platform === "win32") this.#windowsFolders = await readWindowsFolders(environment);
  }

  get applicationData(): string {
    return applicationDataFolder(this.#options.platform, this.#options.environment);
  }

  /** The user's settings, where the desktop follows the XDG rules. */
  get configuration(): string {
    return xdgFolder(this.#options.environment.XDG_CONFIG_HOME) ?? path.join(this.home, ".config");
  }

  /** What the user's programs keep for each other, by the same rules. */
  get sharedData(): string {
    return xdgFolder(this.#options.environment.XDG_DATA_HOME) ?? path.join(this.home, ".local", "share");
  }

  get userData(): string {
    return this.#userData ?? path.join(this.applicationData, this.#options.name());
  }

  set userData(folder: string) {
    this.#userData = folder;
  }

  get desktop(): string {
    return this.#userFolder("desktop");
  }

  get documents(): string {
    return this.#userFolder("documents");
  }

  get downloads(): string {
    return this.#userFolder("downloads");
  }

  #userFolder(folder: UserFolder): string {
    const { platform, environment } = this.#options;
    const moved = this.#windowsFolders[folder];
    if (moved !== undefined) return moved;
    const usual = path.join(this.home, folderNames[folder]);
    if (platform === "win32" && environment.OneDrive && !existsSync(usual)) {
      return path.join(environment.OneDrive, folderNames[folder]);
    }
    return platform === "linux" ? (this.#xdgUserFolder(folder) ?? usual) : usual;
  }

  /** The desktop's own setting: folders may carry names in the user's language. */
  #xdgUserFolder(folder: UserFolder): string | undefined {
    try {
      const settings = readFileSync(path.join(this.configuration, "user-dirs.dirs"), "utf8");
      const setting = new RegExp(`^\\s*XDG_${xdgNames[folder]}_DIR="(.+)"`, "m").exec(settings)?.[1];
      return setting?.replace(/^\$HOME(?=\/|$)/, this.home).replaceAll(/\\(.)/g, "$1");
    } catch {
      return undefined;
    }
  }
}
