import type { SkillUploadFile } from "@corvane/client-sdk/skills/files.ts";
import { newSkillManifest } from "@corvane/client-sdk/skills/manifest.ts";

/** A skill's folder as a page uploads it. */
export const skillFolder = (
  name: string,
  description: string,
  files: Readonly<Record<string, string>> = {},
): SkillUploadFile[] =>
  Object.entries({ "SKILL.md": newSkillManifest(name, description), ...files }).map(([path, text]) => ({
    name: path.slice(path.lastIndexOf("/") + 1),
    path: `folder/${path}`,
    mediaType: "",
    content: Buffer.from(text).toString("base64"),
  }));
