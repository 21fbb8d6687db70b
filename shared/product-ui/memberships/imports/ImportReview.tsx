/*
 * Shows what an import would do, row by row, and offers to commit it. Each preview request carries
 * the whole workbook plus a small query with the filter and the page, and changing that query
 * loads the next preview. The number of importable rows, worked out from the answer, decides the
 * hint and whether the commit button is enabled; committing itself is left to the caller. The
 * column hook is also used by ImportDialog for the rows a commit left out.
 */
import {
  importFilterCounts,
  importFilters,
  importPageSizes,
  importReadyCount,
  readImportPreviewQuery,
  type ImportRowResult,
  type ImportWorkbook,
} from "@corvane/client-sdk/memberships/imports.ts";
import { isMessageKey } from "@corvane/localization";
import CircleAlert from "lucide-react/icons/circle-alert";
import { useState, useId } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { ErrorState, LoadingState } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Tabs } from "../../components/layout/Tabs.tsx";
import { DataTable, type Column } from "../../components/lists/DataTable.tsx";
import { DialogFooter } from "../../components/overlays/Dialog.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate, useLocale } from "../../i18n/useTranslate.ts";
import type { ImportKind } from "./importKind.ts";

/**
 * The tabs look up their label here by filter value. "as const" keeps the values as exact message
 * keys instead of plain strings.
 */
const FILTER_LABELS = {
  ALL: "importPreview.all",
  VALID: "importPreview.valid",
  ERROR: "importPreview.errors",
  SKIP: "importPreview.skipped",
} as const;

/** The row's number and result, then the kind's own columns. */
export function useResultColumns<Mode extends string, Row, Result extends ImportRowResult>(
  kind: ImportKind<Mode, Row, Result>,
  rows: readonly Row[],
): Column<Result>[] {
  const t = useTranslate();
  const locale = useLocale();
  // Joins the kind's prefix and the code, so a code X of a member import is looked up as
  // members.import.error.X. A code without a message in this locale gets the general text, so no
  // raw key reaches the screen.
  const errorText = (code: string) => {
    // The invitation screen words this code for the invitee.
    const key =
      code === "MEMBER_IMPORT_ACCOUNT_TAKEN"
        ? "members.account.error.IDENTITY_USERNAME_TAKEN"
        : `${kind.errorPrefix}.${code}`;
    return t(isMessageKey(key, locale) ? key : "importPreview.rowInvalid");
  };
  // A row with errors lists one line per code, with the code as React key, so the codes within a
  // row should differ. Any other row gets one badge, neutral when it is skipped.
  const result = (row: Result) =>
    row.status === "ERROR" ? (
      row.errors.map((code) => (
        <p key={code} className="text-sm whitespace-normal text-danger-ink">
          {errorText(code)}
        </p>
      ))
    ) : (
      <Badge tone={row.action === "SKIP" ? "neutral" : "success"}>{kind.outcome(row)}</Badge>
    );
  return [
    {
      id: "row",
      header: t("importPreview.row"),
      width: 60,
      className: "text-muted tabular-nums",
      // The same number ties a result to its workbook row in the kind's columns, so it has to be
      // the number that the reader gave the row.
      cell: (row) => row.rowNumber,
    },
    { id: "result", header: t("importPreview.result"), width: 210, cell: result },
    ...kind.columns(rows),
  ];
}

interface ImportReviewProps<Mode extends string, Row, Result extends ImportRowResult> {
  readonly kind: ImportKind<Mode, Row, Result>;
  readonly mode: Mode;
  readonly workbook: ImportWorkbook<Row>;
  readonly isCommitting: boolean;
  /**
   * Passes no workbook, as the caller already holds the one it handed in.
   */
  readonly onCommit: () => void;
  readonly onClose: () => void;
}

