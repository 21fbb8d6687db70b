import Library from "lucide-react/icons/library";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { PageBody } from "../../components/layout/Page.tsx";
import { ListRow } from "../../components/lists/ListRow.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useKnowledgeQuery } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";

export function LibrariesTab() {
  const t = useTranslate();
  const format = useFormat();
  const libraries = useKnowledgeQuery({
    key: ["libraries"],
    load: ({ api }) => api.listKnowledgeLibraries(undefined, 1, 100),
  });
  return (
    <PageBody>
      <AsyncView
        query={libraries}
        errors={knowledgeErrors}
        empty={<EmptyState icon={Library} title={t("common.noResults")} />}
      >
        {({ items }) =>
          items.map(({ id, name, description, documentCount }) => (
            <ListRow
              key={id}
              title={name}
              description={description}
              meta={format.number(documentCount)}
              onOpen={undefined}
            />
          ))
        }
      </AsyncView>
    </PageBody>
  );
}
