/*
 * Serves the conversations a member has with workers: listing, paged reading, sending, renaming,
 * muting, marking as read and deleting. Reads fetch rows through the store and turn them into
 * views for the client. Writes run in a transaction and announce what has changed. A sent message
 * is stored first and then handed to the answering code; the conversation's attemptId links it to
 * the execution that answers, and pending answers, cancelling and standstill notices go by that
 * id. The module also tells the file store which uploads conversations refer to, and hands out
 * messages for forwarding.
 */
import { defaultLocale } from "@corvane/localization/locales.ts";
import { createTranslator } from "@corvane/localization";
import { previewText } from "@corvane/client-sdk/text/shorten.ts";
import {
  conversationOperations,
  type ConversationSend,
} from "@corvane/client-sdk/controlPlane/operations/conversations.ts";
import { conversationMessageIntent } from "@corvane/client-sdk/conversations/intents.ts";
import type {
  Conversation,
  ConversationDetail,
  ConversationMessage,
  PendingAnswer,
} from "@corvane/client-sdk/conversations/records.ts";
import { ROOM_MESSAGE_PAGE_SIZE } from "@corvane/client-sdk/groupChats/records.ts";
import type { WorkMessageDeletionResult } from "@corvane/client-sdk/groupChats/selections.ts";
import { visibleFileName } from "@corvane/client-sdk/files/attachmentNames.ts";
import { COMPUTER_AWAY, shownExecutionState } from "@corvane/client-sdk/executions/status.ts";
import { textExcerpt } from "@corvane/client-sdk/text/excerpt.ts";
import { isCount, present } from "@corvane/client-sdk/validation/values.ts";
import { agentDirectory, findWorker } from "../agents/services.ts";
import {
  chatNotices,
  executionObservers,
  executionQueue,
  standstillObservers,
} from "../executions/services.ts";
import {
  deleteUnusedUploads,
  findFile,
  messagesByFileName,
  requireReadableFile,
} from "../files/fileStore.ts";
import { fileReferences } from "../files/owners.ts";
import { forwardSources } from "../groupChats/services.ts";
import { newId } from "../ids.ts";
import {
  ApiError,
  controlPlaneModule,
  requireVersion,
  type ControlPlane,
  type WorkspaceCaller,
} from "../module.ts";
import { findResource } from "../navigation/sources.ts";
import { requestIntentDigest } from "../runtimeIdentity/digests.ts";
import { originAssertions, runtimeRegistry } from "../runtimeIdentity/services.ts";
import { provide } from "../services.ts";
import { fragment } from "../storage/fragments.ts";
import { findAppearance } from "../workspaces/membership.ts";
import {
  announce,
  answerNext,
  CONVERSATION_SOURCE,
  followExecution,
  notifyRequester,
  stopFor,
} from "./answers.ts";
import {
  appendMessage,
  conversationMigrations,
  conversationNotFound,
  fileIdsOf,
  isOwn,
  requireConversation,
  selectConversations,
  selectMessages,
  type StoredConversation,
  type StoredMessage,
} from "./store.ts";

/**
 * previewOf cuts the source to twice this, 600 characters, before it strips the markup, so a very
 * long message isn't worked through whole and there is still text left for the final cut at 300.
 */
const MAX_PREVIEW_LENGTH = 300;
/**
 * Rename and delete compare the caller's tag with the stored version and fail with this code.
 * Sending, muting, marking as read and deleting messages take no tag.
 */
const VERSION_CONFLICT = "CONVERSATION_VERSION_CONFLICT";

const isoTime = (time: number) => new Date(time).toISOString();

/**
 * A member's asterisks are meant as typed, a worker's are formatting. Previews and forwarded
 * messages both look the kind up by role.
 */
const TEXT_KINDS = { USER: "literal", ASSISTANT: "markdown" } as const;

/** Lists show no Markdown. */
const previewOf = ({ role, text }: StoredMessage) =>
  previewText(textExcerpt(text.slice(0, 2 * MAX_PREVIEW_LENGTH), TEXT_KINDS[role]), MAX_PREVIEW_LENGTH);

