import type { RoomMessage } from "@corvane/client-sdk/groupChats/records.ts";
import { toldContent } from "@corvane/client-sdk/messages/content.ts";
import type { WorkspaceApiScope } from "../../identity/workspaceScope.ts";

/** Gives messages as agents read them, with words in place of the codes of cards and announcements. */
export const cardReader =
  (api: WorkspaceApiScope["api"], roomId: string) =>
  async <Message extends Pick<RoomMessage, "content">>(message: Message): Promise<Message> => ({
    ...message,
    content: await toldContent(
      message.content,
      async (taskId) => (await api.describeTaskCardV1(roomId, taskId)).text,
    ),
  });
