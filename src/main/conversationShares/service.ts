/*
 * Shares snapshots of conversations as links, lists and revokes them, and ends them before
 * conversations are deleted. Whatever needs the platform goes through #connect, which checks the
 * sign-in and workspace and returns a client for that scope. A session key with the local prefix
 * means that attachments are read through the workbench; for other keys they are referenced by
 * their ids. The link methods need no connection and accept a link just in the exact form that url
 * builds.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import {
  conversationShareSnapshot,
  type SharedFile,
} from "@corvane/client-sdk/controlPlane/operations/conversationShares.ts";
import {
  CONVERSATION_SHARE_MAX_BYTES,
  CONVERSATION_SHARE_MAX_FILES,
  isConversationShareId,
  LOCAL_SESSION_KEY_PREFIX,
  type ConversationShare,
} from "@corvane/client-sdk/sharing/types.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { withTimeout } from "../../shared/async/withTimeout.ts";
import { currentWorkspace } from "../../shared/identity/authState.ts";
import { identityChanged } from "../identity/ownerAccess.ts";
import { workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";
import type { DesktopWorkbench } from "../workbench/desktopWorkbench.ts";
import type { WorkbenchShareLinks } from "../workbench/ports.ts";
import { createConversationShareClient, type ShareUpload } from "./shareClient.ts";

const INVALID = "CONVERSATION_SHARE_INVALID";
const FILE_UNAVAILABLE = "CONVERSATION_SHARE_FILE_UNAVAILABLE";

export interface ConversationSharePorts {
  readonly baseUrl: string;
  readonly appUrl: string;
  readonly client: ControlPlaneClient;
  readonly identity: ScopeIdentity;
  /** Fails unless the local session exists and belongs to the current owner. */
  readonly requireSession: (sessionId: string) => Promise<unknown>;
  readonly openUrl: (url: string) => Promise<void>;
  readonly readShareAttachment?: DesktopWorkbench["readShareAttachment"];
  readonly writeClipboard?: (text: string) => Promise<void>;
  /** Remembers which local sessions may have links. */
  readonly sharedSessions: SharedSessions;
}

type DeletedSession = Parameters<WorkbenchShareLinks["endAll"]>[0][number];

/**
 * A false from mayInclude lets endAll ignore a failure to end links, so it has to mean that the
 * session certainly has none. In doubt the answer must be true.
 */
export interface SharedSessions {
  add(sessionId: string, owner: WorkbenchOwnerScope): Promise<void>;
  mayInclude(session: Pick<DeletedSession, "id" | "createdAt">): Promise<boolean>;
}

/** How long a deletion waits for the platform: less when there is hardly anything to end. */
const SHARED_WAIT_MS = 10_000;
const UNSHARED_WAIT_MS = 3000;

/**
 * Callers compare the result with undefined to tell local conversations from others. A key that is
 * nothing but the prefix gives an empty string and so still counts as local.
 */
const localSessionId = (sessionKey: string | undefined) =>
  sessionKey?.startsWith(LOCAL_SESSION_KEY_PREFIX)
    ? sessionKey.slice(LOCAL_SESSION_KEY_PREFIX.length)
    : undefined;

/** Publishes read-only links to snapshots of conversations. */
export class DesktopConversationShares {
  readonly #ports: ConversationSharePorts;

  constructor(ports: ConversationSharePorts) {
    this.#ports = ports;
  }

  async create(sessionKey: string, given: unknown): Promise<ConversationShare> {
    const { shares, workspace, owner } = await this.#connect(sessionKey);
    const snapshot = parse(conversationShareSnapshot, given, INVALID);
    // Measures UTF-8 bytes, not characters: "é" counts as two. Files that are uploaded separately
    // are not part of this sum.
    if (Buffer.byteLength(JSON.stringify(snapshot)) > CONVERSATION_SHARE_MAX_BYTES)
      throw new Error("CONVERSATION_SHARE_TOO_LARGE");
    // Flattens the ids but keeps their places: ids ["a"], none and ["b", "c"] in three messages
    // give a at 0/0, b at 2/0 and c at 2/1.
    const wanted = snapshot.messages.flatMap(({ attachmentIds = [] }, messageIndex) =>
      attachmentIds.map((id, attachmentIndex) => ({ id, messageIndex, attachmentIndex })),
    );
    if (wanted.length > CONVERSATION_SHARE_MAX_FILES) throw new Error("CONVERSATION_SHARE_TOO_MANY_FILES");

    const sessionId = localSessionId(sessionKey);
    const uploads: ShareUpload[] = [];
    const sources: SharedFile[] = [];
    for (const { id, ...place } of wanted) {
      // Every id needs an attachment entry at the same position in its message, checked before the
      // file is read.
      if (!snapshot.messages[place.messageIndex]?.attachments[place.attachmentIndex])
        throw new Error("CONVERSATION_SHARE_FILE_INVALID");
      if (sessionId === undefined) {
        sources.push({ ...place, fileId: id });
        continue;
      }
      const file = await this.#ports.readShareAttachment?.(sessionId, id);
      if (!file) throw new Error(FILE_UNAVAILABLE);
      // A file without a sourceFileId is uploaded. One that has it is only referenced, and must
      // therefore come from the tenant and workspace that the share is created in.
      if (!("sourceFileId" in file)) uploads.push({ ...file, ...place });
      else if (file.tenantId !== workspace.tenantId || file.workspaceId !== workspace.id)
        throw new Error(FILE_UNAVAILABLE);
      else sources.push({ ...place, fileId: file.sourceFileId, size: file.size, sha256: file.sha256 });
    }
    // Recorded before the request, because a link may exist even if the answer never arrives, and
    // endAll must then treat the session as shared. If recording fails, nothing is published.
    if (sessionId !== undefined) await this.#ports.sharedSessions.add(sessionId, owner);
    return shares.create(sessionKey, snapshot, uploads, sources);
  }

