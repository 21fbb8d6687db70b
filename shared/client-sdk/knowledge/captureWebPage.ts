import { wait } from "../async/retry.ts";
import {
  captureResources,
  type CaptureJobStatus,
  type CaptureStart,
  type PreparedCaptureName,
  type WebCaptureSummary,
} from "./capture.ts";
import type { KnowledgeCenterClient, KnowledgeUploadPrivacy } from "./client.ts";
import type { KnowledgeSourceRecord } from "./records.ts";

const POLL_MS = 400;
const DOCX = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";

export interface CapturedWebPage {
  /** Becomes a document with `api.importKnowledgeSources`, like any uploaded file. */
  readonly source: KnowledgeSourceRecord;
  readonly summary: WebCaptureSummary;
}

export interface WebPageCapture extends CaptureStart {
  readonly privacy: Omit<KnowledgeUploadPrivacy, "source" | "sourceToken">;
  readonly onStatus?: (status: CaptureJobStatus) => void;
  /** Ends the capture on this computer as well. */
  readonly signal?: AbortSignal;
}

/**
 * Turns a public web page into a Word document and uploads it for a library. Its failures have codes as their
 * messages, whose texts are "knowledgeCenter." and the code.
 */
export async function captureWebPage(
  client: Pick<KnowledgeCenterClient, "request" | "upload">,
  { privacy, onStatus, signal, ...start }: WebPageCapture,
): Promise<CapturedWebPage> {
  signal?.throwIfAborted();
  let status = await client.request<CaptureJobStatus>(captureResources.start, start, signal);
  try {
    for (; status.state === "RUNNING"; status = await client.request(captureResources.job(status.id))) {
      onStatus?.(status);
      await wait(POLL_MS, signal);
    }
    onStatus?.(status);
    if (!status.result) throw new Error(status.errorCode ?? "sourceCancelled");
    const { filename, sourceToken } = await client.request<PreparedCaptureName>(
      captureResources.prepare(status.id),
    );
    const bytes = await client.request<Uint8Array<ArrayBuffer>>(captureResources.artifact(status.id));
    signal?.throwIfAborted();
    const file = new File([bytes], filename, { type: DOCX });
    const source = await client.upload(file, start.libraryId, start.maintenance, signal, {
      ...privacy,
      sourceToken,
    });
    return { source, summary: status.result };
  } finally {
    // Frees the document's memory; a job that is over by now is fine.
    void client.request(captureResources.cancel(status.id), {}).catch(() => undefined);
  }
}
