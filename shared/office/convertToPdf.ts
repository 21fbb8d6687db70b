import { hash } from "node:crypto";
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { DOCUMENT_PREVIEW_MEDIA_TYPES } from "@corvane/client-sdk/files/documentPreview.ts";
import { mediaTypeEssence } from "@corvane/client-sdk/files/previewMediaTypes.ts";
import { decodeText, toUtf8 } from "@corvane/client-sdk/text/encoding.ts";
import { openZip } from "@corvane/client-sdk/zip/reader.ts";
import { digestParts } from "@corvane/node/digest.ts";
import { withoutNetwork } from "@corvane/node/withoutNetwork.ts";
import { separatorOf } from "./csv.ts";
import {
  localOfficeCommandCandidates,
  prepareOfficeFonts,
  resolveProgram,
  runOffice,
  stopOfficeProcessesForProfile,
  writeOfficeSettings,
  type Environment,
} from "./officeProgram.ts";
import { PAGE_START } from "./outsideLinks.ts";
import { withoutOutsideLinks } from "./withoutOutsideLinks.ts";

const OFFICE_PREVIEW_TIMEOUT_MS = 45_000;
/** LibreOffice takes up to 20 times as much memory. */
const MAX_GROWTH_BYTES = 64 * 1024 * 1024;
const MISSING_CONVERTER_MS = 30_000;
const MAX_MISSING_CONVERTERS = 128;
const CONVERTED_EXTENSIONS = ["doc", "docx", "xls", "xlsx", "ppt", "pptx", "odt", "ods", "odp", "rtf"];
/** Many web applications export pages named `.doc`. Opened as pages, they can't be stored as Word documents. */
const PAGE_AS_DOCUMENT = "--infilter=HTML (StarWriter)";
/** As texts, amounts, dates and long numbers stay as they are written. */
const COLUMNS_OF_TEXT = Array.from({ length: 256 }, (_, at) => `${at + 1}/2`).join("/");
const HIDDEN_START = ["--headless", "--invisible", "--nologo", "--nodefault", "--norestore", "--nolockcheck"];

export interface OfficeDocument {
  readonly bytes: Uint8Array;
  readonly mediaType: string;
}

export interface ConversionOptions {
  readonly env?: Environment;
  readonly platform?: string;
  readonly commands?: readonly string[];
  readonly execute?: typeof runOffice;
}

const pending = new Map<string, Promise<Uint8Array | undefined>>();
/** Instances that start together can block each other, even with separate profiles. */
let chain: Promise<unknown> = Promise.resolve();
/** Until when a converter counts as absent. */
const missing = new Map<string, number>();
const runnerNumbers = new WeakMap<object, number>([[runOffice, 0]]);
let runnerCount = 0;

function runnerNumber(execute: typeof runOffice): number {
  if (!runnerNumbers.has(execute)) runnerNumbers.set(execute, (runnerCount += 1));
  return runnerNumbers.get(execute) ?? 0;
}

const startsWith = (bytes: Uint8Array, signature: string) =>
  String.fromCharCode(...bytes.subarray(0, signature.length)) === signature;

export const isPdf = (bytes: Uint8Array): boolean => startsWith(bytes, "%PDF-");

/** What an archive's parts gain when they are unpacked: next to nothing for pictures and films, a lot for a bomb. */
function growsTooLarge(bytes: Uint8Array): boolean {
  if (!startsWith(bytes, "PK")) return false;
  try {
    let growth = 0;
    for (const { size, compressedSize } of openZip(bytes)) growth += Math.max(0, size - compressedSize);
    return growth > MAX_GROWTH_BYTES;
  } catch {
    return true;
  }
}

/** The extension of a media type that the office suite converts. */
export function officeExtension(mediaType: string): string | undefined {
  const extension = CONVERTED_EXTENSIONS.find(
    (each) => DOCUMENT_PREVIEW_MEDIA_TYPES.get(each) === mediaTypeEssence(mediaType),
  );
  return extension && `.${extension}`;
}

function rememberMissing(key: string): void {
  missing.set(key, Date.now() + MISSING_CONVERTER_MS);
  for (const oldest of missing.keys()) if (missing.size > MAX_MISSING_CONVERTERS) missing.delete(oldest);
}

/** Banks and many other programs export plain lists named `.xls`, of which the office suite would guess the encoding. */
function isPlainList(bytes: Uint8Array): boolean {
  const start = decodeText(bytes.subarray(0, 4096));
  // Excel's own exchange format begins with "ID;P".
  return !start.includes("\0") && !/^(?:\s*<|ID;P)/.test(start);
}

/** Shops and banks also export web pages named `.xls`, with account numbers that the office suite would round. */
const withCellsOfText = (page: Uint8Array): Uint8Array =>
  Buffer.from(
    Buffer.from(page)
      .toString()
      .replace(/<t[dh](?=[\s>])/gi, '$& sdnum="1033;0;@"'),
  );

/** In UTF-8, what parts its cells, and how its columns are read. */
const listFilter = (list: Uint8Array): string =>
  `--infilter=Text - txt - csv (StarCalc):${separatorOf(decodeText(list)).charCodeAt(0)},34,76,1,${COLUMNS_OF_TEXT}`;

