import { randomBytes } from "node:crypto";
import { createReadStream } from "node:fs";
import { pipeline } from "node:stream/promises";
import {
  conversationShareOperations,
  type SharedFile,
} from "@corvane/client-sdk/controlPlane/operations/conversationShares.ts";
import {
  CONVERSATION_SHARE_MAX_FILE_BYTES,
  type ConversationShare,
  type ConversationShareSnapshot,
} from "@corvane/client-sdk/sharing/types.ts";
import { contentPath, removeDeletedContent } from "../files/contentStore.ts";
import {
  authorizeUpload,
  deleteFilesOf,
  findFile,
  requireReadableFile,
  storeFile,
  updateFile,
} from "../files/fileStore.ts";
import { fileOwnerKinds, isUploader } from "../files/owners.ts";
import {
  ApiError,
  controlPlaneModule,
  type ControlPlane,
  type RawRoute,
  type WorkspaceCaller,
} from "../module.ts";
import { memberTimeZone } from "../account/services.ts";
import { hashOf } from "../login/secrets.ts";
import { recordAudit, requireAllowed } from "../governance/services.ts";
import { runPeriodically } from "../periodic.ts";
import { requestLocale } from "../server/requestLocale.ts";
import { provide } from "../services.ts";
import { findMembership } from "../workspaces/membership.ts";
import { missingSharePage, SHARE_FILE_PATH, sharePage, type PublishedShare } from "./sharePage.ts";

const OWNER_TYPE = "CONVERSATION_SHARE";
/** Owns a file until its share exists. */
const UNCLAIMED = { type: OWNER_TYPE, id: "unclaimed" };
const HOUR_MS = 60 * 60_000;

/** The id is the only key to a share, so it must not travel on in a referrer, a cache or a search index. */
const PUBLIC_HEADERS = {
  "Cache-Control": "no-store",
  "Referrer-Policy": "no-referrer",
  "X-Content-Type-Options": "nosniff",
  "X-Robots-Tag": "noindex",
};

/** A share owns its files: one that lives elsewhere is copied, so that it stays as it was shared. */
async function takeFile(plane: ControlPlane, caller: WorkspaceCaller, { fileId, size, sha256 }: SharedFile) {
  const file = requireReadableFile(plane, caller, fileId);
  if ((size ?? file.length) !== file.length || (sha256 ?? file.sha256) !== file.sha256)
    throw new ApiError(409, "CONVERSATION_SHARE_FILE_CHANGED");
  if (file.ownerType === OWNER_TYPE && file.ownerId === UNCLAIMED.id) return file;
  const { fileName, mediaType } = file;
  return storeFile(plane, caller, UNCLAIMED, {
    fileName,
    mediaType,
    content: createReadStream(contentPath(plane, file.id)),
  });
}

async function createShare(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  sessionKey: string,
  { title, locale, messages }: ConversationShareSnapshot,
  files: readonly SharedFile[],
): Promise<ConversationShare> {
  requireAllowed(plane, caller, {
    capability: "conversation.share",
    resourceType: "conversation",
    resourceId: title,
  });
  const taken = new Map<string, Awaited<ReturnType<typeof takeFile>>>();
  for (const file of files) {
    const place = `${file.messageIndex}.${file.attachmentIndex}`;
    if (!messages[file.messageIndex]?.attachments[file.attachmentIndex] || taken.has(place))
      throw new ApiError(400, "CONVERSATION_SHARE_FILE_INVALID");
    taken.set(place, await takeFile(plane, caller, file));
  }
  const id = randomBytes(32).toString("base64url");
  const now = plane.now();
  const published: PublishedShare = {
    title,
    locale,
    createdAt: new Date(now).toISOString(),
    timeZone: plane.service(memberTimeZone)(caller),
    messages: messages.map(({ attachmentIds: _ids, ...message }) => message),
    fileIds: Object.fromEntries(taken.entries().map(([place, file]) => [place, file.id])),
  };
  plane.transaction(() => {
    for (const file of taken.values()) updateFile(plane, file, { owner: { type: OWNER_TYPE, id } });
    plane.sql
      .run`INSERT INTO conversation_shares (id, workspace_id, actor_id, session_key, title, message_count, created_at, content)
      VALUES (${id}, ${caller.workspaceId}, ${caller.actorId}, ${sessionKey}, ${title}, ${messages.length}, ${published.createdAt}, ${JSON.stringify(published)})`;
    recordAudit(plane, caller, {
      action: "share.published",
      targetType: "share",
      // Whoever knows the id can read the conversation.
      targetId: hashOf(id),
      targetDisplayName: title,
      riskLevel: "MEDIUM",
      payload: { messages: messages.length, files: taken.size },
    });
  });
  return { id, title, messageCount: messages.length, createdAt: published.createdAt };
}

/** Its author answers for it, so it is closed while their account is disabled. */
function findPublished(plane: ControlPlane, id: string): PublishedShare | undefined {
  const row = plane.sql.get`SELECT workspace_id, actor_id, content FROM conversation_shares WHERE id = ${id}`;
  const isOpen =
    row && findMembership(plane, { actorId: String(row["actor_id"]) }, String(row["workspace_id"]));
  return isOpen && (JSON.parse(String(row["content"])) as PublishedShare);
}

