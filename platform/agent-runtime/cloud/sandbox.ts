import { hash } from "node:crypto";
import { openAsBlob } from "node:fs";
import { stat } from "node:fs/promises";
import path from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { SANDBOX_TOOLS, sandboxPathSegments, sandboxUploadForm } from "@corvane/client-sdk/cloud/sandbox.ts";
import { isString, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { ToolFailureCode } from "@corvane/client-sdk/workbench/toolFailures.ts";
import type { ToolCallResult } from "@corvane/mcp/tools.ts";
import { channelTo } from "../mcp/connect.ts";
import { McpConnection } from "../mcp/connection.ts";
import type { CloudSettings } from "../sessions/settings.ts";
import type { Turn } from "../sessions/turn.ts";
import { showContents, shownText, type Shown } from "../tools/files/namedFile.ts";
import { keepRecipe, type Originals } from "../tools/files/recipes.ts";
import { versionOf } from "../tools/files/replaceFile.ts";
import { takeTurns } from "../tools/files/takeTurns.ts";
import { ToolFailure, toToolFailure, type ToolContext } from "../tools/tool.ts";
import { sandboxAttachmentPath } from "./attachments.ts";

const UPLOAD_TIMEOUT_MS = 120_000;

const FAILURES = new Map<string, readonly [ToolFailureCode, string]>([
  ["SANDBOX_FILE_NOT_FOUND", ["TOOL_FILE_NOT_FOUND", "There is no such file or folder."]],
  ["SANDBOX_NOT_A_FILE", ["TOOL_NOT_A_FILE", "This is no file."]],
  ["SANDBOX_FILE_TOO_LARGE", ["TOOL_FILE_TOO_LARGE", "The file is too large to read whole. Use a command."]],
  ["SANDBOX_PATH_INVALID", ["TOOL_PATH_PROTECTED", "The path must lie inside the working folder."]],
]);

export function sandboxFailure(code: string): ToolFailure {
  const [toolCode, message] = FAILURES.get(code) ?? ["TOOL_FAILED", code];
  return new ToolFailure(toolCode, message);
}

const unavailable = () =>
  new ToolFailure(
    "TOOL_SANDBOX_UNAVAILABLE",
    "The cloud sandbox can't be reached. It may have acted anyway.",
  );

export const textOf = ({ content }: ToolCallResult): string =>
  content
    .map((item) => valueAt(item, "text"))
    .filter(isString)
    .join("\n");

/** Of a line of a folder's listing. A folder's ends with a slash. */
export const listedName = (line: string): string => line.replace(/ {2}\d+ bytes$/, "");

const sandboxes = new WeakMap<Turn, Sandbox>();
/** Shared by the turns of a session and of its sub-agents. */
const knownFiles = new WeakMap<CloudSettings, Record<"changed" | "uploaded", Set<string>>>();

/** The cloud computer as one turn uses it. The connection opens with the first call and ends with the turn. */
export class Sandbox {
  /** The files written since results were last attached, from the working folder. */
  readonly changed: Set<string>;
  readonly #turn: Turn;
  readonly #settings: CloudSettings;
  readonly #uploaded: Set<string>;
  /** What is corrected while the turn goes on, the next one hears of. */
  readonly #sent = new Set<string>();
  #connection: Promise<McpConnection> | undefined;

  static of(turn: Turn): Sandbox {
    const sandbox = sandboxes.get(turn) ?? new Sandbox(turn);
    sandboxes.set(turn, sandbox);
    return sandbox;
  }

  constructor(turn: Turn) {
    const { cloud } = turn.session.settings;
    if (!cloud) throw unavailable();
    this.#turn = turn;
    this.#settings = cloud;
    const files = knownFiles.get(cloud) ?? { changed: new Set(), uploaded: new Set() };
    knownFiles.set(cloud, files);
    this.changed = files.changed;
    this.#uploaded = files.uploaded;
    turn.atEnd(() => this.#disconnect());
  }

  /** The path from the working folder. */
  nameOf(given: string): string {
    const segments = sandboxPathSegments(this.#settings.directory, given);
    if (!segments) throw sandboxFailure("SANDBOX_PATH_INVALID");
    return segments.join("/") || ".";
  }

  async call(tool: string, input: object): Promise<ToolCallResult> {
    try {
      return await (await (this.#connection ??= this.#connect())).call(tool, input, this.#turn.signal);
    } catch {
      // Hanging up also ends a command that is still running.
      await this.#disconnect();
      throw unavailable();
    }
  }

  async require(tool: string, input: object): Promise<ToolCallResult> {
    const result = await this.call(tool, input);
    if (result.isError === true) throw sandboxFailure(textOf(result));
    return result;
  }

  async read(name: string): Promise<Buffer<ArrayBuffer>> {
    const result = await this.require(SANDBOX_TOOLS.read, { path: name });
    const blob = valueAt(result.content, 0, "resource", "blob");
    return isString(blob) ? Buffer.from(blob, "base64") : Buffer.from(textOf(result));
  }

  /** What is lost if the name is written. */
  async readOld(name: string): Promise<Buffer> {
    try {
      return await this.read(name);
    } catch (failure) {
      const { code } = toToolFailure(failure);
      if (code === "TOOL_SANDBOX_UNAVAILABLE") throw failure;
      if (code !== "TOOL_FILE_TOO_LARGE") return Buffer.of();
      throw new ToolFailure(code, `${name} exists, and is too large to be read here. Take another name.`);
    }
  }

  /** Writes what `revise` makes of a file, into which no other agent writes meanwhile. */
  revise<Revision extends { readonly content: string | Uint8Array }>(
    name: string,
    revise: () => Promise<Revision>,
  ): Promise<Revision> {
    const { directory, server } = this.#settings;
    return takeTurns(`${server.url} ${directory}/${name}`, async () => {
      const revision = await revise();
      const old = async () => (await this.read(name).catch(() => "")).toString();
      await keepRecipe(this.#turn.session, name, old);
      const { content } = revision;
      // The tool stores what it is given as UTF-8.
      if (isString(content)) await this.require(SANDBOX_TOOLS.write, { path: name, content });
      else await this.#send(name, new Blob([Buffer.from(content)]));
      this.changed.add(name);
      return revision;
    });
  }

  /** Copies a file of this computer into the sandbox, through the proxy beside that of its tools. */
  async upload(name: string, file: string): Promise<void> {
    await this.#send(name, await openAsBlob(file));
  }

  /** Copies files of the conversation's folder on this computer, and returns where they lie here. */
  async bring(files: readonly string[]): Promise<string[]> {
    const places: string[] = [];
    for (const given of files) {
      const file = path.resolve(this.#turn.session.cwd, given);
      const place = sandboxAttachmentPath({ name: path.basename(file), uri: pathToFileURL(file).href });
      await this.upload(place, file);
      places.push(place);
    }
    return places;
  }

  async #send(name: string, file: Blob): Promise<void> {
    const { directory, server } = this.#settings;
    const { serverFetch } = await import("../mcp/serverFetch.ts");
    // Encoded here, because the HTTP client takes no form of the platform's own class.
    const form = new Response(sandboxUploadForm(`${directory}/${name}`, file));
    const response = await serverFetch(server.url.replace(/\/mcp\/(?=[^/]+$)/, "/file-upload/"), {
      method: "POST",
      headers: [
        ...form.headers,
        ...server.headers.map(({ name: header, value }): [string, string] => [header, value]),
      ],
      body: form.body,
      duplex: "half",
      redirect: "error",
      signal: AbortSignal.any([this.#turn.signal, AbortSignal.timeout(UPLOAD_TIMEOUT_MS)]),
    } as RequestInit).catch(() => Promise.reject(unavailable()));
    const body: unknown = await response.json().catch(() => undefined);
    if (valueAt(body, "success") !== true) throw sandboxFailure(String(valueAt(body, "code")));
  }

  /** Before each step, since a steering message may bring more. */
  async uploadAttachments(): Promise<void> {
    for (const attachment of this.#turn.attachments) {
      if (this.#sent.has(attachment.uri)) continue;
      const file = fileURLToPath(attachment.uri);
      // The user may have corrected it before they tried again.
      const version = versionOf(await stat(file));
      if (!this.#uploaded.has(`${file} ${version}`)) {
        await this.upload(sandboxAttachmentPath(attachment), file);
        this.#uploaded.add(`${file} ${version}`);
        this.#turn.session.root.record("looked", { files: { [file]: version } });
      }
      this.#sent.add(attachment.uri);
    }
  }

  async #connect(): Promise<McpConnection> {
    const { server } = this.#settings;
    const connection = new McpConnection(server, await channelTo(server, this.#turn.session));
    await connection.open().catch(async (failure: unknown) => {
      await connection.close();
      throw failure;
    });
    return connection;
  }

  async #disconnect(): Promise<void> {
    const connection = this.#connection;
    this.#connection = undefined;
    await connection?.then((open) => open.close()).catch(() => undefined);
  }
}

/** The files' texts, and the digests by which it shows that they are still the same. */
async function readFiles(context: ToolContext, paths: readonly string[], isOptional: boolean) {
  const sandbox = Sandbox.of(context.turn);
  const files = new Map<string, Shown>();
  const digests: string[] = [];
  for (const given of paths) {
    try {
      const name = sandbox.nameOf(given);
      const bytes = await sandbox.read(name);
      files.set(name, shownText(bytes, context));
      digests.push(hash("sha256", bytes));
    } catch (failure) {
      context.signal.throwIfAborted();
      if (!isOptional) throw failure;
    }
  }
  return { files, digests };
}

/** As `showFiles` does for files of this computer. */
export async function showSandboxFiles(context: ToolContext, paths: readonly string[]): Promise<string[]> {
  const { files, digests } = await readFiles(context, paths, false);
  if (files.size > 0) await showContents(context, async () => files);
  return digests;
}

/** As `showFilesHere` does. */
export async function showSandboxScripts(context: ToolContext, paths: readonly string[], recipes: Originals) {
  const { files, digests } = await readFiles(context, paths, true);
  if (files.size > 0) await showContents(context, async () => files, recipes);
  return {
    files,
    async check(): Promise<void> {
      if (digests.length > 0 && (await readFiles(context, paths, true)).digests.join() !== digests.join())
        throw new ToolFailure("TOOL_FILE_CHANGED", "A script has changed since the user was asked.");
    },
  };
}
