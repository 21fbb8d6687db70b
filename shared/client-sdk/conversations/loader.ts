/*
 * Loads what the direct chat page shows: workers, conversations, the open conversation and the
 * things a message can refer to. The requests run side by side and are then shaped into one
 * record. Conversations are paged by a cursor made of time and id, starting from a position ahead
 * of any real one.
 */
import type { WorkerSummary } from "../agents/workers.ts";
import type { ControlPlaneClient } from "../controlPlane/client.ts";
import type { ConversationPage } from "../controlPlane/operations/conversations.ts";
import { NEWEST_SEQUENCE, ROOM_MESSAGE_PAGE_SIZE } from "../groupChats/records.ts";
import { present } from "../validation/values.ts";
import type { Conversation, ConversationWorker, DirectChatPageData } from "./records.ts";

/** Before it stand all conversations. */
export const NEWEST_CONVERSATION = {
  updatedBefore: "9999-12-31T23:59:59.999999Z",
  cursorId: "ffffffff-ffff-7fff-bfff-ffffffffffff",
} as const;

const CONVERSATIONS_PER_PAGE = 100;
/**
 * Together with the page size this ends the listing after 5000 rows; older conversations are then
 * left out without a sign.
 */
const MAX_CONVERSATION_PAGES = 50;
const MAX_CONTEXTS_OF_A_KIND = 50;

/** The newest first. */
export async function listAllConversations(
  readPage: (updatedBefore: string, cursorId: string, limit: number) => Promise<ConversationPage>,
): Promise<readonly Conversation[]> {
  // Keyed by id, so a conversation that two pages bring appears once, at its first position but
  // with the content read last.
  const found = new Map<string, Conversation>();
  let cursor: Readonly<Record<keyof typeof NEWEST_CONVERSATION, string>> = NEWEST_CONVERSATION;
  for (let page = 0; page < MAX_CONVERSATION_PAGES; page += 1) {
    const { items } = await readPage(cursor.updatedBefore, cursor.cursorId, CONVERSATIONS_PER_PAGE);
    for (const each of items) found.set(each.id, each);
    const last = items.at(-1);
    // A page that isn't full is the last one. With exactly 200 conversations a third, empty page
    // is read before the loop ends.
    if (!last || items.length < CONVERSATIONS_PER_PAGE) break;
    // The id goes along with the time because several conversations can share the same updatedAt.
    cursor = { updatedBefore: last.updatedAt, cursorId: last.id };
  }
  return [...found.values()];
}

/**
 * Picks the fields a chat needs; an empty role title is turned into undefined, so it counts as
 * missing.
 */
const conversationWorker = ({
  id,
  name,
  workerKind,
  roleTitle,
  onlineState,
  avatarObjectId,
}: WorkerSummary): ConversationWorker =>
  present({ id, name, workerKind, roleTitle: roleTitle || undefined, onlineState, avatarObjectId });

/** One opened from a search may be older than the list. */
const withOpened = (listed: readonly Conversation[], opened: Conversation | undefined) =>
  !opened || listed.some(({ id }) => id === opened.id) ? listed : [...listed, opened];

/**
 * The client names the workspace in its header, since work items and projects need it there. The page can do
 * without what a message may refer to.
 */
export async function loadDirectChatWorkspaceData(
  client: ControlPlaneClient,
  bearer: string,
  tenantId: string,
  workspaceId: string,
  conversationId?: string,
  beforeSequence = NEWEST_SEQUENCE,
): Promise<DirectChatPageData> {
  const { updatedBefore, cursorId } = NEWEST_CONVERSATION;
  const readPage = (before: string, beforeId: string, limit: number) =>
    client.listConversationsV1(workspaceId, before, beforeId, limit, bearer);
  // With no conversation open, the list is read to its end; with one open, only its first 100 are,
  // and withOpened adds the open one if it isn't among them. A failure of the workers, the list or
  // the conversation rejects the whole load, whereas work items and projects fall back to empty
  // lists.
  const [workers, listed, detail, items, projects] = await Promise.all([
    // Without their instructions, which are long.
    client.listWorkerSummariesV1(tenantId, workspaceId, bearer),
    conversationId === undefined
      ? listAllConversations(readPage)
      : readPage(updatedBefore, cursorId, CONVERSATIONS_PER_PAGE).then(({ items }) => items),
    conversationId === undefined
      ? undefined
      : client.getConversationV1(
          workspaceId,
          conversationId,
          beforeSequence,
          ROOM_MESSAGE_PAGE_SIZE,
          0,
          "",
          bearer,
        ),
    client.listWorkAssignedToMeV1(undefined, MAX_CONTEXTS_OF_A_KIND, bearer).catch(() => ({ items: [] })),
    client.listProjectsV1("", undefined, MAX_CONTEXTS_OF_A_KIND, bearer).catch(() => ({ items: [] })),
  ]);
  // The latest sequence is that of the last message loaded, or 0 without one. Given a smaller
  // beforeSequence, it is therefore the end of that older page and not of the conversation.
  return present({
    agents: workers.map(conversationWorker),
    contexts: [
      ...items.items.map(({ id, title }) => ({ kind: "WORK_ITEM" as const, id, title })),
      ...projects.items.map(({ id, name }) => ({ kind: "PROJECT" as const, id, title: name })),
    ],
    sessions: withOpened(listed, detail?.session),
    activeSession: detail?.session,
    messages: detail?.messages ?? [],
    latestSequence: detail?.messages.at(-1)?.sequence ?? 0,
    nextBeforeSequence: detail?.next?.beforeSequence,
    pending: detail?.pending,
  });
}
