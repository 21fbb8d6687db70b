/*
 * Downloads a message's attachments into a fresh folder below the root, then puts its text, HTML
 * and files on the system's clipboard through the writer for the platform. A copy passes
 * validation, a shared cleanup of old folders, the downloads and a serial queue, while one
 * diagnostic object records the phase for the failure report. A sequence number lets the newest
 * copy win over slower ones. The retained set holds the folders that must outlive their copy,
 * because the clipboard may still point into them.
 */
import { createWriteStream } from "node:fs";
import { mkdir, mkdtemp, readdir, readFile, rm, stat } from "node:fs/promises";
import path from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { ReadableStream } from "node:stream/web";
import { failureField, failureText } from "@corvane/client-sdk/errors/failures.ts";
import { isShowable, readImageSize } from "@corvane/client-sdk/files/imageSize.ts";
import { sanitizeAttachmentName } from "@corvane/client-sdk/files/attachmentNames.ts";
import {
  parseWorkMessageClipboardContent,
  type WorkMessageClipboardContent,
} from "@corvane/client-sdk/messages/clipboardContent.ts";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { isOneOf, isSameId, isString, isTextList, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopShell } from "../../../../platform/desktop-shell/index.ts";
import type { WorkMessageClipboard } from "../../../main/groupChats/clipboardRows.ts";
import { createSerialQueue } from "../../../shared/async/serialQueue.ts";
import type { WorkMessageCopy, WorkMessageCopyResult } from "../../../shared/groupChats/clipboardRequests.ts";
import { readMacClipboardFiles, writeMacClipboard } from "./macOs.ts";
import { NativeClipboardError } from "./nativeWrite.ts";
import { readWindowsClipboardFiles, windowsClipboardHtml, writeWindowsClipboard } from "./windows.ts";

const FILE_LIST_TIMEOUT_MS = 10_000;
/**
 * Matches the names that mkdtemp makes from the prefix "message-". Cleanup leaves every other
 * entry of the root alone.
 */
const CACHE_DIRECTORY = /^message-[A-Za-z0-9_-]+$/;
/**
 * Finds the folder name that writeContent put into the copied HTML, so a later process can tell
 * which folder the clipboard still uses.
 */
const MARKER = /data-corvane-clipboard-cache="([^"]*)"/;
/**
 * Attachments of these types are also shown inside the HTML as PNG. Other types, such as
 * image/svg+xml, travel as files alone.
 */
const DECODED = ["image/png", "image/jpeg", "image/gif", "image/webp", "image/bmp", "image/avif"];
/** What Windows itself loads as a bitmap. */
const BITMAPS = ["image/png", "image/jpeg", "image/gif", "image/bmp"];

const clipboardFailure = (reason: string) => new Error(`WORK_MESSAGE_CLIPBOARD_${reason}`);

type Attachment = WorkMessageClipboardContent["attachments"][number];

/** Where a copy has come to, without anything that it holds. */
interface CopyDiagnostic {
  /**
   * One object is changed in place along the whole copy, and write() reads it after a failure.
   * Values of the last attachment stay set during the later native phases.
   */
  phase: string;
  attachmentIndex?: number | undefined;
  status?: number | undefined;
  expectedLength?: number | undefined;
  actualLength?: number | undefined;
}

export interface WorkMessageClipboardOptions {
  readonly root: string;
  readonly platform: NodeJS.Platform;
  readonly clipboard: Pick<DesktopShell["clipboard"], "write" | "readHtml">;
  readonly images: DesktopShell["images"];
  readonly readAttachment: (
    workspaceId: string,
    fileId: string,
    options: { readonly filename: string; readonly inline: false },
  ) => Promise<Pick<Response, "ok" | "status" | "body">>;
  readonly report: (failure: Error, workspaceId: string) => void;
  /**
   * When given, these two take the place of the real native writers.
   */
  readonly writeWindows?: typeof writeWindowsClipboard;
  readonly writeMac?: typeof writeMacClipboard;
}

