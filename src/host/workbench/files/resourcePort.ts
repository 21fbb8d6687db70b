/*
 * Carries out what a user does with the files of a conversation: opening, showing, copying,
 * saving, sharing and previewing them. A call on a file begins the access to the folder, resolves
 * the given path to a real file inside the working directory and acts on it while the access
 * lasts. Many calls first ask the attachments whether the file has moved since its path was
 * recorded. For copies that were handed over, the attachments also know the source, which is
 * resolved and checked again before use. The port itself keeps nothing between calls but its
 * collaborators.
 */
import { createHash, randomUUID } from "node:crypto";
import { openAsBlob } from "node:fs";
import { constants, copyFile, readFile, stat } from "node:fs/promises";
import path from "node:path";
import { OFFICE_PREVIEW_MEDIA_TYPES } from "@corvane/client-sdk/files/documentPreview.ts";
import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopShell } from "../../../../platform/desktop-shell/index.ts";
import type { AcpResourceLink } from "../../../main/agentRuntime/sessionUpdate.ts";
import { workbenchBrowserExternalUrl } from "../../../main/workbench/browserExternalUrl.ts";
import type { WorkbenchResourcePort, WorkbenchShareRead } from "../../../main/workbench/filePorts.ts";
import type { AcpToolCall } from "@corvane/client-sdk/workbench/agent.ts";
import type {
  OfficeDocumentPreview,
  WorkbenchFileContent,
  WorkbenchResourcePreview,
} from "../../../shared/workbench/files.ts";
import type { WorkbenchMessageAttachment } from "@corvane/client-sdk/workbench/history.ts";
import { saveThroughTemporaryFile } from "../../files/attachmentSaving.ts";
import { openOrReveal } from "../../files/programs.ts";
import type { ShellWorkbenchAttachmentPort } from "./attachments/attachmentPort.ts";
import { withWorkbenchDirectoryAccess } from "./directoryAccess.ts";
import { copyWorkbenchResourceToClipboard } from "./fileClipboard.ts";
import { workbenchAttachmentMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import { isDelivery } from "./places.ts";
import {
  isWorkbenchTextPreviewMediaType,
  WORKBENCH_IMAGE_PREVIEW_MEDIA_TYPES,
} from "@corvane/client-sdk/files/previewMediaTypes.ts";
import {
  localFilePath,
  resolveWorkbenchResource,
  type ResolvedWorkbenchResource,
} from "./resolveResource.ts";
import type { ShellWorkbenchWebPreviewServer } from "./webPreview/server.ts";

/** The control plane's office viewer. */
export interface RemoteOfficePreviewPort {
  preview(workspaceId: string, file: WorkbenchFileContent): Promise<OfficeDocumentPreview>;
}

/**
 * The remote viewer is left out when a document must stay on this computer, so an implementation
 * has to cope without it.
 */
export type OfficeDocumentPreviewer = (
  workspaceId: string,
  file: WorkbenchFileContent,
  remote?: RemoteOfficePreviewPort,
  options?: { readonly includeAnnotationSource?: boolean },
) => Promise<OfficeDocumentPreview>;

/**
 * The tool call that it gives back takes the place of the one passed in.
 */
export type DelegatedPreviewMirror = (
  host: { readonly cwd: string },
  attemptId: string,
  toolCall: AcpToolCall,
) => Promise<AcpToolCall>;

export interface ResourcePreviewers {
  /** Without one, office documents are offered for download. */
  readonly previewOfficeDocument?: OfficeDocumentPreviewer;
  /**
   * Has no effect unless there is an office previewer, which is what receives it.
   */
  readonly remoteOfficePreview?: RemoteOfficePreviewPort;
  readonly mirrorDelegatedToolImagePreviews?: DelegatedPreviewMirror;
}

export interface ResourcePortCollaborators {
  readonly shell: Pick<DesktopShell, "application" | "clipboard" | "dialogs" | "opener" | "windows">;
  readonly webPreview: Pick<ShellWorkbenchWebPreviewServer, "createUrl">;
  /**
   * Without these, paths are used as they were recorded, and no copy has a known source.
   */
  readonly attachments?: Pick<
    ShellWorkbenchAttachmentPort,
    "currentPath" | "rememberDeliveryOrigin" | "resolveRevealPath"
  >;
  /** Read on each use: their services may start later. */
  readonly previewers?: () => ResourcePreviewers;
}

/** A preview is read whole and sent to the page; a larger file is offered for download. */
const MAX_PREVIEW_BYTES = 256 * 1024 * 1024;
/** Decoding more than this would hold up the event loop. */
const MAX_TEXT_PREVIEW_BYTES = 16 * 1024 * 1024;

/** The delegated run that a tool call belongs to, if it was shown from one. */
const delegatedToolAttemptId = (toolCallId: string): string | undefined =>
  /(?:^|:)([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}):remote-tool:/i.exec(toolCallId)?.[1];

/**
 * Gives undefined for a type that is not shown from its raw bytes; the caller then decides between
 * text and a download.
 */
function binaryPreviewKind(mediaType: string) {
  if (WORKBENCH_IMAGE_PREVIEW_MEDIA_TYPES.has(mediaType)) return "IMAGE";
  if (mediaType === "application/pdf") return "PDF";
  if (mediaType.startsWith("video/")) return "VIDEO";
  return mediaType.startsWith("audio/") ? "AUDIO" : undefined;
}

/**
 * It returns nothing by type, so a promise that uses it as its catch handler keeps its own result
 * type. The shell's error stays available as the cause.
 */
function failedToOpen(cause: unknown): never {
  throw new Error("WORKBENCH_RESOURCE_OPEN_FAILED", { cause });
}

async function readBytes(file: string): Promise<Uint8Array> {
  // A buffer may be a window onto a larger block of memory. Offset and length keep the plain array
  // to the file's own bytes, and nothing is copied.
  const { buffer, byteOffset, byteLength } = await readFile(file);
  return new Uint8Array(buffer, byteOffset, byteLength);
}

async function digestOf(blob: Blob): Promise<string> {
  const digest = createHash("sha256");
  // Taken chunk by chunk, so a large file is not held in memory as a whole.
  for await (const chunk of blob.stream()) digest.update(chunk);
  return digest.digest("hex");
}

/** What the user does with a conversation's files, all of which lie in its working directory. */
export class ShellWorkbenchResourcePort implements WorkbenchResourcePort {
  readonly #collaborators: ResourcePortCollaborators;

  constructor(collaborators: ResourcePortCollaborators) {
    this.#collaborators = collaborators;
  }

  openDirectory(cwd: string, bookmark: string): Promise<void> {
    const { opener } = this.#collaborators.shell;
    return withWorkbenchDirectoryAccess(bookmark, () => opener.openPath(cwd).catch(failedToOpen));
  }

  exists(cwd: string, bookmark: string, input: string): Promise<boolean> {
    // Any failure counts as absent, so a file outside the folder gives false just like a missing
    // one.
    return this.#withResource(cwd, bookmark, input, () => true).catch(() => false);
  }

  resolve(cwd: string, bookmark: string, input: string): Promise<string> {
    return this.#withResource(cwd, bookmark, input, (resource) => resource.path);
  }

  readForShare(cwd: string, bookmark: string, input: string): Promise<WorkbenchShareRead> {
    // The blob is read after this call has returned, so each read reacquires access.
    const withAccess = <Result>(operation: () => Promise<Result>) =>
      withWorkbenchDirectoryAccess(bookmark, operation);
    return withAccess(async () => {
      const { name, path: file, size } = await resolveWorkbenchResource(cwd, input);
      // On Windows the namespaced form lets the path exceed the usual length limit; elsewhere the
      // path stays as it is.
      const blob = await openAsBlob(path.toNamespacedPath(file));
      // The size was read when the path was resolved, and the blob was opened a moment later. If
      // the two differ, say 10 and 12 bytes, the file changed in between. An empty file is refused
      // with the same code.
      if (blob.size === 0 || blob.size !== size) throw new Error("CONVERSATION_SHARE_FILE_CHANGED");
      const sha256 = () => withAccess(() => digestOf(blob));
      // The digest is computed on request and reads the file anew each time. The access function
      // goes along so that the receiver can wrap its own reads of the blob in it.
      return { blob, name, mediaType: workbenchAttachmentMediaType(name), sha256, withAccess };
    });
  }

  version(cwd: string, bookmark: string, input: string): Promise<string> {
    return this.#withResource(cwd, bookmark, input, async ({ path: file }) => {
      // Time and size stand in for the content, which is not read: a file of 42 bytes may give
      // "1700000000000 42". The result is meant for comparing with an earlier one.
      const { mtimeMs, size } = await stat(file);
      return `${mtimeMs} ${size}`;
    });
  }

  readForKnowledge(cwd: string, bookmark: string, input: string): Promise<WorkbenchFileContent> {
    return withWorkbenchDirectoryAccess(bookmark, async () => {
      // The path is taken as given here; the attachments are not asked for a newer one.
      const { name, path: file } = await resolveWorkbenchResource(cwd, input);
      return { bytes: await readBytes(file), name, mediaType: workbenchAttachmentMediaType(name) };
    });
  }

  async mirrorDelegatedToolPreviews(
    cwd: string,
    bookmark: string,
    toolCall: AcpToolCall,
  ): Promise<AcpToolCall> {
    const attemptId = delegatedToolAttemptId(toolCall.id);
    const mirror = this.#collaborators.previewers?.().mirrorDelegatedToolImagePreviews;
    // With nothing to mirror, the same call goes back untouched and no access is begun.
    if (!attemptId || !mirror) return toolCall;
    return withWorkbenchDirectoryAccess(bookmark, () => mirror({ cwd }, attemptId, toolCall));
  }

  /**
   * Turns a link into the record of an attachment, or into undefined if any step fails, be it a
   * URL that is not a local file or a file outside the folder. When the link names a source, the
   * attachments are also asked to remember it for this copy, which later lookups of the source
   * rely on.
   */
  resolveAttachment(
    cwd: string,
    bookmark: string,
    { uri, sourceUri, cloudFile }: Pick<AcpResourceLink, "uri" | "sourceUri" | "cloudFile">,
  ): Promise<WorkbenchMessageAttachment | undefined> {
    return withWorkbenchDirectoryAccess(bookmark, async () => {
      const {
        name,
        path: file,
        relativePath,
        size,
      } = await resolveWorkbenchResource(cwd, localFilePath(uri));
      const { attachments } = this.#collaborators;
      // Without a cloud file the id is random, so resolving the same link twice gives two
      // different ids.
      return present({
        id: cloudFile?.id ?? randomUUID(),
        sourceSha256: cloudFile?.sha256,
        mediaType: workbenchAttachmentMediaType(name),
        name,
        path: relativePath,
        sourcePath: sourceUri ? await attachments?.rememberDeliveryOrigin(cwd, file, sourceUri) : undefined,
        size,
      });
    }).catch(() => undefined);
  }

  resolveAttachmentSourcePath(cwd: string, bookmark: string, input: string): Promise<string | undefined> {
    return withWorkbenchDirectoryAccess(bookmark, async () => {
      const copy = await resolveWorkbenchResource(cwd, input);
      const source = await this.#sourceOf(cwd, copy);
      // Undefined means that there is no separate source to name: none is known, it can no longer
      // be resolved inside the folder, or it is the file itself.
      return source?.path === copy.path ? undefined : source?.relativePath;
    }).catch(() => undefined);
  }

  open(cwd: string, bookmark: string, input: string): Promise<void> {
    const { shell } = this.#collaborators;
    // Web addresses are sorted out first. They need neither the folder nor its access.
    const url = workbenchBrowserExternalUrl(input);
    if (url) return shell.opener.openUrl(url);
    return this.#withResource(cwd, bookmark, input, async (resource) => {
      // A copy's path is some 140 characters longer, and Excel opens none above 218.
      const original =
        shell.application.platform === "win32" ? await this.#originalPath(cwd, resource) : undefined;
      // The handler sits on the opening alone, so a path that cannot be resolved keeps its more
      // precise code.
      await openOrReveal(shell, original ?? resource.path).catch(failedToOpen);
    });
  }

  copy(cwd: string, bookmark: string, input: string): Promise<void> {
    const { application, clipboard } = this.#collaborators.shell;
    return this.#withResource(cwd, bookmark, input, (resource) =>
      copyWorkbenchResourceToClipboard(clipboard, application.platform, resource.path),
    );
  }

  /** Shows the file that a copy came from. */
  reveal(cwd: string, bookmark: string, input: string): Promise<void> {
    const { shell } = this.#collaborators;
    return this.#withResource(cwd, bookmark, input, async (resource) => {
      // A path that does not resolve still rejects; only the failure to show the file is swallowed
      // below. Without a known source the copy itself is shown.
      const original = await this.#originalPath(cwd, resource);
      // Best effort: there may be no file manager.
      await shell.opener.revealPath(original ?? resource.path).catch(() => undefined);
    });
  }

  /**
   * The last parameter withholds the remote viewer from office documents and changes nothing for
   * other kinds.
   */
  preview(
    workspaceId: string,
    cwd: string,
    bookmark: string,
    input: string,
    staysHere = false,
  ): Promise<WorkbenchResourcePreview> {
    return this.#withResource(cwd, bookmark, input, (resource) =>
      this.#preview(workspaceId, bookmark, resource, staysHere),
    );
  }

  save(cwd: string, bookmark: string, input: string): Promise<boolean> {
    const { shell } = this.#collaborators;
    return this.#withResource(cwd, bookmark, input, async (resource) => {
      // A dialog without a parent would open behind a preview window that stays on top.
      const parent = shell.windows().find((window) => !window.destroyed && window.focused);
      // The dialog runs within the access to the folder, since the source is read after the user
      // has answered. False tells the caller that the user gave no target.
      const target = await shell.dialogs.save({ defaultPath: resource.name, parent });
      if (!target) return false;
      // The copy must create the temporary file itself and fails if one exists. It shares the
      // file's blocks where the file system can do that, and otherwise copies the bytes.
      await saveThroughTemporaryFile(target, (temporary) =>
        copyFile(resource.path, temporary, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE),
      );
      return true;
    });
  }

  /** Follows an attachment that has moved since the path was recorded. */
  #withResource<Result>(
    cwd: string,
    bookmark: string,
    input: string,
    operation: (resource: ResolvedWorkbenchResource) => Result | Promise<Result>,
  ): Promise<Result> {
    return withWorkbenchDirectoryAccess(bookmark, async () => {
      // Where the attachments know no newer place, the input stands. A newer path is resolved and
      // checked like any other, so following a move does not widen what can be reached.
      const current = (await this.#collaborators.attachments?.currentPath(cwd, input)) ?? input;
      return operation(await resolveWorkbenchResource(cwd, current));
    });
  }

  /** Where a copy came from. Only the user's own attachment may lie outside the directory. */
  async #originalPath(cwd: string, copy: ResolvedWorkbenchResource): Promise<string | undefined> {
    // The source of a delivery goes through the checks of the folder again, while that of an
    // attachment is taken as recorded.
    return isDelivery(copy.relativePath)
      ? (await this.#sourceOf(cwd, copy))?.path
      : this.#collaborators.attachments?.resolveRevealPath(copy.path);
  }

  async #sourceOf(cwd: string, copy: ResolvedWorkbenchResource) {
    const source = await this.#collaborators.attachments?.resolveRevealPath(copy.path);
    // A source that has gone or lies outside counts as unknown, and the callers that need a file
    // fall back to the copy.
    return source === undefined ? undefined : resolveWorkbenchResource(cwd, source).catch(() => undefined);
  }

  /**
   * The order of the cases matters: a web page comes before the size limits, and the size is
   * checked before any bytes are read. What fits no case ends as a download.
   */
  async #preview(
    workspaceId: string,
    bookmark: string,
    { name, path: file, size }: ResolvedWorkbenchResource,
    staysHere: boolean,
  ): Promise<WorkbenchResourcePreview> {
    const { webPreview, previewers } = this.#collaborators;
    const { previewOfficeDocument, remoteOfficePreview } = previewers?.() ?? {};
    const mediaType = workbenchAttachmentMediaType(name);
    // This type also counts as text, so it has to be caught before the text case. The page gets an
    // address and not the bytes, which is why the size limit does not apply.
    if (mediaType === "text/html") {
      return { kind: "WEB_APP", content: await webPreview.createUrl(bookmark, file), mediaType, name };
    }
    const download = { kind: "DOWNLOAD", content: mediaType, mediaType, name } as const;
    if (size > MAX_PREVIEW_BYTES) return download;
    // Markdown goes on to the text case below, whatever the set of office types holds.
    if (previewOfficeDocument && mediaType !== "text/markdown" && OFFICE_PREVIEW_MEDIA_TYPES.has(mediaType)) {
      const document = { bytes: await readBytes(file), mediaType, name };
      return previewOfficeDocument(workspaceId, document, staysHere ? undefined : remoteOfficePreview);
    }
    const kind = binaryPreviewKind(mediaType);
    if (kind) return { kind, content: await readBytes(file), mediaType, name };
    // Text has the lower limit: at 20 MiB a log is offered for download, while a PNG of that size
    // was already shown above.
    if (!isWorkbenchTextPreviewMediaType(mediaType) || size > MAX_TEXT_PREVIEW_BYTES) return download;
    return { kind: "TEXT", content: decodeText(await readFile(file)), mediaType, name };
  }
}
