/*
 * Lists the documents shared with or by the member or, when the route names one collaboration,
 * looks that up and moves on to its document. SharedTab chooses between the two from the route.
 * The list keeps a direction and a page, both part of its query key, and the direction also
 * decides the person column, the confirmation and the empty message. Ending a share invalidates
 * the KNOWLEDGE key, which is how the list learns of the change.
 */
import {
  knowledgeDocumentRoute,
  knowledgePlace,
  knowledgeTabRoute,
} from "@corvane/client-sdk/knowledge/places.ts";
import type { KnowledgeCollaboration } from "@corvane/client-sdk/knowledge/records.ts";
import { routeParameter } from "@corvane/client-sdk/navigation/routes.ts";
import Users from "lucide-react/icons/users";
import X from "lucide-react/icons/x";
import { useEffect, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { AsyncView, LoadingState } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { ProductMemberAvatar } from "../../components/identity/ProductMemberAvatar.tsx";
import { PageBody, Toolbar } from "../../components/layout/Page.tsx";
import { DataTable, type Column } from "../../components/lists/DataTable.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { TIME_COLUMN_WIDTH } from "../../components/lists/timeColumn.ts";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { KNOWLEDGE, useKnowledge, useKnowledgeQuery } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";
import { KnowledgeFileTypeIcon } from "../documents/KnowledgeFileTypeIcon.tsx";

/**
 * Also the threshold for the pager: 50 shares are shown without one, 51 with it.
 */
const PAGE_SIZE = 50;

/** Goes on to the document of a link that somebody was sent. */
function CollaborationRedirect({ id }: { readonly id: string }) {
  const t = useTranslate();
  const { route, navigate } = useKnowledge();
  // The id is part of the key, so a link to another collaboration is a query of its own.
  const { data, error } = useKnowledgeQuery({
    key: ["collaboration", id],
    load: ({ api }) => api.getKnowledgeCollaboration(id),
  });
  // The intent in the route isn't enough by itself: a link that asks for editing opens without it
  // when the collaboration doesn't grant that right.
  const edit = data?.canEdit && routeParameter(route, "intent") === "edit";
  // Undefined until the collaboration has loaded, which keeps the effect below from navigating too
  // early. The id is encoded because it goes into a query string.
  const target =
    data &&
    `${knowledgeDocumentRoute(data.documentId, { edit })}?from=collaboration&collaborationId=${encodeURIComponent(id)}`;
  // Navigating changes state outside this component, so it has to wait until after the render. As
  // the effect depends on the target string, another render with the same target doesn't navigate
  // again.
  useEffect(() => {
    if (target) navigate(target);
    // oxlint-disable-next-line react/exhaustive-deps -- `navigate` is another function after each render
  }, [target]);
  // Loaded data without an error also ends up here, so the loading state stays until the
  // navigation replaces this view. What follows is for failures alone.
  if (error === undefined) return <LoadingState />;
  return (
    <EmptyState
      icon={Users}
      title={t("knowledgeCenter.collaborationUnavailable")}
      action={
        <Button onClick={() => navigate(knowledgeTabRoute("collaborations"))}>
          {t("knowledgeCenter.personalSharedWithMe")}
        </Button>
      }
    />
  );
}

type Direction = "received" | "sent";

function SharedDocuments() {
  const t = useTranslate();
  const confirm = useConfirm();
  const { client, openDocument } = useKnowledge();
  const [direction, setDirection] = useState<Direction>("received");
  const [paging, setPaging] = useState({ page: 1, pageSize: PAGE_SIZE });
  // The key holds everything that load reads from state. Without the direction in it, received and
  // sent documents would share one entry.
  const shared = useKnowledgeQuery({
    key: ["collaborations", direction, paging],
    load: ({ api }) => api.listKnowledgeCollaborations(direction, paging.page, paging.pageSize),
  });
  const end = useMutation((id: string) => client.api.endKnowledgeCollaboration(id), {
    invalidates: [[KNOWLEDGE]],
    errors: knowledgeErrors,
    concurrent: true,
  });
  // Both directions end the collaboration by the same id, and only the question differs. The
  // sender is asked about the other person by name; the recipient is asked about leaving and gets
  // a hint as well.
  async function endSharing({ id, title, sharedWith: { displayName: name } }: KnowledgeCollaboration) {
    const confirmed = await confirm(
      direction === "sent"
        ? {
            title: t("knowledgeCenter.endSharingTitle", { title, name }),
            confirmLabel: t("knowledgeCenter.stopSharing"),
            dangerous: true,
          }
        : {
            title: t("knowledgeCenter.leaveTitle", { title }),
            description: t("knowledgeCenter.leaveHint"),
            confirmLabel: t("common.remove"),
            dangerous: true,
          },
    );
    // A declined dialog sends nothing. No row is removed here, as the list changes through the
    // invalidation above.
    if (confirmed) end.mutate(id);
  }
  // Built anew in each render, since a header, a cell and the action's label depend on the
  // direction.
  const columns: Column<KnowledgeCollaboration>[] = [
    {
      id: "title",
      header: t("common.name"),
      minWidth: 200,
      // The icon takes a filename, so one is made up from the extension: "pdf" becomes file.pdf.
      cell: ({ title, extension }) => (
        <span className="flex items-center gap-2.5">
          <KnowledgeFileTypeIcon filename={`file.${extension}`} />
          <span className="truncate font-medium">{title}</span>
        </span>
      ),
    },
    {
      id: "person",
      header: t(direction === "sent" ? "knowledgeCenter.sharedWith" : "knowledgeCenter.sharedBy"),
      width: 156,
      cell({ sharedBy, sharedWith }) {
        // Shows the other party: the recipient of what was sent, or the sender of what was
        // received.
        const { id, displayName } = direction === "sent" ? sharedWith : sharedBy;
        return (
          <span className="flex items-center gap-2">
            <ProductMemberAvatar actorId={id} label={displayName} size="tiny" />
            <span className="truncate">{displayName}</span>
          </span>
        );
      },
    },
    {
      id: "right",
      header: t("knowledgeCenter.right"),
      width: 110,
      className: "text-muted",
      cell: ({ canEdit }) => t(canEdit ? "knowledgeCenter.right.edit" : "knowledgeCenter.right.view"),
    },
    {
      id: "since",
      header: t("knowledgeCenter.sharedAt"),
      width: TIME_COLUMN_WIDTH,
      className: "text-muted",
      cell: ({ createdAt }) => <RelativeTime value={createdAt} />,
    },
    {
      id: "actions",
      header: t("common.actions"),
      hideHeader: true,
      width: 52,
      cell: (row) => (
        <IconButton
          icon={X}
          size="compact"
          label={t(direction === "sent" ? "knowledgeCenter.stopSharing" : "common.remove")}
          onClick={() => void endSharing(row)}
        />
      ),
    },
  ];
  // Called without arguments it serves as the skeleton: rows are undefined and the total of 0
  // leaves out the pager. Opening a row leads to the document by its own id, not by that of the
  // collaboration.
  const table = (rows?: readonly KnowledgeCollaboration[], total = 0) => (
    <DataTable
      aria-label={t("knowledgeCenter.tab.collaborations")}
      columns={columns}
      rows={rows}
      rowKey={({ id }) => id}
      onOpen={({ documentId, title }) => openDocument(knowledgeDocumentRoute(documentId), title)}
      {...(total > PAGE_SIZE && { pagination: { ...paging, total, onChange: setPaging } })}
    />
  );
  return (
    <>
      <Toolbar>
        <SegmentedControl
          aria-label={t("knowledgeCenter.tab.collaborations")}
          value={direction}
          onValueChange={(next) => {
            // The page goes back to 1 because page 4 of one list may not exist in the other. React
            // renders both updates together, so the new direction isn't queried with the old page.
            setDirection(next);
            setPaging({ ...paging, page: 1 });
          }}
          choices={[
            { value: "received", label: t("knowledgeCenter.received") },
            { value: "sent", label: t("knowledgeCenter.sent") },
          ]}
        />
      </Toolbar>
      <PageBody>
        <AsyncView
          query={shared}
          errors={knowledgeErrors}
          skeleton={table()}
          empty={
            <EmptyState
              icon={Users}
              title={t(direction === "sent" ? "knowledgeCenter.sentEmpty" : "knowledgeCenter.sharedEmpty")}
            />
          }
        >
          {({ items, total }) => table(items, total)}
        </AsyncView>
      </PageBody>
    </>
  );
}

export function SharedTab() {
  const place = knowledgePlace(useKnowledge().route);
  // Other views may carry an id too, so it is read only after the view has been checked.
  const id = place.view === "collaborations" ? place.id : undefined;
  return id === undefined ? <SharedDocuments /> : <CollaborationRedirect id={id} />;
}
