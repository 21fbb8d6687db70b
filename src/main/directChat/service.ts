/*
 * Carries out direct chat operations against the control plane on behalf of the signed-in caller.
 * Each operation first resolves the workspace's scope, which yields the API client, then checks
 * its input, and only then sends the request. Operations on an existing conversation share one
 * private step for the scope and the id. Sending a message also passes through the execution
 * origin, which can add an assertion bound to the message's content. The service keeps no
 * conversation state between calls.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { conversationMessageIntent } from "@corvane/client-sdk/conversations/intents.ts";
import { loadDirectChatWorkspaceData } from "@corvane/client-sdk/conversations/loader.ts";
import {
  MAX_CONVERSATION_MESSAGE_LENGTH,
  MAX_CONVERSATION_TITLE_LENGTH,
  type ConversationContextKind,
  type ConversationPreference,
  type DirectChatPageData,
} from "@corvane/client-sdk/conversations/records.ts";
import { responseId } from "@corvane/client-sdk/groupChats/responses.ts";
import type { OriginAssertion } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { isBoolean, isCount, isPlainText, isUuid, present } from "@corvane/client-sdk/validation/values.ts";
import type { ExecutionOrigin } from "../hostProgram/executionOrigin.ts";
import { workspaceScope, type ScopeIdentity, type WorkspaceApiScope } from "../identity/workspaceScope.ts";
import { desktopRequestIntentDigest } from "../runtimeIdentity/digests.ts";

/**
 * Gives the failures of this service a common prefix: "TITLE_INVALID" becomes
 * "DESKTOP_DIRECT_CHAT_TITLE_INVALID".
 */
const code = (reason: string) => `DESKTOP_DIRECT_CHAT_${reason}`;

function requireId(id: unknown, reason: string): void {
  if (!isUuid(id)) throw new Error(code(reason));
}

/**
 * Returns the trimmed text, and callers must send that and not their input. The length is measured
 * after trimming, so spaces around a title of exactly `max` characters do no harm, while a title
 * of spaces alone is refused.
 */
function requireText(value: string, max: number, reason: string): string {
  const text = trimText(value);
  if (text === "" || text.length > max || !isPlainText(text)) throw new Error(code(reason));
  return text;
}

/**
 * Turns the version the caller last saw into the tag that goes along with a rename or deletion.
 */
const strongTag = (version: number) => strongVersion(version, code("VERSION_INVALID"));

export interface DirectChatServiceOptions {
  /** A client that names the workspace in its requests' header. */
  readonly workspaceClient: (workspaceId: string) => ControlPlaneClient;
  readonly identity: ScopeIdentity;
  readonly executionOrigin: ExecutionOrigin;
  /**
   * Supplies the id when `send` is called without one; the default is a random UUID.
   */
  readonly createMessageId?: () => string;
}

export interface DirectChatMessage {
  readonly message: string;
  /** What its sender has typed of it, where that is known. */
  readonly userText?: string | undefined;
  readonly contextKind?: ConversationContextKind | undefined;
  readonly contextId?: string | undefined;
}

/** The caller's conversations with single workers, which the control plane has answered. */
export class DesktopDirectChatService {
  readonly #options: DirectChatServiceOptions;
  /**
   * Called anew by each operation, so a change of identity takes effect with the next call.
   */
  readonly #scope: (workspaceId: string) => Promise<WorkspaceApiScope>;

