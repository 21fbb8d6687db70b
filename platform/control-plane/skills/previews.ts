/*
 * Lets a client view a single skill file. previewGrant answers with a signed link for texts and
 * directly shown types, and hands other files to the office preview service as a document. Both
 * ways address content by its hash instead of its path, so a link or document id stands for fixed
 * bytes and finds nothing once no file of the skill has them. sendPreview serves the links, with
 * the signature in place of a caller.
 */
import { DOCUMENT_PREVIEW_MEDIA_TYPES } from "@corvane/client-sdk/files/documentPreview.ts";
import type { FilePreviewResponse } from "@corvane/client-sdk/files/previewGrant.ts";
import { isTextSkillFile, shownSkillFileType, skillFileExtension } from "@corvane/client-sdk/skills/files.ts";
import type { SkillFileRecord } from "@corvane/client-sdk/skills/records.ts";
import { officePreviews, type ViewedDocument } from "../documents/services.ts";
import { requireSignature, signUrl } from "../files/signedUrls.ts";
import { ApiError, type ControlPlane, type RawRoute } from "../module.ts";
import type { StoredSkill } from "./store.ts";

export const PREVIEWS_PATH = "/v1/knowledge/skill-file-previews/";

const DOCUMENT_ID_PREFIX = "skill";

const readContent = ({ sql }: ControlPlane, workspaceId: string, skillId: string, sha256: string) =>
  sql.get`SELECT content FROM skill_files
    WHERE workspace_id = ${workspaceId} AND skill_id = ${skillId} AND sha256 = ${sha256}`?.["content"] as
    | Uint8Array
    | undefined;

/**
 * findSkillDocument splits this id at the dots again, so no part may contain one.
 */
const documentId = (skill: StoredSkill, file: SkillFileRecord) =>
  [DOCUMENT_ID_PREFIX, skill.workspaceId, skill.id, file.sha256, skillFileExtension(file.path)].join(".");

/** Imports type office files as plain bytes, so the extension decides. */
export function findSkillDocument(plane: ControlPlane, id: string): ViewedDocument | undefined {
  const [prefix, workspaceId = "", skillId = "", sha256 = "", extension = ""] = id.split(".");
  const mediaType = DOCUMENT_PREVIEW_MEDIA_TYPES.get(extension);
  if (prefix !== DOCUMENT_ID_PREFIX || !mediaType) return undefined;
  const row = plane.sql.get`SELECT path FROM skill_files
    WHERE workspace_id = ${workspaceId} AND skill_id = ${skillId} AND sha256 = ${sha256}`;
  // The bytes are loaded when read is called, not when the document is looked up. A file that is
  // gone by then reads as empty.
  const read = async () => readContent(plane, workspaceId, skillId, sha256) ?? new Uint8Array();
  return row && { id, fileName: String(row["path"]), mediaType, sha256, read };
}

/** Texts, pictures and PDF files have a preview, and office files where an office suite converts them. */
export async function previewGrant(
  plane: ControlPlane,
  skill: StoredSkill,
  file: SkillFileRecord,
): Promise<FilePreviewResponse> {
  const shown = shownSkillFileType(file.path);
  if (!shown && !isTextSkillFile(file.path, file.mediaType)) {
    const document = findSkillDocument(plane, documentId(skill, file));
    return (document && (await plane.service(officePreviews)(document))) ?? { status: "UNAVAILABLE" };
  }
  // Any text file is announced as text/plain, whatever media type it was stored with.
  return {
    status: "READY",
    ...(shown ?? { kind: "TEXT", mediaType: "text/plain" }),
    contentUri: signUrl(`${PREVIEWS_PATH}${skill.workspaceId}/${skill.id}/${file.sha256}`, plane.now()),
  };
}

export const sendPreview =
  (plane: ControlPlane): RawRoute =>
  async (url, _request, response) => {
    requireSignature(url, plane.now());
    // A path that ends in "w1/s1/abc" after the prefix gives workspace "w1", skill "s1" and hash
    // "abc".
    const [workspaceId = "", skillId = "", sha256 = ""] = url.pathname.slice(PREVIEWS_PATH.length).split("/");
    const content = readContent(plane, workspaceId, skillId, sha256);
    if (!content) throw new ApiError(404, "KNOWLEDGE_FILE_NOT_FOUND");
    // The real type travels in the grant. Here the bytes go out untyped, and nosniff keeps a
    // browser from guessing one and rendering an uploaded file as a page.
    response.writeHead(200, {
      "Content-Type": "application/octet-stream",
      "X-Content-Type-Options": "nosniff",
    });
    response.end(content);
  };