/**
 * Whatever isn't picked out by name here reaches the client through the remaining fields, so a new
 * stored column that should stay on the server has to be named in this line.
 */
function messageView(plane: ControlPlane, message: StoredMessage): ConversationMessage {
  const { conversationId, clientMessageId, userText: _own, failureReason, createdAt, ...fields } = message;
  return present({
    ...fields,
    clientMessageId: clientMessageId ?? undefined,
    failureReason: failureReason ?? undefined,
    createdAt: isoTime(createdAt),
    attachments: fileIdsOf(plane, conversationId, message.sequence).flatMap((fileId) => {
      const file = findFile(plane, fileId);
      // A file whose record is gone drops out of the attachments, and the message is still shown
      // with the others.
      if (!file) return [];
      const { id, mediaType, length, version } = file;
      return { id, fileName: visibleFileName(file.fileName), mediaType, length, version };
    }),
  });
}

/**
 * Makes two queries of its own for a conversation, so a list of 20 costs 40 on top of the one that
 * found them.
 */
function conversationView(plane: ControlPlane, conversation: StoredConversation): Conversation {
  const { id, title, workerId, version, muted, readSequence, updatedAt } = conversation;
  const ofConversation = fragment`conversation_id = ${id}`;
  // Looked up by order, not by latestSequence, because the message with that number may have been
  // deleted. An empty conversation has no latest message.
  const [latest] = selectMessages(plane, fragment`${ofConversation} ORDER BY sequence DESC LIMIT 1`);
  // The member's own messages don't count. With readSequence 4 and the messages 5 (USER), 6 and 7
  // (ASSISTANT), two are unread.
  const unread = plane.sql.get`SELECT count(*) AS unread FROM conversation_messages
    WHERE conversation_id = ${id} AND sequence > ${readSequence} AND role = 'ASSISTANT'`;
  return present({
    id,
    title,
    target: { workerId },
    version,
    unreadCount: Number(unread?.["unread"]),
    preference: { muted: muted === 1 },
    updatedAt: isoTime(updatedAt),
    latestMessage: latest && {
      id: latest.id,
      sequence: latest.sequence,
      role: latest.role,
      content: previewOf(latest),
      createdAt: isoTime(latest.createdAt),
    },
  });
}

/**
 * The total over the member's conversations in this workspace. Muted ones are left out here,
 * though conversationView still gives their own number: with 2 unread in one and 3 in a muted one,
 * the total is 2.
 */
function unreadCount({ sql }: ControlPlane, { workspaceId, actorId }: WorkspaceCaller): number {
  // Comparing latest_sequence with read_sequence doesn't change the count; it rules out
  // conversations with nothing new by their own row, before their messages are looked at.
  const counted = sql.get`SELECT count(*) AS unread FROM conversations
    JOIN conversation_messages ON conversation_id = conversations.id AND sequence > read_sequence
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND muted = 0 AND latest_sequence > read_sequence
      AND role = 'ASSISTANT'`;
  return Number(counted?.["unread"]);
}

/**
 * Describes the answer in the making, or gives undefined if the conversation has no attempt or the
 * queue doesn't find it.
 */
function pendingAnswer(plane: ControlPlane, { attemptId }: StoredConversation): PendingAnswer | undefined {
  const queue = plane.service(executionQueue);
  const execution = attemptId === null ? undefined : queue.find(attemptId);
  if (!execution) return undefined;
  const { id, createdAt, progressSummary, lastActivityAt: occurredAt, logVersion } = execution;
  // If the execution's computer is away, its name comes from the runtime registry, otherwise from
  // what the queue is waiting for. Without a name, the progress summary is shown instead.
  const computer =
    shownExecutionState(execution) === COMPUTER_AWAY
      ? plane.service(runtimeRegistry).latest(execution.runtimeId)?.displayName
      : queue.awaitedComputer(id);
  // The notice about the computer is written in the execution's locale, or in the default one if
  // the queue knows none.
  const content =
    computer === undefined
      ? progressSummary
      : createTranslator(queue.localeOf(id) ?? defaultLocale)("work.execution.queue.computer", { computer });
  // Without content the list is empty, so no blank step is shown. Progress and written text both
  // carry logVersion as their number.
  const progress = content ? [{ sequence: logVersion, kind: execution.state, content, occurredAt }] : [];
  const written = { text: queue.written(id), seq: logVersion };
  const asks = queue.asksRequester(id);
  // The stream's id is the attempt's id, which is why cancelConversationStreamV1 can look a stream
  // up by attempt_id.
  return { streamId: id, startedAt: createdAt, progress, attemptId: id, asks, written };
}