const typeOf = ({ mediaType }: Attachment) => mediaType.toLowerCase();
const isImage = (attachment: Attachment) => typeOf(attachment).startsWith("image/");

const imageParagraph = (png: Uint8Array, fileName: string) =>
  `<p><img src="data:image/png;base64,${Buffer.from(png).toString("base64")}" alt="${escapeHtml(fileName)}"></p>`;

/** It is copied as a file only: to unpack it could take all memory. */
function isHuge(picture: Uint8Array): boolean {
  const size = readImageSize(picture);
  // A picture whose size can't be read doesn't count as huge, so it still goes to the decoder.
  return size !== undefined && !isShowable(size);
}

/**
 * Lets through only fixed codes, since other messages may hold paths or file names. A file system
 * error with the code ENOSPC is reported as ENOSPC, while a code such as ERR_INVALID_ARG_TYPE has
 * underscores, fails the pattern and becomes UNCLASSIFIED.
 */
function failureReason(failure: unknown): string {
  const text = failureText(failure instanceof Error ? failure.message : failure);
  if (/^(?:WORK_MESSAGE_CLIPBOARD_|DESKTOP_WORK_FILE_)[A-Z_]+$/.test(text)) return text;
  const code = failureField(failure, "code");
  return isString(code) && /^E[A-Z]+$/.test(code) ? code : "UNCLASSIFIED";
}

/**
 * Puts a message with its files on the clipboard, so that one paste brings all of it. The clipboard refers to
 * the files by their path: a copy's folder stays for as long as the clipboard holds it.
 */
export class DesktopWorkMessageClipboard implements WorkMessageClipboard {
  readonly #options: WorkMessageClipboardOptions;
  /**
   * Native writes run one after another, though the downloads of several copies may overlap.
   */
  readonly #writes = createSerialQueue();
  #sequence = 0;
  #retained = new Set<string>();
  #initialized: Promise<void> | undefined;

  constructor(options: WorkMessageClipboardOptions) {
    this.#options = options;
  }

  /**
   * Reports a failure with the phase it reached, then throws it again, so the caller still learns
   * of it.
   */
  async write(workspaceId: string, copy: WorkMessageCopy): Promise<WorkMessageCopyResult> {
    const diagnostic: CopyDiagnostic = { phase: "validate" };
    try {
      return await this.writeContent(workspaceId, copy, diagnostic);
    } catch (failure) {
      const { platform, report } = this.#options;
      const native = failure instanceof NativeClipboardError ? { native: failure.details } : {};
      const details = { ...diagnostic, platform, reason: failureReason(failure), ...native };
      report(new Error(JSON.stringify(details)), workspaceId);
      throw failure;
    }
  }

  async writeContent(
    workspaceId: string,
    copy: WorkMessageCopy,
    diagnostic: CopyDiagnostic,
  ): Promise<WorkMessageCopyResult> {
    const { attachments } = readContent(workspaceId, copy);
    // Counted after validation, so an invalid copy doesn't displace one that is still under way.
    const number = ++this.#sequence;
    diagnostic.phase = "cache-initialize";
    // Must finish before the new folder is made, or the cleanup could delete that folder as an old
    // one.
    await this.initializeCache();
    diagnostic.phase = "cache-directory";
    const directory = await mkdtemp(path.join(this.#options.root, "message-"));
    try {
      // Marks the first div that has attributes. HTML without such a div stays unmarked.
      const marked = copy.html.replace(
        /<div\s/,
        () => `<div data-corvane-clipboard-cache="${path.basename(directory)}" `,
      );
      const { html, paths } = await this.#cacheFiles(workspaceId, attachments, directory, marked, diagnostic);
      await this.#writes(async () => {
        // A newer copy has started during the downloads, so this one leaves the clipboard alone
        // and its folder is removed below. If copy 1 is still downloading when copy 2 takes its
        // number, copy 1 stops here.
        if (number !== this.#sequence) return;
        await this.#writeNative(copy.text, html, paths, attachments, diagnostic);
        // Older folders go only after the new contents are on the clipboard. If the native write
        // throws, the retained set stays as it was.
        const previous = this.#retained;
        this.#retained = new Set([directory]);
        for (const each of previous) await this.removeDirectory(each);
      });
    } finally {
      // Covers failed and overtaken copies. A later copy may already have removed this folder,
      // which does no harm because rm runs with force.
      if (!this.#retained.has(directory)) await this.removeDirectory(directory);
    }
    const { platform } = this.#options;
    const [only] = attachments;
    const keepsFiles = platform === "win32" || platform === "darwin" || !only;
    // Outside Windows and macOS no files reach the clipboard, so "complete" is left to messages
    // without attachments or with a single image. Two images on Linux give "internal-attachments".
    return keepsFiles || (attachments.length === 1 && isImage(only)) ? "complete" : "internal-attachments";
  }

  /** Once for the process: what the clipboard still refers to stays, everything older goes. */
  initializeCache(): Promise<void> {
    // Copies that start together share one cleanup. A failure clears the field, so the next copy
    // tries again instead of meeting the same rejected promise.
    return (this.#initialized ??= this.#cleanCache().catch((failure: unknown) => {
      this.#initialized = undefined;
      throw failure;
    }));
  }

