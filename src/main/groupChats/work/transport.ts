import { MAX_AGENT_ATTACHMENTS } from "@corvane/client-sdk/agents/limits.ts";
import { ControlPlaneFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { isOwnChat } from "@corvane/client-sdk/groupChats/ownChats.ts";
import type { RoomAttachment, RoomMessage } from "@corvane/client-sdk/groupChats/records.ts";
import {
  workMessageWorkbenchPrompt,
  workMessageWorkbenchRequest,
} from "@corvane/client-sdk/groupChats/workbenchPrompts.ts";
import {
  ownerScope,
  sameWorkbenchOwner,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/identity/sessionScope.ts";
import { identityChanged } from "../../identity/ownerAccess.ts";
import type { WorkspaceApiScope } from "../../identity/workspaceScope.ts";

import type { MessageTransport } from "../../messageWorkbench/rooms/ports.ts";
import { NO_ANSWER } from "../../messageWorkbench/rooms/publishing.ts";
import type { GroupChatContext } from "../context.ts";
import { downloadAttachment, uploadAttachment } from "../files.ts";

const EARLIER_MESSAGES = 30;
const MAX_SHARED_BYTES = 200 * 1024 * 1024;

/** The status says what the page can't tell from the code alone. */
export async function desktopExecutionRequest<Result>(request: Promise<Result>): Promise<Result> {
  try {
    return await request;
  } catch (failure) {
    if (!(failure instanceof ControlPlaneFailure) || failure.status === undefined) throw failure;
    const { status, code, details } = failure;
    throw Object.assign(new Error(`DESKTOP_MESSAGE_EXECUTION_REQUEST_FAILED:${status}`, { cause: failure }), {
      status,
      reason: code,
      details,
    });
  }
}

export async function ownedContext(
  core: GroupChatContext,
  owner: WorkbenchOwnerScope,
): Promise<WorkspaceApiScope> {
  const scope = await core.context(owner.workspaceId);
  if (!sameWorkbenchOwner(ownerScope(scope), ownerScope(owner))) throw identityChanged();
  return scope;
}

/** However old it is; undefined once it has been recalled, or deleted by the one who quotes it. */
async function findQuoted(
  api: WorkspaceApiScope["api"],
  roomId: string,
  { replyTo, quoted }: RoomMessage,
  messages: readonly RoomMessage[],
): Promise<RoomMessage | undefined> {
  if (replyTo === undefined || !quoted) return undefined;
  const isQuoted = ({ id, recalledAt }: RoomMessage) => id === replyTo && !recalledAt;
  const page = await (messages.some(({ id }) => id === replyTo)
    ? { messages }
    : api.getGroupChatV1(roomId, quoted.sequence + 1, 1, 0, ""));
  return page.messages.find(isQuoted);
}

/** The newest of them, in their order. */
function latestFiles(messages: readonly RoomMessage[], count: number): RoomAttachment[] {
  let room = MAX_SHARED_BYTES;
  const newest = messages.toReversed().flatMap(({ attachments }) => attachments.toReversed());
  return newest
    .slice(0, Math.max(0, count))
    .filter(({ length }) => (room -= length) >= 0)
    .toReversed();
}

/** The message workbench's way to the rooms. */
export const createMessageTransport = (core: GroupChatContext): MessageTransport => ({
  async instruct({ owner, roomId, execution, message, attachments }) {
    const { api } = await ownedContext(core, owner);
    const [{ group, messages }, participants] = await Promise.all([
      api.getGroupChatV1(roomId, message.sequence + 1, EARLIER_MESSAGES + 1, 0, ""),
      api.listGroupChatParticipantsV1(roomId),
    ]);
    const names = new Map(participants.map(({ target, name }) => [target.id.toLowerCase(), name]));
    const earlier = messages.filter(
      ({ sequence, recalledAt, senderType }) =>
        sequence < message.sequence && !recalledAt && senderType !== "SYSTEM",
    );
    const sent = messages.find(({ id }) => id === execution.sourceMessageId);
    const quoted = sent && (await findQuoted(api, roomId, sent, messages));
    const { prompt, ...targets } = workMessageWorkbenchRequest(
      { content: message.content, mentions: sent?.mentions ?? [] },
      message.triggers,
      (id) => names.get(id.toLowerCase()) ?? id.slice(0, 8),
    );
    return {
      ...targets,
      prompt: workMessageWorkbenchPrompt(prompt, earlier, {
        quoted,
        quietAnswer: execution.unasked ? NO_ANSWER : undefined,
      }),
      isOwnChat: isOwnChat(
        group,
        participants.map(({ target }) => target.type),
      ),
      files: latestFiles(quoted ? [quoted] : earlier, MAX_AGENT_ATTACHMENTS - attachments.length),
    };
  },
  download: async (owner, file) => downloadAttachment(core, await ownedContext(core, owner), file),
  upload: async (owner, file) => (await uploadAttachment(core, await ownedContext(core, owner), file)).id,
  async update(owner, roomId, sourceMessageId, update) {
    const { api } = await ownedContext(core, owner);
    return desktopExecutionRequest(api.updateMessageExecutionV1(roomId, sourceMessageId, update));
  },
  async read(owner, roomId, sourceMessageId) {
    const { api } = await ownedContext(core, owner);
    return desktopExecutionRequest(api.getMessageExecutionV1(roomId, sourceMessageId));
  },
});
