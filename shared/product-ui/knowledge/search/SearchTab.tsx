import Search from "lucide-react/icons/search";
import { useState } from "react";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { PageBody, Toolbar } from "../../components/layout/Page.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useKnowledgeQuery } from "../context.ts";
import { DocumentTable } from "../documents/DocumentTable.tsx";

export function SearchTab() {
  const t = useTranslate();
  const [query, setQuery] = useState("");
  const [paging, setPaging] = useState({ page: 1, pageSize: 50 });
  const documents = useKnowledgeQuery({
    key: ["search", query, paging],
    load: async ({ api }) => {
      const { items, ...page } = await api.searchKnowledge({ query, ...paging });
      return { ...page, items: items.map(({ document }) => document) };
    },
    keepPrevious: true,
  });
  return (
    <>
      <Toolbar>
        <SearchField value={query} onValueChange={setQuery} />
      </Toolbar>
      <PageBody>
        <DocumentTable
          aria-label={t("knowledgeCenter.tab.search")}
          documents={documents}
          paging={paging}
          onPagingChange={setPaging}
          empty={<EmptyState icon={Search} title={t("common.noResults")} />}
        />
      </PageBody>
    </>
  );
}
