import { present } from "@corvane/client-sdk/validation/values.ts";
import { digitalCompanionRequests } from "../../shared/digitalCompanion/requests.ts";
import type {
  CompanionChatWindowState,
  DigitalCompanionPreviewRequest,
  DigitalCompanionSnapshot,
} from "../../shared/digitalCompanion/types.ts";
import {
  DESKTOP_DIGITAL_COMPANION_CHANGED_CHANNEL,
  DESKTOP_DIGITAL_COMPANION_CHAT_WINDOW_STATE_CHANGED_CHANNEL,
  DESKTOP_DIGITAL_COMPANION_PREVIEW_CHANGED_CHANNEL,
} from "../../shared/ipc/channels.ts";
import type { StagedWorkbenchAttachment, WorkbenchByteFile } from "../../shared/workbench/files.ts";
import { bridgeExtension } from "../extension.ts";
import { listeners, push } from "../pushes.ts";

const STAGE_CHANNEL = digitalCompanionRequests.channel("stageAttachments");

const anyOf = <Value>(_payload: unknown): _payload is Value => true;

export const digitalCompanionBridge = bridgeExtension(
  "digitalCompanion",
  ({ frame, setPetDragging, subscribe }) => ({
    setPetDragging,
    stageAttachments(workspaceId: string, files: readonly WorkbenchByteFile[], batchId?: string) {
      const staged = files.map(({ name, mediaType, bytes, relativePath, sourcePath }) =>
        present({
          name,
          mediaType,
          bytes: new Uint8Array(bytes),
          relativePath: relativePath || undefined,
          sourcePath: sourcePath || undefined,
        }),
      );
      return frame.invokeFile(STAGE_CHANNEL, { workspaceId, files: staged }, batchId) as Promise<
        readonly StagedWorkbenchAttachment[]
      >;
    },
    ...listeners(subscribe, {
      onChanged: push(DESKTOP_DIGITAL_COMPANION_CHANGED_CHANNEL, anyOf<DigitalCompanionSnapshot>),
      onChatWindowStateChanged: push(
        DESKTOP_DIGITAL_COMPANION_CHAT_WINDOW_STATE_CHANGED_CHANNEL,
        anyOf<CompanionChatWindowState>,
      ),
      onPreviewChanged: push(
        DESKTOP_DIGITAL_COMPANION_PREVIEW_CHANGED_CHANNEL,
        anyOf<DigitalCompanionPreviewRequest>,
      ),
    }),
  }),
);
