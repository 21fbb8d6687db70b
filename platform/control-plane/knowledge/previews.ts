/*
 * Opens a document for viewing or download and serves its content under temporary URLs.
 * openDocument checks the caller's rights, picks a kind of preview from the file and issues
 * tickets into a shared map; the URLs it returns carry these tickets in their path. The routes
 * look the ticket up and work out anew whether its member may still read that revision. PDF and
 * Office files are shown as page images in a viewer, while other files are sent as they are.
 */
import { randomBytes } from "node:crypto";
import {
  attachmentContentDisposition,
  inlineContentDisposition,
} from "@corvane/client-sdk/files/attachmentResponses.ts";
import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { isSafePreviewMediaType } from "@corvane/client-sdk/files/previewMediaTypes.ts";
import type { KnowledgePreview } from "@corvane/client-sdk/knowledge/records.ts";
import { officeExtension } from "@corvane/office/convertToPdf.ts";
import { documentRenditions, type ViewedDocument } from "../documents/services.ts";
import { renderViewer } from "../documents/viewer.ts";
import { readFile } from "node:fs/promises";
import { contentPath } from "../files/contentStore.ts";
import { sendFile } from "../files/sendFile.ts";
import {
  ApiError,
  type ControlPlane,
  type RawRoute,
  type RawRoutes,
  type WorkspaceCaller,
} from "../module.ts";
import { serviceKey } from "../services.ts";
import { requireMembership } from "../workspaces/membership.ts";
import { documentRights, requireDocument, shownRevision } from "./access.ts";
import { revisionFile } from "./revisions.ts";
import { accessDenied, invalidInput, notFound, type StoredDocument } from "./store.ts";
import { isPlainText } from "./views.ts";

export const CONTENT_PATH = "/v1/knowledge-center/office/content/";
/** As long as somebody may keep a document or a film open. */
const LIFETIME_MS = 12 * 60 * 60_000;

/**
 * A ticket says who opened which revision, not what they may do, because rights are looked up
 * again when it is used. Its revision is fixed, so it doesn't move on to a newer version.
 */
interface Ticket {
  readonly workspaceId: string;
  readonly actorId: string;
  readonly documentId: string;
  readonly revision: number;
  readonly expires: number;
  readonly isDownload: boolean;
}

/** They stand for a member who has opened a document, and give only what that member may read at the moment. */
export const previewTickets = serviceKey<Map<string, Ticket>>("knowledge preview tickets");

function issue(
  plane: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  documentId: string,
  revision: number,
  isDownload: boolean,
) {
  const tickets = plane.service(previewTickets);
  const now = plane.now();
  // Expired tickets are removed whenever a new one is issued, so no timer is needed. One that
  // hasn't been removed yet is still refused by redeem.
  for (const [ticket, { expires }] of tickets) if (expires <= now) tickets.delete(ticket);
  // base64url has no slash, so the ticket stays one segment when the route splits the path.
  const ticket = randomBytes(32).toString("base64url");
  const expires = now + LIFETIME_MS;
  tickets.set(ticket, { workspaceId, actorId, documentId, revision, expires, isDownload });
  return { ticket, expires };
}

/** What the ticket's holder may read now. Throws once they have lost the right to it. */
function redeem(plane: ControlPlane, ticket: string) {
  const held = plane.service(previewTickets).get(ticket);
  if (!held || held.expires <= plane.now()) throw new ApiError(404, "previewExpired");
  const { workspaceId, actorId, documentId, revision } = held;
  // Membership is read afresh instead of being kept in the ticket, so leaving the workspace also
  // ends the use of tickets issued there.
  const reader = { ...requireMembership(plane, { actorId }, workspaceId), workspaceId, actorId };
  const document = requireDocument(plane, reader, documentId);
  // For a reader without the draft right, a ticket ends with its version: opened at published
  // revision 3, it is refused once revision 4 is published.
  requireReadableRevision(plane, reader, document, revision);
  return { ...held, document };
}

/** Readers see the published version only. */
export function requireReadableRevision(
  plane: ControlPlane,
  reader: Parameters<typeof documentRights>[1],
  document: StoredDocument,
  asked: number | undefined,
): number {
  const rights = documentRights(plane, reader, document);
  // If no revision is asked for, the one to show depends on the rights. Without the draft right, a
  // document with nothing published is refused, since no revision number equals null.
  const revision = asked ?? shownRevision(document, rights);
  if (!rights.draft && revision !== document.publishedRevision) throw accessDenied();
  return revision;
}

const isRendered = ({ mediaType }: FileRecord) =>
  mediaType === "application/pdf" || officeExtension(mediaType) !== undefined;

const viewed = (plane: ControlPlane, file: FileRecord): ViewedDocument => ({
  ...file,
  // This is a function, so the file isn't read until the rendering asks for its bytes.
  read: () => readFile(contentPath(plane, file.id)),
});

/**
 * The first kind that fits wins. Text depends on the size as well as the type, so a file that
 * isPlainText turns down goes on to html or none.
 */
