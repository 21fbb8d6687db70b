/*
 * Turns resource names, agents' questions and uploads into calls to the knowledge API. A request,
 * question or upload first takes an access for its workspace, then goes out through one shared
 * sender. Requests are sorted by path into local capture, feedback form, attachment or plain JSON,
 * and preview configurations get further treatment on the way back. For answers tied to the
 * signed-in account, the access is verified once the answer is here and before it is returned.
 * Configurations that pass through are remembered by the frame helper, which later decides which
 * frame addresses are allowed.
 */
import { hash } from "node:crypto";
import { IDEMPOTENCY_HEADER } from "@corvane/client-sdk/controlPlane/operation.ts";
import { createRetryKeys } from "@corvane/client-sdk/controlPlane/retryKeys.ts";
import { attachmentResponseName } from "@corvane/client-sdk/files/attachmentResponses.ts";
import type { KnowledgeUploadPrivacy } from "@corvane/client-sdk/knowledge/client.ts";
import { knowledgeFeedbackFormData } from "@corvane/client-sdk/knowledge/feedbackForm.ts";
import { createKnowledgeQueries } from "@corvane/client-sdk/knowledge/queries.ts";
import { knowledgeCenterResource } from "@corvane/client-sdk/knowledge/resources.ts";
import { createKnowledgeAiAdapter } from "@corvane/client-sdk/knowledge/tools.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { DesktopDocumentOfficeFrames } from "../documents/officeFrames.ts";
import type { ScopeIdentity } from "../identity/workspaceScope.ts";
import type { KnowledgeCapture } from "./capture/jobs.ts";
import {
  createKnowledgeHttp,
  JSON_HEADERS,
  knowledgeResponse,
  withTimeout,
  type KnowledgeRequest,
  type SendKnowledge,
} from "./http.ts";
import { KnowledgeMedia } from "./media.ts";
import { accessDenied, knowledgeAccess, type KnowledgeAccess } from "./scope.ts";
import { uploadKnowledgeFile, uploadKnowledgeMedia } from "./uploads.ts";

/**
 * Compared with the UTF-8 length of the serialized JSON, so 1,048,576 bytes still pass and one
 * more is refused. Feedback forms and uploads don't go through this limit.
 */
const MAX_BODY_BYTES = 1024 * 1024;

const isCaptureResource = (path: string) =>
  path.startsWith("sources/web-captures") || /^sources\/local-capture\/(?:status|install)$/.test(path);

/** Answers that another account must not see even when it signs in while they are on their way. */
const belongsToLogin = (path: string) =>
  /^(?:work-items|assistant-sync-results)\/|\/reports\/[^/]+\/images\/[^/]+$/.test(path);

/**
 * The query is cut off for the first two tests, so "x/config?page=2" counts as a configuration as
 * well.
 */
const isPreviewConfiguration = (path: string) => {
  const [resource = ""] = path.split("?", 1);
  return (
    resource.endsWith("/config") ||
    resource === "sources/preview-config" ||
    path === "admin/office-settings/preview"
  );
};

/**
 * A tuple, so that invoke and invokeOpenly can pass their arguments on to #ask unchanged. The
 * order is therefore part of the contract.
 */
export type KnowledgeQuestion = [
  workspaceId: string,
  actorId: string,
  name: string,
  input: object,
  locale?: Locale,
  workerId?: string,
  signal?: AbortSignal,
];

/** The host's single door to the knowledge centre. Pages name resources; the token stays here. */
export class DesktopKnowledgeCenterService {
  readonly authorize: (workspaceId: string) => Promise<KnowledgeAccess>;
  readonly #send: SendKnowledge;
  readonly #capture: KnowledgeCapture | undefined;
  readonly #frames: DesktopDocumentOfficeFrames;
  readonly #media: KnowledgeMedia;
  readonly #sendOnce = createRetryKeys();

  constructor(
    apiUrl: string,
    identity: ScopeIdentity,
    now: () => number = Date.now,
    capture?: KnowledgeCapture,
    fetchImpl: typeof fetch = (...request) => globalThis.fetch(...request),
  ) {
    this.authorize = knowledgeAccess(identity);
    this.#send = createKnowledgeHttp(apiUrl, fetchImpl);
    this.#capture = capture;
    this.#frames = new DesktopDocumentOfficeFrames(now);
    this.#media = new KnowledgeMedia(fetchImpl, now);
  }

  close(): void {
    this.#capture?.close();
  }

  isOfficeFrameUrl(url: string): boolean {
    return this.#frames.allows(url);
  }

  streamImage(request: Request): Promise<Response> {
    return this.#media.stream(request);
  }

