import { useState } from "react";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale } from "../../i18n/useTranslate.ts";
import { AUTO_APPROVAL_KEY, type AutoApprovalSource } from "./source.ts";

/** The kinds of requests that an application has, for a `Combobox`. The server searches: there may be hundreds. */
export function useWorkflowSearch(applicationId: string, source: AutoApprovalSource) {
  const locale = useLocale();
  const [query, setQuery] = useState("");
  const found = useQuery({
    key: [AUTO_APPROVAL_KEY, "workflows", applicationId, query, locale],
    keepPrevious: true,
    load: () =>
      source.getAutoApprovalWorkflows(applicationId, {
        query,
        page: 1,
        pageSize: 100,
        locale,
        status: "ALL",
      }),
  });
  return {
    workflows: found.data?.items ?? [],
    picker: { loading: found.isFetching, onOpen: () => setQuery(""), onSearch: setQuery },
  };
}
