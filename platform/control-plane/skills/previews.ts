import type { FilePreviewResponse } from "@corvane/client-sdk/files/previewGrant.ts";
import { isTextSkillFile, skillFileExtension } from "@corvane/client-sdk/skills/files.ts";
import type { SkillFileRecord } from "@corvane/client-sdk/skills/records.ts";
import { requireSignature, signUrl } from "../files/signedUrls.ts";
import { ApiError, type ControlPlane, type RawRoute } from "../module.ts";
import type { StoredSkill } from "./store.ts";

export const PREVIEWS_PATH = "/v1/knowledge/skill-file-previews/";

const IMAGE_TYPES: ReadonlyMap<string, string> = new Map([
  ["gif", "image/gif"],
  ["jpeg", "image/jpeg"],
  ["jpg", "image/jpeg"],
  ["png", "image/png"],
  ["webp", "image/webp"],
]);

/** Texts and pictures have a preview; there is no office viewer here. */
export function previewGrant(
  plane: ControlPlane,
  skill: StoredSkill,
  file: SkillFileRecord,
): FilePreviewResponse {
  const imageType = IMAGE_TYPES.get(skillFileExtension(file.path));
  if (!imageType && !isTextSkillFile(file.path, file.mediaType)) return { status: "UNAVAILABLE" };
  return {
    status: "READY",
    kind: imageType ? "IMAGE" : "TEXT",
    mediaType: imageType ?? "text/plain",
    contentUri: signUrl(`${PREVIEWS_PATH}${skill.workspaceId}/${skill.id}/${file.sha256}`, plane.now()),
  };
}

export const sendPreview =
  ({ sql, now }: ControlPlane): RawRoute =>
  async (url, _request, response) => {
    requireSignature(url, now());
    const [workspaceId = "", skillId = "", sha256 = ""] = url.pathname.slice(PREVIEWS_PATH.length).split("/");
    const row = sql.get`SELECT content FROM skill_files
      WHERE workspace_id = ${workspaceId} AND skill_id = ${skillId} AND sha256 = ${sha256}`;
    if (!row) throw new ApiError(404, "KNOWLEDGE_FILE_NOT_FOUND");
    response.writeHead(200, {
      "Content-Type": "application/octet-stream",
      "X-Content-Type-Options": "nosniff",
    });
    response.end(row["content"]);
  };
