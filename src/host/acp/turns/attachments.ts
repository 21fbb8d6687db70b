import type { PromptAttachment } from "../../../main/agentRuntime/agentSession.ts";
import { MAX_SESSION_AUTHORIZED_ATTACHMENTS } from "../protocol.ts";
import type { AcpSession } from "../state.ts";

/** The agent may go on using what it was given before, the latest files first of all. */
export function rememberSessionAuthorizedAttachments(
  { sessionAuthorizedAttachments: known }: AcpSession,
  attachments: readonly PromptAttachment[],
): readonly PromptAttachment[] {
  for (const attachment of attachments) {
    known.delete(attachment.id);
    known.set(attachment.id, attachment);
  }
  const forgotten = [...known.keys()].slice(0, -MAX_SESSION_AUTHORIZED_ATTACHMENTS);
  for (const id of forgotten) known.delete(id);
  return [...known.values()];
}
