/*
 * Carries feedback between the desktop and the control plane. A request first has its ids and
 * input checked, then gets a tenant and bearer for the workspace, and only then goes to the
 * client; answers that are returned are parsed against the response schemas. Submitting and
 * commenting share one path that uploads the files first and removes them on failure. Reading an
 * attachment goes through the item it belongs to, whose record the downloaded bytes must match.
 * The service keeps nothing between calls except its options.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import {
  FEEDBACK_IMAGE_TYPES,
  FEEDBACK_PAGE_SIZES,
  MAX_FEEDBACK_TEXT_LENGTH,
  type ProductFeedbackAttachment,
  type ProductFeedbackAttachmentContent,
  type ProductFeedbackContext,
  type ProductFeedbackFile,
  type ProductFeedbackHistoryPage,
  type ProductFeedbackInput,
  type ProductFeedbackItem,
  type ProductFeedbackReceipt,
} from "@corvane/client-sdk/feedback/feedback.ts";
import { resolvePreviewContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { uuid } from "@corvane/client-sdk/validation/schemas.ts";
import { desensitizationRequiresOriginals, prepareDesensitizationFiles } from "../desensitization/gateway.ts";
import { chatFileSteps, uploadFile } from "../files/upload.ts";
import type { DesktopAuthService } from "../identity/auth/authService.ts";
import { ATTACHMENT_INVALID, validateFeedbackAttachments, validateInput } from "./input.ts";
import { contextSchema, historySchema, itemSchema, receiptSchema, uploadSchema } from "./responses.ts";

const HISTORY_INVALID = "DESKTOP_FEEDBACK_HISTORY_INVALID";
const CONSENT_POLICY_VERSION = "2026-07";
const UPLOAD_CODES = {
  uriInvalid: "DESKTOP_FEEDBACK_ATTACHMENT_UPLOAD_URI_INVALID",
  uploadFailed: "DESKTOP_FEEDBACK_ATTACHMENT_UPLOAD_FAILED",
};

type Scope = Readonly<Record<"tenantId" | "workspaceId" | "bearer", string>>;

/** Resolves and verifies a stored file's office viewer, and from then on allows its frame. */
export interface FeedbackOfficePreview {
  open(scope: Scope, fileId: string): Promise<ProductFeedbackAttachmentContent["preview"]>;
  allows(url: string): boolean;
}

export interface FeedbackServiceOptions {
  readonly client: ControlPlaneClient;
  readonly identity: Pick<DesktopAuthService, "authorizeWorkspace">;
  readonly baseUrl: string;
  readonly fetchImpl: typeof fetch;
  /**
   * Without it attachments come without a preview and no frame address is allowed.
   */
  readonly officePreview?: FeedbackOfficePreview | undefined;
}

/**
 * Runs before authorisation, so a malformed id costs no request. A feedback id that is left out is
 * not checked, but one that is passed must be a UUID.
 */
function checkIds(workspaceId: string, feedbackId?: string): void {
  parse(uuid, workspaceId, "DESKTOP_FEEDBACK_WORKSPACE_INVALID");
  if (feedbackId !== undefined) parse(uuid, feedbackId, HISTORY_INVALID);
}

const parseHistoryItem = (value: unknown): ProductFeedbackItem => parse(itemSchema, value, HISTORY_INVALID);

/** Sends the user's product feedback, and follows it up. */
export class DesktopFeedbackService {
  readonly #options: FeedbackServiceOptions;
  readonly #client: ControlPlaneClient;

  constructor(options: FeedbackServiceOptions) {
    this.#options = options;
    this.#client = options.client;
  }

