/*
 * Turns a stored reference into a link that shows the document's current title, loading the
 * document by its id.
 */
import { knowledgeDocumentRoute } from "@corvane/client-sdk/knowledge/places.ts";
import BookOpen from "lucide-react/icons/book-open";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useKnowledge, useKnowledgeQuery } from "../context.ts";

/** `reference` is a document's id, a colon and its version. Who may not read the document sees no title. */
export function KnowledgeReferenceLink({ reference }: { readonly reference: string }) {
  const t = useTranslate();
  const { openDocument } = useKnowledge();
  // "abc:3" gives "abc"; the version takes no part in loading or opening. The default satisfies
  // the type, as split yields at least one piece here.
  const [id = ""] = reference.split(":");
  const { data, error } = useKnowledgeQuery({
    key: ["documents", "one", id],
    load: ({ api }) => api.getKnowledgeDocument(id),
  });
  // A title becomes a link once there is data. Before that, a missing error means a neutral label,
  // and any error means the closed one.
  return (
    <span className="inline-flex max-w-full min-w-0 items-center gap-1.5 text-sm">
      <BookOpen aria-hidden="true" className="size-3.5 shrink-0 text-muted" />
      {data ? (
        <TextButton className="truncate" onClick={() => openDocument(knowledgeDocumentRoute(id), data.title)}>
          {data.title}
        </TextButton>
      ) : (
        <span className="truncate text-muted">
          {t(
            error === undefined ? "work.collaboration.knowledgeReference" : "knowledgeCenter.referenceClosed",
          )}
        </span>
      )}
    </span>
  );
}
