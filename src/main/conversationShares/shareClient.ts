/*
 * Carries out share operations on the platform for one tenant and workspace. create first turns
 * its uploads into file references, one by one, then sends them with the references it was given
 * and the snapshot. The bearer is fetched again for each client call, so an identity change stops
 * a sequence at its next step. Answers to create and list are parsed before they are returned, and
 * a malformed one fails with RESPONSE_INVALID.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import {
  MAX_ENDED_SESSION_KEYS,
  type SharedFile,
} from "@corvane/client-sdk/controlPlane/operations/conversationShares.ts";
import {
  CONVERSATION_SHARE_MAX_FILE_BYTES,
  isConversationShareId,
  type ConversationShare,
  type ConversationShareSnapshot,
} from "@corvane/client-sdk/sharing/types.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { count, list, timestamp } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import { uploadFile } from "../files/upload.ts";
import type { WorkbenchShareRead } from "../workbench/filePorts.ts";

const FILE_UNAVAILABLE = "CONVERSATION_SHARE_FILE_UNAVAILABLE";
const RESPONSE_INVALID = "CONVERSATION_SHARE_RESPONSE_INVALID";

/**
 * The id must pass the same test that building and revoking a link applies, so an id accepted here
 * works there too.
 */
const share = z.lazy(() =>
  z.object({
    id: z.string().check(z.refine(isConversationShareId)),
    title: z.string(),
    messageCount: count,
    createdAt: timestamp,
  }),
);
const shareList = z.lazy(() => z.object({ items: list(share) }));

export type ShareUpload = WorkbenchShareRead & Pick<SharedFile, "messageIndex" | "attachmentIndex">;

export interface ShareConnection {
  readonly baseUrl: string;
  readonly client: ControlPlaneClient;
  readonly tenantId: string;
  readonly workspaceId: string;
  /** Called before every request; fails when the identity has changed. */
  readonly bearer: () => Promise<string>;
}

export function createConversationShareClient({
  baseUrl,
  client,
  tenantId,
  workspaceId,
  bearer,
}: ShareConnection) {
  const transport = {
    baseUrl,
    fetchImpl: fetch,
    codes: { uriInvalid: RESPONSE_INVALID, uploadFailed: FILE_UNAVAILABLE },
  };

  // Reads the whole file inside withAccess and sends those bytes, so a change to the file after
  // the read can't mix into the upload.
  async function upload({
    blob,
    name: fileName,
    mediaType,
    withAccess,
    messageIndex,
    attachmentIndex,
  }: ShareUpload): Promise<SharedFile> {
    // Checked before reading, so an oversized file is never loaded into memory. A file of exactly
    // the limit passes.
    if (blob.size > CONVERSATION_SHARE_MAX_FILE_BYTES) throw new Error(FILE_UNAVAILABLE);
    // A file's blob refuses to be read once the file has changed.
    const bytes = await withAccess(() =>
      blob
        .bytes()
        .catch((cause: unknown) => Promise.reject(new Error("CONVERSATION_SHARE_FILE_CHANGED", { cause }))),
    );
    const file = await uploadFile(
      transport,
      { fileName, mediaType, bytes },
      {
        authorize: async (request, options) =>
          client.authorizeConversationShareUploadV1(tenantId, workspaceId, request, await bearer(), options),
        // Ties the upload id to the hash that uploadFile passes in.
        commit: async ({ uploadId }, { sha256 }, options) =>
          client.commitWorkItemFileUploadV1(
            tenantId,
            workspaceId,
            uploadId,
            { sha256 },
            await bearer(),
            options,
          ),
      },
    );
    // The indexes come back unchanged, which is how the platform's file id stays tied to its
    // attachment in the snapshot.
    return { messageIndex, attachmentIndex, fileId: file.id };
  }

  return {
    async create(
      sessionKey: string,
      snapshot: ConversationShareSnapshot,
      uploads: readonly ShareUpload[],
      sources: readonly SharedFile[],
    ): Promise<ConversationShare> {
      // A copy, as the caller's array is read-only.
      const files = [...sources];
      // One at a time, so that file contents aren't all read into memory together. A failure here
      // ends create before the share is requested.
      for (const each of uploads) files.push(await upload(each));
      return parse(
        share,
        await client.createConversationShareV1(
          tenantId,
          workspaceId,
          { sessionKey, snapshot, files },
          await bearer(),
        ),
        RESPONSE_INVALID,
      );
    },
    list: async (sessionKey: string): Promise<ConversationShare[]> =>
      parse(
        shareList,
        await client.listConversationSharesV1(tenantId, workspaceId, sessionKey, await bearer()),
        RESPONSE_INVALID,
      ).items,
    async end(sessionKeys: readonly string[]): Promise<void> {
      // Sends the keys in batches: with a limit of 2, five keys go out as 2, 2 and 1, and an empty
      // list sends nothing. A failed batch stops the ones after it.
      for (let start = 0; start < sessionKeys.length; start += MAX_ENDED_SESSION_KEYS) {
        const keys = sessionKeys.slice(start, start + MAX_ENDED_SESSION_KEYS);
        await client.endConversationSharesV1(tenantId, workspaceId, { sessionKeys: keys }, await bearer());
      }
    },
    revoke: async (id: string): Promise<void> =>
      client.revokeConversationShareV1(tenantId, workspaceId, id, await bearer()),
  };
}
