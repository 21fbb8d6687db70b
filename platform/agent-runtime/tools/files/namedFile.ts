import { createHash, hash } from "node:crypto";
import type { ReadStream } from "node:fs";
import type { FileHandle } from "node:fs/promises";
import type { NamedContent, UnshownContent } from "@corvane/client-sdk/toolCalls/stepFiles.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import { documentTextOf, isDocument } from "../documents/documentJobs.ts";
import { PiecewiseDecoder } from "../encoding.ts";
import { ToolFailure, type ToolContext } from "../tool.ts";
import { allowedText, keepAllowedText } from "./allowedFiles.ts";
import { openFile } from "./openFile.ts";
import { authorizePath, isFileHere, type Place } from "./places.ts";
import type { Originals } from "./recipes.ts";

const MAX_KEPT_BYTES = 32 << 20;
const MAX_SHOWN_CHARACTERS = 1 << 20;

/** A file's text, unless that can't be shown. */
export type Shown = string | UnshownContent;

/**
 * Shows what is in the files that a step uses, and of what the user has allowed in this conversation only the changes
 * since. So it goes for recipes that agents have written into; others stay off the card.
 */
export async function showContents(
  { permits, turn: { session } }: ToolContext,
  read: () => Promise<ReadonlyMap<string, Shown>>,
  recipes?: Originals,
): Promise<void> {
  // In the background the control plane knows who decides, and what they have read.
  const { isBackground } = session.settings;
  const contentsOf = async (files: ReadonlyMap<string, Shown>) => {
    const contents: Record<string, NamedContent> = {};
    for (const [name, shown] of files) {
      const original = recipes?.get(name);
      if (original === shown) continue;
      const old = (isBackground ? undefined : await allowedText(session, name, permits.runs)) ?? original;
      contents[name] = old === undefined || !isString(shown) ? shown : { old, new: shown };
    }
    return contents;
  };
  // Which recipes have changed decides whether there is anything to show.
  const found = recipes && (await contentsOf(await read()));
  if (found && Object.keys(found).length === 0) return;
  permits.show(
    async () => ({ contents: found ?? (await contentsOf(await read())) }),
    async () => {
      if (isBackground) return;
      for (const [name, shown] of await read())
        if (isString(shown)) await keepAllowedText(session, name, permits.runs, shown);
    },
  );
}

export function shownText(bytes: Uint8Array, { turn }: Pick<ToolContext, "turn">): Shown {
  const decoder = new PiecewiseDecoder(turn.locale);
  const text = bytes.length > 0 ? decoder.decode(bytes) : "";
  const rest = text && decoder.decode(new Uint8Array());
  return text === undefined || text.length > MAX_SHOWN_CHARACTERS
    ? { size: bytes.length, sha256: hash("sha256", bytes) }
    : text + (rest ?? "");
}

/** The same, with what a document says. */
export async function shownFile(bytes: Buffer, place: Place, context: ToolContext): Promise<Shown> {
  if (!isDocument(place.path)) return shownText(bytes, context);
  const text = await documentTextOf(bytes, place, context.signal).catch(() => undefined);
  context.signal.throwIfAborted();
  return text === undefined || text.length > MAX_SHOWN_CHARACTERS
    ? { size: bytes.length, sha256: hash("sha256", bytes) }
    : text;
}

export interface NamedFile {
  readonly sha256: string;
  readonly size: number;
  /** All of it, unless it is too large to be kept. */
  readonly bytes: Buffer | undefined;
}

/** Reads a file that a step only names, so that what is shown of it is what is used. */
export async function readNamed(file: FileHandle, signal: AbortSignal): Promise<NamedFile> {
  const [hash, chunks] = [createHash("sha256"), [] as Buffer[]];
  let size = 0;
  const stream: ReadStream = file.createReadStream({ start: 0, autoClose: false, signal });
  for await (const chunk of stream) {
    hash.update(chunk as Buffer);
    size += (chunk as Buffer).length;
    if (size <= MAX_KEPT_BYTES) chunks.push(chunk as Buffer);
  }
  return {
    sha256: hash.digest("hex"),
    size,
    bytes: size <= MAX_KEPT_BYTES ? Buffer.concat(chunks) : undefined,
  };
}

/** The same for those paths that lead to a file of the working folder; `check` fails once one has changed. */
export async function showFilesHere(
  context: ToolContext,
  paths: readonly string[],
  recipes: Originals = new Map(),
) {
  const areHere = await Promise.all(paths.map((path) => isFileHere(context, path)));
  const named = paths.filter((_, index) => areHere[index]);
  const digests = await showFiles(context, named, recipes);
  return {
    digests: Object.fromEntries(named.map((path, index) => [path, digests[index]])),
    async check(): Promise<void> {
      for (const [index, given] of named.entries()) {
        const { path, name } = await authorizePath(context, given, "read", "read");
        await using file = await openFile(path, name);
        if ((await readNamed(file, context.signal)).sha256 !== digests[index])
          throw new ToolFailure("TOOL_FILE_CHANGED", `${name} has changed since the user was asked.`);
      }
    },
  };
}

/**
 * Shows the files of the working folder that a step names. Returns their digests, by which the host recognises
 * them: it uses nothing else.
 */
export async function showFiles(
  context: ToolContext,
  paths: readonly string[],
  recipes: Originals = new Map(),
): Promise<string[]> {
  const files = new Map<string, Shown>();
  const digests: string[] = [];
  for (const given of paths) {
    const place = await authorizePath(context, given, "read", "read");
    await using file = await openFile(place.path, place.name);
    const { bytes, size, sha256 } = await readNamed(file, context.signal);
    files.set(place.name, bytes ? await shownFile(bytes, place, context) : { size, sha256 });
    digests.push(sha256);
  }
  if (files.size > 0) await showContents(context, async () => files, recipes);
  return digests;
}