  async list(sessionKey: string): Promise<ConversationShare[]> {
    return (await this.#connect(sessionKey)).shares.list(sessionKey);
  }

  async revoke(id: string): Promise<void> {
    if (!isConversationShareId(id)) throw new Error(INVALID);
    return (await this.#connect()).shares.revoke(id);
  }

  /**
   * For conversations that are about to be deleted: nobody could find their links afterwards. Local ones that
   * were never shared can also be deleted offline.
   */
  async endAll(sessions: readonly DeletedSession[]): Promise<void> {
    const { sharedSessions } = this.#ports;
    // Conversations that aren't local count as possibly shared without asking sharedSessions.
    const mayHaveLinks = await Promise.all(
      sessions.map(async (session) => !session.isLocal || (await sharedSessions.mayInclude(session))),
    );
    // Links may be filed under either form of the key, so id "42" is sent both as it is and with
    // the local prefix.
    const keys = sessions.flatMap(({ id }) => [id, LOCAL_SESSION_KEY_PREFIX + id]);
    // The wait covers connecting as well as ending the links.
    const end = async (waitMs: number) =>
      withTimeout(
        this.#connect().then(({ shares }) => shares.end(keys)),
        waitMs,
        "CONVERSATION_SHARES_TIMEOUT",
      );
    try {
      // One session that may have links makes the whole batch strict: a failure or timeout then
      // reaches the caller, who must not go on deleting. Otherwise the attempt is made for a
      // shorter time and its failure is ignored.
      if (mayHaveLinks.includes(true)) await end(SHARED_WAIT_MS);
      else await end(UNSHARED_WAIT_MS).catch(() => undefined);
    } catch (cause) {
      throw new Error("CONVERSATION_SHARES_NOT_ENDED", { cause });
    }
  }

  url(id: string): string {
    if (!isConversationShareId(id)) throw new Error(INVALID);
    return new URL(`/share?shareid=${id}`, this.#ports.appUrl).href;
  }

  validateUrl(link: string): void {
    // Rebuilds the link from its shareid and compares the full text, so another host, path or
    // extra parameter is refused even when the id is well formed.
    if (this.url(URL.parse(link)?.searchParams.get("shareid") ?? "") !== link) throw new Error(INVALID);
  }

  async open(link: string): Promise<void> {
    this.validateUrl(link);
    await this.#ports.openUrl(link);
  }

  async copy(link: string): Promise<void> {
    this.validateUrl(link);
    if (!this.#ports.writeClipboard) throw new Error("IPC_CAPABILITY_UNAVAILABLE");
    await this.#ports.writeClipboard(link);
  }

  /** A client for one operation. It stops working as soon as the account or the workspace changes. */
  async #connect(sessionKey?: string) {
    const { baseUrl, client, identity, requireSession } = this.#ports;
    const state = await identity.status();
    if (!state.authenticated) throw new Error("DESKTOP_AUTH_REQUIRED");
    const workspace = currentWorkspace(state);
    if (!workspace) throw new Error(FILE_UNAVAILABLE);
    const changed = identityChanged().message;
    // Being denied and being signed out both carry the identity-changed message, since the status
    // read above had still shown a signed-in user with a workspace.
    const scope = await workspaceScope(identity, { denied: changed, signedOut: changed })(workspace.id);
    const sessionId = localSessionId(sessionKey);
    if (sessionId !== undefined) await requireSession(sessionId);
    return {
      workspace,
      owner: { tenantId: workspace.tenantId, workspaceId: workspace.id, actorId: state.actorId },
      shares: createConversationShareClient({
        baseUrl,
        client,
        tenantId: workspace.tenantId,
        workspaceId: workspace.id,
        // Renewed at each request instead of kept, as one create can span many uploads and the
        // identity may change between them.
        bearer: async () => (await scope.renew()).bearer,
      }),
    };
  }
}
