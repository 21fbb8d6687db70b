import { knowledgeDocumentRoute } from "@corvane/client-sdk/knowledge/places.ts";
import type { KnowledgeAction, KnowledgeDocument } from "@corvane/client-sdk/knowledge/records.ts";
import { PERSONAL_LIBRARY } from "@corvane/client-sdk/knowledge/records.ts";
import BookPlus from "lucide-react/icons/book-plus";
import Download from "lucide-react/icons/download";
import EyeOff from "lucide-react/icons/eye-off";
import FileUp from "lucide-react/icons/file-up";
import History from "lucide-react/icons/history";
import Pencil from "lucide-react/icons/pencil";
import RefreshCw from "lucide-react/icons/refresh-cw";
import SlidersHorizontal from "lucide-react/icons/sliders-horizontal";
import Trash from "lucide-react/icons/trash-2";
import Undo from "lucide-react/icons/undo-2";
import { useState } from "react";
import { pickFiles } from "../../attachments/pickFiles.ts";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { downloadBlob } from "../../components/files/downloadBlob.ts";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem, DropdownMenuSeparator } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { addableFiles, requestKnowledgeAddition } from "../adding/requests.ts";
import { useKnowledgeLibrary } from "../adding/TargetFields.tsx";
import { createAdding } from "../adding/uploads.ts";
import { useKnowledge, useKnowledgeBootstrap } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";
import { useDocumentChange } from "./actions.ts";
import { HistorySheet } from "./HistorySheet.tsx";
import { PropertiesSheet } from "./PropertiesSheet.tsx";

/** Larger files are saved by the browser, which needn't hold them in memory. */
const MAX_BUFFERED_BYTES = 100 * 1024 * 1024;

export function useDownload({ id, byteSize }: KnowledgeDocument) {
  const { client } = useKnowledge();
  return useMutation(
    async (revision: number | undefined) => {
      if (byteSize <= MAX_BUFFERED_BYTES) {
        const { bytes, filename } = await client.api.downloadKnowledgeDocument(id, revision);
        return downloadBlob(filename, new Blob([new Uint8Array(bytes)]));
      }
      const { downloadUrl } = await client.api.openKnowledgeDocument(id, {
        locale: "en-US",
        theme: "light",
        ...(revision !== undefined && { revision }),
      });
      window.open(downloadUrl, "_blank", "noopener,noreferrer");
    },
    { errors: knowledgeErrors },
  );
}

/** For a file that is changed in other programs. Nothing for who may add none where the document is. */
function useNewVersion(document: KnowledgeDocument): (() => Promise<void>) | undefined {
  const { client } = useKnowledge();
  const limits = useKnowledgeBootstrap().data?.limits;
  const { title, libraryId, canEdit, textEditable } = document;
  const isChangedElsewhere = canEdit && !textEditable;
  const library = useKnowledgeLibrary(isChangedElsewhere ? libraryId : undefined).data;
  if (!isChangedElsewhere || (libraryId !== PERSONAL_LIBRARY && !library?.canContribute)) return undefined;
  return async () => {
    const files = await pickFiles({ multiple: false, givesOriginals: true });
    if (!files) return;
    const adding = createAdding(client, document);
    adding.add(await addableFiles(files), limits);
    requestKnowledgeAddition({ libraryId, version: { title, adding } });
  };
}

interface DocumentMenuProps {
  readonly document: KnowledgeDocument;
  /** The version in view, which is the one that is downloaded; nothing for the newest. */
  readonly revision: number | undefined;
  /** Where the document already has its tab, opening it once more would only show that. */
  readonly onEdit?: () => void;
  readonly onViewVersion: (revision: number) => void;
  readonly onDeleted: () => void;
}

