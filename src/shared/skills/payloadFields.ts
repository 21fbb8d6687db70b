/*
 * Reads the skill fields that have a shape of their own: a layer from a fixed pair and a list of
 * files.
 */
import type { SkillUploadFile } from "@corvane/client-sdk/skills/files.ts";
import { choiceReader, readField, readTextRecord, refusePayload } from "../ipc/payload.ts";

export const readSkillLayer = choiceReader("layer", ["PERSONAL", "WORKSPACE"]);

export function readSkillUploadFiles(payload: unknown, key = "files"): readonly SkillUploadFile[] {
  const files = readField(payload, key);
  // An empty array passes and gives an empty list.
  if (!Array.isArray(files)) return refusePayload();
  return files.map((file) => readTextRecord(file, "name", "path", "mediaType", "content"));
}
