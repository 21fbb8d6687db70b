/*
 * Takes an import from choosing a file to its result, for whichever records the given ImportKind
 * describes. A chosen file goes through kind.read and becomes a workbook, ImportReview previews
 * it, and its commit button leads back here, where the same workbook is sent with "commit". Until
 * a commit leaves something to show, the dialog offers the choice and the review; after that it
 * shows only the result. The request number, the mode and the count of failed commits form the key
 * of the review, so a change in one of them starts it afresh.
 */
import {
  ImportFileError,
  type ImportPreview,
  type ImportRowResult,
  type ImportWorkbook,
} from "@corvane/client-sdk/memberships/imports.ts";
import Download from "lucide-react/icons/download";
import FileSpreadsheet from "lucide-react/icons/file-spreadsheet";
import { useState, useRef } from "react";
import { pickFiles } from "../../attachments/pickFiles.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { LoadingState } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { Toolbar } from "../../components/layout/Page.tsx";
import { DataTable } from "../../components/lists/DataTable.tsx";
import {
  Dialog,
  DialogContent,
  DialogHeader,
  DialogTitle,
  DialogDescription,
  DialogBody,
  DialogFooter,
} from "../../components/overlays/Dialog.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { followChanges } from "../../shell/tabs/OngoingWork.ts";
import { useAction } from "../context.ts";
import type { FormActionResult } from "../commands.ts";
import { InvitationLinks } from "../invitations/InvitationLinks.tsx";
import type { ImportKind } from "./importKind.ts";
import { ImportReview, useResultColumns } from "./ImportReview.tsx";

/** While it is being read it has neither workbook nor error. */
interface ChosenFile<Row> {
  /**
   * Grows with every file chosen. It tells a late read that it has been overtaken, and gives even
   * the same file, chosen again, a new review.
   */
  readonly request: number;
  /**
   * Missing after a failed read, which brings back the empty state with its button instead of the
   * loading state.
   */
  readonly name?: string;
  readonly workbook?: ImportWorkbook<Row>;
  readonly error?: string;
}

