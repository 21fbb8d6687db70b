import {
  isSkillUploadSystemPath,
  SKILL_UPLOAD_MAX_FILES,
  skillUploadSizeIssue,
  type SkillUploadFile,
} from "@corvane/client-sdk/skills/files.ts";

/** A multiple of 3, so that the slices' encodings join without padding between them. */
const SLICE_BYTES = 0x6000;

/** Its path in the chosen folder, or its name. */
export const uploadPathOf = (file: File): string => file.webkitRelativePath || file.name;

async function toBase64(file: File): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  let text = "";
  for (let start = 0; start < bytes.length; start += SLICE_BYTES) {
    text += btoa(String.fromCharCode(...bytes.subarray(start, start + SLICE_BYTES)));
  }
  return text;
}

/** The chosen files as the bridge carries them. What the host would refuse by count or size is never read. */
export async function serializeSkillUploadFiles(chosen: readonly File[]): Promise<SkillUploadFile[]> {
  if (!chosen.some(({ size }) => size > 0)) throw new Error("DESKTOP_SKILL_FILE_COUNT_INVALID");
  const files = chosen.filter((file) => !isSkillUploadSystemPath(uploadPathOf(file)));
  if (files.length > SKILL_UPLOAD_MAX_FILES) throw new Error("DESKTOP_SKILL_TOO_MANY_FILES");
  const issue = skillUploadSizeIssue(files.map((file) => ({ path: uploadPathOf(file), size: file.size })));
  if (issue) throw new Error(`DESKTOP_SKILL_${issue}`);
  const uploads: SkillUploadFile[] = [];
  for (const file of files) {
    uploads.push({
      name: file.name,
      path: uploadPathOf(file),
      mediaType: file.type,
      content: await toBase64(file),
    });
  }
  return uploads;
}