/**
 * An empty parameter takes the fallback. What Number makes of any other has to pass isCount, or
 * the request ends with 400.
 */
function toSequence(value: string, fallback: number): number {
  const sequence = value === "" ? fallback : Number(value);
  if (!isCount(sequence)) throw new ApiError(400, "REQUEST_INVALID", { field: "beforeSequence" });
  return sequence;
}

/**
 * Reads one page in either of two directions: without "after", backwards from "before" or from the
 * end; with it, forwards from that message. Both give the messages in ascending order.
 */
function readConversation(
  plane: ControlPlane,
  conversation: StoredConversation,
  page: Readonly<Record<"before" | "limit" | "after" | "search", string>>,
): ConversationDetail {
  // Zero can stand for "not given", because the first message of a conversation has sequence 1.
  const after = toSequence(page.after, 0);
  // A missing limit or one of 0 means a full page, and a larger one is cut down to it.
  const limit = Math.min(toSequence(page.limit, 0) || ROOM_MESSAGE_PAGE_SIZE, ROOM_MESSAGE_PAGE_SIZE);
  // Pairs the conversation's files with their messages, so that a search also finds a message by
  // the name of an attachment.
  const withFiles = fragment`SELECT id AS message_id, text, file_id
    FROM conversation_files JOIN conversation_messages USING (conversation_id, sequence)
    WHERE conversation_id = ${conversation.id}`;
  // Asks for one row more than the page holds, which shows whether there are others. Going
  // forwards must sort ascending: descending would give the newest messages and skip those right
  // after "after".
  const found = selectMessages(
    plane,
    fragment`conversation_id = ${conversation.id} AND sequence > ${after}
      AND sequence < ${toSequence(page.before, Number.MAX_SAFE_INTEGER)}
      AND (holds_words(text, ${page.search}) OR id IN ${messagesByFileName(withFiles, page.search)})
      ORDER BY sequence ${after > 0 ? fragment`ASC` : fragment`DESC`} LIMIT ${limit + 1}`,
  );
  // The extra row is cut off before sorting, while it is still last. With messages 1 to 5 and a
  // limit of 2, the query finds 5, 4, 3; the page becomes 4, 5 and the next one starts before 4.
  // Sorting first would keep 3, 4 and lose 5.
  const messages = found.slice(0, limit).toSorted((one, other) => one.sequence - other.sequence);
  // A page read with "after" names no next one, since beforeSequence leads backwards only.
  return present({
    session: conversationView(plane, conversation),
    messages: messages.map((message) => messageView(plane, message)),
    next: after === 0 && found.length > limit ? { beforeSequence: messages[0]?.sequence ?? 1 } : undefined,
    pending: pendingAnswer(plane, conversation),
    messageVisibilityVersion: conversation.hiddenVersion,
  });
}

/**
 * Stores a member's message and sets its answer going. A repeat with the same clientMessageId
 * stores nothing and returns the message as it is.
 */
