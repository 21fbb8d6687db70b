/*
 * Lists the libraries page by page with a search field, and lets an administrator create a new
 * one. The search text and the page live in one view object that feeds both the query key and the
 * request, so typing or paging loads a new list. Creating asks for no more than a name and a
 * description; on success the dialog closes and the route moves to the settings of the new
 * library, where the rest can be set.
 */
import type { KnowledgeLibrary } from "@corvane/client-sdk/knowledge/records.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import ChevronRight from "lucide-react/icons/chevron-right";
import Library from "lucide-react/icons/library";
import Plus from "lucide-react/icons/plus";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { NumberedPagination } from "../../components/lists/NumberedPagination.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { usePagedView } from "../../memberships/PagedTable.tsx";
import { KNOWLEDGE, useKnowledge, useKnowledgeQuery } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";
import { librarySettingsRoute } from "../libraries/LibrariesTab.tsx";

/**
 * Mounted only while it is open, so the fields start empty each time.
 */
function NewLibraryDialog({ onClose }: { readonly onClose: () => void }) {
  const t = useTranslate();
  const { client, navigate } = useKnowledge();
  const [name, setName] = useState("");
  const [description, setDescription] = useState("");
  // A new library starts visible to the workspace, with no readers, editors or reviewers named.
  // The key to invalidate stops at "libraries", which is broader than the list's own key, because
  // other places such as the search toolbar load libraries too.
  const form = useWriteForm(
    () =>
      client.api.createKnowledgeLibrary({
        name: name.trim(),
        description: trimText(description),
        visibility: "workspace",
        readerIds: [],
        editorIds: [],
        reviewerIds: [],
      }),
    {
      invalidates: [[KNOWLEDGE, "libraries"]],
      errors: knowledgeErrors,
      onClose,
      // Needs the id from the answer, so the move to the settings page can't happen before the
      // library exists.
      onSuccess({ id }) {
        onClose();
        navigate(librarySettingsRoute(id));
      },
    },
  );
  // The submit button uses the same trim as the request: a name of spaces alone would be sent as
  // an empty string, so it counts as missing.
  return (
    <FormDialog
      {...form}
      title={t("knowledgeCenter.newLibrary")}
      description={t("knowledgeCenter.newLibraryHint")}
      submitLabel={t("common.create")}
      submitDisabled={name.trim() === ""}
    >
      <Field label={t("common.name")}>
        <Input autoFocus maxLength={100} value={name} onValueChange={setName} />
      </Field>
      <Field label={t("common.description")}>
        <Textarea rows={2} maxLength={1000} value={description} onValueChange={setDescription} />
      </Field>
    </FormDialog>
  );
}

/** All libraries of the workspace; a click opens a library's settings. */
export function LibraryList() {
  const t = useTranslate();
  const { navigate } = useKnowledge();
  // Controls whether the dialog is mounted at all, not just whether it is visible.
  const [isCreating, setCreating] = useState(false);
  // The search text sits beside the page and page size, so one object describes the list on screen
  // completely.
  const [view, setView] = usePagedView({ query: "" });
  const libraries = useKnowledgeQuery({
    key: ["libraries", "list", view],
    // The search runs on the server. Filtering the loaded items instead would miss matches on
    // other pages.
    load: ({ api }) => api.listKnowledgeLibraries(view.query, view.page, view.pageSize),
    keepPrevious: true,
  });
  const create = (
    <Button icon={Plus} tone="primary" onClick={() => setCreating(true)}>
      {t("knowledgeCenter.newLibrary")}
    </Button>
  );
  // Builds the muted line under a name. A workspace library with 12 documents and no reviewers
  // gives its visibility, the count for 12 and the "unreviewed" text, joined by dots. Whether a
  // library is reviewed isn't stored as a flag here; it follows from having at least one reviewer.
  const summary = ({ documentCount, visibility, reviewerIds }: KnowledgeLibrary) =>
    [
      t(`knowledgeCenter.visibility.${visibility}`),
      t("knowledgeCenter.documentCount", { count: documentCount }),
      reviewerIds.length > 0
        ? t("knowledgeCenter.reviewerCount", { count: reviewerIds.length })
        : t("knowledgeCenter.unreviewed"),
    ].join(" · ");
  // An empty answer can mean two things, so the text depends on the search: with a query it says
  // that nothing was found, without one it says that there are no libraries yet and adds the hint
  // about creating one. The pagination appears only when the total exceeds one page: at a page
  // size of 20, a total of 20 shows none and 21 does.
  return (
    <section aria-label={t("knowledgeCenter.tab.libraries")}>
      <div className="mb-3 flex items-center justify-between gap-3">
        <SearchField
          what={t("knowledgeCenter.tab.libraries")}
          className="w-60"
          maxLength={100}
          value={view.query}
          onValueChange={(query) => setView({ query })}
        />
        {create}
      </div>
      <AsyncView
        query={libraries}
        errors={knowledgeErrors}
        empty={
          <EmptyState
            icon={Library}
            title={t(view.query ? "common.noResults" : "knowledgeCenter.librariesEmpty")}
            description={view.query ? undefined : t("knowledgeCenter.newLibraryHint")}
          />
        }
      >
        {({ items, total }) => (
          <>
            <ul className="divide-y divide-line rounded-lg border border-line bg-surface">
              {items.map((library) => (
                <li key={library.id}>
                  <button
                    type="button"
                    className="flex min-h-14 w-full items-center gap-3 px-4 py-2.5 text-left hover:bg-fill/50 focus-visible:-outline-offset-2"
                    onClick={() => navigate(librarySettingsRoute(library.id))}
                  >
                    <Library aria-hidden="true" className="size-4.5 shrink-0 text-accent-ink" />
                    <span className="min-w-0 grow">
                      <span className="block truncate font-medium">{library.name}</span>
                      <span className="block truncate text-sm text-muted">{summary(library)}</span>
                    </span>
                    <ChevronRight aria-hidden="true" className="size-4 shrink-0 text-muted" />
                  </button>
                </li>
              ))}
            </ul>
            {total > view.pageSize && (
              <NumberedPagination
                className="pt-3"
                page={view.page}
                pageSize={view.pageSize}
                total={total}
                onChange={setView}
              />
            )}
          </>
        )}
      </AsyncView>
      {isCreating && <NewLibraryDialog onClose={() => setCreating(false)} />}
    </section>
  );
}
