import { BUILTIN_SKILL_CATALOG } from "@corvane/client-sdk/skills/builtinSkills.ts";
import type { ProductSkillLayer, SkillRow, SkillsPageModel } from "@corvane/client-sdk/skills/pageModels.ts";
import type { Translate } from "@corvane/localization";

/** A built-in skill is `enabled` when agents may choose it by themselves. */
const builtinCatalogSkillRows = (model: SkillsPageModel, t: Translate): SkillRow[] =>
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

/** Newest first by creation, so that a row stays in its place when it is switched on or off. */
export const skillRowsByLayer = (
  model: SkillsPageModel,
  t: Translate,
): Record<ProductSkillLayer, SkillRow[]> => ({
  personal: model.skills.filter(({ layer }) => layer === "personal").toReversed(),
  workspace: model.skills.filter(({ marketStatus }) => marketStatus !== undefined).toReversed(),
  builtin: builtinCatalogSkillRows(model, t),
});

export function filterSkillRows(rows: readonly SkillRow[], query: string, categoryId: string): SkillRow[] {
  const words = query.toLowerCase().split(/\s+/);
  return rows.filter((row) => {
    const text = `${row.name} ${row.runtimeName ?? ""} ${row.description}`.toLowerCase();
    return (categoryId === "" || row.categoryId === categoryId) && words.every((word) => text.includes(word));
  });
}
