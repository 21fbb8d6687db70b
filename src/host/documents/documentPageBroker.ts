import { startBroker, type BrokerJob } from "./broker.ts";
import { documentPageErrorCode } from "./documentPageErrors.ts";
import type { TaskDocumentPreviewPort } from "./renderDocumentPages.ts";

const MAX_REQUEST_BYTES = 36 * 1024 * 1024;
const MAX_CODE_LENGTH = 120;

/** Lets agents look at the pages of office files, without ever holding the user's credentials. */
export function startDocumentPageBroker(port: TaskDocumentPreviewPort, environment = process.env) {
  async function serve({ response, signal, readBody }: BrokerJob): Promise<void> {
    const respond = (status: number, type: string, body: string) =>
      void response.writeHead(status, { "Content-Type": type, "Cache-Control": "no-store" }).end(body);
    try {
      const body = await readBody(MAX_REQUEST_BYTES);
      if (!body) throw new Error("DOCUMENT_PAGE_REQUEST_TOO_LARGE");
      const input: unknown = JSON.parse(body.toString());
      const { renderDocumentPages } = await import("./renderDocumentPages.ts");
      respond(200, "application/json", JSON.stringify(await renderDocumentPages(port, input, signal)));
    } catch (failure) {
      respond(
        signal.aborted ? 504 : 422,
        "text/plain; charset=utf-8",
        documentPageErrorCode(failure).slice(0, MAX_CODE_LENGTH),
      );
    }
  }
  return startBroker({ name: "DOCUMENT_PAGE", path: "/render-office", environment, serve });
}
