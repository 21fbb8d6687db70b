import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import type { ChannelReply } from "./contract.ts";
import { isStopped } from "./receivedFiles.ts";

/** Services take no answer to a message that is older. The conversation has it. */
export const MAX_ANSWER_AGE_MS = 24 * 60 * 60_000;

/** The service has answered, and may answer otherwise later. */
export const isRefusedForNow = (failure: unknown): boolean =>
  failureText(failure).startsWith("ASSISTANT_MESSENGER_");

/** Brings the phone an answer with its files, or says which of these it can't have. */
export async function sendAnswer(
  answer: Pick<ChannelReply, "id" | "content">,
  uploading: Promise<{ readonly fileIds: readonly string[]; readonly missing: string }>,
  send: (reply: ChannelReply, isWhole: boolean) => Promise<void>,
): Promise<void> {
  const { fileIds, missing } = await uploading.catch(async (failure: unknown) => {
    // Whatever becomes of its files, the answer itself needn't wait.
    if (!isStopped(failure)) await send({ ...answer, fileIds: [] }, false);
    throw failure;
  });
  await send({ ...answer, fileIds }, true);
  // Apart, since the answer may have arrived before anybody knew.
  if (missing) await send({ id: `${answer.id}:missing`, content: missing, fileIds: [] }, true);
}
