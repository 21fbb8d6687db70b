import type { DocumentPreviews } from "../../main/documents/documentPreviews.ts";
import type { DesktopDocumentOfficeFrames } from "../../main/documents/officeFrames.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { serviceToken } from "../lifecycle/host.ts";
import type { DesktopDraftHtmlPreview } from "./draftHtmlPreview.ts";

const UNAVAILABLE = "IPC_CAPABILITY_UNAVAILABLE";

/** Registers its viewers in the work items' frames. */
export const documentPreviews = serviceToken<Lazy<DocumentPreviews>>(UNAVAILABLE);

/** One registry for each service that hands office previews to pages. The main window admits the frames of all. */
export const officeFrames = serviceToken<Record<"workItems" | "skills" | "feedback", Lazy<DesktopDocumentOfficeFrames>>>(UNAVAILABLE);

export const draftHtmlPreview = serviceToken<DesktopDraftHtmlPreview>(UNAVAILABLE);
