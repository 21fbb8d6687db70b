/*
 * Renders the controls of one skill owned by a worker: an enable switch and a menu to edit,
 * replace, download or delete it. Switching, deleting and replacing address the skill through one
 * shared tuple of ids and version, and the writes share one set of error texts. A single dialog
 * state decides which of the two dialogs is mounted. Without the UPDATE permission the switch is
 * disabled and the menu is left out.
 */
import type { OwnedSkill } from "@corvane/client-sdk/agents/ownedSkills.ts";
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import Download from "lucide-react/icons/download";
import Pencil from "lucide-react/icons/pencil";
import Trash from "lucide-react/icons/trash";
import Upload from "lucide-react/icons/upload";
import { useState } from "react";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { SkillTextsDialog } from "../../skills/SkillTextsDialog.tsx";
import { may, useAgentsScreen } from "../context.ts";
import { OWNED_SKILL_ERRORS } from "../errors.ts";
import { agentsWrite, useWrite } from "../writes.ts";
import { SkillPackageDialog } from "./SkillPackageDialog.tsx";

interface OwnedSkillControlsProps {
  readonly worker: Agent;
  readonly skill: OwnedSkill;
  /**
   * Runs after a successful delete. The detail page uses it to leave the page; the list passes
   * nothing.
   */
  readonly onDeleted?: () => void;
}

/** A skill's switch and menu, in the list and on its own page. */
export function OwnedSkillControls({ worker, skill, onDeleted }: OwnedSkillControlsProps) {
  const t = useTranslate();
  const confirmDeletion = useConfirmDeletion();
  const { api, kind, downloadSkill } = useAgentsScreen();
  // One value for both dialogs, so they can't be open together. Each is mounted only while chosen
  // and starts with fresh state.
  const [dialog, setDialog] = useState<"edit" | "replace">();
  const close = () => setDialog(undefined);
  // The version goes along with the ids, so these writes name the version that was rendered and
  // not just the skill. The edit dialog differs: it hands a version to onSave itself.
  const target = [worker.id, skill.id, skill.version] as const;
  const errors = OWNED_SKILL_ERRORS;
  // The message is chosen from the state before the write: a skill that is enabled now is about to
  // be switched off, hence the disabled notice. While a write is pending the switch shows its
  // input, and ?? instead of || lets a pending false win over an enabled skill.
  const enable = useWrite((enabled: boolean) => api.setOwnedSkillEnabled(...target, enabled, kind), {
    errors,
    successMessage: t(skill.enabled ? "agents.skills.disabledNotice" : "agents.skills.enabledNotice"),
  });
  const remove = useWrite(() => api.deleteOwnedSkill(...target, kind), {
    errors,
    successMessage: t("agents.skills.deleted"),
    onSuccess: onDeleted,
  });
  const download = useMutation(() => downloadSkill(skill), {
    errors,
    // A falsy result ends without a toast, so success is announced just when something was saved.
    onSuccess: (saved) => saved && productToast.success(t("attachment.downloadSucceeded")),
  });
  // Nothing is deleted unless the confirmation resolves to a truthy value.
  async function askToRemove() {
    const title = t("agents.deleteTitle", { name: skill.name });
    if (await confirmDeletion(title)) remove.mutate();
  }
  const mayUpdate = may(worker, "UPDATE");
  return (
    <span className="inline-flex items-center gap-3">
      <Switch
        aria-label={t("agents.skills.enable", { name: skill.name })}
        disabled={!mayUpdate}
        checked={enable.pendingInputs[0] ?? skill.enabled}
        onCheckedChange={enable.mutate}
      />
      {mayUpdate && (
        <ActionMenu busy={remove.isPending || download.isPending}>
          <DropdownMenuItem icon={Pencil} onSelect={() => setDialog("edit")}>
            {t("common.edit")}
          </DropdownMenuItem>
          <DropdownMenuItem icon={Upload} onSelect={() => setDialog("replace")}>
            {t("agents.skills.replace")}
          </DropdownMenuItem>
          {kind === "DIGITAL_EMPLOYEE" && (
            <DropdownMenuItem icon={Download} onSelect={() => download.mutate()}>
              {t("common.download")}
            </DropdownMenuItem>
          )}
          <DropdownMenuItem dangerous icon={Trash} onSelect={() => void askToRemove()}>
            {t("common.delete")}
          </DropdownMenuItem>
        </ActionMenu>
      )}
      {dialog === "edit" && (
        <SkillTextsDialog
          skill={skill}
          write={{ ...agentsWrite, errors, successMessage: t("agents.skills.updated") }}
          onSave={({ name, description }, version) =>
            api.updateOwnedSkill(worker.id, skill.id, version, name, description, kind)
          }
          onClose={close}
        />
      )}
      {dialog === "replace" && (
        <SkillPackageDialog
          replaces={skill}
          successMessage={t("agents.skills.packageUpdated")}
          onSave={({ files, name, description }) =>
            api.replaceOwnedSkillFiles(...target, files, name, description, kind)
          }
          onClose={close}
        />
      )}
    </span>
  );
}
