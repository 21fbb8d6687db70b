import * as z from "zod/mini";
import { decodeText } from "../text/encoding.ts";
import { tryParse } from "../validation/parse.ts";
import { readResponseLimited } from "./readResponse.ts";
import { isRecord } from "../validation/values.ts";

const PREVIEW_KINDS = [
  "TEXT",
  "IMAGE",
  "PDF",
  "AUDIO",
  "VIDEO",
  "HTML_SANDBOX",
  "OFFICE",
  "SPREADSHEET",
  "DOWNLOAD",
] as const;
const MAX_PREVIEW_BYTES = 32 * 1024 * 1024;
const PREVIEW_TIMEOUT_MS = 30_000;

const grantSchema = z.lazy(() =>
  z.object({
    kind: z.enum(PREVIEW_KINDS),
    mediaType: z.string(),
    contentUri: z.optional(z.string()),
    viewerUri: z.optional(z.string()),
  }),
);

export type FilePreviewGrant = z.infer<typeof grantSchema>;

/** What the control plane responds to a request for a preview. */
export type FilePreviewResponse =
  | { readonly status: "PENDING" | "UNAVAILABLE" }
  | ({ readonly status: "READY" } & FilePreviewGrant);

export function parseFilePreviewGrant(
  response: unknown,
): { status: "pending" | "unavailable" } | { status: "ready"; grant: FilePreviewGrant } {
  const status = isRecord(response) ? response["status"] : undefined;
  const grant = status === "READY" ? tryParse(grantSchema, response) : undefined;
  return grant ? { status: "ready", grant } : { status: status === "PENDING" ? "pending" : "unavailable" };
}

export interface DocumentPreview {
  readonly kind: FilePreviewGrant["kind"];
  readonly mediaType: string;
  /** The text, the viewer's URL for an office document, or else the bytes. */
  readonly content: string | Uint8Array;
}

export const isOfficePreview = ({ kind }: Pick<DocumentPreview, "kind">): boolean =>
  kind === "OFFICE" || kind === "SPREADSHEET";

/** Fetches what a grant allows, and only from the control plane. */
export async function readDocumentPreview(
  baseUrl: string,
  { kind, mediaType, contentUri, viewerUri }: FilePreviewGrant,
  fetchImpl: typeof fetch,
): Promise<DocumentPreview> {
  if (isOfficePreview({ kind }))
    return { kind, mediaType, content: (viewerUri && URL.parse(viewerUri, baseUrl)?.href) ?? "" };
  const url = contentUri === undefined ? null : URL.parse(contentUri, baseUrl);
  if (url?.origin !== new URL(baseUrl).origin) throw new Error("FILE_PREVIEW_URI_INVALID");
  const response = await fetchImpl(url, {
    redirect: "error",
    signal: AbortSignal.timeout(PREVIEW_TIMEOUT_MS),
  });
  if (!response.ok) throw new Error("FILE_PREVIEW_UNAVAILABLE");
  const bytes = await readResponseLimited(response, MAX_PREVIEW_BYTES, "FILE_PREVIEW_TOO_LARGE");
  return { kind, mediaType, content: kind === "TEXT" ? decodeText(bytes) : bytes };
}
