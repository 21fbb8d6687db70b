import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { RoomMessage } from "@corvane/client-sdk/groupChats/records.ts";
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

/** Gives messages as agents read them, with words in place of the codes of cards and announcements. */
export const cardReader =
  (api: CardApi, roomId: string) =>
  async <Message extends Pick<RoomMessage, "content">>(message: Message): Promise<Message> => ({
    ...message,
    content: await toldContent(message.content, (taskId) => describeTask(api, roomId, taskId)),
  });
