import path from "node:path";
import { convertLocalOfficeDocumentToPdf, isPdf } from "@corvane/office/convertToPdf.ts";
import type { Place } from "../files/places.ts";
import { callBroker, canPrint } from "./brokers.ts";
import { extensionOf, officeDocument } from "./documentJobs.ts";

export interface OfficePdf {
  readonly pdf: Uint8Array;
  /** No office program made it, so it may differ a little from what its author sees. */
  readonly isDrawn: boolean;
}

async function printInstalled(bytes: Uint8Array, place: Place): Promise<Uint8Array | undefined> {
  const pdf = await convertLocalOfficeDocumentToPdf(officeDocument(bytes, place));
  if (pdf || process.platform !== "win32") return pdf;
  const [{ convertWithCom }, runtime] = await Promise.all([
    import("@corvane/office/convertWithCom.ts"),
    import("../../documentRuntime/runtime.ts"),
  ]);
  // A file with macros opens only under its own name.
  return convertWithCom(runtime, bytes, path.extname(place.path).toLowerCase()).catch(() => undefined);
}

/** An office file as it looks: by an installed office program, else a Word file as the desktop draws it. */
export async function officePdf(
  bytes: Buffer<ArrayBuffer>,
  place: Place,
  signal: AbortSignal,
): Promise<OfficePdf | undefined> {
  const pdf = await printInstalled(bytes, place);
  if (pdf) return { pdf, isDrawn: false };
  signal.throwIfAborted();
  // One with a password is no archive.
  const isDrawable = extensionOf(place) === ".docx" && bytes.subarray(0, 2).toString() === "PK";
  if (!isDrawable || !canPrint()) return undefined;
  const response = await callBroker("PRINT", bytes, signal);
  const drawn = response.ok ? await response.bytes() : undefined;
  return drawn && isPdf(drawn) ? { pdf: drawn, isDrawn: true } : undefined;
}
