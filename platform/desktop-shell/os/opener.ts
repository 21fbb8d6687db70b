import { spawn } from "node:child_process";
import { stat } from "node:fs/promises";
import path from "node:path";
import { pathToFileURL } from "node:url";
import type { ShellOpener } from "../interface.ts";
import { callDesktopService, outsideEnvironment } from "./programs.ts";
import { moveToTrash } from "./trash.ts";

/** Some systems' openers stay as long as the program that they opened. */
const OPENED_AFTER_MS = 3000;

/** Schemes that run something or show local files instead of leading somewhere. */
const refusedSchemes = new Set(["file:", "javascript:", "data:", "blob:", "about:"]);

/**
 * Opens addresses and files with what the user has chosen for them. Each reaches the system's opener as
 * one argument that begins with a scheme or a root, so that none can be read as an option or a command.
 */
export class Opener implements ShellOpener {
  readonly #platform: NodeJS.Platform;
  readonly #environment: NodeJS.ProcessEnv;

  constructor(platform: NodeJS.Platform, environment: NodeJS.ProcessEnv) {
    this.#platform = platform;
    this.#environment = environment;
  }

  async openUrl(url: string): Promise<void> {
    const { protocol, href } = new URL(url);
    if (refusedSchemes.has(protocol)) throw new Error(`The system opens no ${protocol} addresses`);
    if (this.#platform === "win32") await this.#launch("rundll32.exe", ["url.dll,FileProtocolHandler", href]);
    else await this.#open(href);
  }

  async openPath(file: string): Promise<void> {
    await requireFile(file);
    if (this.#platform === "win32") await this.#explore(`"${path.normalize(file)}"`);
    else await this.#open(file);
  }

  async revealPath(file: string): Promise<void> {
    await requireFile(file);
    if (this.#platform === "win32") await this.#explore(`/select,"${path.normalize(file)}"`);
    else if (this.#platform === "darwin") await this.#launch("/usr/bin/open", ["-R", file]);
    else await this.#revealWithFileManager(file).catch(() => this.#open(path.dirname(file)));
  }

  trashPath(file: string): Promise<void> {
    return moveToTrash(this.#platform, this.#environment, file);
  }

  #open(target: string): Promise<void> {
    return this.#launch(this.#platform === "darwin" ? "/usr/bin/open" : "xdg-open", [target]);
  }

  async #revealWithFileManager(file: string): Promise<void> {
    const name = "org.freedesktop.FileManager1";
    // The tool would take a comma for the end of the address.
    const address = pathToFileURL(file).href.replaceAll(",", "%2C");
    await callDesktopService(
      this.#environment,
      { service: name, object: "/org/freedesktop/FileManager1", method: `${name}.ShowItems` },
      `array:string:${address}`,
      "string:",
    );
  }

  /** Explorer's exit code is meaningless, and it needs its own quoting. */
  #explore(line: string): Promise<void> {
    return this.#launch("explorer.exe", [line], { windowsVerbatimArguments: true, ignoreCode: true });
  }

  #launch(
    command: string,
    parameters: readonly string[],
    { windowsVerbatimArguments = false, ignoreCode = false } = {},
  ): Promise<void> {
    return new Promise((resolve, reject) => {
      const child = spawn(command, parameters, {
        env: outsideEnvironment(this.#environment),
        stdio: "ignore",
        // What the user opens outlives the application.
        detached: this.#platform !== "win32",
        windowsVerbatimArguments,
      });
      const timer = setTimeout(resolve, OPENED_AFTER_MS);
      child.once("error", reject);
      child.once("exit", (code) => {
        clearTimeout(timer);
        if (code === 0 || ignoreCode) resolve();
        else reject(new Error(`${path.basename(command)} ended with ${code}`));
      });
      child.unref();
    });
  }
}

async function requireFile(file: string): Promise<void> {
  if (!path.isAbsolute(file)) throw new Error("Only absolute paths can be opened");
  await stat(file);
}
