/*
 * Decides for each file of a transcript whether the host or the platform supplies it, for showing
 * and for opening. Staged files are remembered with the folder they really lie in, and both
 * functions look there first and keep such files local. Otherwise the host is asked for the file,
 * and the platform steps in where an attachment can be identified and the host cannot deliver it.
 * Previews can also go straight to the platform, without asking the host. `remember` must run
 * before a staged file is shown or opened, or its id is treated like that of an uploaded one.
 */
import { present } from "@corvane/client-sdk/validation/values.ts";
import {
  isDesktopRemoteWorkbenchDirectory,
  type WorkbenchDirectory,
} from "@corvane/client-sdk/workbench/directory.ts";
import { isPlatformCopyPath } from "@corvane/client-sdk/workbench/messageAttachments.ts";
import type { Translate } from "@corvane/localization";
import type {
  AttachmentMetadata,
  ReadyResourcePreview,
  ResourcePreview,
} from "@corvane/product-ui/preview/types.ts";
import type { DesktopBridgeApi } from "../../../bridge/api.ts";
import type { StagedWorkbenchAttachment, WorkbenchResourcePreview } from "../../../shared/workbench/files.ts";
import { hasWorkbenchErrorCode } from "../errors.ts";
import { directoryRequest } from "../mapping.ts";
import {
  attachmentReference,
  desktopRemoteWorkbenchAttachment,
  desktopWorkbenchAttachmentFromPath,
  previewDesktopRemoteWorkbenchAttachment,
  type PlatformAttachments,
  type WorkbenchAttachmentReference,
} from "./platformCopies.ts";

type Workbench = DesktopBridgeApi["workbench"];

interface Location {
  readonly directory: WorkbenchDirectory;
  readonly path: string;
}

/**
 * Changes the type alone, without copying, because `Blob` does not accept bytes whose buffer type
 * is left open.
 */
export const bytesPart = (bytes: Uint8Array) => bytes as Uint8Array<ArrayBuffer>;

/**
 * Text stays a string, while bytes become a blob with the preview's media type. The optional
 * fields do not exist on each kind of preview, hence the `in` checks.
 */
export function toReadyPreview(preview: WorkbenchResourcePreview): ReadyResourcePreview {
  const { kind, content, mediaType } = preview;
  const source = "annotationSource" in preview ? preview.annotationSource : undefined;
  return present({
    status: "ready",
    kind,
    content: typeof content === "string" ? content : new Blob([bytesPart(content)], { type: mediaType }),
    contentOnly: "contentOnly" in preview ? preview.contentOnly : undefined,
    comments: "comments" in preview ? preview.comments : undefined,
    annotationSource: source && new Blob([bytesPart(source)]),
  });
}

/** Shows and opens a transcript's files from wherever they still are. */
export class DesktopWorkbenchAttachmentPreviews {
  /** Files staged in this window have not been uploaded, so their ids must never reach the platform. */
  readonly #staged = new Map<string, Location>();

  /**
   * A JSON array keeps the parts apart whatever characters a path contains. An undefined id is
   * written as null, so a file without an id does not match a staged one.
   */
  key(workspaceId: string, { authorizationId, path }: WorkbenchDirectory, id: string | undefined): string {
    return JSON.stringify([workspaceId, authorizationId, path, id]);
  }

  /** Records that files staged for the screen's `conversation` really lie in `directory`. */
  remember(
    workspaceId: string,
    conversation: WorkbenchDirectory,
    directory: WorkbenchDirectory,
    attachments: readonly StagedWorkbenchAttachment[],
  ): void {
    // The key uses the folder the screen knows and the value the real one: a file staged for `/a`
    // but stored in `/b` is looked up under `/a` and read from `/b`.
    for (const { id, path } of attachments)
      this.#staged.set(this.key(workspaceId, conversation, id), { directory, path });
  }

  create(workspaceId: string, workbench: Workbench, platform: PlatformAttachments, t: Translate) {
    return async (
      directory: WorkbenchDirectory,
      path: string,
      metadata?: AttachmentMetadata,
      signal?: AbortSignal,
    ): Promise<ResourcePreview> => {
      signal?.throwIfAborted();
      const fromPlatform = (reference: WorkbenchAttachmentReference) =>
        previewDesktopRemoteWorkbenchAttachment(platform, workspaceId, reference, t, signal);
      const id = metadata?.id ?? desktopWorkbenchAttachmentFromPath(path)?.id;
      const staged = this.#staged.get(this.key(workspaceId, directory, id));
      // Kept as a function because the lookup throws when a remote file has no usable id. For a
      // cloud session's ordinary path that must wait until the host has been asked.
      const platformCopy = () =>
        staged ? undefined : desktopRemoteWorkbenchAttachment(directory, path, metadata);
      // The host may have restored a local copy of a cloud session's own attachment.
      const copy =
        isDesktopRemoteWorkbenchDirectory(directory) && !isPlatformCopyPath(path)
          ? undefined
          : platformCopy();
      if (copy) return fromPlatform(copy);

      const local = staged ?? { directory, path };
      let preview;
      try {
        preview = await workbench.previewResource({
          ...directoryRequest(workspaceId, local.directory),
          path: local.path,
        });
      } catch (error) {
        const reference = attachmentReference(path, metadata);
        // The platform replaces the host just when the directory is unavailable and the attachment
        // is known. A staged file, or any other error, is reported as it is.
        if (staged || !reference || !hasWorkbenchErrorCode(error, "DIRECTORY_UNAVAILABLE")) throw error;
        return fromPlatform(reference);
      }
      // The host call does not receive the signal, so an abort during that call is noticed here.
      signal?.throwIfAborted();
      if (preview) return toReadyPreview(preview);
      // The host answered without a preview. A local or staged file then yields null, while a
      // remote one is now looked up on the platform.
      const fallback = platformCopy();
      return fallback ? fromPlatform(fallback) : null;
    };
  }

  /**
   * Tries the host first, even for a cloud session's files, and turns to the platform after a
   * failure.
   */
  createOpen(workspaceId: string, workbench: Workbench, { openHtmlAttachment }: PlatformAttachments) {
    return async (
      directory: WorkbenchDirectory,
      path: string,
      metadata?: AttachmentMetadata,
    ): Promise<void> => {
      const reference = attachmentReference(path, metadata);
      const staged = this.#staged.get(this.key(workspaceId, directory, reference?.id));
      const local = staged ?? { directory, path };
      try {
        await workbench.openResource({ ...directoryRequest(workspaceId, local.directory), path: local.path });
      } catch (error) {
        const isMissing = ["DIRECTORY_UNAVAILABLE", "WORKBENCH_RESOURCE_UNAVAILABLE"].some((code) =>
          hasWorkbenchErrorCode(error, code),
        );
        // The platform can take over for `.htm` and `.html` files alone, and not for staged ones.
        // In all other cases the host's own error reaches the caller.
        if (staged || !reference || !isMissing || !/\.html?$/i.test(reference.name) || !openHtmlAttachment)
          throw error;
        await openHtmlAttachment(workspaceId, reference.id, reference.name);
      }
    };
  }
}
