/*
 * Builds the table columns for one layer of skills. The name, switch and menu columns are defined
 * once, then built-in and personal return early with their own lists, and what remains is the
 * workspace list. There the rights and categories in the model decide which columns exist. Cells
 * change nothing themselves: they hand the row to the shared commands.
 */
import type { ProductSkillLayer, SkillRow, SkillsPageSetup } from "@corvane/client-sdk/skills/pageModels.ts";
import type { Translate } from "@corvane/localization";
import CircleArrowUp from "lucide-react/icons/circle-arrow-up";
import { Button } from "../../components/buttons/Button.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { RowLink, type Column } from "../../components/lists/DataTable.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { AddFromHubButton, mayUpdate, SkillAvatar, SkillMenu, SkillSwitch } from "../SkillControls.tsx";
import type { SkillCommands } from "../useSkillCommands.ts";

/**
 * Works without a model, as during loading. The workspace then has just name and owner. With
 * upload and create rights and at least one category the order is name, category, owner, switch,
 * add, menu.
 */
export function skillColumns(
  layer: ProductSkillLayer,
  model: SkillsPageSetup | undefined,
  commands: SkillCommands,
  nameOf: (actorId: string, fallback: string) => string,
  t: Translate,
): Column<SkillRow>[] {
  const name: Column<SkillRow> = {
    id: "name",
    header: t("common.name"),
    // A built-in skill gets plain text, since it has no page to link to. The update button needs
    // all three: the personal layer, a waiting update and `mayUpdate`.
    cell: (skill) => (
      <div className="flex items-center gap-3 py-1.5">
        <SkillAvatar skill={skill} />
        <div className="min-w-0 grow">
          <div className="flex items-center gap-2">
            {layer === "builtin" ? (
              <span className="truncate font-medium">{skill.name}</span>
            ) : (
              <RowLink href={`/skills/${skill.id}`} className="truncate font-medium">
                {skill.name}
              </RowLink>
            )}
            {skill.sourceMarketSkillId && <Badge>{t("skills.layer.workspace")}</Badge>}
          </div>
          <p className="truncate text-sm text-muted">{skill.description}</p>
        </div>
        {layer === "personal" && skill.updateAvailable && mayUpdate(skill) && (
          <Button size="compact" icon={CircleArrowUp} onClick={() => void commands.updateFromHub(skill)}>
            {t("skills.skillHub.update")}
          </Button>
        )}
      </div>
    ),
  };
  // For built-in skills the same switch governs whether agents may choose the skill by themselves,
  // so the header differs and needs more width.
  const enabled: Column<SkillRow> = {
    id: "enabled",
    header: t(layer === "builtin" ? "skills.autoInvocation" : "skills.enabled"),
    width: layer === "builtin" ? 130 : 84,
    cell: (skill) => <SkillSwitch skill={skill} commands={commands} />,
  };
  const menu: Column<SkillRow> = {
    id: "menu",
    header: t("common.actions"),
    hideHeader: true,
    width: 52,
    cell: (skill) => <SkillMenu skill={skill} commands={commands} />,
  };
  const muted = "text-sm text-muted";

  if (layer === "builtin") {
    // The slash is literal text: a runtime name of "notes" reads "/notes".
    const cell = ({ runtimeName }: SkillRow) => <code>/{runtimeName}</code>;
    return [
      name,
      { id: "command", header: t("skills.command"), width: 180, className: muted, cell },
      enabled,
    ];
  }
  if (layer === "personal") {
    const cell = ({ updatedAt }: SkillRow) => <RelativeTime value={updatedAt} />;
    return [
      name,
      { id: "updated", header: t("common.updatedAt"), width: 130, secondary: true, className: muted, cell },
      enabled,
      menu,
    ];
  }

  // One right governs three things below: whether the category can be edited, and whether the
  // switch and the menu appear. A missing model counts as no right.
  const manages = model?.canUploadToSkillHub ?? false;
  // Used for the select and also to decide whether the category column exists at all.
  const choices = (model?.skillHubCategories ?? []).map(({ id, name: label }) => ({ value: id, label }));
  const category: Column<SkillRow> = {
    id: "category",
    header: t("skills.skillHub.category"),
    width: 150,
    className: muted,
    // Without the right to manage, the name comes from the row itself and no command can start
    // here.
    cell: (skill) =>
      manages ? (
        <Select
          size="compact"
          aria-label={t("skills.skillHub.category")}
          placeholder={t("skills.skillHub.noCategory")}
          className="border-edge/50"
          value={skill.categoryId}
          choices={choices}
          onValueChange={(id) => commands.assignCategory(skill, id)}
        />
      ) : (
        skill.categoryName
      ),
  };
  // Depends on `canCreate`, not on `manages`, so someone who may not manage the workspace can
  // still add its skills for themselves.
  const add: Column<SkillRow> = {
    id: "add",
    header: t("skills.skillHub.add"),
    hideHeader: true,
    width: 104,
    align: "end",
    cell: (skill) => <AddFromHubButton compact skill={skill} commands={commands} />,
  };
  return [
    name,
    ...(choices.length > 0 ? [category] : []),
    {
      id: "owner",
      secondary: true,
      header: t("skills.owner"),
      width: 104,
      className: muted,
      // The name stored in the row is passed along as the fallback for the member lookup.
      cell: (skill) => nameOf(skill.ownerActorId, skill.ownerDisplayName),
    },
    ...(manages ? [enabled] : []),
    ...(model?.canCreate ? [add] : []),
    ...(manages ? [menu] : []),
  ];
}
