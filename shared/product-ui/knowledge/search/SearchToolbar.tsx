/*
 * Draws the controls that edit one SearchFilters value: the search text, three selects that narrow
 * the results, and the sort order. No filter state is kept here. Each control passes onChange a
 * whole new object, made by spreading the current filters and replacing one field, so the caller
 * has to hand that object back as filters before a control shows the change. The libraries on
 * offer are the one thing loaded here.
 */
import { DOCUMENT_KINDS, PERSONAL_LIBRARY, SEARCH_SORTS } from "@corvane/client-sdk/knowledge/records.ts";
import ListFilter from "lucide-react/icons/list-filter";
import { Button } from "../../components/buttons/Button.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { Toolbar } from "../../components/layout/Page.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../components/overlays/Popover.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useKnowledgeQuery } from "../context.ts";
import { countFilters, UPDATED_WITHIN_DAYS, type SearchFilters } from "./filters.ts";

interface SearchToolbarProps {
  readonly filters: SearchFilters;
  readonly onChange: (filters: SearchFilters) => void;
  /** Folds the filters into one button. */
  readonly isNarrow: boolean;
  /** Down goes to the results. */
  readonly onLeave: () => void;
}

export function SearchToolbar({ filters, onChange, isNarrow, onLeave }: SearchToolbarProps) {
  const t = useTranslate();
  const libraries = useKnowledgeQuery({
    key: ["libraries", "targets"],
    // Asks for page 1 with up to 100 libraries and no search text. Until the answer arrives, the
    // select offers just the two fixed choices, all and personal documents.
    load: ({ api }) => api.listKnowledgeLibraries(undefined, 1, 100),
  });
  // A route without a sort means relevance, because searchFiltersOf drops that value; the default
  // gives the sort select a choice to show.
  const { query, libraryId, kind, updatedWithinDays, sort = "relevance" } = filters;
  // The selects use an empty string for "no restriction". Their handlers turn it back into
  // undefined, because countFilters would count an empty string as a filter that is set.
  const all = { value: "", label: t("common.all") } as const;
  // Built once and placed either in the popover or straight in the bar, so both layouts offer the
  // same choices.
  const selects = (
    <>
      <Select
        showsName
        aria-label={t("knowledgeCenter.library")}
        value={libraryId ?? ""}
        onValueChange={(next) => onChange({ ...filters, libraryId: next || undefined })}
        choices={[
          all,
          { value: PERSONAL_LIBRARY, label: t("knowledgeCenter.personalDocuments") },
          ...(libraries.data?.items ?? []).map(({ id, name }) => ({ value: id, label: name })),
        ]}
      />
      <Select
        showsName
        aria-label={t("knowledgeCenter.kind")}
        value={kind ?? ""}
        onValueChange={(next) => onChange({ ...filters, kind: next || undefined })}
        choices={[
          all,
          ...DOCUMENT_KINDS.map((value) => ({ value, label: t(`knowledgeCenter.kind.${value}`) })),
        ]}
      />
      <Select
        showsName
        aria-label={t("knowledgeCenter.updated")}
        value={String(updatedWithinDays ?? "")}
        onValueChange={(next) =>
          onChange({ ...filters, updatedWithinDays: next === "" ? undefined : Number(next) })
        }
        choices={[
          { value: "", label: t("knowledgeCenter.anyTime") },
          ...UPDATED_WITHIN_DAYS.map((days) => ({
            value: String(days),
            label: t("knowledgeCenter.withinDays", { days }),
          })),
        ]}
      />
    </>
  );
  // Leaves out the search text and the sort order: a query with a library and 30 days gives 2.
  const count = countFilters(filters);
  return (
    <Toolbar
      className="border-b border-line"
      end={
        <Select
          showsName
          aria-label={t("knowledgeCenter.sort")}
          value={sort}
          onValueChange={(next) => onChange({ ...filters, sort: next })}
          choices={SEARCH_SORTS.map((value) => ({ value, label: t(`knowledgeCenter.sort.${value}`) }))}
        />
      }
    >
      <SearchField
        className="w-80"
        placeholder={t("knowledgeCenter.searchPlaceholder")}
        value={query}
        onValueChange={(next) => onChange({ ...filters, query: next })}
        onKeyDown={(event) => {
          // Other keys keep their normal effect in the field. For the down arrow the default is
          // prevented, so the caret stays put while the focus moves on.
          if (event.key !== "ArrowDown") return;
          event.preventDefault();
          onLeave();
        }}
      />
      {isNarrow ? (
        <Popover>
          <PopoverTrigger>
            <Button icon={ListFilter} count={count}>
              {t("knowledgeCenter.filters")}
            </Button>
          </PopoverTrigger>
          <PopoverContent aria-label={t("knowledgeCenter.filters")} className="grid gap-2">
            {selects}
          </PopoverContent>
        </Popover>
      ) : (
        selects
      )}
    </Toolbar>
  );
}
