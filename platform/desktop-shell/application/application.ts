import { readFileSync } from "node:fs";
import { release } from "node:os";
import path from "node:path";
import { Emitter } from "../events.ts";
import type { ApplicationEvents, ShellApplication } from "../interface.ts";
import { InstanceLock } from "./instanceLock.ts";
import { PreferredLanguages } from "./languages.ts";
import { ApplicationPaths } from "./paths.ts";
import { registerWithWindows, registerWithXdg, type UrlSchemeHandler } from "./urlScheme.ts";

export interface ApplicationOptions {
  /** The application's name until it takes another one. */
  readonly name: string;
  /** The folder that holds the application's `package.json`. */
  readonly folder: string;
  readonly environment: NodeJS.ProcessEnv;
  readonly headless: boolean;
  /** Ends what the shell keeps running; the process ends after it. */
  end(): Promise<void>;
}

/** How long the process may keep running after shutdown has begun. */
const EXIT_TIMEOUT_MS = 2000;

/** The application as the system knows it: one process, from its start to its end. */
export class Application extends Emitter<ApplicationEvents> implements ShellApplication {
  readonly platform = process.platform;
  readonly version: string;
  readonly commandLine: readonly string[] = process.argv;
  readonly paths: ApplicationPaths;
  name: string;
  id: string;
  hardwareAcceleration = true;
  readonly #options: ApplicationOptions;
  readonly #languages: PreferredLanguages;
  #lock: InstanceLock | undefined;
  /** The application may put a quit off to finish its work, but never calls it off. */
  #quitRequested = false;
  #ending = false;

  constructor(options: ApplicationOptions) {
    super();
    const { name, folder, environment } = options;
    this.#options = options;
    this.name = name;
    this.id = name;
    this.paths = new ApplicationPaths({
      platform: this.platform,
      environment,
      application: folder,
      name: () => this.name,
    });
    const manifest = JSON.parse(readFileSync(path.join(folder, "package.json"), "utf8")) as {
      version: string;
    };
    this.version = manifest.version;
    this.#languages = new PreferredLanguages(this.platform, environment);
    this.#obeySignals();
  }

  get packaged(): boolean {
    return this.paths.packaged;
  }

  get systemVersion(): string {
    if (this.platform !== "darwin") return release();
    // The kernel version means nothing to users there.
    const file = "/System/Library/CoreServices/SystemVersion.plist";
    const [, version] = /ProductVersion<\/key>\s*<string>([^<]+)/.exec(readFileSync(file, "utf8")) ?? [];
    return version ?? release();
  }

  setApplicationId(id: string): void {
    this.id = id;
  }

  setUserDataPath(folder: string): void {
    if (this.#lock) throw new Error("The application's data folder is in use already");
    this.paths.userData = folder;
  }

  requestSingleInstanceLock(): Promise<boolean> {
    this.#lock = new InstanceLock(this.paths.userData, (commandLine) => {
      // Otherwise the other start waits for this one's end and becomes the application itself.
      if (!this.#quitRequested) this.emit("second-instance", commandLine);
      return !this.#quitRequested;
    });
    return this.#lock.acquire(this.commandLine);
  }

  disableHardwareAcceleration(): void {
    this.hardwareAcceleration = false;
  }

  async whenReady(): Promise<void> {
    await Promise.all([this.#languages.read(), this.paths.read()]);
  }

  preferredLanguages(): readonly string[] {
    return this.#languages.list();
  }

  async registerUrlScheme(scheme: string): Promise<boolean> {
    // Tests must not change whom the user's links open.
    if (this.#options.headless) return false;
    const { execPath, execArgv, argv } = process;
    // A link must start what the user started, which may run more than this process.
    const launcher = this.#options.environment.CORVANE_LAUNCHER;
    const command = [
      execPath,
      ...(launcher && !this.packaged ? [launcher] : [...execArgv, ...argv.slice(1, 2)]),
    ];
    const icon = path.join(this.paths.resources, "icon.png");
    const handler: UrlSchemeHandler = { scheme, applicationId: this.id, name: this.name, icon, command };
    try {
      if (this.platform === "linux") await registerWithXdg(handler, this.paths.sharedData);
      else if (this.platform === "win32") await registerWithWindows(handler, this.#options.environment);
      // macOS knows only the schemes that an installed application's bundle names.
      else return false;
      return true;
    } catch {
      return false;
    }
  }

  /** The browser's icon carries no badge. */
  clearBadge(): void {}

  quit(): void {
    if (this.#ending) return;
    this.#quitRequested = true;
    let cancelled = false;
    this.emit("before-quit", { preventDefault: () => (cancelled = true) });
    if (cancelled) return;
    this.#ending = true;
    this.emit("will-quit");
    void this.#end();
  }

  /** Emits nothing when the application closes them itself. */
  allWindowsClosed(): void {
    if (!this.#ending) this.emit("window-all-closed");
  }

  exit(code: number): void {
    this.#lock?.release();
    // The browser ends by itself when the pipe to it closes.
    process.exit(code);
  }

  async #end(): Promise<void> {
    await this.#options.end().catch(() => undefined);
    this.#lock?.release();
    // What still writes its last words may finish them.
    setTimeout(() => process.exit(), EXIT_TIMEOUT_MS).unref();
  }

  #obeySignals(): void {
    let interrupted = false;
    process.on("SIGINT", () => {
      if (interrupted) this.exit(130);
      interrupted = true;
      this.quit();
    });
    for (const signal of ["SIGTERM", "SIGHUP"] as const) process.on(signal, () => this.quit());
  }
}