  async removeDirectory(directory: string): Promise<void> {
    const relative = path.relative(this.#options.root, directory);
    // Guards the recursive delete: the root itself, anything above or beside it and a path on
    // another drive are refused.
    if (relative === "" || relative.startsWith("..") || path.isAbsolute(relative))
      throw clipboardFailure("CACHE_INVALID");
    // A folder that can't be deleted doesn't fail the copy.
    await rm(directory, { recursive: true, force: true }).catch(() => undefined);
  }

  async #cleanCache(): Promise<void> {
    const { root, clipboard } = this.#options;
    await mkdir(root, { recursive: true });
    const [, marked = ""] = MARKER.exec(await clipboard.readHtml()) ?? [];
    const kept = new Set([marked]);
    for (const file of await this.#clipboardFiles()) {
      const relative = path.relative(root, file);
      // The first path segment is the copy's folder: message-ab12/0/plan.pdf keeps message-ab12. A
      // file outside the root yields "..", which matches no folder name, and one on another
      // Windows drive stays absolute and is skipped.
      if (!path.isAbsolute(relative)) kept.add(relative.split(path.sep, 1)[0] ?? "");
    }
    for (const entry of await readdir(root, { withFileTypes: true })) {
      if (!entry.isDirectory() || !CACHE_DIRECTORY.test(entry.name)) continue;
      const directory = path.join(root, entry.name);
      // Kept folders join the retained set, so the next successful write removes them.
      if (kept.has(entry.name)) this.#retained.add(directory);
      else await this.removeDirectory(directory);
    }
  }

