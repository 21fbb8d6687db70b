/*
 * Imports rules from a workbook in two rounds: a preview job checks the rows, and an import job
 * sends the same rows again once the user confirms. Each action runs through step, which numbers
 * it, sets busy and shows errors; a later step or closing the dialog makes older ones stale, and
 * they then leave the shown state alone. choose reads the file, starts the preview job and calls
 * showRows, which fills checked. That state drives the table, the paging, the error download and
 * the confirm button.
 */
import {
  importOutcomes,
  type ImportedRule,
  type ImportOutcome,
  type ImportPreview,
  type ImportRow,
} from "@corvane/client-sdk/desensitization/ruleMutations.ts";
import { ImportFileError } from "@corvane/client-sdk/memberships/imports.ts";
import FileSpreadsheet from "lucide-react/icons/file-spreadsheet";
import { useRef, useState } from "react";
import { pickFiles } from "../../attachments/pickFiles.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Badge, type BadgeTone } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Spinner } from "../../components/feedback/Spinner.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { DataTable } from "../../components/lists/DataTable.tsx";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../../components/overlays/Dialog.tsx";
import { useInvalidate } from "../../data/invalidation.ts";
import { useShownText } from "../../i18n/useShownText.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { readWorkbook } from "../../memberships/imports/readWorkbook.ts";
import type { DesensitizationApi } from "./api.ts";
import { redactionErrors } from "./errors.ts";
import { requireCompleted, runRuleJob, type RuleJobResult, type RuleScope } from "./ruleJob.ts";
import { toImportedRules } from "./ruleWorkbook.ts";

const tones: Readonly<Record<ImportOutcome, BadgeTone>> = {
  added: "success",
  updated: "accent",
  duplicate: "neutral",
  conflict: "danger",
};

/**
 * The preview names its counters for duplicate and conflict in the plural, so an outcome can't
 * serve as the key directly.
 */
const countOf = (preview: ImportPreview, outcome: ImportOutcome) =>
  ({
    added: preview.added,
    updated: preview.updated,
    duplicate: preview.duplicates,
    conflict: preview.conflicts,
  })[outcome];

/**
 * One checked workbook with the page of results on show. rows are kept because the import sends
 * them again; jobId leads back to the preview job for more pages and for the errors.
 */
interface Checked {
  readonly rows: readonly ImportedRule[];
  readonly jobId: string;
  readonly preview: ImportPreview;
  readonly outcome: ImportOutcome;
}

/** What is shown first: what needs work, else what changes. */
const firstOutcome = (preview: ImportPreview): ImportOutcome =>
  (["conflict", "added", "updated"] as const).find((outcome) => countOf(preview, outcome) > 0) ?? "duplicate";

