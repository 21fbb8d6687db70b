import {
  isSkillUploadSystemPath,
  normalizeSkillResourcePath,
  SKILL_UPLOAD_MAX_FILES,
  skillUploadSizeIssue,
  type SkillUploadFile,
} from "@corvane/client-sdk/skills/files.ts";
import { fileToBase64 } from "../../components/files/fileToBase64.ts";

/** Its path in the chosen folder, or its name. */
export const uploadPathOf = (file: File): string => file.webkitRelativePath || file.name;

/** Names the file, which the host's refusal of the whole folder would not. */
function requirePortablePath(path: string): void {
  try {
    normalizeSkillResourcePath(path, "DESKTOP_SKILL_PATH_INVALID");
  } catch (failure) {
    throw Object.assign(failure as Error, { path });
  }
}

/** The chosen files as the bridge carries them. What the host would refuse by count or size is never read. */
export async function serializeSkillUploadFiles(chosen: readonly File[]): Promise<SkillUploadFile[]> {
  if (!chosen.some(({ size }) => size > 0)) throw new Error("DESKTOP_SKILL_FILE_COUNT_INVALID");
  const files = chosen.filter((file) => !isSkillUploadSystemPath(uploadPathOf(file)));
  if (files.length > SKILL_UPLOAD_MAX_FILES) throw new Error("DESKTOP_SKILL_TOO_MANY_FILES");
  const issue = skillUploadSizeIssue(files.map((file) => ({ path: uploadPathOf(file), size: file.size })));
  if (issue) throw new Error(`DESKTOP_SKILL_${issue}`);
  for (const path of files.map(uploadPathOf)) requirePortablePath(path);
  const uploads: SkillUploadFile[] = [];
  for (const file of files) {
    uploads.push({
      name: file.name,
      path: uploadPathOf(file),
      mediaType: file.type,
      content: await fileToBase64(file),
    });
  }
  return uploads;
}
