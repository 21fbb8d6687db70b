import { DOCUMENT_PREVIEW_MEDIA_TYPES } from "@corvane/client-sdk/files/documentPreview.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import * as z from "zod/mini";
import type { LegacyConversionRequest } from "../../main/personalWiki/legacyOfficeConverter.ts";
import { startBroker, unlessAborted, type BrokerJob } from "./broker.ts";

const MAX_REQUEST_BYTES = 28 * 1024 * 1024;

const requestSchema = z.lazy(() =>
  z.object({
    workspaceId: z.string(),
    extension: z.enum(["doc", "xls", "ppt"]),
    contentBase64: z.string(),
  }),
);

type ConvertOffice = (workspaceId: string, request: LegacyConversionRequest) => Promise<Uint8Array>;

/** Has the workspace's server turn an agent's older office file into one that can be read here. */
export function startDocumentConvertBroker(convert: ConvertOffice, environment = process.env) {
  async function serve({ response, signal, readBody }: BrokerJob): Promise<void> {
    try {
      const body = await readBody(MAX_REQUEST_BYTES);
      if (!body) return void response.writeHead(413).end();
      const { workspaceId, extension, contentBase64 } = parse(
        requestSchema,
        JSON.parse(body.toString()),
        "DOCUMENT_CONVERT_REQUEST_INVALID",
      );
      const [sourceMediaType = "", targetMediaType = ""] = [extension, `${extension}x`].map((each) =>
        DOCUMENT_PREVIEW_MEDIA_TYPES.get(each),
      );
      const source = Buffer.from(contentBase64, "base64");
      const converted = await unlessAborted(
        convert(workspaceId, { source, sourceMediaType, targetMediaType }),
        signal,
      );
      response
        .writeHead(200, { "Content-Type": targetMediaType, "Cache-Control": "no-store" })
        .end(converted);
    } catch {
      response.writeHead(signal.aborted ? 504 : 422).end();
    }
  }
  return startBroker({ name: "DOCUMENT_CONVERT", path: "/convert-office", environment, serve });
}
