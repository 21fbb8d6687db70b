import { fileURLToPath } from "node:url";
import * as z from "zod/mini";
import { callHost } from "../callHost.ts";
import { text } from "../input.ts";
import { defineTool } from "../tool.ts";

const openedSchema = z.lazy(() => z.object({ uri: z.string() }));

export const openChatFile = defineTool({
  name: "open_chat_file",
  kind: "read",
  isReadOnly: true,
  description:
    "Fetches a file that an earlier message of this chat names under notAttached, or that holds all its messages, and says where it then lies. Only for files that the question is about: large ones take a while.",
  fields: { fileId: text("The file's id.") },
  title: (_, translate) => translate("openChatFile"),
  async run(input, context) {
    const { uri } = await callHost(context, "corvane/session/open_chat_file", input, openedSchema);
    context.turn.session.conversation.attachments.set(uri, {});
    return { text: `The file is here now: ${fileURLToPath(uri)}` };
  },
});
