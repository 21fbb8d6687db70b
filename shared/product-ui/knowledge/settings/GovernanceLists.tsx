/*
 * Shows two read-only tables for administrators, one of ratings given to search results and one of
 * contributions per member. Both work the same way: a paged view goes into the query key and the
 * request, the query goes to PagedTable, and the table reports page changes back through setView,
 * which starts the next request. Rows are not sorted or filtered here; they appear as the API
 * returns them.
 */
import type {
  KnowledgeContribution,
  KnowledgeSearchFeedback,
} from "@corvane/client-sdk/knowledge/records.ts";
import MessageSquare from "lucide-react/icons/message-square";
import Users from "lucide-react/icons/users";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { ProductMemberAvatar } from "../../components/identity/ProductMemberAvatar.tsx";
import type { Column } from "../../components/lists/DataTable.tsx";
import { TIME_COLUMN_WIDTH } from "../../components/lists/timeColumn.ts";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { PagedTable, usePagedView } from "../../memberships/PagedTable.tsx";
import { useKnowledgeQuery } from "../context.ts";

/**
 * Typed by its literal keys, so a rating that is missing here fails type checking where the badge
 * looks it up.
 */
const RATING_TONES = { helpful: "success", partly: "warning", unhelpful: "danger" } as const;

/** What members thought of the results of their searches. */
export function SearchFeedbackList() {
  const t = useTranslate();
  const [view, setView] = usePagedView({});
  // The view is part of the key as well as of the request. Without it, another page would share
  // the key of the one already loaded.
  const feedback = useKnowledgeQuery({
    key: ["search-feedback", view],
    load: ({ api }) => api.listKnowledgeSearchFeedback(view.page, view.pageSize),
    keepPrevious: true,
  });
  // Made anew on each render, so the headers follow the current translation.
  const columns: Column<KnowledgeSearchFeedback>[] = [
    {
      id: "query",
      header: t("knowledgeCenter.feedback.query"),
      minWidth: 220,
      // The second line shows the comment, or the document's title when the comment is missing or
      // empty. With neither, the line stays blank.
      cell: ({ query, document, comment }) => (
        <div className="min-w-0 py-1">
          <p title={query} className="truncate font-medium">
            {query}
          </p>
          <p title={comment} className="truncate text-sm text-muted">
            {comment || document?.title}
          </p>
        </div>
      ),
    },
    {
      id: "rating",
      header: t("knowledgeCenter.feedback.rating"),
      width: 130,
      // The rating picks both the colour and the translation key, so a new rating needs an entry
      // in RATING_TONES and a text under knowledgeCenter.feedback.
      cell: ({ rating }) => (
        <Badge dot tone={RATING_TONES[rating]}>
          {t(`knowledgeCenter.feedback.${rating}`)}
        </Badge>
      ),
    },
    {
      id: "actor",
      header: t("knowledgeCenter.feedback.member"),
      width: 140,
      className: "text-muted",
      cell: ({ actor }) => actor.displayName,
    },
    {
      id: "at",
      header: t("common.createdAt"),
      width: TIME_COLUMN_WIDTH,
      className: "text-muted",
      cell: ({ createdAt }) => <RelativeTime value={createdAt} />,
    },
  ];
  return (
    <PagedTable
      aria-label={t("knowledgeCenter.governance.search-feedback")}
      query={feedback}
      columns={columns}
      rowKey={({ id }) => id}
      paging={view}
      onPagingChange={setView}
      empty={<EmptyState icon={MessageSquare} title={t("knowledgeCenter.feedback.empty")} />}
    />
  );
}

/** Who has added how much to the libraries. */
export function ContributionList() {
  const t = useTranslate();
  const format = useFormat();
  const [view, setView] = usePagedView({});
  // Follows the same pattern as the feedback query, under a key of its own so that the two lists
  // never share a page.
  const contributions = useKnowledgeQuery({
    key: ["contributions", view],
    load: ({ api }) => api.listKnowledgeContributions(view.page, view.pageSize),
    keepPrevious: true,
  });
  const columns: Column<KnowledgeContribution>[] = [
    {
      id: "actor",
      header: t("knowledgeCenter.feedback.member"),
      minWidth: 200,
      // The id identifies the member for the avatar, while the display name serves both as its
      // label and as the visible text.
      cell: ({ actor }) => (
        <span className="flex items-center gap-2.5">
          <ProductMemberAvatar actorId={actor.id} label={actor.displayName} size="tiny" />
          <span className="truncate font-medium">{actor.displayName}</span>
        </span>
      ),
    },
    {
      id: "documents",
      header: t("knowledgeCenter.documents"),
      width: 120,
      align: "end",
      // Counts go through the formatter so that digits are grouped as the user's language expects.
      cell: ({ documents }) => format.number(documents),
    },
    {
      id: "published",
      header: t("knowledgeCenter.published"),
      width: 120,
      align: "end",
      cell: ({ published }) => format.number(published),
    },
    {
      id: "lastAt",
      header: t("knowledgeCenter.lastContribution"),
      width: 150,
      className: "text-muted",
      cell: ({ lastAt }) => <RelativeTime value={lastAt} />,
    },
  ];
  // Rows are keyed by member, as a contribution is a sum for one person. That requires each member
  // to appear at most once on a page, whereas feedback rows bring their own id.
  return (
    <PagedTable
      aria-label={t("knowledgeCenter.governance.contributions")}
      query={contributions}
      columns={columns}
      rowKey={({ actor }) => actor.id}
      paging={view}
      onPagingChange={setView}
      empty={<EmptyState icon={Users} title={t("knowledgeCenter.contributionsEmpty")} />}
    />
  );
}