const servePublicly =
  (plane: ControlPlane): RawRoute =>
  async ({ pathname, searchParams }, request, response) => {
    const id = searchParams.get("shareid") ?? "";
    const share = findPublished(plane, id);
    const fileId = Object.entries(share?.fileIds ?? {}).find(
      ([place]) => place === searchParams.get("file"),
    )?.[1];
    const file = pathname === SHARE_FILE_PATH && fileId ? findFile(plane, fileId) : undefined;
    if (file) {
      const [messageIndex = 0, attachmentIndex = 0] = searchParams.get("file")?.split(".").map(Number) ?? [];
      const name = share?.messages[messageIndex]?.attachments[attachmentIndex]?.name ?? "file";
      response.writeHead(200, {
        ...PUBLIC_HEADERS,
        "Content-Type": "application/octet-stream",
        "Content-Length": file.length,
        "Content-Disposition": `attachment; filename*=UTF-8''${encodeURIComponent(name.toWellFormed()).replace(/['()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`)}`,
      });
      return pipeline(createReadStream(contentPath(plane, file.id)), response);
    }
    const page = share && pathname === "/share" ? await sharePage(id, share) : undefined;
    response.writeHead(page ? 200 : 404, {
      ...PUBLIC_HEADERS,
      "Content-Type": "text/html; charset=utf-8",
      "Content-Security-Policy":
        "default-src 'none'; style-src 'unsafe-inline'; frame-ancestors 'none'; base-uri 'none'; form-action 'none'",
    });
    response.end(page ?? missingSharePage(requestLocale(request.headers)));
  };

export const conversationShares = controlPlaneModule({
  name: "conversationShares",
  operations: conversationShareOperations,
  migrations: {
    "create-conversation-shares": `
      CREATE TABLE conversation_shares (
        id TEXT PRIMARY KEY,
        workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
        actor_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
        session_key TEXT NOT NULL,
        title TEXT NOT NULL,
        message_count INTEGER NOT NULL,
        created_at TEXT NOT NULL,
        content TEXT NOT NULL
      ) STRICT;
      CREATE INDEX conversation_shares_of_session ON conversation_shares (workspace_id, actor_id, session_key)`,
    // Nobody else could end them.
    "end-shares-of-former-members": `
      CREATE TRIGGER shares_of_former_member AFTER DELETE ON memberships BEGIN
        DELETE FROM conversation_shares WHERE workspace_id = OLD.workspace_id AND actor_id = OLD.actor_id;
      END;
      DELETE FROM conversation_shares WHERE (workspace_id, actor_id) NOT IN (SELECT workspace_id, actor_id FROM memberships)`,
  },
  provides: [
    provide(fileOwnerKinds, () => ({
      type: OWNER_TYPE,
      maxBytes: CONVERSATION_SHARE_MAX_FILE_BYTES,
      canRead: isUploader,
      canDelete: () => false,
    })),
  ],
  /** Removes the files of shares that were never finished, or went with their author's membership. */
  start: (plane) =>
    runPeriodically(HOUR_MS, () => {
      plane.sql
        .run`DELETE FROM files WHERE owner_type = ${OWNER_TYPE} AND created_at < ${plane.now() - 24 * HOUR_MS}
        AND owner_id NOT IN (SELECT id FROM conversation_shares)`;
    }),
  rawRoutes: (plane) => ({ "GET /share": servePublicly(plane) }),
  handlers: (plane) => ({
    authorizeConversationShareUploadV1: (caller, _tenantId, _workspaceId, request) =>
      authorizeUpload(plane, caller, UNCLAIMED, request),

    createConversationShareV1: (caller, _tenantId, _workspaceId, { sessionKey, snapshot, files }) =>
      createShare(plane, caller, sessionKey, snapshot, files),

    listConversationSharesV1: ({ workspaceId, actorId }, _tenantId, _workspaceId, sessionKey) => ({
      items: plane.sql
        .all`SELECT id, title, message_count AS messageCount, created_at AS createdAt FROM conversation_shares
        WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND session_key = ${sessionKey} ORDER BY rowid DESC` as unknown as ConversationShare[],
    }),

    endConversationSharesV1: async (caller, _tenantId, _workspaceId, { sessionKeys }) => {
      plane.transaction(() => {
        const ended = plane.sql
          .all`DELETE FROM conversation_shares WHERE workspace_id = ${caller.workspaceId} AND actor_id = ${caller.actorId}
          AND session_key IN (SELECT value FROM json_each(${JSON.stringify(sessionKeys)})) RETURNING id`;
        for (const { id } of ended) deleteFilesOf(plane, caller, { type: OWNER_TYPE, id: id as string });
      });
      await removeDeletedContent(plane);
    },

    revokeConversationShareV1: async (caller, _tenantId, _workspaceId, id) => {
      plane.transaction(() => {
        const revoked = plane.sql
          .get`DELETE FROM conversation_shares WHERE id = ${id} AND workspace_id = ${caller.workspaceId} AND actor_id = ${caller.actorId}
          RETURNING title`;
        if (!revoked) throw new ApiError(404, "CONVERSATION_SHARE_NOT_FOUND");
        deleteFilesOf(plane, caller, { type: OWNER_TYPE, id });
        recordAudit(plane, caller, {
          action: "share.revoked",
          targetType: "share",
          targetId: hashOf(id),
          targetDisplayName: String(revoked["title"]),
        });
      });
      await removeDeletedContent(plane);
    },
  }),
});