  /**
   * The order of the branches matters: capture resources never reach the server from here
   * directly, and forms must be sent before the body is taken for JSON.
   */
  async request(workspaceId: string, resource: string, body?: unknown): Promise<unknown> {
    const path = knowledgeCenterResource(resource);
    const access = await this.authorize(workspaceId);
    if (isCaptureResource(path)) {
      if (!this.#capture) throw new Error("sourceComponentUnavailable");
      // The jobs get two callbacks instead of a lasting access. A further request comes back
      // through this method and is authorised anew, so a long job doesn't go on with the scope it
      // started with.
      return this.#capture.request(
        path,
        body,
        access,
        (next, content) => this.request(workspaceId, next, content),
        () => this.authorize(workspaceId),
      );
    }

    const form = knowledgeFeedbackFormData(path, body);
    if (form) {
      // No JSON headers here, since the content type of a form has to carry the boundary that
      // fetch chooses for it.
      const answer = await knowledgeResponse(await this.#send(access, { path, body: form }));
      await access.verify();
      return answer;
    }

    const content = body === undefined ? undefined : JSON.stringify(body);
    // Counted in bytes, not characters: "é" has length 1 but takes two bytes.
    if (content !== undefined && Buffer.byteLength(content) > MAX_BODY_BYTES) throw new Error("invalidInput");
    if (/\/attachment(?:\?|$)/.test(path)) {
      const response = await this.#send(access, { path, body: content, headers: JSON_HEADERS });
      // A refusal carries an error and no file, so it is read like other answers.
      if (!response.ok) return knowledgeResponse(response);
      const bytes = new Uint8Array(await response.arrayBuffer());
      // Verified only after the whole body has been read, because the account can change during a
      // long download.
      await access.verify();
      return {
        bytes,
        filename: attachmentResponseName(response.headers.get("Content-Disposition"), undefined),
      };
    }
    const send = async (headers: KnowledgeRequest["headers"]) =>
      knowledgeResponse(await this.#send(access, { path, body: content, headers }));
    // A request without a body goes out without a key. Otherwise the workspace, the path and a
    // hash of the content identify the operation, so different content is a different operation.
    // The JSON array keeps the three parts apart, whatever characters they contain.
    const answer =
      content === undefined
        ? await send(JSON_HEADERS)
        : await this.#sendOnce(JSON.stringify([workspaceId, path, hash("sha256", content)]), (key) =>
            send({ ...JSON_HEADERS, [IDEMPOTENCY_HEADER]: key }),
          );
    if (belongsToLogin(path)) await access.verify();
    if (!isPreviewConfiguration(path)) return answer;
    // The frames take note of the answer as the server gave it, before the media helper derives
    // the one that the page receives.
    this.#frames.rememberConfiguration(answer);
    return this.#media.imageConfiguration(answer, access);
  }

  /** Answers an agent in a member's conversation; with a worker, only from what that worker may see as well. */
  invoke(...question: KnowledgeQuestion): Promise<unknown> {
    return this.#ask("query", ...question);
  }

  /** The same where others read the answer: only from what is published for the whole workspace. */
  invokeOpenly(...question: KnowledgeQuestion): Promise<unknown> {
    return this.#ask("open-query", ...question);
  }

  async #ask(
    resource: "query" | "open-query",
    ...[workspaceId, actorId, name, input, locale, workerId, signal]: KnowledgeQuestion
  ): Promise<unknown> {
    const access = await this.authorize(workspaceId);
    // The question names the member it is asked for. If someone else is signed in by now, nothing
    // is sent.
    if (access.actorId !== actorId) throw accessDenied();
    const worker = workerId === undefined ? "" : `?workerId=${encodeURIComponent(workerId)}`;
    // One invocation may run several operations. They share this access, and the resource and
    // worker in the path limit what they can read.
    const queries = createKnowledgeQueries(async (operation, query, querySignal) =>
      knowledgeResponse(
        await this.#send(access, {
          path: `${resource}/${operation}${worker}`,
          body: JSON.stringify(query),
          headers: JSON_HEADERS,
          signal: withTimeout(querySignal),
        }),
      ),
    );
    const result = await createKnowledgeAiAdapter(queries, locale).invoke(name, input, signal);
    // Checked once after the adapter is done, so a result gathered for an earlier login is
    // dropped.
    await access.verify();
    return result;
  }

  upload(
    workspaceId: string,
    libraryId: string,
    maintenance: boolean,
    filename: string,
    bytes: Uint8Array,
    privacy?: KnowledgeUploadPrivacy,
  ): Promise<unknown> {
    return uploadKnowledgeFile(this.#uploads, workspaceId, libraryId, maintenance, filename, bytes, privacy);
  }

  uploadNativeMedia(
    workspaceId: string,
    libraryId: string,
    maintenance: boolean,
    filename: string,
    sourcePath: string,
    privacy?: KnowledgeUploadPrivacy,
  ): Promise<unknown> {
    return uploadKnowledgeMedia(
      this.#uploads,
      workspaceId,
      libraryId,
      maintenance,
      filename,
      sourcePath,
      privacy,
    );
  }

  /**
   * Uploads use the same authorisation and sender as requests, but take the access themselves, as
   * some need it more than once.
   */
  get #uploads() {
    return { authorize: this.authorize, send: this.#send };
  }
}
