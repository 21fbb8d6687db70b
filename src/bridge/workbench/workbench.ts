/*
 * Builds the page's workbench methods: plain requests made from shared tables, two ways to stage
 * attachments, and listeners for changes and history deltas. A file with a native path can be
 * staged by that path alone, while the other way sends the bytes. Both shape their payload so that
 * empty optional values are left out, then go through `invokeFile` with the optional batch id.
 */
import { present } from "@corvane/client-sdk/validation/values.ts";
import { conversationShareRequests } from "../../shared/conversationShares/requests.ts";
import {
  DESKTOP_WORKBENCH_CHANGED_CHANNEL,
  DESKTOP_WORKBENCH_HISTORY_DELTA_CHANNEL,
} from "../../shared/ipc/channels.ts";
import type { StagedWorkbenchAttachment } from "../../shared/workbench/files.ts";
import type {
  WorkbenchAttachmentRequest,
  WorkbenchAttachmentStageRequest,
} from "../../shared/workbench/inputs.ts";
import {
  isWorkbenchChangeNotification,
  isWorkbenchHistoryDeltaNotification,
} from "../../shared/workbench/notifications.ts";
import { workbenchRequests, workbenchUiRequests } from "../../shared/workbench/requests.ts";
import { bridgeExtension, requestMethods } from "../extension.ts";
import { listeners, push } from "../pushes.ts";

type Staged = readonly StagedWorkbenchAttachment[];

const STAGE_CHANNEL = workbenchRequests.channel("stageAttachments");
const STAGE_NATIVE_CHANNEL = workbenchRequests.channel("stageNativeAttachment");

export const workbenchBridge = bridgeExtension("workbench", ({ frame, files, subscribe }) => ({
  ui: Object.freeze(requestMethods(frame.invoke, workbenchUiRequests)),
  shares: Object.freeze(requestMethods(frame.invoke, conversationShareRequests)),
  sourcePath: files.filePath,
  /** Stages an attachment by its native path, so that its bytes never cross; null when it has no path. */
  async stageNativeAttachment(
    request: WorkbenchAttachmentRequest,
    file: File,
    batchId?: string,
    relativePath?: string,
  ) {
    const sourcePath = await files.resolveFilePath(file);
    // An empty path means that there is nothing on disk to point to. Null is returned before any
    // request is sent, which leaves the caller free to stage the bytes instead.
    if (!sourcePath) return null;
    const { name, size } = file;
    // An empty `relativePath` becomes undefined first, because `present` leaves out undefined
    // values but would keep an empty string.
    const source = present({ sourcePath, name, size, relativePath: relativePath || undefined });
    // `file` comes after the spread, so the source built here wins over a `file` that the request
    // might carry.
    const payload = present({ ...request, file: source });
    return frame.invokeFile(STAGE_NATIVE_CHANNEL, payload, batchId) as Promise<Staged>;
  },
  stageAttachments(request: WorkbenchAttachmentStageRequest, batchId?: string) {
    // Naming the fields keeps anything else on the page's file objects, such as `lastModified`,
    // out of the payload.
    const staged = request.files.map(({ name, mediaType, bytes, relativePath, sourcePath }) =>
      present({
        name,
        mediaType,
        bytes: new Uint8Array(bytes),
        relativePath: relativePath || undefined,
        sourcePath: sourcePath || undefined,
      }),
    );
    const payload = present({ ...request, files: staged });
    return frame.invokeFile(STAGE_CHANNEL, payload, batchId) as Promise<Staged>;
  },
  ...listeners(subscribe, {
    onChanged: push(DESKTOP_WORKBENCH_CHANGED_CHANNEL, isWorkbenchChangeNotification),
    onHistoryDelta: push(DESKTOP_WORKBENCH_HISTORY_DELTA_CHANNEL, isWorkbenchHistoryDeltaNotification),
  }),
}));
