/*
 * Rewrites a note in two passes, first its code spans and then the pictures shown in the resulting
 * text. Both passes go through attach, which shares one asset list and one directory, so a file
 * met twice gets one attachment and the numbering runs on across the passes.
 */
import { randomUUID } from "node:crypto";
import { notePieces } from "@corvane/client-sdk/personalWiki/namedFiles.ts";
import {
  movePictures,
  normalizeLocalFileReference,
  shownPictures,
} from "@corvane/client-sdk/text/linkTargets.ts";
import type { WikiAsset } from "./ports.ts";

interface LocalFile {
  readonly name: string;
  /** The real path, which the resolver has allowed to be read. */
  readonly path: string;
}

interface ReferencedFiles {
  readonly bodyMarkdown: string;
  readonly assets: readonly WikiAsset[];
  readonly assetDirectory?: string;
}

/**
 * The ampersand goes first, or the entities made for the brackets would be escaped again: "a
 * [1].PDF" becomes "a &#91;1&#93;.PDF".
 */
const linkLabel = (name: string) =>
  name.replaceAll("&", "&amp;").replaceAll("[", "&#91;").replaceAll("]", "&#93;");

/**
 * Turns the local files that an agent's note names in code spans, or shows as pictures, into attachments of the note.
 * The resolver decides which may be read; a path that it refuses stays text.
 */
export async function preparePersonalWikiReferencedFiles(
  body: string,
  resolveFile: (path: string) => Promise<LocalFile>,
  existingAssets: readonly WikiAsset[] = [],
  existingDirectory?: string,
): Promise<ReferencedFiles> {
  // Otherwise attach would make up a new directory for a list that already has assets in it.
  if (existingAssets.length > 0 && existingDirectory === undefined)
    throw new Error("WORKBENCH_WIKI_ARCHIVE_MEDIA_UNAVAILABLE");
  const assets = [...existingAssets];
  let assetDirectory = existingDirectory;

  async function attach(
    named: string,
  ): Promise<{ readonly name: string; readonly place: string } | undefined> {
    // Any rejection counts as a refusal, so one unreadable file doesn't fail the whole note.
    const file = await resolveFile(named).catch(() => undefined);
    if (!file) return undefined;
    let asset = assets.find(({ sourcePath }) => sourcePath === file.path);
    if (!asset) {
      const extension = /\.[a-z0-9]+$/i.exec(file.name)?.[0].toLowerCase() ?? ".bin";
      // Numbers go on after the existing assets: with one of them the first new file is file-2. A
      // name without a plain extension, such as Makefile, gets .bin.
      asset = { sourcePath: file.path, name: `file-${assets.length + 1}${extension}` };
      assets.push(asset);
    }
    // Made up with the first attachment only, so a note without any answers no directory.
    assetDirectory ??= `_conversation-assets-${randomUUID()}`;
    return { name: file.name, place: `${assetDirectory}/${asset.name}` };
  }

  async function linkTo(span: string, content: string): Promise<string> {
    const attached = await attach(content);
    return attached ? `[${linkLabel(attached.name)}](<${attached.place}>)` : span;
  }

  // Spans are resolved one after another, which keeps the file numbers in the order of the text.
  let text = "";
  for (const piece of notePieces(body))
    text += piece.path === undefined ? piece.text : await linkTo(piece.text, piece.path);
  const places = new Map<string, string>();
  // The map is keyed by the href as written, not by the normalized path, because movePictures gets
  // the text with the original hrefs.
  for (const href of shownPictures(text)) {
    const picture = normalizeLocalFileReference(href);
    const attached = picture === undefined ? undefined : await attach(picture);
    if (attached) places.set(href, attached.place);
  }
  return {
    bodyMarkdown: movePictures(text, places),
    assets,
    ...(assetDirectory !== undefined && { assetDirectory }),
  };
}
