import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { attachmentUploadMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import { parseTodayMomentsCommentsQuery } from "@corvane/client-sdk/todayHome/moments/feed.ts";
import {
  parseTodayMomentsWorkAction,
  type TodayMomentsWorkAction,
} from "@corvane/client-sdk/todayHome/moments/posts.ts";
import {
  parseTodayMomentsWorkActionBinding,
  parseTodayMomentsWorkActionDraft,
  parseTodayMomentsWorkActions,
  type MomentWorkFileRef,
} from "@corvane/client-sdk/todayHome/moments/work.ts";
import { hasControlCharacter } from "@corvane/client-sdk/validation/values.ts";
import { digestParts } from "@corvane/node/digest.ts";
import { prepareDesensitizationFile } from "../../desensitization/gateway.ts";
import type { MomentWorkFileContent, MomentWorkRecord } from "../../digitalCompanion/home/momentWork.ts";
import { chatFileSteps, uploadFile } from "../../files/upload.ts";
import { workspaceScope } from "../../identity/workspaceScope.ts";
import { SETTINGS_SCOPE } from "../../productSettings/core.ts";
import type { MomentsCore } from "./core.ts";
import { DesktopMomentWorkBridge } from "./workBridge.ts";
import { RECORD_INVALID } from "./workReceipts.ts";

const MAX_FILE_BYTES = 25 * 1024 * 1024;
const MAX_NAME_LENGTH = 255;
const FILE_INVALID = "TODAY_MOMENTS_RESULT_FILE_INVALID";
const UPLOAD_INVALID = "TODAY_MOMENTS_RESULT_UPLOAD_INVALID";

const isFileName = (name: string) =>
  /\S/.test(name) && name.length <= MAX_NAME_LENGTH && !/[/\\]/.test(name) && !hasControlCharacter(name);

/** Work that the companion does about a moment on this computer. */
export function momentWork(core: MomentsCore) {
  const { client, identity, scopes, baseUrl, fetchImpl, receipts, readMomentWorkRecord } = core;
  const scopeOf = workspaceScope(identity, SETTINGS_SCOPE, client);

  function checkGrant(
    { uploadId, uploadUri, maximumLength }: Awaited<ReturnType<typeof client.authorizeChatFileUploadV1>>,
    length: number,
  ): void {
    const url = URL.parse(uploadUri, baseUrl);
    const isOwn =
      url?.origin === new URL(baseUrl).origin &&
      url.username + url.password + url.hash === "" &&
      url.pathname === `/v1/files/uploads/${uploadId}/content`;
    if (!isOwn || !Number.isSafeInteger(maximumLength) || maximumLength < length)
      throw new Error(UPLOAD_INVALID);
  }

  async function uploadMomentWorkFile(
    record: MomentWorkRecord,
    file: MomentWorkFileContent,
  ): Promise<MomentWorkFileRef> {
    const { owner } = record.scope;
    const { fileName, mediaType, bytes } = await prepareDesensitizationFile(
      owner.workspaceId,
      file,
      record.desensitizationEnabled,
      record.desensitizationContextId ?? `session:${record.sessionId}`,
    );
    if (bytes.length < 1 || bytes.length > MAX_FILE_BYTES || !isFileName(fileName))
      throw new Error(FILE_INVALID);
    const source = { fileName, mediaType: attachmentUploadMediaType(fileName, mediaType), bytes };
    const sha256 = await digestParts(bytes);
    const { bearer } = await scopeOf(owner.workspaceId);
    await scopes.verify(record.scope);
    const { authorize, commit } = chatFileSteps(client, { ...owner, bearer });
    const stored: FileRecord = await uploadFile(
      {
        baseUrl,
        fetchImpl,
        codes: { uriInvalid: UPLOAD_INVALID, uploadFailed: "TODAY_MOMENTS_RESULT_UPLOAD_FAILED" },
      },
      source,
      {
        async authorize(request, options) {
          const grant = await authorize(request, options);
          checkGrant(grant, request.length);
          await scopes.verify(record.scope);
          return grant;
        },
        async commit(grant, request, options) {
          await scopes.verify(record.scope);
          return commit(grant, request, options);
        },
      },
    );
    const isCommitted =
      stored.tenantId === owner.tenantId &&
      stored.ownerType === "ACTOR" &&
      stored.ownerId === owner.actorId &&
      stored.ownerAccountId === owner.actorId &&
      stored.fileName === source.fileName &&
      stored.mediaType === source.mediaType &&
      stored.length === bytes.length &&
      stored.sha256 === sha256;
    if (!isCommitted) throw new Error("TODAY_MOMENTS_RESULT_COMMIT_INVALID");
    return { fileId: stored.id, sha256 };
  }

  let bridge: DesktopMomentWorkBridge | undefined;

  function requireMomentWorkBridge(): DesktopMomentWorkBridge {
    if (!readMomentWorkRecord || !receipts) throw new Error("TODAY_MOMENTS_WORK_HOST_UNAVAILABLE");
    return (bridge ??= new DesktopMomentWorkBridge({
      receipts,
      authenticate: scopes.freeze,
      readRecord: readMomentWorkRecord,
      bind: ({ scope, postId, actionId, sessionId, turnSequence }) =>
        scopes.plain(scope.owner.workspaceId, async ({ api, options }) => {
          const binding = { origin: "desktop", executionRef: sessionId, turnSequence } as const;
          return parseTodayMomentsWorkAction(
            await api.bindTodayMomentWorkActionV1(postId, actionId, binding, options),
            postId,
            actionId,
          );
        }),
      upload: uploadMomentWorkFile,
      verifyFile: ({ owner }, { fileId }) =>
        scopes.plain(owner.workspaceId, async ({ api, options }) => {
          await api.getFileContentV1(fileId, options);
        }),
      report: ({ scope, postId, actionId }, result) =>
        scopes.plain(scope.owner.workspaceId, async ({ api, options }) =>
          parseTodayMomentsWorkAction(
            await api.submitTodayMomentWorkResultV1(postId, actionId, result, options),
            postId,
            actionId,
          ),
        ),
    }));
  }

  return {
    async createTodayMomentsWorkAction(workspaceId: string, postId: string, value: unknown) {
      const draft = parseTodayMomentsWorkActionDraft(value);
      return scopes.plain(workspaceId, async ({ api, options }) =>
        parseTodayMomentsWorkAction(await api.createTodayMomentWorkActionV1(postId, draft, options), postId),
      );
    },

    async listTodayMomentsWorkActions(workspaceId: string, postId: string, value: unknown) {
      const query = parseTodayMomentsCommentsQuery(value);
      return scopes.plain(workspaceId, async ({ api, options }) =>
        parseTodayMomentsWorkActions(await api.listTodayMomentWorkActionsV1(postId, query, options), postId),
      );
    },

    /** For the companion, once it has accepted the message that does the work. */
    async bindTodayMomentsWorkAction(
      workspaceId: string,
      postId: string,
      actionId: string,
      value: unknown,
    ): Promise<TodayMomentsWorkAction> {
      const { origin, executionRef, turnSequence } = parseTodayMomentsWorkActionBinding(value);
      if (origin !== "desktop") throw new Error(RECORD_INVALID);
      const scope = await scopes.freeze(workspaceId);
      const record = await readMomentWorkRecord?.(scope, postId, actionId);
      if (record?.sessionId !== executionRef || record.turnSequence !== turnSequence)
        throw new Error(RECORD_INVALID);
      return requireMomentWorkBridge().bind(workspaceId, postId, actionId);
    },

    syncTodayMomentWorkResult: async (
      workspaceId: string,
      postId: string,
      actionId: string,
    ): Promise<TodayMomentsWorkAction> => requireMomentWorkBridge().sync(workspaceId, postId, actionId),
  };
}
