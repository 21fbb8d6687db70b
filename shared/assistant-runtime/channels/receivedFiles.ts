import { setTimeout as sleep } from "node:timers/promises";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { ChannelFile, ChannelTransport } from "./contract.ts";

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
