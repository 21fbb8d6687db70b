/*
 * Keeps a pair of outboxes for each account and workspace and connects them to the bridge: one
 * sends to group rooms, the other to direct chats. A pair is made on first request and then handed
 * out again, so pages share one queue. Both ways of sending pass on how long the message has
 * waited, which is never below 0, even if the clock was set back since.
 */
import { attachmentUploadMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import { Outbox, type OutgoingMessage } from "@corvane/product-ui/chats/composer/outbox.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";

export interface Outboxes {
  readonly rooms: Outbox;
  readonly workers: Outbox;
}

/** Told as a duration, since this computer's clock may be wrong. */
const waitedMs = ({ createdAt }: OutgoingMessage) => Math.max(0, Date.now() - Date.parse(createdAt));

/**
 * Nothing is taken out here, so a pair keeps the bridge it was first made with.
 */
const outboxes = new Map<string, Outboxes>();

export const draftPrefixOf = (actorId: string, workspaceId: string) => `chat:${actorId}:${workspaceId}`;

/** One for each account and workspace, shared by all pages of the window. */
export function outboxesOf(bridge: DesktopBridgeApi, actorId: string, workspaceId: string): Outboxes {
  const key = draftPrefixOf(actorId, workspaceId);
  const known = outboxes.get(key);
  if (known) return known;
  const { groupChats, directChat } = bridge;
  const created = {
    rooms: new Outbox(`${key}:outbox`, {
      // All files are read into memory before anything is sent. If one can't be read, Promise.all
      // rejects and the message doesn't go out without it.
      async send(outgoing, files) {
        const { conversationId, content, userText, replyTo, clientMessageId, orchestrationInputs } = outgoing;
        const attachments = await Promise.all(
          files.map(async (file) => ({
            fileName: file.name,
            mediaType: attachmentUploadMediaType(file.name, file.type || undefined),
            bytes: new Uint8Array(await file.arrayBuffer()),
          })),
        );
        const { message } = await groupChats.sendMessage(
          workspaceId,
          conversationId,
          content,
          replyTo,
          attachments,
          clientMessageId,
          undefined,
          orchestrationInputs,
          userText,
          waitedMs(outgoing),
        );
        return message;
      },
    }),
    workers: new Outbox(`${key}:workers-outbox`, {
      async send(outgoing) {
        const { conversationId, content, userText, context, clientMessageId } = outgoing;
        const message = { message: content, userText, contextKind: context?.kind, contextId: context?.id };
        await directChat.send(workspaceId, conversationId, message, clientMessageId, waitedMs(outgoing));
        return undefined;
      },
    }),
  };
  outboxes.set(key, created);
  return created;
}
