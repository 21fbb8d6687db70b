/*
 * Shows the memory as a searchable, sorted and paged list of topics, each of which opens to its
 * facts. The toolbar and the pagination change one `View`, which is both part of the query key and
 * the body of the request, so a change there loads another page. The loaded page carries two
 * versions: the library's goes with moving topics and creating categories, the memory's with edits
 * to single facts. Saved changes come back through the shared key and the update event, which make
 * the query load again.
 */
import {
  memoryBrowseCategories,
  parseMemoryLibraryPage,
  type MemoryLibraryItem,
} from "@corvane/client-sdk/digitalCompanion/memoryResponses.ts";
import FolderInput from "lucide-react/icons/folder-input";
import FolderPlus from "lucide-react/icons/folder-plus";
import SearchX from "lucide-react/icons/search-x";
import Sparkles from "lucide-react/icons/sparkles";
import { useState } from "react";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { Toolbar } from "../../components/layout/Page.tsx";
import { NumberedPagination } from "../../components/lists/NumberedPagination.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import {
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
} from "../../components/overlays/DropdownMenu.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { Disclosure } from "./Disclosure.tsx";
import { MemoryFact } from "./MemoryFact.tsx";
import { MEMORY_KEY, onMemoryUpdated, useMemorySave, useMemorySource } from "./memoryPort.ts";

const SORTS = ["updated_desc", "updated_asc", "title_asc"] as const;
/**
 * The smallest size also decides whether pagination appears at all: 10 topics show none, 11 do.
 */
const PAGE_SIZES = [10, 20, 50, 100] as const;
const MAX_CATEGORY_NAME = 100;

/**
 * Each field takes part in the query key, so whatever is added here causes a new load when it
 * changes.
 */
interface View {
  readonly page: number;
  readonly pageSize: (typeof PAGE_SIZES)[number];
  readonly category: string;
  readonly search: string;
  readonly sort: (typeof SORTS)[number];
}

/**
 * "all" must match the value of the extra choice in the category select and the test in
 * `isFiltered`.
 */
const FIRST_VIEW: View = { page: 1, pageSize: 20, category: "all", search: "", sort: "updated_desc" };

/**
 * Creates a category against the library version of the loaded page and stays open with the typed
 * name if saving fails.
 */
function NewCategoryDialog({ version, onClose }: { readonly version: number; readonly onClose: () => void }) {
  const t = useTranslate();
  const { request } = useMemorySource();
  const save = useMemorySave();
  const [name, setName] = useState("");
  // Keeps the error back until the first submit; from then on it follows the typing.
  const [asked, setAsked] = useState(false);
  // Measured after trimming, as the name is sent: three spaces count as 0 and are refused, and 100
  // letters with a space behind them still pass.
  const length = name.trim().length;
  const isValid = length >= 1 && length <= MAX_CATEGORY_NAME;
  async function submit(): Promise<void> {
    setAsked(true);
    if (!isValid) return;
    const isSaved = await save.run({
      message: t("memoryLibrary.saved"),
      perform: () => request({ operation: "library-category-create", name: name.trim(), version }),
    });
    if (isSaved) onClose();
  }
  return (
    <FormDialog
      size="small"
      title={t("memoryLibrary.newCategoryTitle")}
      busy={save.isPending}
      onSubmit={() => void submit()}
      onClose={onClose}
    >
      <Field
        label={t("memoryLibrary.categoryName")}
        error={asked && !isValid ? t("memoryLibrary.categoryNameInvalid") : undefined}
      >
        <Input autoFocus value={name} onValueChange={setName} />
      </Field>
    </FormDialog>
  );
}

/** A long fact's title is its beginning, which nobody may take for all of it. */
function titleOf({ title, body }: MemoryLibraryItem): string {
  // The body may begin with a list dash that the title lacks, which would defeat the comparison
  // below.
  const text = body.replace(/^- /, "");
  // The ellipsis needs a further character on the same line. Title "Likes tea" with body "- Likes
  // tea with milk" becomes "Likes tea…", but it stays as it is when the body ends there or goes on
  // with a line break.
  return text.startsWith(title) && /^[^\n]/.test(text.slice(title.length)) ? `${title}…` : title;
}

/**
 * The two versions aren't interchangeable: `libraryVersion` goes with a move, `memoryVersion` with
 * an edit of a fact inside the topic.
 */
interface TopicProps {
  readonly topic: MemoryLibraryItem;
  readonly memoryVersion: number;
  readonly libraryVersion: number;
  readonly places: readonly { readonly id: string; readonly name: string }[];
  readonly onNewCategory: () => void;
}

