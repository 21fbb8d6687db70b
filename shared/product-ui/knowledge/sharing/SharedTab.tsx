import { knowledgeDocumentRoute } from "@corvane/client-sdk/knowledge/places.ts";
import type { KnowledgeCollaboration } from "@corvane/client-sdk/knowledge/records.ts";
import Users from "lucide-react/icons/users";
import { useState } from "react";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { PageBody } from "../../components/layout/Page.tsx";
import { ListRow } from "../../components/lists/ListRow.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useKnowledge, useKnowledgeQuery } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";

const PAGE_SIZE = 50;

export function SharedTab() {
  const t = useTranslate();
  const { openDocument } = useKnowledge();
  const [page] = useState(1);
  const shared = useKnowledgeQuery({
    key: ["collaborations", "received", page],
    load: ({ api }) => api.listKnowledgeCollaborations("received", page, PAGE_SIZE),
  });
  return (
    <PageBody>
      <AsyncView
        query={shared}
        errors={knowledgeErrors}
        empty={<EmptyState icon={Users} title={t("knowledgeCenter.sharedEmpty")} />}
      >
        {({ items }) =>
          items.map(({ id, documentId, title, sharedBy }: KnowledgeCollaboration) => (
            <ListRow
              key={id}
              title={title}
              description={sharedBy.displayName}
              onOpen={() => openDocument(knowledgeDocumentRoute(documentId), title)}
            />
          ))
        }
      </AsyncView>
    </PageBody>
  );
}
