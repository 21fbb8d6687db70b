/*
 * Offers archive, restore and delete for one squad, both in the directory's rows and on the detail
 * page. Each choice becomes a squad command carrying the id and version of the squad as rendered,
 * and success is announced with a toast.
 */
import type { Squad } from "@corvane/client-sdk/squads/records.ts";
import Archive from "lucide-react/icons/archive";
import ArchiveRestore from "lucide-react/icons/archive-restore";
import Trash2 from "lucide-react/icons/trash-2";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { ActionMenu } from "../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../components/overlays/DropdownMenu.tsx";
import { useConfirm } from "../components/overlays/useConfirm.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { useSquadCommand } from "./context.ts";

/**
 * The keys double as the command types and as the names looked up in `allowedActions`, so a new
 * entry here also widens `Change`.
 */
const NOTICES = { ARCHIVE: "squads.archived", RESTORE: "squads.restored", DELETE: "squads.deleted" } as const;
type Change = keyof typeof NOTICES;

interface SquadMenuProps {
  readonly squad: Squad;
  readonly size?: "compact" | "default";
  readonly onDeleted?: () => void;
}

export function SquadMenu({ squad, size, onDeleted }: SquadMenuProps) {
  const t = useTranslate();
  const confirm = useConfirm();
  const { id: squadId, version, name, allowedActions } = squad;
  // One mutation serves all three commands, so `type` is read back from the submitted command to
  // pick the notice, and the menu is busy while one of them is pending.
  const change = useSquadCommand<Change>({
    onSuccess(_result, { type }) {
      productToast.success(t(NOTICES[type]));
      if (type === "DELETE") onDeleted?.();
    },
  });
  const may = (type: Change) => allowedActions.includes(type);
  // The version sent is that of the squad last rendered; a conflict has its own text in
  // `squadErrors`.
  const run = (type: Change) => change.mutate({ type, squadId, version });
  async function askToDelete() {
    const texts = { title: t("squads.deleteTitle", { name }), description: t("squads.deleteDescription") };
    // Just deletion asks first. Archive and restore run at once, since each can be undone by the
    // other.
    if (await confirm({ ...texts, confirmLabel: t("common.delete"), dangerous: true })) run("DELETE");
  }
  // With none of the three actions allowed there is no menu button at all, instead of one that
  // opens an empty list.
  if (!may("ARCHIVE") && !may("RESTORE") && !may("DELETE")) return undefined;
  return (
    <ActionMenu size={size} busy={change.isPending}>
      {may("ARCHIVE") && (
        <DropdownMenuItem icon={Archive} onSelect={() => run("ARCHIVE")}>
          {t("squads.archive")}
        </DropdownMenuItem>
      )}
      {may("RESTORE") && (
        <DropdownMenuItem icon={ArchiveRestore} onSelect={() => run("RESTORE")}>
          {t("squads.restore")}
        </DropdownMenuItem>
      )}
      {may("DELETE") && (
        <DropdownMenuItem dangerous icon={Trash2} onSelect={() => void askToDelete()}>
          {t("common.delete")}
        </DropdownMenuItem>
      )}
    </ActionMenu>
  );
}
