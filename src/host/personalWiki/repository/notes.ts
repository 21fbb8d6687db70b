/*
 * Turns replies, conversations and imported files into entries of a wiki folder and hands back the
 * name that each entry got. Names come from noteFileStem and are made free by newFiles.ts, so a
 * caller must use the returned name and not the one it asked for. Sources are resolved by
 * requireSourceFile before they are copied. Where a note has companions, such as pictures or an
 * office original, these are written first and the note last, and a failure in writing the note
 * removes them again.
 */
import { randomUUID } from "node:crypto";
import { constants } from "node:fs";
import { copyFile, mkdir, readFile, realpath, rm, rmdir, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { createTranslator } from "@corvane/localization";
import type {
  NewWikiArchive,
  NewWikiFile,
  NewWikiNote,
  WikiAsset,
  WikiSource,
} from "../../../main/personalWiki/ports.ts";
import { movePictures, shownPictures } from "@corvane/client-sdk/text/linkTargets.ts";
import { hasOwnHeading } from "@corvane/client-sdk/personalWiki/noteHeading.ts";
import { isMarkdownPath, stemOfWikiName } from "@corvane/client-sdk/personalWiki/paths.ts";
import { decodePersonalWikiMarkdown } from "../markdownFiles.ts";
import type { convertPersonalWikiOfficeFile, OfficeConversion } from "../officeConversion.ts";
import { requireInside } from "./entries.ts";
import { copyNewFile, createTextFile, fittingName } from "./newFiles.ts";

/** What is written into a wiki for the user: replies, conversations and copies of files. */

const MEDIA_INVALID = "DESKTOP_PERSONAL_WIKI_ARCHIVE_MEDIA_INVALID";
export const SOURCE_UNAVAILABLE = "DESKTOP_PERSONAL_WIKI_SOURCE_FILE_UNAVAILABLE";

/**
 * The name holds no separator, so the directory lies directly in the note's folder. writeFileCopy
 * builds names of the same form from a random UUID.
 */
const ASSET_DIRECTORY = /^_conversation-assets-[0-9a-f-]{36}$/i;
/**
 * Numbers start at 1 without leading zeros, and each prefix has its own endings: "image-2.png"
 * passes, "image-02.png" and "image-2.mp3" don't.
 */
const ASSET_NAME =
  /^(?:image-[1-9]\d*\.(?:avif|gif|jpe?g|png|svg|webp)|audio-[1-9]\d*\.(?:mp3|m4a|wav|ogg|flac|aac|webm|opus|amr)|file-[1-9]\d*\.[a-z\d]+)$/i;
/**
 * Compared with the whole stem: "con" is caught, "con 1" is not.
 */
const WINDOWS_DEVICE = /^(?:con|prn|aux|nul|(?:com|lpt)[1-9])$/i;
const ATTACHMENTS = "_attachments";

/** A title as a file's name, on every system. */
export function noteFileStem(title: string): string {
  // NFKC comes first because it can produce forbidden characters: a full-width question mark
  // becomes "?" and only then "-". Tabs and line breaks count as control characters, so they
  // become hyphens and not spaces. "Plan: A/B." ends as "Plan- A-B".
  const safe = title
    .normalize("NFKC")
    // oxlint-disable-next-line no-control-regex
    .replaceAll(/[<>:"/\\|?*\u0000-\u001F\u007F]/g, "-")
    .replaceAll(/\s+/g, " ")
    .replace(/[. ]+$/, "")
    .trim();
  // Array.from splits by code point, so the cut can't halve a surrogate pair. The 120 are
  // characters and not bytes; fittingName sees to the byte limit later.
  const stem = Array.from(safe || "AI 回复")
    .slice(0, 120)
    .join("");
  // Comes after the cut, so the stem that is tested is the one that would be used.
  return WINDOWS_DEVICE.test(stem) ? `${stem}-笔记` : stem;
}

type NoteContent = Pick<NewWikiNote, "title" | "bodyMarkdown">;

/** A note's properties count only at its very top. A text may also begin with a line of hyphens. */
const PROPERTIES = /^---[ \t]*\n(?=[^\s:][^\n:]*:\s)(?:(?!---)[^\n]*\n)*?---[ \t]*(?:\n|$)/;

/** The note's heading is its title, whatever heading the body began with. */
export function noteText({ title, bodyMarkdown }: NoteContent): string {
  // PROPERTIES and the heading pattern know only "\n" as the end of a line.
  const text = bodyMarkdown.replaceAll(/\r\n?/g, "\n");
  // Empty when the text has no properties, and then the slice below takes the whole text.
  const properties = PROPERTIES.exec(text)?.[0] ?? "";
  const rest = text.slice(properties.length);
  // What stands below properties is somebody's own note, and not an answer.
  const keepsHeading = properties !== "" && hasOwnHeading(title, rest);
  // Only a first-level heading at the very start goes; "## Part" stays. With keepsHeading the
  // body's own heading remains, below the title that is put above it.
  const body = (keepsHeading ? rest.trimStart() : rest.replace(/^\s*#[ \t]+[^\n]*(?:\n+|$)/, "")).trimEnd();
  const top = properties && `${properties.trimEnd()}\n\n`;
  // For the title "Plan", the body "# Draft\n\nText" gives "# Plan\n\nText\n". An empty body gives
  // the heading alone.
  return body === "" ? `${top}# ${title}\n` : `${top}# ${title}\n\n${body}\n`;
}

const noteFileName = ({ title }: NoteContent) => `${noteFileStem(title)}.md`;

export const writeNote = (folder: string, note: NoteContent): Promise<string> =>
  createTextFile(folder, noteFileName(note), noteText(note));

/** For the user's own text, of which nothing may change. */
export const writeNoteCopy = (folder: string, note: NoteContent): Promise<string> =>
  createTextFile(folder, noteFileName(note), note.bodyMarkdown);

/**
 * Callers go on with the resolved path, so a link's target decides what is copied and which
 * extension counts. A directory would pass realpath, hence the check with stat.
 */
async function requireSourceFile(source: string): Promise<string> {
  const file = await realpath(source).catch((cause: unknown) => {
    throw new Error(SOURCE_UNAVAILABLE, { cause });
  });
  if (!(await stat(file)).isFile()) throw new Error(SOURCE_UNAVAILABLE);
  return file;
}

/**
 * Runs before anything is created. The assets' own names are checked one by one in
 * writeWithAssets.
 */
export function checkArchive({ assetDirectory, assets }: NewWikiArchive): void {
  if (!ASSET_DIRECTORY.test(assetDirectory) || assets.length === 0) throw new Error(MEDIA_INVALID);
}

interface PicturePlace {
  /** From the text that shows them. */
  readonly folder: string;
  /** So many files have their numbers there. */
  readonly taken: number;
}

/** A Markdown file's text, with links to the copies of its pictures, which a copy of the file alone would lose. */
async function withPictures(
  file: string,
  { pictureAt }: Pick<WikiSource, "pictureAt">,
  { folder, taken }: PicturePlace,
): Promise<{ readonly text: string; readonly pictures: readonly WikiAsset[] }> {
  const markdown = decodePersonalWikiMarkdown(await readFile(file));
  const pictures: WikiAsset[] = [];
  const places = new Map<string, string>();
  for (const href of shownPictures(markdown)) {
    // A picture that can't be found ends as an empty path. That has no extension, so its name
    // fails the test below and its link stays as it was.
    const sourcePath =
      (await pictureAt?.(href)
        .then(requireSourceFile)
        .catch(() => undefined)) ?? "";
    // Counts the pictures placed so far, so a skipped one uses up no number: with 3 taken and one
    // placed, the next is "image-5".
    const name = `image-${taken + places.size + 1}${path.extname(sourcePath).toLowerCase()}`;
    if (!ASSET_NAME.test(name)) continue;
    pictures.push({ sourcePath, name });
    places.set(href, folder + name);
  }
  return { text: movePictures(markdown, places), pictures };
}

/** All or nothing: a failure takes the copies away again. */
async function writeWithAssets(
  folder: string,
  { assetDirectory, assets }: Pick<NewWikiArchive, "assetDirectory" | "assets">,
  write: () => Promise<string>,
): Promise<string> {
  const directory = path.join(folder, assetDirectory);
  // Stands outside the try: if the directory exists already, this throws and the clean-up never
  // touches what somebody else put there.
  await mkdir(directory, { mode: 0o700 });
  const copies: string[] = [];
  try {
    // A copy of the list, because it grows during the loop: pictures found in a Markdown asset are
    // added at the end and copied by the same loop.
    const pending = [...assets];
    for (const asset of pending) {
      const { sourcePath, name } = asset;
      if (!ASSET_NAME.test(name)) throw new Error(MEDIA_INVALID);
      const source = await requireSourceFile(sourcePath);
      const copy = requireInside(directory, path.join(directory, name));
      // With two assets, pictures of the first Markdown one become "image-3" and "image-4", and
      // the next one's start at 5. The folder is empty because text and pictures lie side by side.
      const place = { folder: "", taken: pending.length };
      const note = isMarkdownPath(name)
        ? await withPictures(source, asset, place).catch(() => undefined)
        : undefined;
      // Without pictures to move, or when the text can't be read as Markdown, the file is copied
      // byte for byte. Both ways refuse to overwrite.
      if (note?.pictures.length) await writeFile(copy, note.text, { flag: "wx" });
      else await copyFile(source, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
      copies.push(copy);
      pending.push(...(note?.pictures ?? []));
    }
    // Last, so that the files it links to are there when the note appears.
    return await write();
  } catch (failure) {
    for (const copy of copies) await rm(copy, { force: true });
    // rmdir removes only an empty directory. Its own failure is dropped, so that the caller learns
    // of the first one.
    await rmdir(directory).catch(() => undefined);
    throw failure;
  }
}

export const writeArchive = (folder: string, archive: NewWikiArchive): Promise<string> =>
  writeWithAssets(folder, archive, () => writeNote(folder, archive));

export type OfficeConverter = (
  source: string,
  file: Pick<NewWikiFile, "locale" | "workspaceId">,
) => ReturnType<typeof convertPersonalWikiOfficeFile>;

const isOffice = (file: string) => /\.(?:doc|xls|ppt)x?$/i.test(file);

/** Copies a file into the folder. An office file becomes a note with the original beside it. */
export async function writeFileCopy(
  folder: string,
  file: NewWikiFile,
  convert: OfficeConverter,
): Promise<string> {
  // The resolved source, and not the name shown to the user, decides whether this is an office
  // file.
  const source = await requireSourceFile(file.sourcePath);
  if (isOffice(source)) return writeOfficeNote(folder, source, file, convert);
  if (isMarkdownPath(file.name) || isMarkdownPath(source)) {
    const assetDirectory = `_conversation-assets-${randomUUID()}`;
    const place = { folder: `${assetDirectory}/`, taken: 0 };
    const { text, pictures: assets } = await withPictures(source, file, place);
    // If no picture was placed, the plain copy below keeps the file's exact bytes.
    if (assets.length > 0)
      return writeWithAssets(folder, { assetDirectory, assets }, () =>
        createTextFile(folder, file.name, text),
      );
  }
  return copyNewFile(source, folder, file.name);
}

/**
 * The type demands a key for each converter, so a new converter without one fails to compile.
 */
const CONVERTER_KEYS = {
  MARKITDOWN: "personalWiki.officeConverterMarkItDown",
  LIBREOFFICE: "personalWiki.officeConverterLibreOffice",
  CORVANE: "personalWiki.officeConverterBuiltin",
} as const satisfies Record<OfficeConversion["converter"], string>;

async function writeOfficeNote(
  folder: string,
  source: string,
  file: NewWikiFile,
  convert: OfficeConverter,
): Promise<string> {
  // Before any writing, so a failed conversion leaves nothing in the folder.
  const { converter, markdown } = await convert(source, file);
  const t = createTranslator(file.locale);
  const title =
    stemOfWikiName(file.name).trim() || path.parse(source).name.trim() || t("personalWiki.officeUntitled");
  const attachments = path.join(folder, ATTACHMENTS);
  await mkdir(attachments, { recursive: true, mode: 0o700 });
  // A link may have stood there already.
  requireInside(folder, await realpath(attachments));
  const stem = noteFileStem(title);
  // The copy may get a number, for example "Report 2.docx", so the link below is built from the
  // returned name.
  const original = await copyNewFile(source, attachments, stem + path.extname(source).toLowerCase());
  // The link's target is encoded, "Report%202.docx", while its label stays readable. The two
  // spaces at the end of the first quoted line are Markdown's hard line break.
  const text = [
    `# ${title}`,
    "",
    `> ${t("personalWiki.officeOriginalFile")}：[${original}](${ATTACHMENTS}/${encodeURIComponent(original)})  `,
    `> ${t("personalWiki.officeConversionMethod")}：${t(CONVERTER_KEYS[converter])}`,
    "",
    markdown.trim(),
    "",
  ].join("\n");
  try {
    return await createTextFile(folder, fittingName(stem, ".md"), text);
  } catch (failure) {
    // Takes back the original only; the attachments folder may hold other files and stays.
    await rm(path.join(attachments, original), { force: true });
    throw failure;
  }
}