function send(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  conversationId: string,
  { originAssertion, ...body }: ConversationSend,
) {
  const { clientMessageId, text, userText, context, fileIds, waitedMs = 0 } = body;
  return plane.transaction<{ readonly message: ConversationMessage; readonly streamId: string }>(() => {
    const conversation = requireConversation(plane, caller, conversationId);
    // Used twice: to recognise a repeat, and to read back what was stored. The stream is that of
    // the conversation's present attempt, so a repeat can name another one than the first response
    // did.
    const sent = (current: StoredConversation) => {
      const [message] = selectMessages(
        plane,
        fragment`conversation_id = ${conversation.id} AND client_message_id = ${clientMessageId}`,
      );
      return message && { message: messageView(plane, message), streamId: current.attemptId ?? "" };
    };
    // Has to come before the checks and the insert: a repeat would otherwise use the origin
    // assertion again and break the unique key on client_message_id.
    const earlier = sent(conversation);
    if (earlier) return earlier;
    if (text === "" && fileIds.length === 0) throw new ApiError(400, "CONVERSATION_MESSAGE_EMPTY");
    // Files and context are checked before the first write of this function.
    for (const id of fileIds) requireReadableFile(plane, caller, id);
    for (const { kind, id } of context)
      if (!findResource(plane, caller, kind, id)) throw new ApiError(404, "CONVERSATION_CONTEXT_NOT_FOUND");
    // The parameters split originAssertion off from the body, so the intent is computed from the
    // rest of the request and never from the assertion itself.
    const intent = conversationMessageIntent(requestIntentDigest, caller.workspaceId, conversationId, body);
    // The answer is worked out on the computer from which the member writes.
    const desktop = plane.service(originAssertions).consume(caller, originAssertion, intent);
    // Must precede answerNext, which gets the conversation with this runtime.
    plane.sql
      .run`UPDATE conversations SET runtime_id = ${desktop.logicalRuntimeId} WHERE id = ${conversation.id}`;
    // A message that waited before it was sent keeps the time of its writing: with waitedMs 5000
    // it is dated five seconds back. Its sequence still follows the order of arrival.
    const sequence = appendMessage(plane, conversation, {
      role: "USER",
      text,
      userText,
      state: "COMMITTED",
      clientMessageId,
      context,
      fileIds,
      createdAt: plane.now() - waitedMs,
    });
    stopFor(plane, conversation, { sequence, text, files: fileIds });
    // Fetched again because the record read at the start has neither the new runtime nor the new
    // latest sequence.
    answerNext(plane, caller, requireConversation(plane, caller, conversationId));
    announce(plane, conversation);
    // Read once more, so that the response names the attempt as answerNext has left it.
    return sent(requireConversation(plane, caller, conversationId)) ?? conversationLost();
  });
}

/**
 * A throw is a statement and can't stand after ??, but a call that returns never can.
 */
const conversationLost = (): never => {
  throw conversationNotFound();
};

/**
 * Deletes the given messages together or not at all. One unknown id fails the whole request, and
 * so does an id given twice, because its second DELETE finds no row.
 */
function deleteMessages(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  conversationId: string,
  messageIds: readonly string[],
): WorkMessageDeletionResult {
  return plane.transaction<WorkMessageDeletionResult>(() => {
    const conversation = requireConversation(plane, caller, conversationId);
    // Collected first, since deleting a message also removes its rows in conversation_files.
    const files = messageIds.flatMap((id) =>
      plane.sql
        .all`SELECT file_id FROM conversation_files JOIN conversation_messages USING (conversation_id, sequence)
        WHERE conversation_id = ${conversation.id} AND id = ${id}`.map((row) => row["file_id"] as string),
    );
    const deleted = messageIds.map((id) => {
      const row = plane.sql.get`DELETE FROM conversation_messages
        WHERE conversation_id = ${conversation.id} AND id = ${id} RETURNING sequence, attempt_id`;
      if (!row) throw new ApiError(404, "CONVERSATION_MESSAGE_NOT_FOUND");
      return row;
    });
    const sequences = deleted.map((row) => Number(row["sequence"]));
    // One that still works on its answer goes with the conversation.
    const finished = deleted.flatMap(({ attempt_id: attemptId }) =>
      attemptId === conversation.attemptId ? [] : String(attemptId),
    );
    const source = { type: CONVERSATION_SOURCE, id: conversation.id } as const;
    plane.service(executionQueue).forget(caller.actorId, source, finished);
    // Runs after the rows are gone, as isInUse below looks for them. A file that another message
    // still refers to counts as in use.
    deleteUnusedUploads(plane, files);
    // Raises hidden_version but not version, so a tag held for renaming stays valid. The result
    // adds 1 to the record read in the same transaction, which gives the stored number.
    plane.sql.run`UPDATE conversations SET hidden_version = hidden_version + 1 WHERE id = ${conversation.id}`;
    announce(plane, conversation, "WORK_MESSAGE_VISIBILITY_CHANGED");
    return { messageIds, sequences, messageVisibilityVersion: conversation.hiddenVersion + 1 };
  });
}

