import type { RoomMessage } from "@corvane/client-sdk/groupChats/records.ts";
import { readContent } from "@corvane/client-sdk/messages/content.ts";
import type { WorkspaceApiScope } from "../../identity/workspaceScope.ts";

/** Gives messages as agents read them, with words in place of the codes of cards and announcements. */
export const cardReader =
  (api: WorkspaceApiScope["api"], roomId: string) =>
  async <Message extends Pick<RoomMessage, "content">>(message: Message): Promise<Message> => {
    const parsed = readContent(message.content);
    // It is data already, and tells who has said what.
    if (parsed.kind === "record") return message;
    const content =
      parsed.kind === "task" ? (await api.describeTaskCardV1(roomId, parsed.taskId)).text : parsed.text;
    return { ...message, content };
  };
