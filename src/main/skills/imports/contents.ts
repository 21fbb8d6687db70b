import type { SkillFileInput } from "@corvane/client-sdk/skills/files.ts";
import type { SkillFileRecord } from "@corvane/client-sdk/skills/records.ts";
import type { SkillContents } from "@corvane/client-sdk/skills/workbenchSkills.ts";
import { decodeText, markedEncoding } from "@corvane/client-sdk/text/encoding.ts";
import type { SkillBundles } from "../ports.ts";

/** Nobody reads more before they say yes. */
const MAX_SHOWN_CHARACTERS = 1 << 20;

/** Programs show these, and don't run them. */
const MEDIA =
  /\.(?:png|jpe?g|gif|webp|bmp|ico|pdf|docx?|xlsx?|pptx?|od[pst]|ttf|otf|woff2?|mp[34]|m4a|wav|mov|webm)$/i;

/** All that is in a skill, for whoever is asked about it. What could do something unseen is refused. */
export async function skillContents(
  files: readonly (SkillFileInput & Pick<SkillFileRecord, "decoded">)[] | Blob,
  { parseJson }: Pick<SkillBundles, "parseJson">,
): Promise<SkillContents> {
  const list = files instanceof Blob ? ((await parseJson(files)) as SkillFileRecord[]) : files;
  let left = MAX_SHOWN_CHARACTERS;
  return Object.fromEntries(
    list.map(({ path, content, decoded }) => {
      const bytes = decoded?.bytes ?? Buffer.from(content, "base64");
      if (bytes.includes(0)) {
        if (!MEDIA.test(path)) throw new Error("DESKTOP_SKILL_FILE_NOT_SHOWABLE");
        return [path, bytes.length];
      }
      // Taken for UTF-16, a script without zeros would show none of its commands.
      const text = markedEncoding(bytes) ? new TextDecoder().decode(bytes) : decodeText(bytes);
      left -= text.length;
      if (left < 0) throw new Error("DESKTOP_SKILL_TOO_LONG_TO_SHOW");
      return [path, text];
    }),
  );
}