export function ImportRulesDialog({
  api,
  scope,
  version,
  onClose,
}: {
  readonly api: DesensitizationApi;
  readonly scope: RuleScope;
  /** Of the rules that the page shows. */
  readonly version: number;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const format = useFormat();
  const invalidate = useInvalidate();
  /** Each step ends the one before: its late answers change nothing. */
  const generation = useRef(0);
  const [fileName, setFileName] = useState<string>();
  const [checked, setChecked] = useState<Checked>();
  const [busy, setBusy] = useState<"checking" | "paging" | "importing">();
  const [error, setError] = useShownText();
  // Raising the number makes a pending step stale, so its answer or error no longer touches the
  // dialog.
  const close = () => {
    generation.current += 1;
    onClose();
  };

  // Makes work the current action. A stale step is not stopped, only ignored, so work gets
  // isCurrent and should ask it after an await before it changes state.
  async function step(kind: typeof busy, work: (isCurrent: () => boolean) => Promise<void>) {
    // If step 3 still waits when step 4 starts, generation is 4 while own stays 3, so isCurrent
    // turns false for step 3.
    const own = (generation.current += 1);
    const isCurrent = () => generation.current === own;
    setBusy(kind);
    setError();
    try {
      await work(isCurrent);
    } catch (failure) {
      // A stale failure is dropped, or it would stand beside the result of the newer step.
      if (!isCurrent()) return;
      setError((t) =>
        failure instanceof ImportFileError
          ? t(`importPreview.file.${failure.code}`, {
              cell: failure.cell,
              column: t("desensitization.rule.pattern"),
            })
          : redactionErrors(failure, t),
      );
    } finally {
      // Only the current step may clear busy: an older one would turn off the state of the step
      // that replaced it.
      if (isCurrent()) setBusy(undefined);
    }
  }

  // Goes back to a job that has already run; fields say whether a page of results or the errors
  // are wanted. The answer passes requireCompleted before anyone reads it.
  const readPage = async (jobId: string, fields: object): Promise<RuleJobResult> =>
    requireCompleted(
      await api.mutateRule({ scope, action: "jobStatus", jobId, expectedVersion: version, ...fields }),
    );

  // Loads one page of one outcome and replaces checked as a whole. A change of outcome leaves page
  // and pageSize out and so starts at page 1 with 50 rows; the table's paging passes both.
  const showRows = (rows: Checked["rows"], jobId: string, outcome: ImportOutcome, page = 1, pageSize = 50) =>
    step("paging", async (isCurrent) => {
      const { preview } = await readPage(jobId, { previewQuery: { outcome, page, pageSize } });
      if (isCurrent() && preview) setChecked({ rows, jobId, preview, outcome });
    });

  async function pickWorkbook() {
    // No choice gives an empty list, and the dialog stays as it was.
    const [file] = (await pickFiles({ multiple: false, accept: ".xlsx" })) ?? [];
    if (file) await choose(file);
  }

  async function choose(file: File) {
    setFileName(file.name);
    // Cleared first, so the results of the last file don't stand under the name of the new one.
    setChecked(undefined);
    // Set only if the check went through and is still current. showRows then runs after this step
    // has ended, as a step with its own number; after a failed check next stays undefined and the
    // error remains on show.
    let next: (() => Promise<void>) | undefined;
    await step("checking", async (isCurrent) => {
      const workbook = await readWorkbook("rules", file);
      const rows = toImportedRules(workbook.rows, t);
      const done = await runRuleJob(api, scope, "preview", rows, version, isCurrent);
      const preview = done?.result.preview;
      if (!done || !preview || !isCurrent()) return;
      // This preview only decides which outcome comes first: with 0 conflicts, 0 added and 3
      // updated it is updated. The rows on show come from the request in showRows.
      next = () => showRows(rows, done.jobId, firstOutcome(preview));
    });
    await next?.();
  }

  const downloadErrors = ({ jobId }: Checked) =>
    step("paging", async () => {
      const { archive } = await readPage(jobId, { downloadErrors: true });
      // Thrown inside the step, so it appears in the dialog like a failed call.
      if (archive === undefined) throw new Error("DESENSITIZATION_OPERATION_FAILED");
      // The archive is a JSON text of rows, not a finished file; the workbook is built here.
      const rows = JSON.parse(archive) as readonly ImportRow[];
      // Loaded on demand, as nothing else in this dialog writes a workbook.
      const { downloadWorkbook } = await import("../../memberships/workbooks.ts");
      await downloadWorkbook(`${t("desensitization.import.outcome.conflict")}.xlsx`, [
        {
          name: t("desensitization.import.outcome.conflict"),
          columns: [
            { header: t("desensitization.import.row"), width: 8 },
            { header: t("desensitization.rule.pattern"), width: 40 },
            { header: t("desensitization.rule.name"), width: 24 },
            { header: t("importPreview.result"), width: 60 },
          ],
          rows: rows.map(({ row, pattern, name, errorCode = "" }) => [
            String(row),
            pattern,
            name,
            redactionErrors(new Error(errorCode), t),
          ]),
        },
      ]);
    });

  const confirm = ({ rows, preview }: Checked) =>
    step("importing", async (isCurrent) => {
      // The rows go out again in full; the preview job is not turned into an import.
      const done = await runRuleJob(api, scope, "import", rows, version, isCurrent);
      // Comes before the check of isCurrent: the rules may have changed even if this step is stale
      // by now, and cached data about them is outdated either way.
      await invalidate(["desensitization"]);
      if (!done || !isCurrent()) return;
      productToast.success(
        t("desensitization.import.success", {
          added: format.number(preview.added),
          updated: format.number(preview.updated),
          skipped: format.number(preview.duplicates),
        }),
      );
      onClose();
    });

  // Stays usable while a page loads, since a new file makes that step stale, but not during an
  // import.
  const chooseButton = (tone: "primary" | "secondary") => (
    <Button
      tone={tone}
      icon={FileSpreadsheet}
      disabled={busy === "importing"}
      onClick={() => void pickWorkbook()}
    >
      {t("desensitization.import.choose")}
    </Button>
  );
  const changes = checked ? checked.preview.added + checked.preview.updated : 0;
  // With 2 added and 1 updated, changes is 3 and the import is possible. A single conflict blocks
  // it, and so does a workbook with nothing but duplicates.
  const canImport = changes > 0 && checked?.preview.conflicts === 0 && busy === undefined;
  return (
    <Dialog open onOpenChange={() => busy === "importing" || close()}>
      <DialogContent size="wide" className="h-160" onInteractOutside={(event) => event.preventDefault()}>
        <DialogHeader>
          <DialogTitle>{t("desensitization.import.title")}</DialogTitle>
          <DialogDescription>{t("desensitization.import.hint")}</DialogDescription>
        </DialogHeader>
        <DialogBody className="flex grow flex-col gap-3">
          {error !== undefined && <Alert>{error}</Alert>}
          {checked ? (
            <>
              <div className="flex flex-wrap items-center gap-3">
                <SegmentedControl
                  aria-label={t("importPreview.result")}
                  value={checked.outcome}
                  disabled={busy !== undefined}
                  choices={importOutcomes.map((outcome) => ({
                    value: outcome,
                    label: `${t(`desensitization.import.outcome.${outcome}`)} ${format.number(countOf(checked.preview, outcome))}`,
                  }))}
                  onValueChange={(outcome) => void showRows(checked.rows, checked.jobId, outcome)}
                />
                {checked.preview.conflicts > 0 && (
                  <TextButton onClick={() => void downloadErrors(checked)}>
                    {t("desensitization.import.errors")}
                  </TextButton>
                )}
                <span className="ml-auto max-w-64 truncate text-muted">{fileName}</span>
                {chooseButton("secondary")}
              </div>
              <DataTable
                aria-label={t("importPreview.title")}
                rows={checked.preview.rows}
                rowKey={({ row }) => String(row)}
                columns={[
                  { id: "row", header: t("desensitization.import.row"), width: 64, cell: ({ row }) => row },
                  {
                    id: "pattern",
                    header: t("desensitization.rule.pattern"),
                    cell: ({ pattern }) => <span title={pattern}>{pattern}</span>,
                  },
                  { id: "name", header: t("desensitization.rule.name"), cell: ({ name }) => name },
                  {
                    id: "result",
                    minWidth: 320,
                    header: t("importPreview.result"),
                    // An error code takes the place of the outcome, so the row gives the reason
                    // and not just the fact of a conflict.
                    cell: ({ outcome, errorCode }) => {
                      if (errorCode === undefined) {
                        return (
                          <Badge tone={tones[outcome]}>
                            {t(`desensitization.import.outcome.${outcome}`)}
                          </Badge>
                        );
                      }
                      const reason = redactionErrors(new Error(errorCode), t);
                      return (
                        <span title={reason} className="text-danger-ink">
                          {reason}
                        </span>
                      );
                    },
                  },
                ]}
                pagination={{
                  page: checked.preview.page,
                  pageSize: checked.preview.pageSize,
                  total: checked.preview.total,
                  disabled: busy !== undefined,
                  onChange: ({ page, pageSize }) =>
                    void showRows(checked.rows, checked.jobId, checked.outcome, page, pageSize),
                }}
              />
            </>
          ) : busy === "checking" ? (
            <p role="status" className="m-auto flex items-center gap-2 text-muted">
              <Spinner />
              {t("desensitization.import.checking")}
            </p>
          ) : (
            <EmptyState
              icon={FileSpreadsheet}
              title={t("importPreview.empty")}
              action={chooseButton("primary")}
            />
          )}
        </DialogBody>
        <DialogFooter>
          <Button disabled={busy === "importing"} onClick={close}>
            {t("common.cancel")}
          </Button>
          {checked && (
            <Button
              tone="primary"
              busy={busy === "importing"}
              disabled={!canImport && busy !== "importing"}
              onClick={() => void confirm(checked)}
            >
              {t("desensitization.import.confirm", { count: changes })}
            </Button>
          )}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
