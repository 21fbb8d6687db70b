/*
 * Reads and changes the caller's conversations with workers through the control plane. Each public
 * method resolves the workspace id to a scope first, and the cached state is kept under a key made
 * from that scope. Conversation lists are kept for 30 seconds, and selecting, sending and muting
 * patch them instead of reading again. The agent list joins the worker directory with fresher
 * online states where these can be had. A revision counter makes a directory read start over when
 * a refresh has overtaken it.
 */
import type { DescribedWorker } from "@corvane/client-sdk/agents/workers.ts";
import {
  hasPendingStream,
  type AssistantAgent,
  type AssistantData,
  type AssistantRecentData,
} from "@corvane/client-sdk/conversations/assistant.ts";
import { conversationMessageIntent } from "@corvane/client-sdk/conversations/intents.ts";
import { listAllConversations, NEWEST_CONVERSATION } from "@corvane/client-sdk/conversations/loader.ts";
import {
  MAX_CONVERSATION_MESSAGE_LENGTH,
  type Conversation,
  type ConversationDetail,
  type ConversationPreference,
} from "@corvane/client-sdk/conversations/records.ts";
import { NEWEST_SEQUENCE, ROOM_MESSAGE_PAGE_SIZE } from "@corvane/client-sdk/groupChats/records.ts";
import { byImportance } from "@corvane/client-sdk/groupChats/workspaceView.ts";
import type { OriginAssertion } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { isBoolean, isCount, isUuid, present } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { MessageAttachment } from "../../shared/groupChats/attachments.ts";
import type { DesktopAgentsService } from "../agents/service.ts";
import { cacheKey, type GroupChatContext } from "../groupChats/context.ts";
import { withUploads } from "../groupChats/files.ts";
import { workMessageFailure } from "../groupChats/messages.ts";
import { ReadCache } from "../groupChats/readCache.ts";
import type { ExecutionOrigin } from "../hostProgram/executionOrigin.ts";
import { workspaceScope, type WorkspaceApiScope } from "../identity/workspaceScope.ts";
import { desktopRequestIntentDigest } from "../runtimeIdentity/digests.ts";

/**
 * `code("MESSAGE_INVALID")` gives "DESKTOP_ASSISTANT_MESSAGE_INVALID". The function itself is also
 * handed to `withUploads`, so that it can form codes with the same prefix.
 */
const code = (reason: string) => `DESKTOP_ASSISTANT_${reason}`;

const CACHED_MS = 30_000;
const MAX_CACHED_OWNERS = 32;
const RECENT_PAGE_SIZE = 20;

export interface AssistantServiceOptions extends Pick<
  GroupChatContext,
  "client" | "identity" | "baseUrl" | "fetchImpl" | "createMessageId"
> {
  readonly executionOrigin: ExecutionOrigin;
  /** Without it, workers keep the online state of the directory. */
  readonly refreshStatuses?: DesktopAgentsService["refreshStatuses"];
}

export interface AssistantSendInput {
  readonly workerId: string;
  readonly prompt: string;
  readonly conversationId?: string | undefined;
  readonly resetConversation: boolean;
  readonly attachments: readonly MessageAttachment[];
}

function requireId(id: unknown, reason: string): void {
  if (!isUuid(id)) throw new Error(code(reason));
}

/**
 * Names each field it takes, so other fields of a worker do not reach the assistant's data. An
 * empty role title is turned into undefined and counts as missing.
 */
const assistantAgent = (worker: DescribedWorker): AssistantAgent => {
  const { id, name, workerKind, roleTitle, onlineState, avatarObjectId, runtimeId } = worker;
  return present({
    id,
    name,
    workerKind,
    roleTitle: roleTitle || undefined,
    onlineState,
    avatarObjectId,
    runtimeId,
  });
};

/**
 * Without a pending answer the progress is an empty list, not undefined. Progress entries that
 * hold nothing but whitespace are left out.
 */
const pendingAnswer = (detail: ConversationDetail) => ({
  directPending: hasPendingStream(detail),
  directProgress: detail.pending?.progress.filter(({ content }) => content.trim() !== "") ?? [],
  ...present({
    directAttemptId: detail.pending?.attemptId,
    directWorkItemId: detail.pending?.workItemId,
  }),
});

