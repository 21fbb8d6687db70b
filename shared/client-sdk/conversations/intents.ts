import type { DesktopRequestIntent } from "../runtimeIdentity/canonical.ts";

interface SentMessage {
  readonly clientMessageId: string;
  readonly text: string;
  readonly context: readonly { readonly kind: string; readonly id: string }[];
  readonly fileIds: readonly string[];
}

/** What a desktop vouches for when it writes to a worker. The control plane builds the same from the body. */
export const conversationMessageIntent = (
  digest: (values: DesktopRequestIntent) => string,
  workspaceId: string,
  conversationId: string,
  { clientMessageId, text, context, fileIds }: SentMessage,
): string =>
  digest([
    workspaceId,
    digest([
      "CONVERSATION_MESSAGE_SEND",
      conversationId,
      clientMessageId,
      text,
      context.map(({ kind, id }) => `${kind}:${id}`).join("|"),
      fileIds.join("|"),
    ]),
  ]);