function providerOf(file: FileRecord): Pick<KnowledgePreview, "provider" | "mediaKind"> {
  if (isSafePreviewMediaType("IMAGE", file.mediaType)) return { provider: "image" };
  if (isSafePreviewMediaType("AUDIO", file.mediaType)) return { provider: "media", mediaKind: "audio" };
  if (isSafePreviewMediaType("VIDEO", file.mediaType)) return { provider: "media", mediaKind: "video" };
  if (isPlainText({ mediaType: file.mediaType, byteSize: file.length })) return { provider: "text" };
  return { provider: isRendered(file) ? "html" : "none" };
}

export async function openDocument(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  documentId: string,
  { mode, revision: asked }: { readonly mode?: string | undefined; readonly revision?: number | undefined },
): Promise<KnowledgePreview> {
  // Plain text is edited in the application itself.
  if (mode === "edit") throw new ApiError(409, "officeEditorUnavailable");
  const document = requireDocument(plane, caller, documentId, mode === "draft-view" ? "draft" : "read");
  const revision = requireReadableRevision(plane, caller, document, asked);
  const file = revisionFile(plane, document, revision);
  const origin = await plane.origin;
  // The download ticket is issued before the kind of preview is known, because a file without a
  // preview can still be downloaded.
  const download = issue(plane, caller, document.id, revision, true);
  const common = {
    edit: false,
    title: document.title,
    revision,
    downloadUrl: `${origin}${CONTENT_PATH}${download.ticket}`,
  } as const;
  const { provider, mediaKind } = providerOf(file);
  if (provider === "text") return { ...common, provider };
  const rendition =
    provider === "html" ? await plane.service(documentRenditions)(viewed(plane, file)) : undefined;
  // Two cases end here: a type that has no preview, and one whose rendering gave no result.
  if (provider === "none" || (provider === "html" && !rendition))
    return { ...common, provider: "none", reason: "officePreviewUnavailable" };
  // Viewing needs a ticket of its own, as isDownload decides whether the route sends an attachment
  // or shows the content. It is issued after the rendering, so its twelve hours don't run in the
  // meantime.
  const { ticket, expires } = issue(plane, caller, document.id, revision, false);
  return {
    ...common,
    provider,
    ...(mediaKind && { mediaKind }),
    ...(provider === "html" && { htmlBrowser: false }),
    frameUrl: `${origin}${CONTENT_PATH}${ticket}`,
    ticket,
    expiresAt: expires,
  };
}

/** The ticket is the only credential, and each request is checked against what its holder may read by then. */
export function previewRoutes(plane: ControlPlane): RawRoutes {
  const send: RawRoute = async (url, request, response) => {
    // After the prefix, "abc/3" asks for page 3 with the ticket abc, and "abc" alone for the
    // viewer or the file itself.
    const [ticket = "", page, ...rest] = url.pathname.slice(CONTENT_PATH.length).split("/");
    if (rest.length > 0) throw notFound();
    const { document, revision, isDownload } = redeem(plane, ticket);
    const file = revisionFile(plane, document, revision);
    const kind = providerOf(file).provider;
    if (!isDownload && kind === "html") {
      const rendition = await plane.service(documentRenditions)(viewed(plane, file));
      if (!rendition) throw new ApiError(409, "officePreviewUnavailable");
      if (page === undefined) {
        const imageUri = (number: number) => `${CONTENT_PATH}${ticket}/${number}`;
        return renderViewer(response, rendition, document.title, imageUri);
      }
      // Page numbers run from 1 to 999999 without a leading zero. Anything else is answered as not
      // found, without asking the rendition.
      const image = /^[1-9]\d{0,5}$/.test(page) ? await rendition.image(Number(page)) : undefined;
      if (!image) throw notFound();
      // Drawing it may have taken a while.
      redeem(plane, ticket);
      // Once the head is written, the status can't be turned into an error, so the ticket has to
      // be checked again before this line.
      response.writeHead(200, { "Cache-Control": "private, no-store", "Content-Type": "image/png" });
      return void response.end(image);
    }
    // Page numbers belong to rendered documents alone. A viewing ticket for a file without a
    // preview has nothing to show.
    if (page !== undefined || (!isDownload && kind === "none")) throw invalidInput();
    const disposition = isDownload ? attachmentContentDisposition : inlineContentDisposition;
    // The sandbox policy keeps scripts in an uploaded file from running when the browser opens it
    // directly.
    await sendFile(request, response, {
      path: contentPath(plane, file.id),
      length: file.length,
      headers: {
        "Content-Type": file.mediaType,
        "Content-Disposition": disposition(file.fileName),
        "Cache-Control": "private, no-store",
        "Content-Security-Policy": "sandbox",
      },
      // redeem throws when the ticket or the right to read has ended. The document that it returns
      // isn't needed here.
      check: () => void redeem(plane, ticket),
    });
  };
  return { [`GET ${CONTENT_PATH}`]: send, [`HEAD ${CONTENT_PATH}`]: send };
}