/** The newest chats, and the caller's conversations with workers, for the drawer beside the pages. */
export class DesktopAssistantService {
  readonly #options: AssistantServiceOptions;
  readonly #scope: (workspaceId: string) => Promise<WorkspaceApiScope>;
  readonly #workers = new ReadCache<readonly DescribedWorker[]>(MAX_CACHED_OWNERS, CACHED_MS);
  /** As last read. */
  readonly #agents = new Map<string, readonly AssistantAgent[]>();
  /** Raised by each refresh, after which older reads start again. */
  readonly #revisions = new Map<string, number>();
  /**
   * The expiry is tested when an entry is read, so an expired one stays in the map until it is
   * overwritten or evicted.
   */
  readonly #conversations = new Map<
    string,
    { readonly expiresAt: number; readonly items: readonly Conversation[] }
  >();

  constructor(options: AssistantServiceOptions) {
    this.#options = options;
    const codes = { invalid: code("WORKSPACE_INVALID"), denied: code("WORKSPACE_SCOPE_DENIED") };
    this.#scope = workspaceScope(options.identity, codes, options.client);
  }

  /** Two lists, since it is read again after every message. */
  async loadRecent(workspaceId: string, _locale: Locale): Promise<AssistantRecentData> {
    const scope = await this.#scope(workspaceId);
    // The unread count comes with the page but is not summed from its 20 items, so it can include
    // conversations further back.
    const [page, rooms] = await Promise.all([this.#newestPage(scope), scope.api.listGroupChatsV1("")]);
    return {
      conversations: page.items,
      conversationUnreadCount: page.unreadCount,
      groupRooms: rooms.toSorted(byImportance),
    };
  }

  async load(workspaceId: string, refreshAgents = false): Promise<AssistantData> {
    const scope = await this.#scope(workspaceId);
    const [agents, { items: conversations }] = await Promise.all([
      this.#loadAgents(scope, refreshAgents),
      this.#newestPage(scope),
    ]);
    const { actorId: currentActorId } = scope;
    // Messages are read for the first conversation of the page alone. Unlike `selectConversation`,
    // this does not mark it read. With no conversation at all, the answer has neither a
    // conversation id nor pending fields.
    const [newest] = conversations;
    if (!newest) return { currentActorId, agents, conversations, messages: [] };
    return {
      currentActorId,
      agents,
      conversations,
      ...(await this.#readMessages(scope, newest.id)),
    };
  }

  async selectWorkerConversation(workspaceId: string, workerId: string): Promise<AssistantData> {
    const { api, actorId: currentActorId } = await this.#scope(workspaceId);
    requireId(workerId, "AGENT_INVALID");
    // The first match is opened through `selectConversation`, which also marks it read. Without a
    // match the answer is an empty chat; nothing is created here, since `send` does that with the
    // first message.
    const [found] = (await api.findWorkerConversationV1(workerId)).items;
    if (found) return this.selectConversation(workspaceId, found.id);
    return {
      currentActorId,
      agents: [],
      conversations: [],
      messages: [],
      directPending: false,
      directProgress: [],
    };
  }

  /** Opens a conversation, which marks it read; with a sequence, reads what stands before that. */
  async selectConversation(
    workspaceId: string,
    conversationId: string,
    beforeSequence?: number,
  ): Promise<AssistantData> {
    const scope = await this.#scope(workspaceId);
    const { api, actorId: currentActorId } = scope;
    requireId(conversationId, "CONVERSATION_INVALID");
    // A history page returns early, before the read mark and the cached list are touched. Its
    // empty agent and conversation lists therefore say nothing about what exists.
    if (beforeSequence !== undefined) {
      // The cursor is exclusive and sequences begin at 1, so 0 is refused although it is a count.
      if (!isCount(beforeSequence) || beforeSequence < 1) throw new Error("CHAT_HISTORY_CURSOR_INVALID");
      const { messages, messageVisibilityVersion } = await this.#detail(
        scope,
        conversationId,
        beforeSequence,
      );
      return {
        currentActorId,
        agents: [],
        conversations: [],
        conversationId,
        messageVisibilityVersion,
        messages,
      };
    }
    // `#listed` answers at once, with the cached list if that contains the conversation; otherwise
    // the newest page is requested, at the same time as the detail.
    const [listed, detail] = await Promise.all([
      this.#listed(scope, conversationId) ?? this.#newestPage(scope).then(({ items }) => items),
      this.#detail(scope, conversationId),
    ]);
    // The last message is taken as the newest. A conversation without messages gives 0, and then
    // no read mark is sent.
    const latest = detail.messages.at(-1)?.sequence ?? 0;
    // Not awaited, and a failure is swallowed, so a lost read mark cannot keep a conversation from
    // opening. The count is set to 0 below without waiting for it.
    if (latest > 0) api.markConversationReadV1(conversationId, { sequence: latest }).catch(() => undefined);
    // One that a search has found may lie further back than the list.
    const all = listed.some(({ id }) => id === conversationId) ? listed : [...listed, detail.session];
    const conversations = all.map((each) =>
      each.id === conversationId ? { ...each, unreadCount: 0 } : each,
    );
    // The cached list may now hold one conversation more than a page. The next read of the newest
    // page replaces it.
    this.#remember(scope, conversations);
    const { messages, messageVisibilityVersion } = detail;
    // The agents are those of the last `#loadAgents` for this scope, and an empty list if there
    // was none yet.
    return {
      currentActorId,
      // Nobody waits for the directory to open a conversation.
      agents: this.#agents.get(cacheKey(scope)) ?? [],
      conversations,
      conversationId,
      messageVisibilityVersion,
      messages,
      ...pendingAnswer(detail),
    };
  }

  async updatePreference(
    workspaceId: string,
    conversationId: string,
    patch: Partial<ConversationPreference>,
  ): Promise<ConversationPreference> {
    const scope = await this.#scope(workspaceId);
    requireId(conversationId, "CONVERSATION_INVALID");
    if (patch.muted !== undefined && !isBoolean(patch.muted)) throw new Error(code("PREFERENCE_INVALID"));
    const answer = await scope.api.updateConversationPreferenceV1(conversationId, patch);
    // Anything but a literal true in the answer counts as not muted.
    const preference = { muted: answer.muted === true };
    const cached = this.#conversations.get(cacheKey(scope));
    if (cached) {
      const items = cached.items.map((each) => (each.id === conversationId ? { ...each, preference } : each));
      // The old expiry is kept: muting patches the list but does not make it any fresher.
      // `#remember` would start the 30 seconds again.
      this.#conversations.set(cacheKey(scope), { ...cached, items });
    }
    return preference;
  }

  async searchConversations(workspaceId: string): Promise<readonly Conversation[]> {
    const { api } = await this.#scope(workspaceId);
    // Follows the pages to the end and leaves the cached list alone, which stands for the newest
    // page.
    return listAllConversations((...page) => api.listConversationsV1(...page));
  }

  /**
   * The order matters: text, attachments, worker and a given conversation id are checked before
   * anything is created. Then the conversation is created if needed, the files are uploaded and
   * the message is posted last, since it names both.
   */
  async send(workspaceId: string, input: AssistantSendInput): Promise<AssistantData> {
    const scope = await this.#scope(workspaceId);
    const { api, actorId: currentActorId } = scope;
    const { workerId, resetConversation, attachments } = input;
    const text = trimText(input.prompt);
    if (!Array.isArray(attachments)) throw new Error(code("ATTACHMENTS_INVALID"));
    // A blank prompt is accepted as long as there is an attachment.
    if (text.length > MAX_CONVERSATION_MESSAGE_LENGTH || (text === "" && attachments.length === 0))
      throw new Error(code("MESSAGE_INVALID"));
    requireId(workerId, "AGENT_INVALID");
    const agents = await this.#loadAgents(scope);
    const worker = agents.find(({ id }) => id === workerId);
    if (!worker) throw new Error(code("AGENT_SCOPE_DENIED"));
    // A reset ignores the given conversation id, which leads to a new conversation below.
    const known = resetConversation ? undefined : input.conversationId;
    if (known !== undefined) requireId(known, "CONVERSATION_INVALID");
    const created =
      known === undefined ? await api.createConversationV1({ workerId, title: worker.name }) : undefined;
    const conversationId = known ?? created?.id ?? "";
    // A given id has been checked above, so this guards the id of a conversation just created.
    requireId(conversationId, "RESPONSE_INVALID");

    // Made once, outside the callback, so the intent and the posted body carry the same id, even
    // if `post` should run more than once.
    const clientMessageId = this.#options.createMessageId();
    const message = await withUploads(
      this.#options,
      scope,
      attachments,
      async (fileIds) => {
        const body = { clientMessageId, text, context: [], fileIds };
        // The intent is computed from the very body that is posted. The origin assertion is added
        // to the request afterwards and so is not part of what the intent covers.
        const intent = conversationMessageIntent(
          desktopRequestIntentDigest,
          workspaceId,
          conversationId,
          body,
        );
        const post = (originAssertion?: OriginAssertion) =>
          api.sendConversationMessageV1(conversationId, present({ ...body, originAssertion }));
        const receipt = await this.#options.executionOrigin
          .withOriginAssertion(workspaceId, intent, post)
          .catch((failure: unknown) => {
            throw workMessageFailure(failure);
          });
        return { result: receipt.message };
      },
      code,
    );
    const updatedAt = message.createdAt;
    // Only a conversation created by this call is returned. For an existing one the list is empty,
    // although the message belongs to it.
    const conversations = created ? [{ ...created, unreadCount: 0, updatedAt }] : [];
    // With no fresh list nothing is remembered, since a list of one conversation would later pass
    // for the whole newest page.
    const cached = this.#fresh(scope);
    if (cached) {
      // With A and B cached, a new conversation C gives C, A, B. A message to B keeps the order A,
      // B and updates B's time and unread count. When nothing was created, the comparison is with
      // undefined and drops no entry.
      const others = cached.filter(({ id }) => id !== created?.id);
      this.#remember(scope, [
        ...conversations,
        ...others.map((each) => (each.id === conversationId ? { ...each, unreadCount: 0, updatedAt } : each)),
      ]);
    }
    return {
      currentActorId,
      agents,
      conversations,
      conversationId,
      messages: [message],
      directPending: true,
    };
  }

