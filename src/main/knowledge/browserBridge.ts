/*
 * Carries out what a web page asks of this desktop: source captures, uploads to a knowledge
 * library and work on desensitization file jobs. A request names a workspace, a ticket and an
 * operation. The ticket is redeemed first, then the payload is read, and `run` hands it to the
 * operation's handler. Nothing is kept between requests.
 */
import type { KnowledgeUploadPrivacy } from "@corvane/client-sdk/knowledge/client.ts";
import { isBoolean, isRecord, isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { invokeDesensitizationOperation } from "../desensitization/gateway.ts";
import type { DesktopDesensitizationService } from "../desensitization/service.ts";
import type { DesktopKnowledgeCenterService } from "./service.ts";

type Knowledge = Pick<DesktopKnowledgeCenterService, "request" | "upload">;
type FileJobs = Pick<
  DesktopDesensitizationService,
  "fileJobs" | "confirmOriginalFile" | "cancelFileJob" | "acknowledgeFileJob"
>;
/**
 * The file job methods may be missing. Then the job list is empty, confirming is denied, and
 * ending a job does nothing but still answers ok.
 */
type Privacy = Pick<DesktopDesensitizationService, "status"> & Partial<FileJobs>;

/** 200 MiB and a little more in Base64. */
const MAX_BASE64_LENGTH = 280 * 1024 * 1024;
/**
 * Limits the paths that a page can pass to `knowledge.request`.
 * "sources/web-captures/ab-12/cancel" matches; "sources/web-captures/ab-12/delete" does not, nor
 * does "sources/local-redeem".
 */
const CAPTURE_RESOURCE =
  /^sources\/(?:web-captures(?:\/[\da-f-]+(?:\/(?:cancel|prepare|artifact))?)?|local-capture\/(?:status|install))$/;

const denied = () => new Error("sourceBridgeDenied");

function textIn(payload: ValueRecord, key: string): string {
  const value = payload[key];
  if (!isString(value)) throw denied();
  return value;
}

function decodeFile(bytes: unknown): Buffer {
  // The length is checked before decoding, so an oversized text never gets a buffer of its own.
  if (!isString(bytes) || bytes.length > MAX_BASE64_LENGTH) throw new Error("invalidInput");
  const content = Buffer.from(bytes, "base64");
  // Node's decoder skips what is not Base64 instead of failing, so the result is encoded again and
  // compared. "QQ==" passes, while "QQ" decodes to the same byte but comes back with padding and
  // is refused.
  if (content.toString("base64") !== bytes) throw new Error("invalidInput");
  return content;
}

/**
 * What the web application's pages may have this desktop do. Each request brings a ticket that the control plane
 * redeems only for the account that is signed in here, for the page's origin and for this operation.
 */
export function knowledgeBrowserBridge(knowledge: Knowledge, privacy: Privacy) {
  async function capture(workspaceId: string, { resource, body }: ValueRecord) {
    if (!isString(resource) || !CAPTURE_RESOURCE.test(resource)) throw denied();
    const answer = await knowledge.request(workspaceId, resource, body);
    // Binary answers go out as Base64 text, the form in which uploads come in; other answers pass
    // unchanged.
    return answer instanceof Uint8Array ? { bytes: answer.toBase64() } : answer;
  }

  async function upload(workspaceId: string, payload: ValueRecord) {
    const { filename, libraryId, maintenance, privacy: given } = payload;
    if (!isString(filename) || !isString(libraryId) || !isBoolean(maintenance))
      throw new Error("invalidInput");
    const bytes = decodeFile(payload["bytes"]);
    return invokeDesensitizationOperation(
      "knowledgeCenter:upload",
      () =>
        // The upload checks the record's fields.
        knowledge.upload(
          workspaceId,
          libraryId,
          maintenance,
          filename,
          bytes,
          given as KnowledgeUploadPrivacy | undefined,
        ),
      given,
    );
  }

  async function confirmOriginal(workspaceId: string, payload: ValueRecord) {
    const [jobId, token, { confirmed }] = [textIn(payload, "jobId"), textIn(payload, "token"), payload];
    // False is a valid answer and is passed on; a value that is not a boolean is refused.
    if (!isBoolean(confirmed) || !privacy.confirmOriginalFile) throw denied();
    await privacy.confirmOriginalFile(workspaceId, jobId, token, confirmed);
    return { ok: true };
  }

  async function endJob(
    action: "cancelFileJob" | "acknowledgeFileJob",
    workspaceId: string,
    payload: ValueRecord,
  ) {
    await privacy[action]?.(workspaceId, textIn(payload, "jobId"));
    return { ok: true };
  }

  async function run(workspaceId: string, operation: string, payload: ValueRecord): Promise<unknown> {
    switch (operation) {
      case "capture":
        return capture(workspaceId, payload);
      case "status":
        return privacy.status(workspaceId);
      case "jobs": {
        const jobs = (await privacy.fileJobs?.(workspaceId)) ?? [];
        // Set after the spread, so it overrides whatever the job itself says about its results.
        return jobs.map((job) => ({ ...job, resultsAvailable: false }));
      }
      case "confirmOriginal":
        return confirmOriginal(workspaceId, payload);
      case "cancelJob":
        return endJob("cancelFileJob", workspaceId, payload);
      case "acknowledgeJob":
        return endJob("acknowledgeFileJob", workspaceId, payload);
      case "upload":
        return upload(workspaceId, payload);
      default:
        // A redeemed ticket is not enough: an operation without a case here is still refused.
        throw denied();
    }
  }

  /** `readPayload` is called only once the ticket has been redeemed, for a payload that is still to arrive. */
  return async (
    input: unknown,
    origin: string,
    readPayload = async (): Promise<unknown> => (isRecord(input) ? input["payload"] : undefined),
  ): Promise<unknown> => {
    // Input that is not a record becomes an empty one, so it fails the next check as denied and
    // not with a type error.
    const { workspaceId, ticket, operation } = isRecord(input) ? input : {};
    if (!isString(workspaceId) || !isString(ticket) || !isString(operation)) throw denied();
    try {
      // The operation redeemed here is the very value dispatched below. A failure ends the request
      // before the payload is read.
      await knowledge.request(workspaceId, "sources/local-redeem", { ticket, origin, operation });
    } catch (failure) {
      // For a capture, a failed redemption looks the same to the page as a refused resource; other
      // operations keep their own error.
      throw operation === "capture" ? denied() : failure;
    }
    const payload = await readPayload();
    // A payload that is not a record counts as empty; handlers that need fields then refuse it,
    // while "status" and "jobs" need none.
    return run(workspaceId, operation, isRecord(payload) ? payload : {});
  };
}
