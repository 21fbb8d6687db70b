/*
 * Lists deleted documents in one of two scopes and lets the member restore or finally discard
 * them. The scope is part of the paged view, so it reaches the query, its key and the batch call
 * from one place. Restoring from a row uses a mutation of its own, which can lead on to the
 * restored document; every discard and the restoring of a selection go through the batch mutation.
 * Both take handled documents out of the selection and share the options that refresh the
 * knowledge data.
 */
import type { KnowledgeDeletedDocument } from "@corvane/client-sdk/knowledge/records.ts";
import ArchiveRestore from "lucide-react/icons/archive-restore";
import Trash2 from "lucide-react/icons/trash-2";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { Page, PageBody, PageHeader, Toolbar } from "../../components/layout/Page.tsx";
import { SelectedCount } from "../../components/lists/SelectedCount.tsx";
import type { Column } from "../../components/lists/DataTable.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { PagedTable, usePagedView } from "../../memberships/PagedTable.tsx";
import { KNOWLEDGE, useKnowledge, useKnowledgeQuery } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";
import { KnowledgeFileTypeIcon } from "../documents/KnowledgeFileTypeIcon.tsx";

type Deleted = KnowledgeDeletedDocument;

/**
 * The source for both the scope's type and the choices in the switch. Each value also needs a
 * label under the recycle bin's translation keys.
 */
const SCOPES = ["personal", "team"] as const;
/**
 * Shared by both mutations. Invalidating under the common knowledge key reaches beyond this list,
 * since a restored document also has to appear again elsewhere.
 */
const write = { invalidates: [[KNOWLEDGE]], errors: knowledgeErrors } as const;

