import { PERSONAL_LIBRARY } from "@corvane/client-sdk/knowledge/records.ts";
import FileText from "lucide-react/icons/file-text";
import { useState } from "react";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { PageBody } from "../../components/layout/Page.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useKnowledgeQuery } from "../context.ts";
import { DocumentTable } from "../documents/DocumentTable.tsx";

const PAGE_SIZE = 50;

export function PersonalTab() {
  const t = useTranslate();
  const [paging, setPaging] = useState({ page: 1, pageSize: PAGE_SIZE });
  const documents = useKnowledgeQuery({
    key: ["documents", PERSONAL_LIBRARY, paging],
    load: ({ api }) => api.listKnowledgeDocuments({ libraryId: PERSONAL_LIBRARY, ...paging }),
    keepPrevious: true,
  });
  return (
    <PageBody>
      <DocumentTable
        aria-label={t("knowledgeCenter.tab.personal")}
        documents={documents}
        paging={paging}
        onPagingChange={setPaging}
        hides={["owner"]}
        empty={<EmptyState icon={FileText} title={t("knowledgeCenter.personalEmpty")} />}
      />
    </PageBody>
  );
}