/** One-to-one conversations of members with workers, which answer through the execution queue. */
export const conversations = controlPlaneModule({
  name: "conversations",
  dependsOn: ["executions"],
  operations: conversationOperations,
  migrations: conversationMigrations,
  provides: [
    provide(chatNotices, notifyRequester),
    provide(executionObservers, (plane) => (execution, previous) => {
      if (previous !== undefined) followExecution(plane, execution);
    }),
    provide(standstillObservers, (plane) => ({ id }) => {
      // attempt_id is unique, so there is one conversation at most. Executions that answer no
      // conversation find none and are passed over.
      const [conversation] = selectConversations(plane, fragment`attempt_id = ${id}`);
      if (conversation) announce(plane, conversation);
    }),
    provide(fileReferences, (plane) => ({
      isInUse: ({ id }) =>
        plane.sql.get`SELECT 1 FROM conversation_files WHERE file_id = ${id}` !== undefined,
      // A member may read a file that is attached in one of their own conversations, whoever
      // uploaded it.
      canRead: (caller, { id }) =>
        selectConversations(
          plane,
          fragment`${isOwn(caller)} AND id IN (SELECT conversation_id FROM conversation_files WHERE file_id = ${id})`,
        ).length > 0,
    })),
    provide(forwardSources, (plane) => (caller, conversationId, messageIds) => {
      // Throws for a conversation that isn't the caller's, so its messages can't be forwarded.
      const { id, workerId } = requireConversation(plane, caller, conversationId);
      const names = {
        USER: findAppearance(plane, caller.workspaceId, caller.actorId)?.displayName ?? "",
        ASSISTANT: findWorker(plane, caller, workerId)?.name ?? "",
      };
      // The ids travel as one JSON parameter, which keeps the statement the same for any number of
      // them. Messages come in the order of the conversation, not of the ids; unknown ids are left
      // out without an error.
      return selectMessages(
        plane,
        fragment`conversation_id = ${id} AND id IN (SELECT value FROM json_each(${JSON.stringify(messageIds)}))
          ORDER BY sequence`,
      ).map(({ role, text, sequence, createdAt }) => ({
        senderName: names[role],
        author: role === "ASSISTANT" ? names[role] : undefined,
        content: text,
        textKind: TEXT_KINDS[role],
        fileIds: fileIdsOf(plane, id, sequence),
        createdAt: isoTime(createdAt),
      }));
    }),
  ],
  handlers: (plane) => ({
    listConversationsV1(caller, _workspace, updatedBefore, cursorId, limit) {
      // A time that can't be parsed sets no bound, so the list starts with the newest.
      const before = Date.parse(updatedBefore) || Number.MAX_SAFE_INTEGER;
      // Without a limit 20 are listed, and 500 is cut to 100.
      const size = Math.min(Number(limit) || 20, 100);
      // Compares time and id as a pair, so conversations of the same millisecond are neither
      // skipped nor repeated. After the cursor (1000, "b") comes (1000, "a"), then whatever is
      // older than 1000.
      const found = selectConversations(
        plane,
        fragment`${isOwn(caller)} AND (updated_at, id) < (${before}, ${cursorId}) ORDER BY updated_at DESC, id DESC
          LIMIT ${size}`,
      );
      return {
        items: found.map((each) => conversationView(plane, each)),
        unreadCount: unreadCount(plane, caller),
      };
    },
    findWorkerConversationV1(caller, _workspace, workerId) {
      // A member can have several conversations with one worker; this finds the one updated last.
      // The unread count beside it still covers all their unmuted ones.
      const found = selectConversations(
        plane,
        fragment`${isOwn(caller)} AND worker_id = ${workerId.toLowerCase()} ORDER BY updated_at DESC LIMIT 1`,
      );
      return {
        items: found.map((each) => conversationView(plane, each)),
        unreadCount: unreadCount(plane, caller),
      };
    },
    getConversationV1: (caller, _workspace, id, before, limit, after, search) =>
      readConversation(plane, requireConversation(plane, caller, id), { before, limit, after, search }),
    createConversationV1: (caller, _workspace, { workerId, title }) =>
      plane.transaction<Conversation>(() => {
        const worker = plane.service(agentDirectory).require(caller, workerId, "USE");
        const id = newId();
        plane.sql.run`INSERT INTO conversations (id, workspace_id, actor_id, worker_id, title, updated_at)
          VALUES (${id}, ${caller.workspaceId}, ${caller.actorId}, ${worker.id}, ${title}, ${plane.now()})`;
        // Read back to get the defaults of the table, such as version 1 and the sequences at 0.
        const conversation = requireConversation(plane, caller, id);
        announce(plane, conversation);
        return conversationView(plane, conversation);
      }),
    renameConversationV1: (caller, _workspace, id, tag, { title }) =>
      plane.transaction<Conversation>(() => {
        const conversation = requireConversation(plane, caller, id);
        requireVersion(tag, conversation.version, VERSION_CONFLICT);
        // Leaves updated_at alone, so a new title doesn't move the conversation up in the list.
        plane.sql
          .run`UPDATE conversations SET title = ${title}, version = version + 1 WHERE id = ${conversation.id}`;
        announce(plane, conversation);
        return conversationView(plane, requireConversation(plane, caller, id));
      }),
    deleteConversationV1: (caller, _workspace, id, tag) =>
      plane.transaction(() => {
        const conversation = requireConversation(plane, caller, id);
        requireVersion(tag, conversation.version, VERSION_CONFLICT);
        // Has to be read before the DELETE, which takes the messages and their file rows along.
        const files = plane.sql.all`SELECT file_id FROM conversation_files
          WHERE conversation_id = ${conversation.id}`;
        plane.sql.run`DELETE FROM conversations WHERE id = ${conversation.id}`;
        deleteUnusedUploads(
          plane,
          files.map((row) => row["file_id"] as string),
        );
        plane
          .service(executionQueue)
          .forget(caller.actorId, { type: CONVERSATION_SOURCE, id: conversation.id });
        // Works with the record read above, as the row no longer exists. It follows the DELETE,
        // whose trigger clears the conversation's earlier events.
        announce(plane, conversation, "WORK_MESSAGE_VISIBILITY_CHANGED");
      }),
    deleteConversationMessagesV1: (caller, _workspace, id, { messageIds }) =>
      deleteMessages(plane, caller, id, messageIds),
    sendConversationMessageV1: (caller, _workspace, id, body) => send(plane, caller, id, body),
    cancelConversationStreamV1(caller, _workspace, streamId) {
      // Found among the caller's own conversations, so nobody can cancel an answer given to
      // somebody else.
      const [conversation] = selectConversations(
        plane,
        fragment`${isOwn(caller)} AND attempt_id = ${streamId.toLowerCase()}`,
      );
      // It may have answered meanwhile.
      if (conversation) plane.service(executionQueue).cancel(streamId.toLowerCase(), "USER_CANCELLED");
    },
    markConversationReadV1: (caller, _workspace, id, { sequence }) =>
      plane.transaction(() => {
        const conversation = requireConversation(plane, caller, id);
        // Capped at what exists: if a client reports 12 while the latest is 9, storing 12 would
        // make the answers 10 to 12 count as read before they are written.
        const readSequence = Math.min(sequence, conversation.latestSequence);
        // The mark never moves back, and a late or repeated report causes no announcement.
        if (readSequence <= conversation.readSequence) return;
        plane.sql.run`UPDATE conversations SET read_sequence = ${readSequence} WHERE id = ${conversation.id}`;
        announce(plane, conversation);
      }),
    updateConversationPreferenceV1: (caller, _workspace, id, { muted }) =>
      plane.transaction(() => {
        const conversation = requireConversation(plane, caller, id);
        // Leaving muted out keeps the stored value. It is written as 0 or 1, since the column
        // holds integers.
        const isMuted = muted ?? conversation.muted === 1;
        plane.sql.run`UPDATE conversations SET muted = ${Number(isMuted)} WHERE id = ${conversation.id}`;
        announce(plane, conversation);
        return { muted: isMuted };
      }),
  }),
});
