/*
 * Draws the controls that act on one skill: its picture, its switch, the button that adds a hub
 * skill and the menu of further actions. They hold no state of their own. Whether a skill is busy
 * or switched on is asked of `commands` at each render, and every click goes back to it. The row's
 * `layer` and `allowedActions` decide what is offered or disabled.
 */
import type { SkillRow } from "@corvane/client-sdk/skills/pageModels.ts";
import Check from "lucide-react/icons/check";
import Download from "lucide-react/icons/download";
import Image from "lucide-react/icons/image";
import Plus from "lucide-react/icons/plus";
import Share from "lucide-react/icons/share";
import Trash from "lucide-react/icons/trash";
import type { ReactNode } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { cn } from "../components/cn.ts";
import { Badge } from "../components/feedback/Badge.tsx";
import { Switch } from "../components/forms/Switch.tsx";
import { ActionMenu } from "../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../components/overlays/DropdownMenu.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { SkillPicture } from "./SkillPicture.tsx";
import type { SkillCommands } from "./useSkillCommands.ts";

/** What a skill's row and its page have in common. */

interface ControlProps {
  readonly skill: SkillRow;
  readonly commands: SkillCommands;
}

export const mayUpdate = ({ allowedActions }: SkillRow): boolean => allowedActions.includes("UPDATE");

/**
 * Goes by the row's own `enabled`, whereas the switch asks `commands`. The caller's `className`
 * comes after the muted colours.
 */
export function SkillAvatar({ skill, className }: { readonly skill: SkillRow; readonly className?: string }) {
  return <SkillPicture skill={skill} className={cn(!skill.enabled && "bg-fill text-muted", className)} />;
}

export function SkillSwitch({ skill, commands }: ControlProps) {
  const t = useTranslate();
  // For a builtin skill the switch is labelled as auto invocation and stays usable without
  // "UPDATE". In the other layers a row without "UPDATE" gets a disabled switch.
  const isBuiltin = skill.layer === "builtin";
  return (
    <Switch
      aria-label={t(isBuiltin ? "skills.autoInvocationNamed" : "skills.enableNamed", { name: skill.name })}
      className="align-middle"
      checked={commands.isEnabled(skill)}
      disabled={!isBuiltin && !mayUpdate(skill)}
      onCheckedChange={(enabled) => commands.setEnabled(skill, enabled)}
    />
  );
}

export function AddFromHubButton({
  skill,
  commands,
  compact,
}: ControlProps & { readonly compact?: boolean }) {
  const t = useTranslate();
  // Comes before the button, so a skill that the user already has shows the badge even when it is
  // disabled.
  if (skill.addedByCurrentUser) {
    return (
      <Badge tone="success" icon={Check}>
        {t("skills.skillHub.added")}
      </Badge>
    );
  }
  return (
    <Button
      tone={compact ? "secondary" : "primary"}
      size={compact ? "compact" : "default"}
      icon={Plus}
      disabled={!skill.enabled}
      busy={commands.isBusy(skill)}
      onClick={() => commands.addFromHub(skill)}
    >
      {t(compact ? "common.add" : "skills.skillHub.add")}
    </Button>
  );
}

interface SkillMenuProps extends ControlProps {
  /**
   * Runs only when `commands.remove` resolves to a true value, so a page can leave a deleted skill
   * but stays where it is otherwise.
   */
  readonly onDeleted?: () => void;
  /** Further items, shown first. */
  readonly children?: ReactNode;
}

export function SkillMenu({ skill, commands, onDeleted, children }: SkillMenuProps) {
  const t = useTranslate();
  const isPersonal = skill.layer === "personal";
  // A personal skill always has a menu, because export needs no permission. In the other layers
  // the whole menu, `children` included, depends on "UPDATE"; "PUBLISH" or "DELETE" alone doesn't
  // bring it up.
  if (!isPersonal && !mayUpdate(skill)) return null;
  return (
    <ActionMenu busy={commands.isBusy(skill)}>
      {children}
      {mayUpdate(skill) && (
        <DropdownMenuItem icon={Image} onSelect={() => commands.changeAvatar(skill)}>
          {t("skills.avatar.change")}
        </DropdownMenuItem>
      )}
      {isPersonal && (
        <DropdownMenuItem icon={Download} onSelect={() => commands.download(skill)}>
          {t("skills.export")}
        </DropdownMenuItem>
      )}
      {skill.allowedActions.includes("PUBLISH") && (
        <DropdownMenuItem icon={Share} onSelect={() => commands.publish(skill)}>
          {t("skills.skillHub.uploadToHub")}
        </DropdownMenuItem>
      )}
      {skill.allowedActions.includes("DELETE") && (
        <DropdownMenuItem
          dangerous
          icon={Trash}
          onSelect={() => void commands.remove(skill).then((done) => done && onDeleted?.())}
        >
          {t("common.delete")}
        </DropdownMenuItem>
      )}
    </ActionMenu>
  );
}
