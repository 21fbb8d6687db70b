import { supportedLocales } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import {
  CONVERSATION_SHARE_MAX_BYTES,
  CONVERSATION_SHARE_MAX_FILES,
  CONVERSATION_SHARE_MAX_MESSAGES,
  type ConversationShare,
} from "../../sharing/types.ts";
import { boundedString, count, line, list, sha256Hex, uuid } from "../../validation/schemas.ts";
import { body, operation } from "../operation.ts";
import { uploadRequest, type UploadGrant } from "./files.ts";

export const conversationShareSnapshot = z.lazy(() => {
  const step = z.object({
    label: z.string(),
    failed: z.optional(z.boolean()),
    input: z.optional(z.string()),
    output: z.optional(z.string()),
  });
  const message = z.object({
    role: z.enum(["user", "assistant"]),
    text: z.string(),
    attachments: list(z.object({ name: boundedString(255, 1), mediaType: boundedString(255), size: count })),
    attachmentIds: z.optional(list(z.string())),
    process: z.optional(list(step)),
  });
  return z.object({
    title: boundedString(200),
    locale: z.enum(supportedLocales),
    messages: list(message, CONVERSATION_SHARE_MAX_MESSAGES, 1),
  });
});

/** A file of the store and its place in the snapshot. A size or digest must match the file. */
const sharedFile = z.lazy(() =>
  z.object({
    messageIndex: count,
    attachmentIndex: count,
    fileId: uuid,
    size: z.optional(count),
    sha256: z.optional(sha256Hex),
  }),
);

export type SharedFile = z.infer<typeof sharedFile>;

const SHARES = "/v1/tenants/{tenantId}/workspaces/{workspaceId}/conversation-shares";
/** The server copies the files before it responds. */
const CREATE_TIMEOUT_MS = 120_000;

export const MAX_ENDED_SESSION_KEYS = 1000;

/** Members see and revoke only their own shares. */
export const conversationShareOperations = {
  authorizeConversationShareUploadV1: operation(
    `POST ${SHARES}/uploads:authorize`,
    "tenantId",
    "workspaceId",
    body(uploadRequest),
  ).returns<UploadGrant>(),
  createConversationShareV1: operation(
    `POST ${SHARES}`,
    "tenantId",
    "workspaceId",
    body(
      z.lazy(() =>
        z.object({
          sessionKey: line(200),
          snapshot: conversationShareSnapshot,
          files: list(sharedFile, CONVERSATION_SHARE_MAX_FILES),
        }),
      ),
    ),
  )
    .creates()
    .maxBody(CONVERSATION_SHARE_MAX_BYTES + 64 * 1024)
    .timeout(CREATE_TIMEOUT_MS)
    .returns<ConversationShare>(),
  listConversationSharesV1: operation(`GET ${SHARES}`, "tenantId", "workspaceId", "sessionKey").returns<{
    readonly items: readonly ConversationShare[];
  }>(),
  /** Ends all links to these conversations. */
  endConversationSharesV1: operation(
    `POST ${SHARES}/conversations:end`,
    "tenantId",
    "workspaceId",
    body(z.lazy(() => z.object({ sessionKeys: list(line(200), MAX_ENDED_SESSION_KEYS) }))),
  ).role("VIEWER"),
  revokeConversationShareV1: operation(
    `DELETE ${SHARES}/{shareId}`,
    "tenantId",
    "workspaceId",
    "shareId",
  ).role("VIEWER"),
};