function Topic({ topic, memoryVersion, libraryVersion, places, onNewCategory }: TopicProps) {
  const t = useTranslate();
  const { request, facts } = useMemorySource();
  const save = useMemorySave();
  const [open, setOpen] = useState(false);
  // The folder wins over the browse category, and that over the topic's own category. The result
  // marks the current place in the menu as disabled; if no place has this id, the badge stays
  // empty.
  const place = topic.folderId ?? topic.browseCategory ?? topic.category;
  // Keeps the order of `facts` and skips ids that aren't among them. If none is found, the topic's
  // body is shown as plain text without the fact actions. A single fact whose content equals the
  // title is drawn without its text, which the heading already gives.
  const known = facts.filter(({ id }) => topic.sourceFactIds.includes(id));
  return (
    <Disclosure
      title={titleOf(topic)}
      meta={<Badge>{places.find(({ id }) => id === place)?.name}</Badge>}
      open={open}
      onToggle={() => setOpen(!open)}
      actions={
        <ActionMenu label={t("memoryLibrary.move")} name={topic.title} busy={save.isPending}>
          <DropdownMenuLabel>{t("memoryLibrary.move")}</DropdownMenuLabel>
          {places.map(({ id, name }) => (
            <DropdownMenuItem
              key={id}
              icon={FolderInput}
              disabled={id === place}
              onSelect={() =>
                save.mutate({
                  message: t("memoryLibrary.saved"),
                  // Built-in categories and the member's folders go through the same field, so the
                  // menu needn't tell them apart.
                  perform: () =>
                    request({
                      operation: "library-place",
                      id: topic.id,
                      browseCategory: id,
                      version: libraryVersion,
                    }),
                })
              }
            >
              {name}
            </DropdownMenuItem>
          ))}
          <DropdownMenuSeparator />
          <DropdownMenuItem icon={FolderPlus} onSelect={onNewCategory}>
            {t("memoryLibrary.newCategory")}
          </DropdownMenuItem>
        </ActionMenu>
      }
    >
      {known.length === 0 ? (
        <p className="wrap-anywhere whitespace-pre-wrap">{topic.body}</p>
      ) : (
        <ul className="grid gap-4">
          {known.map((fact) => (
            <li key={fact.id}>
              <MemoryFact
                fact={fact}
                memoryVersion={memoryVersion}
                withoutText={known.length === 1 && fact.content === topic.title}
              />
            </li>
          ))}
        </ul>
      )}
    </Disclosure>
  );
}

/** Everything that the companion remembers, by topic. */
export function MemoryLibrary() {
  const t = useTranslate();
  const locale = useLocale();
  const { key, request, onChanged } = useMemorySource();
  const [view, setView] = useState(FIRST_VIEW);
  const [isAdding, setAdding] = useState(false);
  // Every distinct view has its own key, and `key` separates members and workspaces. The previous
  // page stays on screen while the next one loads. Two sources trigger a reload: changes made
  // elsewhere and the update event of this page.
  const query = useQuery({
    key: [...MEMORY_KEY, "library", key, view],
    keepPrevious: true,
    invalidateOn: [onChanged, onMemoryUpdated],
    // The source answers with an unknown value, so it is parsed before anything reads it.
    load: async () =>
      parseMemoryLibraryPage(await request({ operation: "library-page", locale, query: view })),
  });
  // The toolbar stands outside the async view and is drawn before the first answer; until then it
  // offers the built-in categories with a count of 0.
  const { counts = {}, folders = [] } = query.data ?? {};
  // Built-in categories come first, then the folders. The ids are widened to `string` so that both
  // fit in one list, which serves the select, the badges and the move menu.
  const places = [
    ...memoryBrowseCategories.map((id) => ({ id: id as string, name: t(`memoryHub.category.${id}`) })),
    ...folders,
  ];
  // Going back to page 1 matters because a narrower result may not have the current page: a search
  // begun on page 4 would otherwise ask for its fourth page. The pagination calls `setView`
  // directly, since it has to set the page itself.
  const change = (changes: Partial<View>) => setView({ ...view, page: 1, ...changes });
  // Chooses between "no results" and the hint for an empty memory. Sorting isn't counted, as it
  // can't empty a list.
  const isFiltered = view.search !== "" || view.category !== "all";
  return (
    <>
      <Toolbar className="px-0 pt-3">
        <SearchField
          placeholder={t("memoryLibrary.search")}
          maxLength={200}
          className="w-56"
          value={view.search}
          onValueChange={(search) => change({ search })}
        />
        <Select
          aria-label={t("memoryLibrary.category")}
          value={view.category}
          onValueChange={(category) => change({ category })}
          choices={[
            { value: "all", label: t("memoryLibrary.allCategories") },
            ...places.map(({ id, name }) => ({ value: id, label: `${name} (${counts[id] ?? 0})` })),
          ]}
        />
        <Select
          aria-label={t("memoryLibrary.sort")}
          value={view.sort}
          onValueChange={(sort) => change({ sort })}
          choices={SORTS.map((value) => ({ value, label: t(`memoryLibrary.sort.${value}`) }))}
        />
      </Toolbar>
      <AsyncView
        query={query}
        errors={{ fallback: "memoryHub.loadFailed" }}
        empty={
          isFiltered ? (
            <EmptyState icon={SearchX} title={t("common.noResults")} />
          ) : (
            <EmptyState icon={Sparkles} title={t("memoryHub.empty")} description={t("memoryHub.emptyHint")} />
          )
        }
      >
        {({ items, total, version, memoryVersion = 0 }) => (
          <>
            <ul className="divide-y divide-line rounded-lg border border-line">
              {items.map((topic) => (
                <Topic
                  key={topic.id}
                  topic={topic}
                  memoryVersion={memoryVersion}
                  libraryVersion={version}
                  places={places}
                  onNewCategory={() => setAdding(true)}
                />
              ))}
            </ul>
            {total > PAGE_SIZES[0] && (
              <NumberedPagination
                className="pt-3"
                page={view.page}
                pageSize={view.pageSize}
                pageSizes={PAGE_SIZES}
                total={total}
                onChange={({ page, pageSize }) =>
                  setView({ ...view, page, pageSize: PAGE_SIZES.find((size) => size === pageSize) ?? 20 })
                }
              />
            )}
            {isAdding && <NewCategoryDialog version={version} onClose={() => setAdding(false)} />}
          </>
        )}
      </AsyncView>
    </>
  );
}