  constructor(options: DirectChatServiceOptions) {
    this.#options = options;
    this.#scope = workspaceScope(
      options.identity,
      { invalid: code("WORKSPACE_INVALID"), denied: code("WORKSPACE_SCOPE_DENIED") },
      options.workspaceClient,
    );
  }

  async load(
    workspaceId: string,
    conversationId?: string,
    beforeSequence?: number,
  ): Promise<DirectChatPageData> {
    const { bearer, tenantId } = await this.#scope(workspaceId);
    if (conversationId !== undefined) requireId(conversationId, "CONVERSATION_INVALID");
    // Undefined means no bound. A given sequence must be at least 1, so 0 is refused and not taken
    // for "no bound".
    if (beforeSequence !== undefined && !(isCount(beforeSequence) && beforeSequence >= 1))
      throw new Error(code("SEQUENCE_INVALID"));
    const client = this.#options.workspaceClient(workspaceId);
    return loadDirectChatWorkspaceData(client, bearer, tenantId, workspaceId, conversationId, beforeSequence);
  }

  async create(workspaceId: string, workerId: string, title: string): Promise<string> {
    const { api } = await this.#scope(workspaceId);
    requireId(workerId, "AGENT_INVALID");
    const text = requireText(title, MAX_CONVERSATION_TITLE_LENGTH, "TITLE_INVALID");
    // Checks that the worker is among those of this workspace before anything is created, which
    // costs an extra request per conversation.
    const workers = await api.listWorkerSummariesV1();
    if (!workers.some(({ id }) => id === workerId)) throw new Error(code("AGENT_SCOPE_DENIED"));
    const { id } = await api.createConversationV1({ workerId, title: text });
    // The id comes from a response, so it is checked before callers build further requests on it.
    return parse(responseId, id, code("RESPONSE_INVALID"));
  }

  async rename(
    workspaceId: string,
    conversationId: string,
    expectedVersion: number,
    title: string,
  ): Promise<void> {
    const { api } = await this.#conversation(workspaceId, conversationId);
    // The tag and the title are both checked before the request, so a bad version or title changes
    // nothing.
    const tag = strongTag(expectedVersion);
    const text = requireText(title, MAX_CONVERSATION_TITLE_LENGTH, "TITLE_INVALID");
    await api.renameConversationV1(conversationId, tag, { title: text });
  }

  async delete(workspaceId: string, conversationId: string, expectedVersion: number): Promise<void> {
    const { api } = await this.#conversation(workspaceId, conversationId);
    await api.deleteConversationV1(conversationId, strongTag(expectedVersion));
  }

  /** A message sent again under the same id is stored once. */
  async send(
    workspaceId: string,
    conversationId: string,
    { message, userText, contextKind, contextId }: DirectChatMessage,
    clientMessageId = (this.#options.createMessageId ?? (() => crypto.randomUUID()))(),
    waitedMs?: number,
  ): Promise<void> {
    const { api } = await this.#conversation(workspaceId, conversationId);
    const text = requireText(message, MAX_CONVERSATION_MESSAGE_LENGTH, "MESSAGE_INVALID");
    // Kind and id come together or not at all: a kind without an id is refused, and with neither
    // the context is an empty list.
    if ((contextKind === undefined) !== (contextId === undefined)) throw new Error(code("CONTEXT_INVALID"));
    if (contextId !== undefined) requireId(contextId, "CONTEXT_INVALID");
    const context = contextKind && contextId ? [{ kind: contextKind, id: contextId }] : [];
    // This is the part the intent is computed from. `userText`, `waitedMs` and the assertion are
    // added afterwards, so the intent doesn't cover them. To send a message again, the caller must
    // pass the first `clientMessageId`, because leaving it out creates a new id and thus a new
    // message.
    const body = { clientMessageId, text, context, fileIds: [] };
    // The request is made inside the callback because the assertion exists only there. It may also
    // be undefined, and the message is then sent without one.
    await this.#options.executionOrigin.withOriginAssertion(
      workspaceId,
      conversationMessageIntent(desktopRequestIntentDigest, workspaceId, conversationId, body),
      (originAssertion?: OriginAssertion) =>
        api.sendConversationMessageV1(
          conversationId,
          present({ ...body, userText, waitedMs, originAssertion }),
        ),
    );
  }

  async cancel(workspaceId: string, streamId: string): Promise<void> {
    // A stream is named by its own id, so there is no conversation to check and the scope is
    // enough.
    const { api } = await this.#scope(workspaceId);
    requireId(streamId, "STREAM_INVALID");
    await api.cancelConversationStreamV1(streamId);
  }

  async markRead(workspaceId: string, conversationId: string, sequence: number): Promise<void> {
    const { api } = await this.#conversation(workspaceId, conversationId);
    // Has no lower bound of 1 as `load` has for its sequence.
    if (!isCount(sequence)) throw new Error(code("SEQUENCE_INVALID"));
    await api.markConversationReadV1(conversationId, { sequence });
  }

  async updatePreference(
    workspaceId: string,
    conversationId: string,
    patch: Partial<ConversationPreference>,
  ): Promise<ConversationPreference> {
    const { api } = await this.#conversation(workspaceId, conversationId);
    // A patch without `muted` is let through and sent as it is.
    if (patch.muted !== undefined && !isBoolean(patch.muted)) throw new Error(code("PREFERENCE_INVALID"));
    const { muted } = await api.updateConversationPreferenceV1(conversationId, patch);
    // Anything but `true` in the response, a missing value included, counts as not muted.
    return { muted: muted === true };
  }

  /**
   * Resolves the scope before it looks at the id, so with a denied workspace and a bad id the
   * caller hears of the workspace. It checks only the id's form; whether the conversation exists
   * is left to the request that follows.
   */
  async #conversation(workspaceId: string, conversationId: string): Promise<WorkspaceApiScope> {
    const scope = await this.#scope(workspaceId);
    requireId(conversationId, "CONVERSATION_INVALID");
    return scope;
  }
}