  /**
   * The request id lets the plane recognise a submission that is sent again after a lost answer. A
   * caller that retries must pass the same one, as the files are uploaded anew and get new ids
   * each time.
   */
  async submit(
    workspaceId: string,
    input: ProductFeedbackInput,
    requestId?: string,
  ): Promise<ProductFeedbackReceipt> {
    checkIds(workspaceId);
    const { attachments, ...fields } = validateInput(input);
    const scope = await this.#authorize(workspaceId);
    return this.#withUploads(scope, attachments, async (attachmentIds) => {
      const consent = {
        policyVersion: CONSENT_POLICY_VERSION,
        allowed: true,
        updatedAt: new Date().toISOString(),
      } as const;
      const body = { ...fields, attachmentIds, consent, requestId };
      const receipt = await this.#client.submitProductFeedbackV1(
        scope.tenantId,
        workspaceId,
        body,
        scope.bearer,
      );
      // Parsing happens inside the callback, so an unreadable receipt counts as a failed send and
      // the uploads are cleaned up for it too.
      return parse(receiptSchema, receipt, "DESKTOP_FEEDBACK_RESPONSE_INVALID");
    });
  }

  async context(workspaceId: string): Promise<ProductFeedbackContext> {
    checkIds(workspaceId);
    const { tenantId, bearer } = await this.#authorize(workspaceId);
    const names = await this.#client.getProductFeedbackContextV1(tenantId, workspaceId, bearer);
    return parse(contextSchema, names, "DESKTOP_FEEDBACK_CONTEXT_INVALID");
  }

  async history(workspaceId: string, page: number, pageSize: number): Promise<ProductFeedbackHistoryPage> {
    checkIds(workspaceId);
    // Pages count from 1. The integer test also turns away NaN and fractions, and the page size
    // must be one of the offered ones, not just below a limit.
    if (!Number.isSafeInteger(page) || page < 1 || !FEEDBACK_PAGE_SIZES.includes(pageSize)) {
      throw new Error("DESKTOP_FEEDBACK_PAGE_INVALID");
    }
    const { tenantId, bearer } = await this.#authorize(workspaceId);
    const found = await this.#client.listMyProductFeedbackV1(tenantId, workspaceId, page, pageSize, bearer);
    return parse(historySchema(pageSize), found, HISTORY_INVALID);
  }

  async detail(workspaceId: string, feedbackId: string): Promise<ProductFeedbackItem> {
    checkIds(workspaceId, feedbackId);
    const { tenantId, bearer } = await this.#authorize(workspaceId);
    return parseHistoryItem(
      await this.#client.getMyProductFeedbackV1(tenantId, workspaceId, feedbackId, bearer),
    );
  }

  async markReplyRead(workspaceId: string, feedbackId: string): Promise<void> {
    checkIds(workspaceId, feedbackId);
    const { tenantId, bearer } = await this.#authorize(workspaceId);
    await this.#client.markProductFeedbackReplyReadV1(tenantId, workspaceId, feedbackId, bearer);
  }

  async close(workspaceId: string, feedbackId: string): Promise<ProductFeedbackItem> {
    checkIds(workspaceId, feedbackId);
    const { tenantId, bearer } = await this.#authorize(workspaceId);
    return parseHistoryItem(
      await this.#client.closeProductFeedbackV1(tenantId, workspaceId, feedbackId, bearer),
    );
  }

  async comment(
    workspaceId: string,
    feedbackId: string,
    text: string,
    attachments: readonly ProductFeedbackFile[],
    requestId?: string,
  ): Promise<ProductFeedbackItem> {
    checkIds(workspaceId, feedbackId);
    const content = trimText(text);
    const files = validateFeedbackAttachments(attachments);
    // Text or a file is enough, but not neither: "  " trims to nothing and passes only with an
    // attachment. The length is measured after trimming, so surrounding blanks don't count towards
    // the limit.
    if ((content === "" && files.length === 0) || content.length > MAX_FEEDBACK_TEXT_LENGTH) {
      throw new Error("DESKTOP_FEEDBACK_COMMENT_INVALID");
    }
    const scope = await this.#authorize(workspaceId);
    return this.#withUploads(scope, files, async (attachmentIds) =>
      parseHistoryItem(
        await this.#client.commentProductFeedbackV1(
          scope.tenantId,
          workspaceId,
          feedbackId,
          { content, attachmentIds, requestId },
          scope.bearer,
        ),
      ),
    );
  }

  async attachment(
    workspaceId: string,
    feedbackId: string,
    fileId: string,
  ): Promise<ProductFeedbackAttachmentContent> {
    checkIds(workspaceId, feedbackId);
    parse(uuid, fileId, ATTACHMENT_INVALID);
    const scope = await this.#authorize(workspaceId);
    // The file is looked up in the item and its comments instead of being fetched by its id alone,
    // which ties it to this feedback. The record found also supplies the length and type that the
    // download is checked against.
    const item = await this.detail(workspaceId, feedbackId);
    const file = [item, ...item.comments]
      .flatMap(({ attachments }) => attachments)
      .find(({ id }) => id === fileId);
    if (!file) throw new Error("DESKTOP_FEEDBACK_ATTACHMENT_NOT_FOUND");
    const { fileName, mediaType } = file;
    const bytes = await this.#download(scope, file);
    // A preview is an extra for Markdown files. If opening it fails, the error is dropped and the
    // bytes are returned without a preview property.
    const preview =
      mediaType === "text/markdown"
        ? await this.#options.officePreview?.open(scope, fileId).catch(() => undefined)
        : undefined;
    return { fileName, mediaType, bytes, ...(preview && { preview }) };
  }

  isOfficeFrameUrl(url: string): boolean {
    return this.#options.officePreview?.allows(url) ?? false;
  }

  async #authorize(workspaceId: string): Promise<Scope> {
    const { tenantId, bearer } = await this.#options.identity.authorizeWorkspace(workspaceId);
    return { tenantId, workspaceId, bearer };
  }

  /** Redacts and uploads the files for `send`, and deletes them again if anything fails. */
  async #withUploads<Result>(
    scope: Scope,
    files: readonly ProductFeedbackFile[],
    send: (attachmentIds: string[]) => Promise<Result>,
  ): Promise<Result> {
    const { tenantId, workspaceId, bearer } = scope;
    // This is also true for an empty list, so text without files skips the question below. That
    // question matters only when some file is not an image.
    const isRedactable = files.every(({ mediaType }) => FEEDBACK_IMAGE_TYPES.includes(mediaType));
    if (!isRedactable && (await desensitizationRequiresOriginals(workspaceId))) {
      throw new Error("DESENSITIZATION_FEEDBACK_FORMAT_UNSUPPORTED");
    }
    // Preparation returns the files that are really sent, so they have to pass the same checks as
    // the ones that came in. Nothing has been uploaded yet, which is why this can fail outside the
    // try block.
    const prepared = validateFeedbackAttachments(await prepareDesensitizationFiles(workspaceId, files));
    const transport = { ...this.#options, codes: UPLOAD_CODES };
    const uploads: { readonly id: string; readonly version: number }[] = [];
    try {
      // One file at a time, so no other upload is still running when one fails and the list holds
      // every file to delete. If the third of four fails, the first two are deleted and the fourth
      // is never started.
      for (const file of prepared) {
        const committed = await uploadFile(transport, file, chatFileSteps(this.#client, scope));
        uploads.push(parse(uploadSchema, committed, "DESKTOP_FEEDBACK_ATTACHMENT_RESPONSE_INVALID"));
      }
      // The await is needed: returning the bare promise would leave the try block before a
      // rejection, and the uploads would stay behind.
      return await send(uploads.map(({ id }) => id));
    } catch (failure) {
      // Waits for all deletions and ignores their failures, so that the caller gets the original
      // error and not one from the cleanup.
      await Promise.allSettled(
        uploads.map(({ id, version }) =>
          this.#client.deleteFileV1(tenantId, workspaceId, id, version, bearer),
        ),
      );
      throw failure;
    }
  }

  async #download(
    { tenantId, workspaceId, bearer }: Scope,
    file: ProductFeedbackAttachment,
  ): Promise<Uint8Array> {
    const { baseUrl, fetchImpl } = this.#options;
    const { contentUri } = await this.#client.getFileContentV1(tenantId, workspaceId, file.id, bearer);
    // URL.parse returns null where the URL constructor would throw, so an address that can't be
    // resolved ends in the same error as one that carries a user name or password.
    const url = URL.parse(resolvePreviewContentUrl(baseUrl, contentUri) ?? "");
    if (!url || url.username || url.password)
      throw new Error("DESKTOP_FEEDBACK_ATTACHMENT_DOWNLOAD_URI_INVALID");

    // The address was checked above, and following a redirect would lead away from it. No bearer
    // is sent along.
    const response = await fetchImpl(url.href, { cache: "no-store", redirect: "error" });
    // A missing header gives NaN and is let through, as the real length is compared after reading.
    // A declared length that differs from the record saves reading the body at all.
    const declaredLength = Number.parseInt(response.headers.get("content-length") ?? "", 10);
    if (!response.ok || (!Number.isNaN(declaredLength) && declaredLength !== file.length)) {
      // An unread body would hold the connection.
      void response.body?.cancel().catch(() => undefined);
      throw new Error(response.ok ? ATTACHMENT_INVALID : "DESKTOP_FEEDBACK_ATTACHMENT_LOAD_FAILED");
    }
    const bytes = await response.bytes();
    // "Image/PNG; charset=x" becomes "image/png". Without the header the value is undefined, which
    // matches no record.
    const mediaType = response.headers.get("content-type")?.split(";", 1)[0]?.trim().toLowerCase();
    if (bytes.length !== file.length || mediaType !== file.mediaType) throw new Error(ATTACHMENT_INVALID);
    return bytes;
  }
}
