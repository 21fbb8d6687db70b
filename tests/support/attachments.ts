import type { Page } from "playwright-core";
import { storeFile } from "../../platform/control-plane/files/fileStore.ts";
import { WORK_ITEM_FILE_OWNER } from "../../platform/control-plane/workItems/services.ts";
import { attachmentUploadMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import type { SignedInApplication } from "./signedInApplication.ts";

/** Stores a file of a work item on the control plane, and returns it with the route of its preview. */
export async function attachFile(
  app: SignedInApplication,
  workItemId: string,
  fileName: string,
  content: string | Uint8Array,
) {
  const { id: workspaceId, tenantId } = app.workspace;
  const file = await storeFile(
    app.plane,
    { tenantId, workspaceId, actorId: app.actorId },
    { type: WORK_ITEM_FILE_OWNER, id: workItemId },
    { fileName, mediaType: attachmentUploadMediaType(fileName), content: Buffer.from(content) },
  );
  return {
    ...file,
    route: `/attachments/${file.id}/preview?${new URLSearchParams({ name: fileName, workItemId }).toString()}`,
  };
}

export const RECORDING_BYTES_PER_SECOND = 88_200;

/** Silence as WAVE. A video element plays it too, and it needs no encoder. */
export function silentRecording(bytes: number): Buffer {
  const file = Buffer.alloc(bytes);
  file.write("RIFF____WAVEfmt ");
  // 16-bit mono PCM at 44.1 kHz.
  Buffer.from("100000000100010044ac00008858010002001000", "hex").copy(file, 16);
  file.write("data", 36);
  file.writeUInt32LE(bytes - 8, 4);
  file.writeUInt32LE(bytes - 44, 40);
  return file;
}

/** Seeks the page's video to this share of its length, and resolves to the second at which it can go on. */
export async function seekVideo(page: Page, share: number): Promise<number> {
  await page.locator("video").waitFor();
  return page.evaluate(`(async () => {
    const video = document.querySelector("video");
    const until = (name) => new Promise((resolve, reject) => {
      video.addEventListener(name, resolve, { once: true });
      video.addEventListener("error", () => reject(new Error(video.error.message)), { once: true });
    });
    if (video.readyState === 0) await until("loadedmetadata");
    video.currentTime = video.duration * ${share};
    await until("seeked");
    return video.currentTime;
  })()`);
}