export function ImportDialog<Mode extends string, Row, Result extends ImportRowResult>({
  kind,
  onClose,
}: {
  readonly kind: ImportKind<Mode, Row, Result>;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  // A ref, because a read has to compare itself with the current number after its await; state
  // captured by the closure would still be the old one.
  const newestRequest = useRef(0);
  // The first mode is the default, so a kind must offer at least one.
  const [mode, setMode] = useState(kind.modes[0]?.value as Mode);
  const [file, setFile] = useState<ChosenFile<Row>>();
  // Once set it stays set, so the result remains on screen until the dialog is closed.
  const [committed, setCommitted] = useState<FormActionResult<ImportPreview<Result>>>();
  // Only serves the key of ImportReview: a failed commit raises it, and the remounted review asks
  // for a new preview of the same workbook.
  const [failedCommits, setFailedCommits] = useState(0);
  // For the table of rows left out by a commit. As a hook it must run on every render, so it gets
  // an empty list while there is no workbook.
  const columns = useResultColumns(kind, file?.workbook?.rows ?? []);
  // The module that writes workbooks is imported only when the template is asked for, and the file
  // is named after the dialog's title.
  const template = useMutation(async () =>
    (await import("../workbooks.ts")).downloadWorkbook(`${kind.title}.xlsx`, await kind.template()),
  );
  // Sends the whole workbook again, since the preview leaves nothing here that a commit could
  // refer to. The mode is the one selected at that moment.
  const importAll = (workbook: ImportWorkbook<Row>) =>
    followChanges(kind.action("commit", { mode, ...workbook }));
  const commit = useAction(importAll, {
    inline: true,
    // An error keeps the review, links or rows with errors switch to the result, and anything else
    // closes the dialog. With errorRows 2 the dialog stays open; with errorRows 0 and no links it
    // closes.
    onResult(result) {
      // The workspace may have changed since the preview.
      if (result.kind === "error") setFailedCommits((known) => known + 1);
      else if (result.issuedInvitationLinks || result.preview?.errorRows) setCommitted(result);
      else onClose();
    },
  });

  async function read(chosen: File) {
    const request = (newestRequest.current += 1);
    // Drops the previous workbook before reading starts, so its review and commit button are gone
    // while the new file loads.
    setFile({ request, name: chosen.name });
    // Both outcomes become plain objects, so a file that can't be read ends as a message in the
    // dialog and not as a rejected promise.
    const outcome = await kind.read(chosen).then(
      (workbook) => ({ name: chosen.name, workbook }),
      (failure: unknown) => {
        // Other failures, such as the error event of a worker that didn't start, have no code to
        // translate and count as INVALID_WORKBOOK.
        const { code, cell } =
          failure instanceof ImportFileError ? failure : new ImportFileError("INVALID_WORKBOOK");
        return { error: t(`importPreview.file.${code}`, { cell, column: kind.keyColumn }) };
      },
    );
    // If a second file is chosen while the first is being read, the first finishes as request 1
    // when the newest is 2, and its outcome is dropped, whichever of the two ends first.
    if (request === newestRequest.current) setFile({ request, ...outcome });
  }

  async function choose() {
    // With no file picked, chosen is undefined and the current file and its review stay as they
    // are.
    const [chosen] = (await pickFiles({ multiple: false, accept: ".xlsx" })) ?? [];
    if (chosen) await read(chosen);
  }

  // Disabled during a commit, so the workbook on screen remains the one being sent.
  const chooseButton = (tone: "primary" | "secondary") => (
    <Button tone={tone} icon={FileSpreadsheet} disabled={commit.isPending} onClick={() => void choose()}>
      {t("importPreview.choose")}
    </Button>
  );
  const closeFooter = (
    <DialogFooter>
      <Button onClick={onClose}>{t("common.close")}</Button>
    </DialogFooter>
  );
  const workbook = file?.workbook;
  // A committed result may hold rows of other statuses too; only those with errors are listed as
  // left out.
  const leftOut = committed?.preview?.rows.filter(({ status }) => status === "ERROR") ?? [];
  // A request to close is ignored while a commit runs, as its result would have nowhere to appear.
  // Clicks outside are held back at all times, so a stray one can't discard the chosen file.
  return (
    <Dialog open onOpenChange={() => commit.isPending || onClose()}>
      <DialogContent size="wide" className="h-180" onInteractOutside={(event) => event.preventDefault()}>
        <DialogHeader>
          <DialogTitle>{kind.title}</DialogTitle>
          <DialogDescription>{committed?.message ?? t("importPreview.description")}</DialogDescription>
        </DialogHeader>
        {committed ? (
          <>
            <DialogBody className="flex grow flex-col gap-4">
              {committed.issuedInvitationLinks && <InvitationLinks links={committed.issuedInvitationLinks} />}
              {leftOut.length > 0 && (
                <DataTable
                  aria-label={t("importPreview.errors")}
                  className="min-h-32"
                  columns={columns}
                  rows={leftOut}
                  rowKey={({ rowNumber }) => String(rowNumber)}
                />
              )}
            </DialogBody>
            {closeFooter}
          </>
        ) : (
          <>
            <Toolbar
              className="**:[[role=combobox]]:max-w-none"
              end={
                <Button
                  tone="ghost"
                  icon={Download}
                  busy={template.isPending}
                  onClick={() => template.mutate()}
                >
                  {t("importPreview.template")}
                </Button>
              }
            >
              <Select
                aria-label={t("importPreview.mode")}
                choices={kind.modes}
                value={mode}
                disabled={commit.isPending}
                onValueChange={setMode}
              />
              {file?.name && chooseButton("secondary")}
              <span className="max-w-64 truncate text-muted">{file?.name}</span>
            </Toolbar>
            {(file?.error ?? commit.error) && (
              <Alert className="mx-6 mb-2">{file?.error ?? commit.error}</Alert>
            )}
            {workbook ? (
              <ImportReview
                key={`${file.request} ${mode} ${failedCommits}`}
                {...{ kind, mode, workbook, onClose }}
                isCommitting={commit.isPending}
                onCommit={() => commit.submit(workbook)}
              />
            ) : (
              <>
                <div className="flex grow flex-col px-6">
                  {file?.name ? (
                    <LoadingState />
                  ) : (
                    <EmptyState
                      icon={FileSpreadsheet}
                      title={t("importPreview.empty")}
                      action={chooseButton("primary")}
                    />
                  )}
                </div>
                {closeFooter}
              </>
            )}
          </>
        )}
      </DialogContent>
    </Dialog>
  );
}
