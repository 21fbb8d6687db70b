/*
 * Makes files out of meetings and hands them over in three ways: as base64 or text within an
 * answer, as a preview, or as raw bytes behind a signed URL. All three go through filesOf, which
 * builds the blocks and has them written anew for each call; nothing is kept here. A preview of a
 * Word file goes to the office preview service, while the other kinds only get a URL, whose file
 * is made when sendDocument is asked for it.
 */
import { hash } from "node:crypto";
import type { FilePreviewResponse } from "@corvane/client-sdk/files/previewGrant.ts";
import {
  MEETING_EXPORT_KINDS,
  type MeetingArtifact,
  type MeetingExportKind,
} from "@corvane/client-sdk/meetings/records.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import { officePreviews, type ViewedDocument } from "../../documents/services.ts";
import { requireSignature, signUrl } from "../../files/signedUrls.ts";
import { ApiError, type ControlPlane, type RawRoute } from "../../module.ts";
import { findMeeting, type StoredMeeting } from "../store.ts";
import { documentOf } from "./content.ts";
import { writeDocument } from "./writeDocument.ts";

export const DOCUMENTS_PATH = "/v1/meetings/documents/";
const DOCUMENT_ID = "meeting-";
const WORD_TYPE = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";
/** On the summary's card. */
const PREVIEW_PICTURES = 3;

/**
 * An empty version means that the caller accepts whatever is current. Otherwise "3" passes only
 * while resultVersion is 3, so nobody exports minutes other than the ones they were looking at.
 */
function requireVersion({ resultVersion }: StoredMeeting, asked: string): void {
  if (asked !== "" && Number(asked) !== resultVersion)
    throw new ApiError(409, "MEETING_SUMMARY_VERSION_CONFLICT");
}

/**
 * Narrows text from a request or a URL to a known kind; anything else ends in a 400 before a
 * document is built.
 */
function kindOf(value: string): MeetingExportKind {
  if (!isOneOf(value, MEETING_EXPORT_KINDS)) throw new ApiError(400, "MEETING_INPUT_INVALID");
  return value;
}

function filesOf(plane: ControlPlane, meeting: StoredMeeting, kind: MeetingExportKind) {
  const { title, locale } = meeting;
  const isTranscript = kind === "transcript";
  // Beside the minutes as text, which must not be replaced by it.
  const name = isTranscript ? `${title} ${createTranslator(locale)("meetingDocument.transcript")}` : title;
  return writeDocument(kind, name, documentOf(plane, meeting, isTranscript));
}

export async function exportMeeting(
  plane: ControlPlane,
  meeting: StoredMeeting,
  kind: string,
  version: string,
): Promise<MeetingArtifact> {
  requireVersion(meeting, version);
  return { resultVersion: meeting.resultVersion, files: await filesOf(plane, meeting, kindOf(kind)) };
}

/** Pictures of the minutes, for their card. */
export async function summaryPictures(
  plane: ControlPlane,
  meeting: StoredMeeting,
  kind: string,
  version: string,
): Promise<MeetingArtifact> {
  if (kind !== "image-preview") throw new ApiError(400, "MEETING_INPUT_INVALID");
  // The version is checked within exportMeeting. All pictures are drawn before the list is cut to
  // the first few.
  const { files, resultVersion } = await exportMeeting(plane, meeting, "image", version);
  return { resultVersion, files: files.slice(0, PREVIEW_PICTURES) };
}

/** The Word document as the viewer finds it again. */
export function wordDocument(plane: ControlPlane, id: string): ViewedDocument | undefined {
  // Ids with another prefix give undefined, as do those whose meeting is gone. previewMeeting puts
  // the same prefix before the meeting's id, so both places must agree.
  const meeting = id.startsWith(DOCUMENT_ID) ? findMeeting(plane, id.slice(DOCUMENT_ID.length)) : undefined;
  // The hash covers the id and the meeting's version, not the bytes of the file. It is therefore
  // known without writing the document, and it changes whenever meeting.version does.
  return (
    meeting && {
      id,
      fileName: `${meeting.title}.docx`,
      mediaType: WORD_TYPE,
      sha256: hash("sha256", `${id} ${meeting.version}`),
      async read() {
        const [file] = await filesOf(plane, meeting, "word");
        return Buffer.from(file?.base64 ?? "", "base64");
      },
    }
  );
}

export async function previewMeeting(
  plane: ControlPlane,
  meeting: StoredMeeting,
  askedKind: string,
  version: string,
): Promise<FilePreviewResponse> {
  requireVersion(meeting, version);
  const kind = kindOf(askedKind);
  if (kind === "word") {
    const document = wordDocument(plane, `${DOCUMENT_ID}${meeting.id}`);
    return (document && (await plane.service(officePreviews)(document))) ?? { status: "UNAVAILABLE" };
  }
  // The path must keep the form of meeting id, slash, kind, since sendDocument takes it apart in
  // that order.
  const contentUri = signUrl(`${DOCUMENTS_PATH}${meeting.id}/${kind}`, plane.now());
  if (kind === "pdf") return { status: "READY", kind: "PDF", mediaType: "application/pdf", contentUri };
  if (kind === "image") return { status: "READY", kind: "IMAGE", mediaType: "image/png", contentUri };
  return { status: "READY", kind: "TEXT", mediaType: "text/plain", contentUri };
}

export const sendDocument =
  (plane: ControlPlane): RawRoute =>
  async (url, _request, response) => {
    // The signature is checked before the meeting is looked up, so an unsigned request can't learn
    // whether an id exists.
    requireSignature(url, plane.now());
    const [meetingId = "", kind = ""] = url.pathname.slice(DOCUMENTS_PATH.length).split("/");
    const meeting = findMeeting(plane, meetingId);
    if (!meeting) throw new ApiError(404, "MEETING_NOT_FOUND");
    const [file] = await filesOf(plane, meeting, kindOf(kind));
    // Text kinds carry text and the others base64. Both become a buffer, because Content-Length
    // counts bytes, not characters.
    const content =
      file?.base64 === undefined ? Buffer.from(file?.text ?? "") : Buffer.from(file.base64, "base64");
    response.writeHead(200, {
      "Cache-Control": "no-store",
      "Content-Type": file?.mimeType ?? "text/plain",
      "Content-Length": content.length,
      "X-Content-Type-Options": "nosniff",
    });
    response.end(content);
  };
