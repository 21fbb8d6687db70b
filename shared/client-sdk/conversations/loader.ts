import type { WorkerSummary } from "../agents/workers.ts";
import type { ControlPlaneClient } from "../controlPlane/client.ts";
import { NEWEST_SEQUENCE, ROOM_MESSAGE_PAGE_SIZE } from "../groupChats/records.ts";
import { present } from "../validation/values.ts";
import type { Conversation, ConversationWorker, DirectChatPageData } from "./records.ts";

/** Before it stand all conversations. */
export const NEWEST_CONVERSATION = {
  updatedBefore: "9999-12-31T23:59:59.999999Z",
  cursorId: "ffffffff-ffff-7fff-bfff-ffffffffffff",
} as const;

const MAX_LISTED_CONVERSATIONS = 100;
const MAX_CONTEXTS_OF_A_KIND = 50;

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
  const [workers, page, detail, items, projects] = await Promise.all([
    // Without their instructions, which are long.
    client.listWorkerSummariesV1(tenantId, workspaceId, bearer),
    client.listConversationsV1(workspaceId, updatedBefore, cursorId, MAX_LISTED_CONVERSATIONS, bearer),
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
  return present({
    agents: workers.map(conversationWorker),
    contexts: [
      ...items.items.map(({ id, title }) => ({ kind: "WORK_ITEM" as const, id, title })),
      ...projects.items.map(({ id, name }) => ({ kind: "PROJECT" as const, id, title: name })),
    ],
    sessions: withOpened(page.items, detail?.session),
    activeSession: detail?.session,
    messages: detail?.messages ?? [],
    latestSequence: detail?.messages.at(-1)?.sequence ?? 0,
    nextBeforeSequence: detail?.next?.beforeSequence,
    pending: detail?.pending,
  });
}