async function convertOnce(
  bytes: Uint8Array,
  extension: string,
  format: string,
  { env, platform, commands, execute }: Required<ConversionOptions>,
) {
  const converterKey = (command: string) =>
    hash("sha256", JSON.stringify([platform, command, runnerNumber(execute), env]));
  for (const [key, expires] of missing) if (expires <= Date.now()) missing.delete(key);
  const candidates = commands.filter((command) => !missing.has(converterKey(command)));
  if (candidates.length === 0) return undefined;
  const linkless = await withoutOutsideLinks(bytes).catch(() => undefined);
  if (!linkless) return undefined;
  const isPage = startsWith(linkless, PAGE_START);
  const isList = extension === ".xls" && isPlainList(linkless);
  const isTable = extension === ".xls" && isPage;
  const harmless = isList ? toUtf8(linkless) : isTable ? withCellsOfText(linkless) : linkless;

  const cwd = await mkdtemp(path.join(tmpdir(), "corvane-office-preview-"));
  const [profile, source] = [path.join(cwd, "profile"), path.join(cwd, `source${extension}`)];
  const output = path.join(cwd, `source.${format}`);
  const profileArgument = `-env:UserInstallation=${pathToFileURL(profile).href}`;
  const stopLeftovers = async () => platform === "darwin" && stopOfficeProcessesForProfile(profileArgument);
  try {
    await writeOfficeSettings(profile);
    // Films are loaded by a library that has no part in the program's settings.
    const environment: Record<string, string | undefined> = withoutNetwork(env);
    if (platform === "darwin") environment["FONTCONFIG_FILE"] = await prepareOfficeFonts(cwd, env);
    await writeFile(source, harmless, { flag: "wx", mode: 0o600 });
    const filters = format === "docx" && isPage ? [PAGE_AS_DOCUMENT] : isList ? [listFilter(harmless)] : [];
    const options = [...HIDDEN_START, profileArgument, ...filters];
    const args = [...options, "--convert-to", format, "--outdir", cwd, source];
    const tried = new Set<string>();
    for (const command of candidates) {
      // What failed or hung under one name would do so again under the next.
      const program = await resolveProgram(command, env);
      if (tried.has(program)) continue;
      tried.add(program);
      try {
        await execute(command, args, { cwd, env: environment, platform, timeout: OFFICE_PREVIEW_TIMEOUT_MS });
        const result = await readFile(output).catch(() => undefined);
        if (result && (format === "pdf" ? isPdf(result) : startsWith(result, "PK"))) return result;
      } catch (failure) {
        if ((failure as NodeJS.ErrnoException).code === "ENOENT") rememberMissing(converterKey(command));
        await stopLeftovers();
        // What a killed converter left half written must not pass for the next one's result.
        await rm(output, { force: true });
      }
    }
    return undefined;
  } finally {
    await stopLeftovers();
    // On Windows what is just ending may hold files for longer, which costs nobody the result.
    await rm(cwd, { recursive: true, force: true, maxRetries: 3 }).catch(() => undefined);
  }
}

/** Converts with the installed LibreOffice, one document at a time. Nothing when there is none, or it cannot. */
async function convert(
  { bytes, mediaType }: OfficeDocument,
  format: string,
  options: ConversionOptions = {},
): Promise<Uint8Array | undefined> {
  const extension = officeExtension(mediaType);
  if (!extension || bytes.length === 0 || growsTooLarge(bytes)) return undefined;
  const { env = process.env, platform = process.platform, execute = runOffice } = options;
  const { commands = localOfficeCommandCandidates(platform, env) } = options;
  const key = await digestParts(
    extension,
    mediaType,
    bytes,
    platform,
    options.commands?.join("\0") ?? "",
    env["CORVANE_FILES_PREVIEW_OFFICE_COMMAND"]?.trim() ?? "",
    String(runnerNumber(execute)),
    format,
  );
  let conversion = pending.get(key);
  if (!conversion) {
    conversion = chain
      .then(() => convertOnce(bytes, extension, format, { env, platform, commands, execute }))
      .finally(() => pending.delete(key));
    pending.set(key, conversion);
    chain = conversion.then(
      () => undefined,
      () => undefined,
    );
  }
  const result = await conversion;
  return result && new Uint8Array(result);
}

export const convertLocalOfficeDocumentToPdf = (document: OfficeDocument, options?: ConversionOptions) =>
  convert(document, "pdf", options);

const COUNTERPARTS: ReadonlyMap<string | undefined, string> = new Map([
  [".doc", "docx"],
  [".odt", "docx"],
  [".rtf", "docx"],
  [".xls", "xlsx"],
  [".ods", "xlsx"],
  [".ppt", "pptx"],
  [".odp", "pptx"],
]);

/** The Office Open XML counterpart of an older or OpenDocument file's extension. */
export const officeCounterpart = (extension: string) => COUNTERPARTS.get(extension);

/** An older or OpenDocument file as its Office Open XML counterpart. */
export async function convertLegacyOfficeDocument(document: OfficeDocument, options?: ConversionOptions) {
  const format = COUNTERPARTS.get(officeExtension(document.mediaType));
  return format && convert(document, format, options);
}
