import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import { windowsPowerShell } from "@corvane/node/systemPrograms.ts";
import { runTool, type ToolResult } from "@corvane/node/systemTools.ts";
import { callDesktopService } from "./programs.ts";

/** Where the system keeps one short text of the application for its user. */
export interface Keyring {
  /** Whether it can be read now without prompting the user. */
  available(): Promise<boolean>;
  /** Undefined if nothing is stored yet; any other error rejects. */
  read(): Promise<string | undefined>;
  write(text: string): Promise<void>;
}

export interface KeyringOptions {
  readonly platform: NodeJS.Platform;
  readonly environment: NodeJS.ProcessEnv;
  /** Distinguishes the application's entry from others. */
  readonly applicationId: string;
  /** The application's own data. */
  readonly folder: string;
}

export function openKeyring(options: KeyringOptions): Keyring {
  if (options.platform === "darwin") return new Keychain(options);
  if (options.platform === "win32") return new ProtectedFile(options);
  return new SecretService(options);
}

function requireSuccess({ code, output, stderr }: ToolResult): string {
  if (code !== 0) throw new Error(`The system's keyring failed: ${stderr.trim() || code}`);
  return output.trim();
}

/** The Linux desktops' keyring. Only one that the user has unlocked counts. */
class SecretService implements Keyring {
  readonly #environment: NodeJS.ProcessEnv;
  readonly #attributes: readonly string[];

  constructor({ environment, applicationId }: KeyringOptions) {
    this.#environment = environment;
    this.#attributes = ["application", applicationId, "purpose", "encryption"];
  }

  async available(): Promise<boolean> {
    const collection = {
      service: "org.freedesktop.secrets",
      object: "/org/freedesktop/secrets/aliases/default",
      method: "org.freedesktop.DBus.Properties.Get",
    };
    const property = ["string:org.freedesktop.Secret.Collection", "string:Locked"];
    try {
      const [locked] = await Promise.all([
        callDesktopService(this.#environment, collection, ...property),
        // Without arguments it only prints its usage, which shows that it is installed.
        runTool("secret-tool", [], this.#environment),
      ]);
      return /\bfalse$/.test(locked);
    } catch {
      return false;
    }
  }

  async read(): Promise<string | undefined> {
    const result = await this.#run("lookup");
    // It ends with 1 in silence where there is no such entry.
    return result.code === 1 && result.stderr === "" ? undefined : requireSuccess(result);
  }

  async write(text: string): Promise<void> {
    requireSuccess(await this.#run("store", ["--label", this.#attributes[1] ?? ""], text));
  }

  #run(command: string, options: readonly string[] = [], input?: string): Promise<ToolResult> {
    return runTool("secret-tool", [command, ...options, ...this.#attributes], this.#environment, input);
  }
}

/** The user's keychain on macOS. */
class Keychain implements Keyring {
  readonly #environment: NodeJS.ProcessEnv;
  readonly #entry: readonly string[];

  constructor({ environment, applicationId }: KeyringOptions) {
    this.#environment = environment;
    this.#entry = ["-s", applicationId, "-a", "encryption"];
  }

  async available(): Promise<boolean> {
    return this.#run(["default-keychain"]).then(
      ({ code }) => code === 0,
      () => false,
    );
  }

  async read(): Promise<string | undefined> {
    const itemNotFound = 44;
    const result = await this.#run(["find-generic-password", ...this.#entry, "-w"]);
    return result.code === itemNotFound ? undefined : requireSuccess(result);
  }

  /** The tool takes whole commands from its input, where no other process can read them. */
  async write(text: string): Promise<void> {
    const words = ["add-generic-password", ...this.#entry, "-w", text];
    const command = words.map((word) => `"${word.replaceAll(/["\\]/g, "\\$&")}"`).join(" ");
    requireSuccess(await this.#run(["-i"], `${command}\n`));
  }

  #run(parameters: readonly string[], input?: string): Promise<ToolResult> {
    return runTool("/usr/bin/security", parameters, this.#environment, input);
  }
}

/** A file that Windows lets only this user read, on this machine. */
class ProtectedFile implements Keyring {
  readonly #environment: NodeJS.ProcessEnv;
  readonly #file: string;
  #isUsable: Promise<boolean> | undefined;

  constructor({ environment, folder }: KeyringOptions) {
    this.#environment = environment;
    this.#file = path.join(folder, "encryption.key");
  }

  /**
   * Companies can forbid what this takes, and after an administrator has changed the password, Windows may never
   * open the file again. Only an attempt shows it; each takes a second.
   */
  available(): Promise<boolean> {
    const attempt = async () => (await this.read()) ?? (await this.#convert("Protect", "AA=="));
    return (this.#isUsable ??= attempt().then(Boolean, () => false));
  }

  async read(): Promise<string | undefined> {
    const kept = await readFile(this.#file, "utf8").catch((error: NodeJS.ErrnoException) => {
      if (error.code === "ENOENT") return undefined;
      throw error;
    });
    return kept === undefined ? undefined : this.#convert("Unprotect", kept);
  }

  async write(text: string): Promise<void> {
    const kept = await this.#convert("Protect", text);
    await writeFile(`${this.#file}.new`, kept);
    await moveWhenFree(`${this.#file}.new`, this.#file);
  }

  /** Base64 in, Base64 out. */
  async #convert(method: "Protect" | "Unprotect", text: string): Promise<string> {
    const script = [
      "$ErrorActionPreference = 'Stop'",
      "Add-Type -AssemblyName System.Security",
      "$bytes = [Convert]::FromBase64String([Console]::In.ReadToEnd().Trim())",
      `$result = [Security.Cryptography.ProtectedData]::${method}($bytes, $null, 'CurrentUser')`,
      "[Convert]::ToBase64String($result)",
    ].join("; ");
    const parameters = ["-NoLogo", "-NoProfile", "-NonInteractive", "-Command", script];
    return requireSuccess(
      await runTool(windowsPowerShell(this.#environment), parameters, this.#environment, text),
    );
  }
}
