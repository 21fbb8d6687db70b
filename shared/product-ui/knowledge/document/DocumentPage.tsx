import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Page, PageBody, PageHeader } from "../../components/layout/Page.tsx";
import { useKnowledgeQuery } from "../context.ts";
import { KnowledgeStatusBadge } from "../documents/KnowledgeStatusBadge.tsx";
import { knowledgeErrors } from "../errors.ts";

interface DocumentPageProps {
  readonly id: string;
  readonly isEditing: boolean;
}

export function DocumentPage({ id }: DocumentPageProps) {
  const document = useKnowledgeQuery({
    key: ["document", id],
    load: ({ api }) => api.getKnowledgeDocument(id),
  });
  return (
    <Page>
      <AsyncView query={document} errors={knowledgeErrors}>
        {(shown) => (
          <>
            <PageHeader title={shown.title} meta={<KnowledgeStatusBadge always document={shown} />} />
            <PageBody narrow>{shown.tags.join(" ")}</PageBody>
          </>
        )}
      </AsyncView>
    </Page>
  );
}