/** Deleted documents, which stay for a while: the member's own, and those of the libraries they edit. */
export function RecycleBinPage() {
  const t = useTranslate();
  const format = useFormat();
  const confirm = useConfirm();
  const { client, navigate } = useKnowledge();
  // The cast widens the scope to both values; otherwise its type would not admit "team" reliably.
  const [view, setView] = usePagedView({ scope: "personal" as (typeof SCOPES)[number] });
  const { scope, page, pageSize } = view;
  // Holds ids rather than documents, so it survives a reload that brings new objects for the same
  // rows.
  const [keys, setKeys] = useState<ReadonlySet<string>>(new Set());
  // Works on the latest set rather than the one seen at render, because it runs after a request
  // has finished and the member may have ticked more rows by then. Removing b from a, b and c
  // leaves a and c. A new set is made since React compares state by identity.
  const deselect = (items: readonly Deleted[]) =>
    setKeys((known) => new Set([...known].filter((key) => !items.some(({ id }) => id === key))));

  // Scope and page are both in the key by way of the view, so the two scopes do not share a
  // result.
  const deleted = useKnowledgeQuery({
    key: ["recycle-bin", view],
    load: ({ api }) => api.listDeletedKnowledge(scope, undefined, page, pageSize),
    keepPrevious: true,
  });
  // The toolbar acts on the ticked rows of the loaded page. A key whose document is not among them
  // adds nothing to the count or to a batch.
  const selected = deleted.data?.items.filter(({ id }) => keys.has(id)) ?? [];

  // Takes the whole listed document, because the call needs its rowVersion as well as its id.
  const restore = useMutation(
    ({ id, rowVersion }: Deleted) => client.api.restoreKnowledgeDocument(id, { rowVersion, checked: true }),
    {
      ...write,
      // The first argument is the server's answer, the second the document that was passed in.
      // Selection is cleared by the latter, while the address is built from the ids in the answer.
      // In the team scope the member is taken to the document within its library's settings; in
      // the personal scope they stay in the list.
      onSuccess({ id, libraryId }, document) {
        deselect([document]);
        productToast.success(t("knowledgeCenter.documentRestored"));
        if (scope === "team")
          navigate(
            `/settings/knowledge/libraries/${encodeURIComponent(libraryId)}/documents/${encodeURIComponent(id)}`,
          );
      },
    },
  );
  // The selection is cleared and the message shown inside the mutation itself, after the awaited
  // call. If that call fails, neither step runs, so the same rows stay ticked for another attempt.
  const batch = useMutation(
    async ({
      action,
      items,
    }: {
      readonly action: "restore" | "discard";
      readonly items: readonly Deleted[];
    }) => {
      // One scope is sent for the entire batch, so its items must come from the same scope. Each
      // is reduced to its id and rowVersion. The count in the message is the one the server
      // returns, which need not equal the number of items sent.
      const { count } = await client.api.changeDeletedKnowledge({
        action,
        scope,
        checked: true,
        items: items.map(({ id, rowVersion }) => ({ id, rowVersion })),
      });
      deselect(items);
      productToast.success(
        t(`knowledgeCenter.lifecycleBatch${action === "restore" ? "Restored" : "Discarded"}`, { count }),
      );
    },
    write,
  );
  // Used for one row and for a selection alike. A single document is named by its title in the
  // question, while three are announced as a count of 3. The check on items[0] lets the compiler
  // accept reading the title.
  async function discard(items: readonly Deleted[]) {
    const isConfirmed = await confirm({
      title:
        items.length === 1 && items[0]
          ? t("knowledgeCenter.discardTitle", { title: items[0].title })
          : t("knowledgeCenter.discardManyTitle", { count: items.length }),
      description: t("common.irreversible"),
      confirmLabel: t("knowledgeCenter.discard"),
      dangerous: true,
    });
    // Without confirmation nothing is sent and the selection stays as it was.
    if (isConfirmed) batch.mutate({ action: "discard", items });
  }
  // Disables the buttons in every row and the discarding of a selection while either mutation
  // runs, so a row's document is not sent twice from there.
  const isBusy = restore.isPending || batch.isPending;

  // Built during render because the columns depend on the scope and the buttons on the busy state.
  // Library and deleting person appear just in the team scope.
  const columns: Column<Deleted>[] = [
    {
      id: "title",
      header: t("common.name"),
      minWidth: 240,
      // The icon works from a file name, but the record offers an extension, so one is made up:
      // "pdf" gives "file.pdf". The title attribute keeps a shortened title readable in full.
      cell: ({ title, extension }) => (
        <span className="flex items-center gap-2.5">
          <KnowledgeFileTypeIcon filename={`file.${extension}`} />
          <span title={title} className="truncate font-medium">
            {title}
          </span>
        </span>
      ),
    },
    ...(scope === "team"
      ? [
          {
            id: "library",
            header: t("knowledgeCenter.library"),
            width: 180,
            secondary: true,
            className: "text-muted",
            cell: ({ libraryName }: Deleted) => libraryName,
          },
          {
            id: "deletedBy",
            header: t("knowledgeCenter.deletedBy"),
            width: 130,
            secondary: true,
            className: "text-muted",
            cell: ({ deletedBy }: Deleted) => deletedBy.displayName,
          },
        ]
      : []),
    {
      id: "deletedAt",
      header: t("knowledgeCenter.deletedAt"),
      width: 140,
      className: "text-muted",
      cell: ({ deletedAt }) => <RelativeTime value={deletedAt} />,
    },
    {
      id: "expiresAt",
      header: t("knowledgeCenter.expiresAt"),
      width: 140,
      secondary: true,
      className: "text-muted",
      cell: ({ expiresAt }) => format.date(expiresAt),
    },
    {
      id: "actions",
      header: t("common.actions"),
      hideHeader: true,
      width: 88,
      align: "end",
      // Restoring starts at once, whereas discarding asks first because it cannot be undone. The
      // handler ignores the promise on purpose, hence the void.
      cell: (document) => (
        <span className="flex justify-end gap-1">
          <IconButton
            size="compact"
            icon={ArchiveRestore}
            label={t("knowledgeCenter.restore")}
            disabled={isBusy}
            onClick={() => restore.mutate(document)}
          />
          <IconButton
            size="compact"
            icon={Trash2}
            label={t("knowledgeCenter.discard")}
            disabled={isBusy}
            onClick={() => void discard([document])}
          />
        </span>
      ),
    },
  ];
  return (
    <Page>
      <PageHeader
        title={t("knowledgeCenter.recycleBin")}
        description={t("knowledgeCenter.recycleBinHint")}
        onBack={() => navigate("/knowledge/libraries")}
      />
      <Toolbar
        end={
          selected.length > 0 && (
            <>
              <SelectedCount count={selected.length} />
              <Button
                busy={batch.isPending}
                onClick={() => batch.mutate({ action: "restore", items: selected })}
              >
                {t("knowledgeCenter.restore")}
              </Button>
              <Button tone="danger" disabled={isBusy} onClick={() => void discard(selected)}>
                {t("knowledgeCenter.discard")}
              </Button>
            </>
          )
        }
      >
        <SegmentedControl
          aria-label={t("knowledgeCenter.recycleBin")}
          value={scope}
          onValueChange={(next) => {
            // The selection is dropped together with the change of scope, because ids ticked in
            // one scope must not be sent under the other.
            setKeys(new Set());
            setView({ scope: next });
          }}
          choices={SCOPES.map((value) => ({ value, label: t(`knowledgeCenter.recycleBin.${value}`) }))}
        />
      </Toolbar>
      <PageBody>
        <PagedTable
          aria-label={t("knowledgeCenter.recycleBin")}
          query={deleted}
          columns={columns}
          rowKey={({ id }) => id}
          selection={{ keys, onChange: setKeys }}
          paging={view}
          onPagingChange={setView}
          empty={<EmptyState icon={Trash2} title={t("knowledgeCenter.recycleBinEmpty")} />}
        />
      </PageBody>
    </Page>
  );
}
