import { setTimeout as sleep } from "node:timers/promises";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { workbenchAttachmentMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { signedMediaType } from "@corvane/client-sdk/media/signatures.ts";
import type { ChannelFile, ChannelTransport } from "./contract.ts";

/** Some messengers give pictures and videos no name. Nobody could open them without an ending. */
export function namedFile(name: string, bytes: Uint8Array<ArrayBuffer>): ChannelFile {
  const signature = Buffer.from(bytes.subarray(0, 12)).toString("latin1");
  const [, ending] = (/\.\w+$/.test(name) ? undefined : signedMediaType(signature))?.split("/") ?? [];
  const fileName = ending ? `${name}.${ending}` : name;
  return { fileName, mediaType: workbenchAttachmentMediaType(fileName), bytes };
}

const PAUSES_MS = [500, 3000, 10_000];

/** Once the channel receives again, everything open is taken up. */
export const isStopped = (failure: unknown): boolean =>
  failure instanceof Error && /^ASSISTANT_(?:CHANNEL|WORKSPACE)_/.test(failureText(failure));

/** Call it as soon as the message has come. Undefined for a file that the service doesn't give; fails once the channel has stopped. */
export async function receiveFile(
  findTransport: () => Pick<ChannelTransport, "download">,
  owner: WorkbenchOwnerScope,
  file: string,
): Promise<ChannelFile | undefined> {
  for (const pause of [...PAUSES_MS, undefined]) {
    try {
      return await findTransport().download(owner, file);
    } catch (failure) {
      if (isStopped(failure)) throw failure;
      if (pause !== undefined) await sleep(pause, undefined, { ref: false });
    }
  }
  return undefined;
}
