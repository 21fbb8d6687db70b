import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { RoomMessage, RoomMessagePreview } from "@corvane/client-sdk/groupChats/records.ts";
import { toldContent } from "@corvane/client-sdk/messages/content.ts";
import type { WorkspaceApiScope } from "../../identity/workspaceScope.ts";

type CardApi = Pick<WorkspaceApiScope["api"], "describeTaskCardV1">;

async function describeTask(api: CardApi, roomId: string, taskId: string): Promise<string> {
  try {
    return (await api.describeTaskCardV1(roomId, taskId)).text;
  } catch (failure) {
    // An older control plane can't tell who sees the task.
    if (failureCode(failure) !== "ROUTE_NOT_FOUND") throw failure;
    return "(The card of a task.)";
  }
}

interface ReadMessage extends Pick<RoomMessage, "content"> {
  readonly quoted?: RoomMessagePreview | undefined;
}

/** Gives messages as agents read them, with words in place of the codes of cards and announcements. */
export function cardReader(api: CardApi, roomId: string) {
  const read = async (content: string) => toldContent(content, (taskId) => describeTask(api, roomId, taskId));
  return async <Message extends ReadMessage>(message: Message): Promise<Message> => {
    const { quoted } = message;
    return {
      ...message,
      content: await read(message.content),
      ...(quoted && { quoted: { ...quoted, content: await read(quoted.content) } }),
    };
  };
}