/** The verdict on one file in one mode; another file or mode gets a new instance. */
export function ImportReview<Mode extends string, Row, Result extends ImportRowResult>({
  kind,
  mode,
  workbook,
  isCommitting,
  onCommit,
  onClose,
}: ImportReviewProps<Mode, Row, Result>) {
  const t = useTranslate();
  // Built from all rows of the workbook and not from the previewed page, so the columns don't
  // change while paging or filtering.
  const columns = useResultColumns(kind, workbook.rows);
  // An empty query lets the SDK fill in its defaults. The initializer function runs on mount only.
  const [previewQuery, setPreviewQuery] = useState(() => readImportPreviewQuery({}));
  // The workbook and the mode aren't in the key, so useId has to keep the reviews of different
  // files or modes apart. The previous answer stays visible while another page or filter loads.
  const review = useQuery({
    key: ["importPreview", useId(), previewQuery],
    load: () => kind.action("preview", { mode, ...workbook, previewQuery }),
    keepPrevious: true,
  });
  // Until the first answer arrives there is no preview, which counts as zero importable rows below
  // and keeps the commit button disabled.
  const { preview, message = "" } = review.data ?? {};
  const errorRows = preview?.errorRows ?? 0;
  // One error is enough to block a kind that doesn't allow partial imports. With 9 ready rows and
  // 1 error, members get 9 here and organizations 0; without errors both get the number of ready
  // rows.
  const importableRows = preview && (kind.allowsPartial || errorRows === 0) ? importReadyCount(preview) : 0;
  // Rendered only when there are errors. In the example above, the member import names both 9 and
  // 1, while the organization import asks for the 1 error to be fixed.
  const hint =
    importableRows > 0
      ? t("members.import.partialHint", { valid: importableRows, error: errorRows })
      : t("importPreview.fixErrors", { count: errorRows });
  // An answer without paging is treated as a failure: its message appears with a retry button in
  // place of the tabs.
  const paging = preview?.paging;
  return (
    <>
      <div className="flex min-h-0 grow flex-col px-6">
        {!review.data && <LoadingState />}
        {review.data && !paging && <ErrorState message={message} onRetry={review.refetch} />}
        {preview && paging && (
          <Tabs
            aria-label={t("importPreview.title")}
            listClassName="px-0"
            value={paging.filter}
            onValueChange={(filter) => setPreviewQuery({ ...previewQuery, filter, page: 1 })}
            tabs={importFilters.map((value) => ({
              value,
              label: t(FILTER_LABELS[value]),
              count: importFilterCounts(preview)[value],
              ...(value === "ERROR" && errorRows > 0 && { icon: CircleAlert }),
            }))}
          >
            <DataTable
              aria-label={t("importPreview.title")}
              columns={columns}
              rows={preview.rows}
              rowKey={({ rowNumber }) => String(rowNumber)}
              footer={paging.total === 0 && <EmptyState title={t("common.noResults")} />}
              pagination={{
                ...paging,
                pageSizes: importPageSizes,
                // Adds the filter of the page on display, so turning pages stays within the chosen
                // tab. Choosing another tab goes back to page 1, since the old page number may not
                // exist there.
                onChange: (next) => setPreviewQuery({ ...next, filter: paging.filter }),
              }}
            />
          </Tabs>
        )}
      </div>
      <DialogFooter>
        <p className="grow text-sm">
          <span
            id="import-preview-commit-hint"
            className={importableRows > 0 ? "text-muted" : "text-danger-ink"}
          >
            {errorRows > 0 && hint}
          </span>
          <span role="status" className="text-muted">
            {preview && errorRows === 0 && message}
          </span>
        </p>
        <Button disabled={isCommitting} onClick={onClose}>
          {t("common.cancel")}
        </Button>
        <Button
          tone="primary"
          aria-describedby="import-preview-commit-hint"
          busy={isCommitting}
          disabled={importableRows === 0}
          onClick={onCommit}
        >
          {t("importPreview.commit", { count: importableRows })}
        </Button>
      </DialogFooter>
    </>
  );
}