  async #clipboardFiles(): Promise<readonly string[]> {
    const { platform } = this.#options;
    if (platform !== "win32" && platform !== "darwin") return [];
    const read = platform === "win32" ? readWindowsClipboardFiles : readMacClipboardFiles;
    const paths = parseJson((await read(FILE_LIST_TIMEOUT_MS)).trim());
    // Parsed output that isn't a list of texts counts as no files, which leaves the HTML marker
    // alone to keep a folder.
    return isTextList(paths) ? paths : [];
  }

  async #cacheFiles(
    workspaceId: string,
    attachments: readonly Attachment[],
    directory: string,
    marked: string,
    diagnostic: CopyDiagnostic,
  ): Promise<{ html: string; paths: string[] }> {
    const paths: string[] = [];
    let html = marked;
    for (const [index, attachment] of attachments.entries()) {
      const { id, fileName, length } = attachment;
      // Clears the previous attachment's values, or a failed download would be reported with
      // another file's status and lengths.
      Object.assign(diagnostic, {
        phase: "attachment-download",
        attachmentIndex: index,
        status: undefined,
        expectedLength: undefined,
        actualLength: undefined,
      });
      const options = { filename: fileName, inline: false } as const;
      const response = await this.#options.readAttachment(workspaceId, id, options);
      diagnostic.status = response.status;
      if (!response.ok || !response.body) throw clipboardFailure("FILE_UNAVAILABLE");

      diagnostic.phase = "attachment-cache-write";
      // A numbered folder for each attachment lets equal names coexist: two files named report.pdf
      // become 0/report.pdf and 1/report.pdf, and both keep their name when pasted.
      const folder = path.join(directory, String(index));
      await mkdir(folder);
      const file = path.join(folder, sanitizeAttachmentName(fileName));
      const body = Readable.fromWeb(response.body as ReadableStream);
      // The "wx" flag makes the write fail rather than replace an existing file.
      await pipeline(body, createWriteStream(file, { flags: "wx" }));

      diagnostic.phase = "attachment-length";
      diagnostic.expectedLength = length;
      diagnostic.actualLength = (await stat(file)).size;
      // A size that differs from the one in the message, say 1500 bytes instead of 2048, fails the
      // whole copy.
      if (diagnostic.actualLength !== length) throw clipboardFailure("FILE_UNAVAILABLE");
      paths.push(file);

      if (!isOneOf(typeOf(attachment), DECODED)) continue;
      diagnostic.phase = "image-decode";
      const picture = await readFile(file);
      if (isHuge(picture)) continue;
      const png = await this.#options.images.toPng(picture);
      if (!png) throw clipboardFailure("IMAGE_FAILED");
      diagnostic.phase = "image-encode";
      // Inserts before the last closing div, so pictures keep the order of the attachments. The
      // replacement is a function because a "$&" in a file name would otherwise be expanded.
      html = html.replace(/<\/div>\s*$/, () => `${imageParagraph(png, fileName)}</div>`);
    }
    return { html, paths };
  }

  async #writeNative(
    text: string,
    html: string,
    paths: readonly string[],
    attachments: readonly Attachment[],
    diagnostic: CopyDiagnostic,
  ): Promise<void> {
    const { platform, clipboard, images } = this.#options;
    // A separate picture format is offered only when the message has exactly one attachment.
    const [only] = attachments.length === 1 ? attachments : [];
    const [file] = paths;
    if (platform === "win32") {
      diagnostic.phase = "native-write";
      // The Windows script loads the picture from this path itself, so WebP and AVIF files get no
      // bitmap here.
      const imagePath = only && isOneOf(typeOf(only), BITMAPS) ? file : undefined;
      const payload = { text, html: windowsClipboardHtml(html), paths, ...(imagePath && { imagePath }) };
      return (this.#options.writeWindows ?? writeWindowsClipboard)(payload);
    }
    diagnostic.phase = "native-image-prepare";
    // Accepts any image type, unlike the list for the HTML. If toPng yields nothing, the copy goes
    // on without a PNG.
    const picture = only && file && isImage(only) ? await readFile(file) : undefined;
    const png = picture && !isHuge(picture) ? await images.toPng(picture) : undefined;
    diagnostic.phase = "native-write";
    // The shell's clipboard gets no paths, so here the files themselves aren't part of the copy.
    if (platform !== "darwin") return clipboard.write({ text, html, png });
    const encoded = png && Buffer.from(png).toString("base64");
    return (this.#options.writeMac ?? writeMacClipboard)({
      text,
      html,
      paths,
      ...(encoded && { png: encoded }),
    });
  }
}

function readContent(workspaceId: string, copy: WorkMessageCopy): WorkMessageClipboardContent {
  try {
    const content = parseWorkMessageClipboardContent(copy.content);
    // The content must belong to the workspace that asks for the copy. A mismatch ends in the same
    // INVALID failure as content that can't be parsed.
    if (isSameId(content.scope, workspaceId) && isString(copy.text) && isString(copy.html)) return content;
  } catch {
    // Reported as below.
  }
  throw clipboardFailure("INVALID");
}
