/*
 * Lets the member search documents by title, tick several and hand them over together. Each search
 * text runs its own query, while the ticked documents are kept apart from its results, so they
 * outlast a change of search. Submitting passes them to the caller, whose answer decides whether
 * the dialog closes.
 */
import Library from "lucide-react/icons/library";
import { useState } from "react";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { ProductFileTypeIcon } from "../../components/files/ProductFileTypeIcon.tsx";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useKnowledgeQuery } from "../context.ts";
import { useDocumentPlace } from "../documents/DocumentTable.tsx";
import { knowledgeErrors } from "../errors.ts";
import type { KnowledgeChoice } from "./choice.ts";

interface KnowledgePickerDialogProps {
  /** False refuses them, and the dialog stays open. */
  readonly onPick: (documents: readonly KnowledgeChoice[]) => boolean;
  /**
   * Called when the dialog is dismissed and also after onPick has accepted the documents.
   */
  readonly onClose: () => void;
}

/** Picks documents that the member may read, by their titles. */
export function KnowledgePickerDialog({ onPick, onClose }: KnowledgePickerDialogProps) {
  const t = useTranslate();
  const placeOf = useDocumentPlace();
  const [query, setQuery] = useState("");
  // Keeps whole choices rather than ids, because a later search may no longer list a document
  // whose title and version are still needed. A Map also preserves the order of ticking, in which
  // the documents are handed over.
  const [picked, setPicked] = useState<ReadonlyMap<string, KnowledgeChoice>>(new Map());
  const documents = useKnowledgeQuery({
    key: ["documents", "picker", query],
    // Asks for no further pages. With 73 matches, 50 are listed and a line below says that there
    // are more, so the member has to narrow the search.
    load: ({ api }) => api.listKnowledgeDocuments({ query, pageSize: 50 }),
    keepPrevious: true,
  });
  // Works on a copy, since React would not notice a change inside the existing Map.
  function toggle(choice: KnowledgeChoice) {
    const next = new Map(picked);
    // Map.delete returns false when the id was absent, so one call both removes a ticked document
    // and tells that an unticked one has to be added.
    if (!next.delete(choice.id)) next.set(choice.id, choice);
    setPicked(next);
  }
  // Submitting needs at least one pick. The closing call depends on onPick returning true, so a
  // refusal leaves the ticks and the search in place.
  return (
    <FormDialog
      title={t("knowledgeCenter.pickTitle")}
      submitLabel={t("common.add")}
      submitDisabled={picked.size === 0}
      onSubmit={() => onPick([...picked.values()]) && onClose()}
      onClose={onClose}
    >
      <SearchField
        autoFocus
        className="mb-2"
        maxLength={100}
        placeholder={t("knowledgeCenter.searchTitles")}
        value={query}
        onValueChange={setQuery}
      />
      <div className="h-80 overflow-y-auto">
        <AsyncView
          query={documents}
          errors={knowledgeErrors}
          empty={<EmptyState icon={Library} title={t("common.noResults")} />}
        >
          {({ items, total }) => (
            <>
              {items.map((document) => {
                const { id, title, fileName, revision, publishedRevision } = document;
                // The published version is preferred to the latest one: with revision 5 and
                // publishedRevision 3, the choice holds 3. Without a published version it holds 5.
                // The number is fixed at the moment of ticking and does not follow later results.
                return (
                  <Checkbox
                    key={id}
                    className="w-full py-1.5"
                    checked={picked.has(id)}
                    description={placeOf(document)}
                    onCheckedChange={() => toggle({ id, title, version: publishedRevision ?? revision })}
                  >
                    <span className="flex items-center gap-2">
                      <ProductFileTypeIcon filename={fileName} />
                      <span className="truncate">{title}</span>
                    </span>
                  </Checkbox>
                );
              })}
              {total > items.length && <p className="py-2 text-sm text-muted">{t("common.moreResults")}</p>}
            </>
          )}
        </AsyncView>
      </div>
    </FormDialog>
  );
}
