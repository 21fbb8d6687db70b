/*
 * Takes a repository from the picker to an attached input in two steps. The button runs `prepare`
 * and keeps the result in state, and the dialog is mounted just while there is one. The dialog
 * shows the preview, collects the user's consent and calls `upload` with the preparation's id.
 * Closing it clears the preparation, so another attempt starts again at the picker.
 */
import type {
  DevelopmentPreparation,
  WorkDevelopmentInput,
} from "@corvane/client-sdk/quickCreate/development.ts";
import GitBranch from "lucide-react/icons/git-branch";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { Checkbox } from "../components/forms/Checkbox.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import type { ErrorTable } from "../data/errorMessage.ts";
import { useMutation } from "../data/useMutation.ts";
import { useWriteForm } from "../data/useWriteForm.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { ATTACHMENT_ERRORS } from "../workAttachments/errors.ts";

/**
 * Bounds the rows, not the count: of 250 changes the first 200 are listed, then a row with "…",
 * while the checkbox label still says 250.
 */
const MAX_LISTED_CHANGES = 200;
/**
 * Keyed by a change's `kind`, which also ends the translation key of its label; a new kind needs
 * an entry in both places.
 */
const CHANGE_INKS = { ADDED: "text-success-ink", MODIFIED: "text-warning-ink", DELETED: "text-danger-ink" };

/**
 * Maps error codes to translation keys for the upload step. Entries below the spread win over
 * attachment errors of the same code. WORK_DEVELOPMENT_INPUT_INVALID has another message here than
 * in `RepositoryButton`, where picking fails rather than uploading.
 */
const UPLOAD_ERRORS: ErrorTable = {
  ...ATTACHMENT_ERRORS,
  WORK_DEVELOPMENT_INPUT_INVALID: "work.development.changed",
  WORK_DEVELOPMENT_SOURCE_REDACTION_REQUIRED: "work.development.notScanned",
  WORK_DEVELOPMENT_SOURCE_SCAN_INCOMPLETE: "work.development.notScanned",
};

export interface DevelopmentInputPort {
  /** The task has a repository already. */
  readonly replacesOther: boolean;
  /** Nothing when the user cancels the picker. */
  readonly prepare: () => Promise<DevelopmentPreparation | undefined>;
  /**
   * Refers to the prepared repository by id alone; the preview isn't sent back. The two flags are
   * the dialog's checkboxes as they stand on submitting.
   */
  readonly upload: (
    preparationId: string,
    includeUncommitted: boolean,
    transferAuthorized: boolean,
  ) => Promise<WorkDevelopmentInput>;
}

interface RepositoryButtonProps extends DevelopmentInputPort {
  readonly tone?: "ghost" | "secondary";
  readonly onAttached: (input: WorkDevelopmentInput) => void;
}

function RepositoryDialog({
  preparation: { preparationId, preview },
  replacesOther,
  upload,
  onAttached,
  onClose,
}: Pick<RepositoryButtonProps, "replacesOther" | "upload" | "onAttached"> & {
  readonly preparation: DevelopmentPreparation;
  /**
   * Runs on dismissal and after a successful upload alike, so it can't be taken as a sign of
   * cancelling.
   */
  readonly onClose: () => void;
}) {
  const [t, format] = [useTranslate(), useFormat()];
  // Both choices start unticked and live as long as the dialog is mounted, so consent given for
  // one preparation doesn't carry over to the next one picked.
  const [includesChanges, setIncludesChanges] = useState(false);
  const [isAuthorized, setAuthorized] = useState(false);
  const { repositoryRef, baseCommit, fileCount, totalBytes, skippedCount, changes } = preview;
  const form = useWriteForm(() => upload(preparationId, includesChanges, isAuthorized), {
    errors: UPLOAD_ERRORS,
    // The dialog is closed before the parent hears of the result. `input` comes as an argument, so
    // clearing the preparation doesn't affect it.
    onSuccess(input) {
      onClose();
      onAttached(input);
    },
    onClose,
  });
  // With 3 uncommitted changes, submitting needs both boxes ticked; with none, the changes box
  // isn't rendered, `includesChanges` stays false and the authorisation is enough. The commit is
  // cut to 8 characters for display only.
  return (
    <FormDialog
      {...form}
      title={t("work.development.title", { name: repositoryRef })}
      description={t("work.development.summary", {
        commit: baseCommit.slice(0, 8),
        count: fileCount,
        size: format.bytes(totalBytes),
      })}
      submitLabel={t("work.development.upload")}
      submitDisabled={!isAuthorized || (changes.length > 0 && !includesChanges)}
    >
      <div className="grid grid-cols-1 gap-3">
        {replacesOther && <Alert tone="warning">{t("work.development.replaces")}</Alert>}
        {changes.length > 0 && (
          <>
            <ul
              tabIndex={0}
              aria-label={t("work.development.changes")}
              className="max-h-48 overflow-y-auto rounded-lg border border-line bg-canvas px-3 py-2 text-sm"
            >
              {changes.slice(0, MAX_LISTED_CHANGES).map(({ path, kind }) => (
                <li key={path} className="flex justify-between gap-3">
                  <span title={path} className="truncate font-mono">
                    {path}
                  </span>
                  <span className={`shrink-0 ${CHANGE_INKS[kind]}`}>
                    {t(`work.development.change.${kind}`)}
                  </span>
                </li>
              ))}
              {changes.length > MAX_LISTED_CHANGES && <li className="text-muted">…</li>}
            </ul>
            <Checkbox checked={includesChanges} onCheckedChange={setIncludesChanges}>
              {t("work.development.includeChanges", { count: changes.length })}
            </Checkbox>
          </>
        )}
        <Checkbox
          checked={isAuthorized}
          onCheckedChange={setAuthorized}
          description={t("work.development.scope")}
        >
          {t("work.development.authorize")}
        </Checkbox>
        {skippedCount > 0 && (
          <p className="text-sm text-muted">{t("work.development.skipped", { count: skippedCount })}</p>
        )}
      </div>
    </FormDialog>
  );
}

/** Picks a Git repository, shows what would leave this computer, and attaches it once the user agrees. */
export function RepositoryButton({ tone = "secondary", prepare, ...rest }: RepositoryButtonProps) {
  const t = useTranslate();
  // Serves as the dialog's content and as its open state: undefined means closed.
  const [preparation, setPreparation] = useState<DevelopmentPreparation>();
  // A cancelled picker resolves to undefined, which leaves the dialog closed without an error. If
  // `prepare` rejects, the state isn't touched.
  const pick = useMutation(async () => setPreparation(await prepare()), {
    errors: { WORK_DEVELOPMENT_INPUT_INVALID: "work.development.invalid" },
  });
  // `rest` carries what the dialog needs, such as `upload` and `onAttached`; `tone` and `prepare`
  // are taken out before, as they concern the button alone.
  return (
    <>
      <Button size="compact" tone={tone} icon={GitBranch} busy={pick.isPending} onClick={() => pick.mutate()}>
        {t("work.development.attach")}
      </Button>
      {preparation && (
        <RepositoryDialog {...rest} preparation={preparation} onClose={() => setPreparation(undefined)} />
      )}
    </>
  );
}