/** What can be done with a document beyond its next step. */
export function DocumentMenu({ document, revision, onEdit, onViewVersion, onDeleted }: DocumentMenuProps) {
  const t = useTranslate();
  const confirm = useConfirm();
  const { client, openDocument } = useKnowledge();
  const [sheet, setSheet] = useState<"history" | "properties">();
  const closeSheet = () => setSheet(undefined);
  const change = useDocumentChange(document);
  const remove = useDocumentChange(document, onDeleted);
  const download = useDownload(document);
  const addVersion = useNewVersion(document);
  const copyToWiki = useMutation(() => client.api.addKnowledgeWikiPage({ documentId: document.id }), {
    errors: knowledgeErrors,
    onSuccess: ({ id: page }) =>
      productToast.success(t("knowledgeCenter.copiedToWiki"), {
        action: {
          label: t("common.open"),
          onClick: () => openDocument(`/wiki/copies?page=${page}`, t("personalWiki.copies")),
        },
      }),
  });
  const { id, title, actions, textEditable, libraryId } = document;
  const allows = (action: KnowledgeAction) => actions.includes(action);

  async function unpublish(): Promise<void> {
    const confirmed = await confirm({
      title: t("knowledgeCenter.unpublishTitle", { title }),
      description: t("knowledgeCenter.unpublishHint"),
      confirmLabel: t("knowledgeCenter.unpublish"),
      dangerous: true,
    });
    if (confirmed) change.mutate({ action: "unpublish" });
  }
  async function moveToRecycleBin(): Promise<void> {
    const confirmed = await confirm({
      title: t("knowledgeCenter.deleteTitle", { title }),
      description: t("knowledgeCenter.deleteHint"),
      confirmLabel: t("common.delete"),
      dangerous: true,
    });
    if (confirmed) remove.mutate({ action: "delete" });
  }
  return (
    <>
      <ActionMenu size="default" busy={change.isPending || download.isPending || copyToWiki.isPending}>
        {textEditable && (
          <DropdownMenuItem
            icon={Pencil}
            onSelect={onEdit ?? (() => openDocument(knowledgeDocumentRoute(id, { edit: true }), title))}
          >
            {t("common.edit")}
          </DropdownMenuItem>
        )}
        {addVersion && (
          <DropdownMenuItem icon={FileUp} onSelect={() => void addVersion()}>
            {t("knowledgeCenter.newVersion")}
          </DropdownMenuItem>
        )}
        <DropdownMenuItem icon={SlidersHorizontal} onSelect={() => setSheet("properties")}>
          {t("knowledgeCenter.properties")}
        </DropdownMenuItem>
        {/* Readers know the published version only. */}
        {(document.canEdit || actions.length > 0) && (
          <DropdownMenuItem icon={History} onSelect={() => setSheet("history")}>
            {t("knowledgeCenter.lifecycleHistory")}
          </DropdownMenuItem>
        )}
        <DropdownMenuItem icon={Download} onSelect={() => download.mutate(revision)}>
          {t("common.download")}
        </DropdownMenuItem>
        {document.fileMeta.parseStatus === "ready" && (
          <DropdownMenuItem icon={BookPlus} onSelect={() => copyToWiki.mutate()}>
            {t("knowledgeCenter.copyToWiki")}
          </DropdownMenuItem>
        )}
        {allows("process") && (
          <DropdownMenuItem icon={RefreshCw} onSelect={() => change.mutate({ action: "process" })}>
            {t("knowledgeCenter.process")}
          </DropdownMenuItem>
        )}
        {(["withdraw", "reopen"] as const).filter(allows).map((action) => (
          <DropdownMenuItem key={action} icon={Undo} onSelect={() => change.mutate({ action })}>
            {t(`knowledgeCenter.${action}`)}
          </DropdownMenuItem>
        ))}
        {(allows("unpublish") || allows("delete")) && <DropdownMenuSeparator />}
        {allows("unpublish") && (
          <DropdownMenuItem dangerous icon={EyeOff} onSelect={() => void unpublish()}>
            {t("knowledgeCenter.unpublish")}
          </DropdownMenuItem>
        )}
        {allows("delete") && (
          <DropdownMenuItem dangerous icon={Trash} onSelect={() => void moveToRecycleBin()}>
            {t(libraryId === PERSONAL_LIBRARY ? "common.delete" : "knowledgeCenter.deleteFromLibrary")}
          </DropdownMenuItem>
        )}
      </ActionMenu>
      {sheet === "properties" && <PropertiesSheet document={document} onClose={closeSheet} />}
      {sheet === "history" && (
        <HistorySheet
          document={document}
          onClose={closeSheet}
          onView={(revision) => {
            closeSheet();
            onViewVersion(revision);
          }}
        />
      )}
    </>
  );
}
