import { spawn } from "node:child_process";
import { stat } from "node:fs/promises";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { findBrowser } from "../browser/find.mjs";
import type { ShellOpener } from "../interface.ts";
import { outsideEnvironment, runTool } from "@corvane/node/systemTools.ts";
import { moveToTrash } from "@corvane/node/trash.ts";
import { callDesktopService } from "./programs.ts";

/** Some systems' openers stay as long as the program that they opened. */
const OPENED_AFTER_MS = 3000;

/** Schemes that run something or show local files instead of leading somewhere. */
const refusedSchemes = new Set(["file:", "javascript:", "data:", "blob:", "about:"]);

/** Called with an address as its only argument; prints the application that macOS opens it with. */
const MAC_HANDLER_SCRIPT = `function run([address]) {
  ObjC.import("AppKit");
  const handler = $.NSWorkspace.sharedWorkspace.URLForApplicationToOpenURL($.NSURL.URLWithString(address));
  return handler.isNil() ? "" : handler.path.js;
}`;

/**
 * What macOS opens goes to the handler's running process. Where that is the browser that draws the
 * application's own windows, which shows nothing else, the handler is started once more, with the target as its
 * argument: it is then the user's own browser, or passes the target on to it.
 */
export function macOpenParameters(target: string, handler: string, ownBrowser: string | undefined): string[] {
  const isOwn = handler !== "" && ownBrowser?.startsWith(`${handler}/`);
  return isOwn ? ["-n", "-a", handler, "--args", target] : [target];
}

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

  async #open(target: string): Promise<void> {
    if (this.#platform !== "darwin") return this.#launch("xdg-open", [target]);
    const address = path.isAbsolute(target) ? pathToFileURL(target).href : target;
    const query = ["-l", "JavaScript", "-e", MAC_HANDLER_SCRIPT, address];
    const handler = await runTool("/usr/bin/osascript", query, this.#environment).then(
      ({ output }) => output.trim(),
      () => "",
    );
    const parameters = macOpenParameters(target, handler, findBrowser(this.#environment));
    return this.#launch("/usr/bin/open", parameters);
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
