import { randomUUID } from "node:crypto";
import { isUuidShaped, present } from "@corvane/client-sdk/validation/values.ts";
import {
  renderWorkbenchConversationArchive,
  workbenchArchiveMediaKey,
  type WorkbenchConversationArchive,
} from "@corvane/client-sdk/workbench/archive.ts";
import { isWorkbenchAudioAttachment } from "@corvane/client-sdk/workbench/mediaTools.ts";
import type {
  StructuredHistoryEntry,
  WorkbenchMessageAttachment,
} from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchEngine } from "../engine/state.ts";
import type { WorkbenchShareRead } from "../filePorts.ts";

export interface ConversationArchive extends WorkbenchConversationArchive {
  readonly assets?: readonly { readonly sourcePath: string; readonly name: string }[];
  /** The folder under which the text refers to the assets. */
  readonly assetDirectory?: string;
}

/** A file that the cloud file service already holds. */
export interface CloudShareAttachment {
  readonly sourceFileId: string;
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly size: number;
  readonly sha256?: string;
}

export const attachmentsOf = (entry: StructuredHistoryEntry): readonly WorkbenchMessageAttachment[] =>
  (entry.kind === "user-message" || entry.kind === "agent-message" ? entry.attachments : undefined) ?? [];

function assetName(attachment: WorkbenchMessageAttachment, number: number): string {
  const extension = /\.[a-z0-9]+$/i.exec(attachment.name)?.[0].toLowerCase() ?? ".bin";
  const isImage =
    /^\.(?:avif|gif|jpe?g|png|svg|webp)$/.test(extension) && attachment.mediaType.startsWith("image/");
  const kind = isImage ? "image" : isWorkbenchAudioAttachment(attachment) ? "audio" : "file";
  return `${kind}-${number}${extension}`;
}

/** The whole conversation as Markdown, for the agent's wiki tool. */
export async function readConversationArchive(
  engine: WorkbenchEngine,
  sessionId: string,
  locale?: string,
): Promise<ConversationArchive> {
  const { records, ports } = engine;
  const unavailable = () => new Error("WORKBENCH_WIKI_ARCHIVE_UNAVAILABLE");
  await records.settled(sessionId);
  if (records.isGone(sessionId)) throw unavailable();
  const {
    remoteRecord,
    directory,
    directoryBookmark,
    title = "",
    history,
  } = (await records.require(sessionId)).snapshot();
  if (remoteRecord) throw unavailable();
  const capturedAt = engine.now();
  const assetDirectory = `_conversation-assets-${randomUUID()}`;
  const assets: { sourcePath: string; name: string }[] = [];
  const media = new Map<string, string>();
  for (const entry of history) {
    for (const [index, attachment] of attachmentsOf(entry).entries()) {
      if (attachment.path === undefined) continue;
      if (!ports.resourcePort) throw new Error("WORKBENCH_WIKI_ARCHIVE_MEDIA_UNAVAILABLE");
      const name = assetName(attachment, assets.length + 1);
      assets.push({
        sourcePath: await ports.resourcePort.resolve(directory, directoryBookmark, attachment.path),
        name,
      });
      media.set(workbenchArchiveMediaKey(entry.sequence, index), `${assetDirectory}/${name}`);
    }
  }
  const archive = await renderWorkbenchConversationArchive({
    title,
    capturedAt,
    entries: history,
    locale,
    media,
  });
  if (records.isGone(sessionId)) throw unavailable();
  return assets.length > 0 ? { ...archive, assets, assetDirectory } : archive;
}

/** Pages name only the session and the attachment, never a path. */
export async function readShareAttachment(
  engine: WorkbenchEngine,
  sessionId: string,
  attachmentId: string,
): Promise<CloudShareAttachment | WorkbenchShareRead> {
  const { head, history } = await engine.records.require(sessionId);
  const unavailable = () => new Error("CONVERSATION_SHARE_FILE_UNAVAILABLE");
  const attachment = history.flatMap(attachmentsOf).find(({ id }) => id === attachmentId);
  if (!attachment) throw unavailable();
  const { id, path, size, sourceSha256: sha256 } = attachment;
  const isInCloud =
    sha256 !== undefined || (path === undefined && (head.remoteRecord || head.executionLocation === "cloud"));
  if (isInCloud && head.ownerScope) {
    if (!isUuidShaped(id)) throw unavailable();
    return present({
      sourceFileId: id,
      tenantId: head.ownerScope.tenantId,
      workspaceId: head.workspaceId,
      size,
      sha256,
    });
  }
  if (path === undefined || !engine.ports.resourcePort) throw unavailable();
  return engine.ports.resourcePort.readForShare(head.directory, head.directoryBookmark, path);
}
