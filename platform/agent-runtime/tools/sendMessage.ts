/*
 * Lets a model send a message, with files, to a person or group through the host. A run first
 * settles who writes, then has the files shown, then asks for permission, and only then calls the
 * host. Each step is awaited, so one that throws keeps the message from going out. The host's
 * answer is checked against a schema, and its recipient is the one named in the result.
 */
import * as z from "zod/mini";
import {
  CORVANE_SEND_WORK_MESSAGE_METHOD,
  REQUESTER_RECIPIENT,
} from "@corvane/client-sdk/messages/workMessageSends.ts";
import { callHost } from "./callHost.ts";
import { showFiles } from "./files/namedFile.ts";
import { list, optional, text } from "./input.ts";
import { defineTool } from "./tool.ts";

const sentSchema = z.lazy(() => z.object({ recipient: z.string() }));

export const sendMessage = defineTool({
  name: "send_work_message",
  kind: "other",
  isReadOnly: false,
  readsFirst: true,
  sharesQuestion: true,
  description:
    "Writes a message to a group chat or a colleague of the user, in the name of an agent or digital employee of this conversation. Only when the user asks for a message to be sent: your answer reaches them anyway.",
  fields: {
    recipient: text(
      `The exact name of the group chat or colleague, or "${REQUESTER_RECIPIENT}" for the user themselves.`,
    ),
    content: text("The message, complete and in the recipient's language."),
    files: optional(list(z.string(), "Paths of files in this folder that go with it, at most 20.")),
    employeeId: optional(
      text("The agentId of the one who writes. Needed only when several take part in the conversation."),
    ),
  },
  title: ({ recipient }, translate) => translate("sendMessage", { recipient }),
  async run(input, context) {
    const { recipient, content, files = [] } = input;
    const { roster, session } = context.turn;
    // A worker never writes in another's name.
    const employeeId = session.role?.delegate.id ?? input.employeeId;
    // With neither a delegate nor an id given, this finds nobody and `writer` stays undefined. An
    // id that the roster lacks is shown in the question as it was given.
    const writer = session.role?.delegate ?? roster.find(({ id }) => id === employeeId);
    // Comes before the question, so files that can't be shown fail the call without anybody being
    // asked. The sandbox module is loaded only for cloud sessions.
    const shown = session.settings.cloud
      ? await (await import("../cloud/sandbox.ts")).showSandboxFiles(context, files)
      : await showFiles(context, files);
    await context.permits.require("action", undefined, JSON.stringify([recipient, content, files]), () => ({
      employeeId: writer?.name ?? employeeId,
    }));
    // `employeeId` is left out altogether when nobody is named, rather than sent as undefined.
    const sent = await callHost(
      context,
      CORVANE_SEND_WORK_MESSAGE_METHOD,
      { recipient, content, attachmentPaths: files, shown, ...(employeeId !== undefined && { employeeId }) },
      sentSchema,
    );
    return { text: `Sent to ${sent.recipient}.`, shown: content };
  },
});
