/*
 * Makes table rows from the built-in catalog and filters them by search text. The rows have the
 * same shape as those from the server, so one table and one set of controls can take both.
 */
import { BUILTIN_SKILL_CATALOG } from "@corvane/client-sdk/skills/builtinSkills.ts";
import type { SkillRow, SkillsPageSetup } from "@corvane/client-sdk/skills/pageModels.ts";
import type { Translate } from "@corvane/localization";

/** A built-in skill is `enabled` when agents may choose it by themselves. */
export const builtinSkillRows = (model: SkillsPageSetup, t: Translate): SkillRow[] =>
  BUILTIN_SKILL_CATALOG.filter(({ lifecycle }) => lifecycle === "active").map((entry) => ({
    id: entry.id,
    layer: "builtin",
    ownerActorId: "builtin:corvane",
    ownerDisplayName: t("skills.builtinCatalog.publisher"),
    name: t(entry.nameKey),
    description: t(entry.descriptionKey),
    runtimeName: entry.runtimeName,
    enabled: !model.builtinSkillPreferences.disabledRuntimeNames.includes(entry.runtimeName),
    version: entry.releaseVersion,
    usageCount: 0,
    unapprovedFileCount: 0,
    usedBy: [],
    allowedActions: ["READ", "EXECUTE"],
    updatedAt: entry.releasedAt,
    avatarDataUrl: model.builtinSkillAvatarUrls[entry.id],
    categoryId: entry.category,
  }));

/**
 * Every word must occur, in any order and in any of the three texts. "PDF merge" finds a skill
 * named "Merge files" whose description mentions pdf.
 */
export function filterSkillRows(rows: readonly SkillRow[], query: string): SkillRow[] {
  // An empty query gives one empty word, which every text includes, so all rows stay.
  const words = query.toLowerCase().split(/\s+/);
  return rows.filter((row) => {
    // Without the fallback a missing runtime name would be searchable as "undefined".
    const text = `${row.name} ${row.runtimeName ?? ""} ${row.description}`.toLowerCase();
    return words.every((word) => text.includes(word));
  });
}
