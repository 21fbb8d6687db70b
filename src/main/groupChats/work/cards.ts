import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { RoomMessage, RoomMessagePreview } from "@corvane/client-sdk/groupChats/records.ts";
import type { ToldTaskCard } from "@corvane/client-sdk/groupChats/work.ts";
import { toldContent } from "@corvane/client-sdk/messages/content.ts";
import { fingerprint } from "@corvane/client-sdk/text/fingerprint.ts";
import type { WorkspaceApiScope } from "../../identity/workspaceScope.ts";

type CardApi = Pick<WorkspaceApiScope["api"], "describeTaskCardV1">;

async function describeTask(api: CardApi, roomId: string, taskId: string): Promise<ToldTaskCard> {
  try {
    return await api.describeTaskCardV1(roomId, taskId);
  } catch (failure) {
    // An older control plane can't tell who sees the task.
    if (failureCode(failure) !== "ROUTE_NOT_FOUND") throw failure;
    return { text: "(The card of a task.)" };
  }
}

interface ReadMessage extends Pick<RoomMessage, "content"> {
  readonly quoted?: RoomMessagePreview | undefined;
}

/** With what the task says whose card the message is. */
type Described = Pick<ToldTaskCard, "description">;

/** Gives messages as agents read them, with words in place of the codes of cards and announcements. */
export function cardReader(api: CardApi, roomId: string) {
  const read = async (content: string): Promise<ToldTaskCard> => {
    const told = toldContent(content, (taskId) => describeTask(api, roomId, taskId));
    return typeof told === "string" ? { text: told } : told;
  };
  return async <Message extends ReadMessage>(message: Message): Promise<Message & Described> => {
    const { quoted } = message;
    const { text: content, description } = await read(message.content);
    return {
      ...message,
      content,
      description,
      ...(quoted && { quoted: { ...quoted, content: (await read(quoted.content)).text } }),
    };
  };
}

type Card = Pick<RoomMessage, "createdAt"> & Described;

/**
 * Adds what the cards' tasks say, each once; of cards before these messages only what has changed since, as agents may
 * know it as it was. It stands where it was shared or written: agents that have read up to there aren't told it again.
 */
export function withDescriptions(messages: readonly RoomMessage[], cards: readonly Card[]) {
  const start = messages[0]?.createdAt ?? "";
  const described = new Set<string>();
  const descriptions = cards.flatMap(({ description, createdAt: sharedAt }) => {
    if (!description || described.has(description.text)) return [];
    const { text, writtenAt } = description;
    const since = writtenAt > sharedAt ? writtenAt : sharedAt;
    if (writtenAt <= sharedAt && sharedAt < start) return [];
    described.add(text);
    return {
      id: `${fingerprint(text)}@${writtenAt}`,
      sequence: messages.find(({ createdAt }) => createdAt >= since)?.sequence ?? Number.MAX_SAFE_INTEGER,
      senderId: "",
      senderType: "SYSTEM" as const,
      senderName: "Task",
      createdAt: writtenAt,
      content: text,
      attachments: [],
    };
  });
  // Before the message that has the same place.
  return [...descriptions, ...messages].toSorted((one, other) => one.sequence - other.sequence);
}
