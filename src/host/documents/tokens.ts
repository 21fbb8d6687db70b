import type { DocumentPreviews } from "../../main/documents/documentPreviews.ts";
import type { DesktopDocumentOfficeFrames } from "../../main/documents/officeFrames.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { serviceToken } from "../lifecycle/host.ts";
import type { DesktopDraftHtmlPreview } from "./draftHtmlPreview.ts";

const UNAVAILABLE = "IPC_CAPABILITY_UNAVAILABLE";

/** Registers its viewers in `attachmentFrames`. */
export const documentPreviews = serviceToken<Lazy<DocumentPreviews>>(UNAVAILABLE);

/** The viewers and editors that have been issued for work items and the workbench. */
export const attachmentFrames = serviceToken<Lazy<DesktopDocumentOfficeFrames>>(UNAVAILABLE);

export const draftHtmlPreview = serviceToken<DesktopDraftHtmlPreview>(UNAVAILABLE);
