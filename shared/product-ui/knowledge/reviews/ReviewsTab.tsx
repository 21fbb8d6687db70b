import ClipboardCheck from "lucide-react/icons/clipboard-check";
import { useState } from "react";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { PageBody } from "../../components/layout/Page.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useKnowledgeQuery } from "../context.ts";
import { DocumentTable } from "../documents/DocumentTable.tsx";

export function ReviewsTab() {
  const t = useTranslate();
  const [paging, setPaging] = useState({ page: 1, pageSize: 50 });
  const reviews = useKnowledgeQuery({
    key: ["reviews", paging],
    load: ({ api }) => api.listKnowledgeReviews(paging.page, paging.pageSize),
  });
  return (
    <PageBody>
      <DocumentTable
        aria-label={t("knowledgeCenter.tab.reviews")}
        documents={reviews}
        paging={paging}
        onPagingChange={setPaging}
        empty={<EmptyState icon={ClipboardCheck} title={t("knowledgeCenter.reviewsEmpty")} />}
      />
    </PageBody>
  );
}
