/*
 * Offers the ways to add a skill to a layer and opens the matching dialog. The layer decides the
 * arrangement: in the workspace layer the prominent button uploads to the hub and the menu holds
 * creation, while elsewhere the two trade places. One state value names the open dialog, and each
 * dialog is mounted only while open, so its inputs start fresh every time.
 */
import type { SkillsPageSetup } from "@corvane/client-sdk/skills/pageModels.ts";
import type { WritableSkillLayer } from "@corvane/client-sdk/skills/records.ts";
import ChevronDown from "lucide-react/icons/chevron-down";
import Link from "lucide-react/icons/link";
import Monitor from "lucide-react/icons/monitor";
import Plus from "lucide-react/icons/plus";
import Upload from "lucide-react/icons/upload";
import Video from "lucide-react/icons/video";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../components/overlays/DropdownMenu.tsx";
import { Tooltip } from "../../components/overlays/Tooltip.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { SkillActions } from "../actions.ts";
import { SkillTextsDialog } from "../SkillTextsDialog.tsx";
import { RuntimeDialog, UploadDialog, UrlDialog } from "./ImportDialogs.tsx";

function SkillHubPublishButton({
  mayUpload,
  onClick,
}: {
  readonly mayUpload: boolean;
  readonly onClick: () => void;
}) {
  const t = useTranslate();
  // Serves as both tooltip and accessible label, so the reason for the disabled button reaches
  // screen readers too. When uploading is allowed it is undefined, and the button keeps its
  // visible text as its name.
  const refusal = mayUpload ? undefined : t("skills.skillHub.uploadOwnerOnly");
  // The span is what the tooltip attaches to. A disabled button fires no pointer events of its
  // own, so without the wrapper the refusal would not appear on hover.
  return (
    <Tooltip content={refusal ?? t("skills.skillHub.uploadDescription")}>
      <span className="inline-flex">
        <Button tone="primary" icon={Upload} disabled={!mayUpload} aria-label={refusal} onClick={onClick}>
          {t("skills.skillHub.uploadToHub")}
        </Button>
      </span>
    </Tooltip>
  );
}

interface AddSkillActionsProps {
  readonly layer: WritableSkillLayer;
  readonly model: SkillsPageSetup;
  /**
   * Used to narrow the runner devices down to the user's own before they reach the runtime dialog.
   */
  readonly actorId: string;
  readonly actions: SkillActions;
  /**
   * Called only after creation from texts, with the new skill's ID. The upload, URL and runtime
   * dialogs do not report through it.
   */
  readonly onCreated: (id: string) => void;
  /**
   * Without it the menu has no recorder entry; the workspace layer leaves the entry out in any
   * case.
   */
  readonly onOpenRecorder?: (() => void) | undefined;
}

/** Every way to get a new skill into a layer. */
export function AddSkillActions({
  layer,
  model,
  actorId,
  actions,
  onCreated,
  onOpenRecorder,
}: AddSkillActionsProps) {
  const t = useTranslate();
  const [dialog, setDialog] = useState<"create" | "upload" | "url" | "runtime">();
  const isHub = layer === "WORKSPACE";
  // Two separate rights apply: uploading to the hub for the workspace layer, creating skills for
  // the others. Holding one does not imply the other.
  const mayAdd = isHub ? model.canUploadToSkillHub : model.canCreate;
  const common = { layer, actions, onClose: () => setDialog(undefined) };
  // Without the right to add, the workspace layer still shows its upload button, disabled and with
  // the reason, while other layers show nothing. The upload dialog is the same in both
  // arrangements; only the control that opens it differs.
  return (
    <>
      {mayAdd && (
        <DropdownMenu>
          <DropdownMenuTrigger variant="field">
            {t("skills.import")}
            <ChevronDown aria-hidden="true" className="size-4 text-muted" />
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            <DropdownMenuItem
              icon={isHub ? Plus : Upload}
              onSelect={() => setDialog(isHub ? "create" : "upload")}
            >
              {t(isHub ? "skills.create" : "skills.importUpload")}
            </DropdownMenuItem>
            <DropdownMenuItem icon={Link} onSelect={() => setDialog("url")}>
              {t("skills.importUrl")}
            </DropdownMenuItem>
            <DropdownMenuItem icon={Monitor} onSelect={() => setDialog("runtime")}>
              {t("skills.importRuntime")}
            </DropdownMenuItem>
            {!isHub && onOpenRecorder && (
              <DropdownMenuItem icon={Video} onSelect={onOpenRecorder}>
                {t("skills.recorder")}
              </DropdownMenuItem>
            )}
          </DropdownMenuContent>
        </DropdownMenu>
      )}
      {isHub && <SkillHubPublishButton mayUpload={mayAdd} onClick={() => setDialog("upload")} />}
      {!isHub && mayAdd && (
        <Button tone="primary" icon={Plus} onClick={() => setDialog("create")}>
          {t("skills.create")}
        </Button>
      )}
      {dialog === "create" && (
        <SkillTextsDialog
          description={isHub ? t("skills.skillHub.uploadDescription") : undefined}
          onSave={async (texts) => onCreated((await actions.create(layer, texts)).id)}
          onClose={common.onClose}
        />
      )}
      {dialog === "upload" && <UploadDialog {...common} categories={model.skillHubCategories} />}
      {dialog === "url" && <UrlDialog {...common} />}
      {dialog === "runtime" && (
        <RuntimeDialog
          {...common}
          devices={model.runnerDevices.filter(({ ownerActorId }) => ownerActorId === actorId)}
        />
      )}
    </>
  );
}
