/*
 * Shows the member's copies as a searchable list beside the one that is open, which can be edited,
 * deleted or saved to a wiki as a note. One query holds the whole snapshot; the list, the search
 * and the open copy are all derived from it on each render. Which copy is open is the parent's
 * state, passed in as `openId` and changed through `onOpen`. Editing and deleting invalidate
 * `COPIES`, the key of that query, so changes come back through a reload rather than by patching
 * local data.
 */
import { keepOwnHeading } from "@corvane/client-sdk/personalWiki/noteHeading.ts";
import type { PersonalWikiPage } from "@corvane/client-sdk/personalWiki/cloudPages.ts";
import { holdsWords } from "@corvane/localization/nameSearch.ts";
import Copy from "lucide-react/icons/copy";
import FileText from "lucide-react/icons/file-text";
import Pencil from "lucide-react/icons/pencil";
import Trash from "lucide-react/icons/trash-2";
import { useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { ChoiceState, EmptyState } from "../../components/feedback/EmptyState.tsx";
import { ProductFileTypeIcon } from "../../components/files/ProductFileTypeIcon.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { Page, PageHeader } from "../../components/layout/Page.tsx";
import { SplitView } from "../../components/layout/SplitView.tsx";
import { ListRow } from "../../components/lists/ListRow.tsx";
import { VirtualList } from "../../components/lists/VirtualList.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import type { InvalidationSource } from "../../data/invalidation.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { WikiNoteSave } from "../dialogs/SaveToWikiDialog.tsx";
import { SaveToWikiButton } from "../dialogs/SaveToWikiButton.tsx";
import { useWikiDestination } from "../dialogs/useWikiDestination.ts";
import { ReadingView } from "../reading/ReadingView.tsx";
import { COPIES, copyErrors, type WikiCopiesActions } from "./actions.ts";
import { EditCopyDialog } from "./EditCopyDialog.tsx";

interface WikiCopiesProps {
  readonly actions: WikiCopiesActions;
  readonly wikiSave: WikiNoteSave;
  readonly onChanges: InvalidationSource;
  /**
   * Only an id: one that isn't in the snapshot counts as nothing chosen.
   */
  readonly openId: string | undefined;
  readonly onOpen: (id: string | undefined) => void;
  readonly onBack: () => void;
}

interface OpenedCopyProps extends Pick<WikiCopiesProps, "actions" | "wikiSave"> {
  readonly copy: PersonalWikiPage;
}

/**
 * `WikiCopies` gives this component the copy's id as its key, so choosing another copy mounts it
 * anew and an open edit dialog or a pending delete state never carries over to the next copy.
 */
function OpenedCopy({ copy, actions, wikiSave }: OpenedCopyProps) {
  const t = useTranslate();
  const confirm = useConfirm();
  const [isEditing, setEditing] = useState(false);
  // Kept in state so that `ReadingView` receives the same object on every render of this copy.
  // Another copy gets a new object that starts at 0.
  const [place] = useState({ place: 0 });
  const { id, title, sourceName, bodyMarkdown, isOutdated } = copy;
  // Nothing has to call `onOpen` after a deletion: once the reloaded snapshot lacks the id,
  // `opened` in `WikiCopies` becomes undefined and the view falls back by itself.
  const remove = useMutation(() => actions.delete(id), { errors: copyErrors, invalidates: [COPIES] });
  async function askToDelete(): Promise<void> {
    const confirmed = await confirm({
      title: t("personalWiki.copies.deleteTitle", { name: title }),
      description: t("personalWiki.copies.deleteDescription"),
      confirmLabel: t("common.delete"),
      dangerous: true,
    });
    if (confirmed) remove.mutate();
  }
  // The line under the title is the source name alone, or "Guide.docx · " followed by the outdated
  // label when `isOutdated` is set. When saving to the wiki, the name chosen in the dialog is used
  // both as the note's title and for `keepOwnHeading`, so the two agree even if the member renames
  // the note.
  return (
    <>
      <div className="flex shrink-0 items-center gap-1 px-6 py-3">
        <div className="min-w-0 grow">
          <h2 className="truncate text-lg font-semibold">{title}</h2>
          <p className="truncate text-sm text-muted">
            {[sourceName, ...(isOutdated ? [t("personalWiki.copies.outdated")] : [])].join(" · ")}
          </p>
        </div>
        <IconButton icon={Pencil} label={t("common.edit")} onClick={() => setEditing(true)} />
        <SaveToWikiButton
          {...wikiSave}
          name={title}
          save={(destination, name) =>
            wikiSave.saveNote({ title: name, bodyMarkdown: keepOwnHeading(name, bodyMarkdown) }, destination)
          }
        />
        <IconButton
          icon={Trash}
          label={t("common.delete")}
          busy={remove.isPending}
          onClick={() => void askToDelete()}
        />
      </div>
      <ReadingView label={title} text={bodyMarkdown} path="" place={place} />
      {isEditing && <EditCopyDialog copy={copy} actions={actions} onClose={() => setEditing(false)} />}
    </>
  );
}

/**
 * What the member has copied from the knowledge centre. The control plane keeps it, and agents look there as long as the
 * member has no wiki of their own.
 */
export function WikiCopies({ actions, wikiSave, onChanges, openId, onOpen, onBack }: WikiCopiesProps) {
  const t = useTranslate();
  const [search, setSearch] = useState("");
  const copies = useQuery({
    key: COPIES,
    // The snapshot carries the full text of each page, so searching and opening a copy need no
    // further request.
    load: () => actions.snapshot(),
    staleMs: 0,
    invalidateOn: [onChanges],
  });
  // Chooses only the sentence in the page header; the copies are listed with or without a wiki.
  const { hasNoWiki } = useWikiDestination(wikiSave.loadDestination);
  // An empty list stands in until the first snapshot has arrived, so the filter and the lookup
  // below need no check of their own.
  const pages = copies.data?.pages ?? [];
  // Title and text are searched as one string. The line break keeps their neighbouring words
  // apart: "Travel" and "Rules" must not become "TravelRules".
  const found = pages.filter(({ title, bodyMarkdown }) =>
    holdsWords(`${title}\n${bodyMarkdown}`, search.trim()),
  );
  // Looked up in `pages`, not in `found`, so the open copy stays open when the search hides its
  // row. Both lists hold the same objects, which is why the row can compare `copy === opened` by
  // identity.
  const opened = pages.find(({ id }) => id === openId);
  // The search field stays outside the check for results, so a search that finds nothing can still
  // be changed.
  const list = (
    <>
      <div className="shrink-0 px-3.5 pt-3 pb-2">
        <SearchField className="w-full" value={search} onValueChange={setSearch} />
      </div>
      <div className="flex min-h-0 grow flex-col px-3.5 pb-3">
        {found.length === 0 ? (
          <p className="px-2.5 py-6 text-center text-muted">{t("common.noResults")}</p>
        ) : (
          <VirtualList
            aria-label={t("personalWiki.copies")}
            items={found}
            itemKey={({ id }) => id}
            estimatedHeight={52}
          >
            {(copy) => (
              <ListRow
                leading={<ProductFileTypeIcon filename={copy.sourceName} size={18} />}
                title={copy.title}
                description={<RelativeTime value={copy.updatedAt} />}
                active={copy === opened}
                onOpen={() => onOpen(copy.id)}
              />
            )}
          </VirtualList>
        )}
      </div>
    </>
  );
  // There are two ways back: the one of the split view clears the chosen copy, while the one in
  // the header runs the `onBack` of the parent.
  return (
    <Page>
      <PageHeader
        title={t("personalWiki.copies")}
        description={t(hasNoWiki ? "personalWiki.copies.hint" : "personalWiki.copies.besideWikiHint")}
        className="border-b border-line"
        onBack={onBack}
      />
      <AsyncView
        query={copies}
        errors={copyErrors}
        isEmpty={() => pages.length === 0}
        empty={
          <EmptyState
            icon={Copy}
            title={t("personalWiki.copies.empty")}
            description={t("personalWiki.copies.emptyHint")}
          />
        }
      >
        {() => (
          <SplitView start={list} onBack={opened ? () => onOpen(undefined) : "nothingChosen"}>
            {opened ? (
              <OpenedCopy key={opened.id} copy={opened} actions={actions} wikiSave={wikiSave} />
            ) : (
              <ChoiceState icon={FileText} title={t("personalWiki.copies.choose")} />
            )}
          </SplitView>
        )}
      </AsyncView>
    </Page>
  );
}