  async #newestPage(scope: WorkspaceApiScope) {
    const { updatedBefore, cursorId } = NEWEST_CONVERSATION;
    const page = await scope.api.listConversationsV1(updatedBefore, cursorId, RECENT_PAGE_SIZE);
    // Replaces the cached list as a whole, including conversations that `selectConversation` had
    // appended.
    this.#remember(scope, page.items);
    return page;
  }

  /**
   * Without a cursor this reads the newest messages, up to one page.
   */
  #detail({ api }: WorkspaceApiScope, conversationId: string, beforeSequence = NEWEST_SEQUENCE) {
    return api.getConversationV1(conversationId, beforeSequence, ROOM_MESSAGE_PAGE_SIZE, 0, "");
  }

  async #readMessages(scope: WorkspaceApiScope, conversationId: string) {
    const detail = await this.#detail(scope, conversationId);
    const { messages, messageVisibilityVersion } = detail;
    return { conversationId, messageVisibilityVersion, messages, ...pendingAnswer(detail) };
  }

  #fresh(scope: WorkspaceApiScope): readonly Conversation[] | undefined {
    const cached = this.#conversations.get(cacheKey(scope));
    // An entry counts as stale from the very millisecond of its expiry.
    return cached && cached.expiresAt > Date.now() ? cached.items : undefined;
  }

  #listed(scope: WorkspaceApiScope, conversationId: string): readonly Conversation[] | undefined {
    const items = this.#fresh(scope);
    // Returns the whole list, not the one conversation. Undefined tells the caller to read a page
    // instead, both for a stale list and for one that lacks the conversation.
    return items?.some(({ id }) => id === conversationId) ? items : undefined;
  }

  #remember(scope: WorkspaceApiScope, items: readonly Conversation[]): void {
    this.#conversations.set(cacheKey(scope), { expiresAt: Date.now() + CACHED_MS, items });
    // A map keeps insertion order, and overwriting a key does not move it. The 33rd scope
    // therefore evicts the one that was first added, even if its list was renewed a moment ago.
    // The entry just written is safe from this, as a new key stands last.
    const [oldest = ""] = this.#conversations.keys();
    if (this.#conversations.size > MAX_CACHED_OWNERS) this.#conversations.delete(oldest);
  }

  async #loadAgents(scope: WorkspaceApiScope, refresh = false): Promise<readonly AssistantAgent[]> {
    const key = cacheKey(scope);
    const revisionOf = () => this.#revisions.get(key) ?? 0;
    if (refresh) {
      // Raising the revision reaches reads already under way, while dropping the cached workers
      // makes the next read ask the control plane. One without the other would let an old list
      // survive.
      this.#revisions.set(key, revisionOf() + 1);
      this.#workers.drop(key);
    }
    // Taken after the raise, so a refresh does not invalidate its own read.
    const revision = revisionOf();
    const { refreshStatuses } = this.#options;
    const workers = await this.#workers.read(key, () => scope.api.listWorkerSummariesV1());
    // A missing `refreshStatuses` and a failing one both give undefined, so the agents still load,
    // with the online states of the directory.
    const statuses = await refreshStatuses?.(scope.workspaceId, false, workers).catch(() => undefined);
    // If a read starts at revision 0 and a refresh raises it to 1 meanwhile, its result is dropped
    // before it can reach `#agents`. The retry does not ask for a refresh, since that would raise
    // the revision again and send other running reads back to the start.
    if (revisionOf() !== revision) return this.#loadAgents(scope);
    const states = new Map(
      statuses?.ok ? statuses.agents.map(({ id, onlineState }) => [id, onlineState]) : [],
    );
    const agents = workers.map((worker) => {
      const agent = assistantAgent(worker);
      // The fresher state wins where there is one for this id; a worker missing from the statuses
      // keeps its own.
      return present({ ...agent, onlineState: states.get(agent.id) ?? agent.onlineState });
    });
    this.#agents.set(key, agents);
    return agents;
  }
}
