/*
 * Offers a menu of what the host can do with one file, building it from the actions found in the
 * resource scope. An action that the host doesn't provide has no item, and without a directory or
 * any items nothing is rendered. Each chosen item's promise is passed to the scope's report
 * function. Saving to the wiki takes a further step, since its item merely opens a dialog that
 * does the saving.
 */
import BookOpen from "lucide-react/icons/book-open";
import BookPlus from "lucide-react/icons/book-plus";
import Copy from "lucide-react/icons/copy";
import Download from "lucide-react/icons/download";
import ExternalLink from "lucide-react/icons/external-link";
import FolderOpen from "lucide-react/icons/folder-open";
import Library from "lucide-react/icons/library";
import { useState } from "react";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { ActionMenu } from "../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../components/overlays/DropdownMenu.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { SaveToWikiDialog } from "../personalWiki/dialogs/SaveToWikiDialog.tsx";
import { useResourceReport, useResources } from "./resourceScope.tsx";
import type { FileTarget } from "./types.ts";

/** The operations that the conversation's actions offer for a file. */
export function FileMenu({
  file: { path, attachment },
  className = "",
}: {
  readonly file: FileTarget;
  readonly className?: string;
}) {
  const t = useTranslate();
  const report = useResourceReport();
  const { actions, directory } = useResources();
  const [isSavingToWiki, setSavingToWiki] = useState(false);
  // An attachment's own name comes first; otherwise the last part of the path is used, with either
  // kind of slash, so "docs\plan.md" gives "plan.md".
  const name = attachment?.name ?? path.split(/[\\/]/).at(-1) ?? path;
  // Has to come after the hooks, which React needs to be called in the same order on every render.
  if (!directory) return null;
  const {
    openResource,
    openMarkdownResource,
    revealResource,
    copyResource,
    saveResource,
    saveToKnowledge,
    wikiSave,
    resourceRevealTarget = "file-manager",
  } = actions;
  // A missing action leaves undefined in the list, and a path that isn't Markdown leaves false;
  // the filter at the end removes both. The order here is the order in the menu.
  const items = [
    openResource && {
      icon: ExternalLink,
      label: t("desktop.workbench.preview.openExternally"),
      run: () => openResource(directory, path, attachment),
    },
    /\.(?:md|markdown)$/i.test(path) &&
      openMarkdownResource && {
        icon: BookOpen,
        label: t("desktop.workbench.preview.openInEditor"),
        run: () => openMarkdownResource(directory, path),
      },
    revealResource && {
      icon: FolderOpen,
      label: t(`desktop.workbench.preview.reveal.${resourceRevealTarget}`),
      run: () => revealResource(directory, path),
    },
    copyResource && {
      icon: Copy,
      label: t("desktop.workbench.preview.copyFile"),
      // The notice waits for the copy to finish, so a failed copy goes to the report without one.
      run: () => copyResource(directory, path).then(() => productToast.success(t("common.copied"))),
    },
    saveResource && {
      icon: Download,
      label: t("desktop.workbench.preview.saveAs"),
      run: () => saveResource(directory, path),
    },
    saveToKnowledge && {
      icon: Library,
      label: t("knowledgeCenter.adding.saveTitle"),
      run: async () => saveToKnowledge(directory, path, name),
    },
    wikiSave && {
      icon: BookPlus,
      label: t("personalWiki.addToWiki"),
      // Async so that it returns a promise like the other items. The dialog is rendered beside the
      // menu, not inside it, and so doesn't depend on the menu staying open.
      run: async () => setSavingToWiki(true),
    },
  ].filter((item) => typeof item === "object");
  if (items.length === 0) return null;
  return (
    <>
      <ActionMenu name={name} className={className}>
        {items.map(({ icon, label, run }) => (
          <DropdownMenuItem key={label} icon={icon} onSelect={() => report(run())}>
            {label}
          </DropdownMenuItem>
        ))}
      </ActionMenu>
      {wikiSave && isSavingToWiki && (
        <SaveToWikiDialog
          {...wikiSave}
          name={name}
          save={(destination, name) =>
            wikiSave.saveAttachment(directory, { path, attachment }, name, destination)
          }
          onClose={() => setSavingToWiki(false)}
        />
      )}
    </>
  );
}
