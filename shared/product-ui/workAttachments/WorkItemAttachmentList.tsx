/*
 * Shows the stored files of a work item as cards, the files being uploaded as rows, and failed
 * uploads in an alert that offers a retry. Dropped and picked files take the same path: a size
 * check, then one upload routine that moves what remains after a failure into the alert. Replacing
 * and removing share a mutation that marks the card concerned as busy, while renaming has a dialog
 * of its own. The stored list belongs to the caller, so changes show up only once `onChanged` has
 * brought new `files`.
 */
import { hasEnded } from "@corvane/client-sdk/desensitization/jobs.ts";
import { uploadFilesWithRecovery } from "@corvane/client-sdk/files/uploadRecovery.ts";
import { isAttachableSize } from "@corvane/client-sdk/workItems/attachments.ts";
import type { WorkItemFile } from "@corvane/client-sdk/workItems/records.ts";
import FileUp from "lucide-react/icons/file-up";
import Library from "lucide-react/icons/library";
import PanelTop from "lucide-react/icons/panel-top";
import Paperclip from "lucide-react/icons/paperclip";
import Pencil from "lucide-react/icons/pencil";
import Trash from "lucide-react/icons/trash";
import { useEffect, useRef, useState, type ReactNode } from "react";
import { pickFiles } from "../attachments/pickFiles.ts";
import { Button } from "../components/buttons/Button.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { Spinner } from "../components/feedback/Spinner.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input } from "../components/forms/Input.tsx";
import { DetailSection } from "../workItems/detail/DetailSection.tsx";
import { ActionMenu } from "../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../components/overlays/DropdownMenu.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import { useConfirm } from "../components/overlays/useConfirm.tsx";
import { FileDropZone } from "../composer/FileDropZone.tsx";
import { useMutation } from "../data/useMutation.ts";
import { jobProgress } from "../desensitization/panel/texts.ts";
import { useFileJobs } from "../desensitization/port.ts";
import { useSharedEdit } from "../data/useSharedEdit.ts";
import { useWriteForm } from "../data/useWriteForm.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { addableStoredFile, requestKnowledgeAddition } from "../knowledge/adding/requests.ts";
import { followUpload } from "../shell/tabs/OngoingWork.ts";
import { ATTACHMENT_GRID } from "./AttachmentPreviewCard.tsx";
import { ATTACHMENT_ERRORS, uploadErrorText } from "./errors.ts";
import { StoredAttachmentCard } from "./StoredAttachmentCard.tsx";
import type { AttachmentFile, WorkAttachmentPort } from "./types.ts";

export interface WorkItemAttachmentListProps {
  readonly workItemId: string;
  readonly files: readonly WorkItemFile[];
  /**
   * Without it the list is for reading: no adding, no dropping, and a menu that only opens a file
   * or saves it elsewhere.
   */
  readonly editable: boolean;
  /** Reloads `files`; also called after a failure, which may mean that they are out of date. */
  readonly onChanged: () => unknown;
}

interface Props extends WorkItemAttachmentListProps {
  readonly port: WorkAttachmentPort;
  readonly onOpen: (file: AttachmentFile) => void;
  /** Further ways to add something. */
  readonly actions?: ReactNode;
}

/**
 * Mounted anew for each rename, so the input starts from the file's present name. A name of blanks
 * alone can't be submitted, and the spaces around a name are trimmed before it is written.
 */
function RenameDialog({
  file,
  load,
  rename,
  onClose,
}: {
  readonly file: WorkItemFile;
  readonly load: () => Promise<WorkItemFile>;
  readonly rename: (newest: WorkItemFile, name: string) => Promise<void>;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const [name, setName] = useState(file.fileName);
  // `fieldsOf` reduces a record to the one field being edited, in the same shape as the draft
  // beside it, so that the two can be compared.
  const write = useSharedEdit(
    file,
    { name: name.trim() },
    { fieldsOf: ({ fileName }) => ({ name: fileName }), load, labels: { name: t("common.name") } },
  );
  // The id and version that are sent come from `newest`, not from the file that the dialog was
  // opened with.
  const form = useWriteForm(() => write((fields, newest) => rename(newest, fields.name)), {
    errors: ATTACHMENT_ERRORS,
    onClose,
  });
  return (
    <FormDialog {...form} size="small" title={t("common.rename")} submitDisabled={name.trim() === ""}>
      <Field label={t("common.name")}>
        <Input value={name} maxLength={255} onValueChange={setName} />
      </Field>
    </FormDialog>
  );
}

/** The files of a work item, with all that can be done to them. Key it by the item. */
export function WorkItemAttachmentList({
  workItemId,
  files,
  editable,
  port,
  onOpen,
  onChanged,
  actions,
}: Props) {
  const t = useTranslate();
  const confirm = useConfirm();
  const [renaming, setRenaming] = useState<WorkItemFile>();
  // Holds the File objects themselves, in the order they were added. They are told apart by
  // identity, so two files of the same name keep separate rows.
  const [uploading, setUploading] = useState<readonly File[]>([]);
  // Takes the first upload job that hasn't ended, or undefined without one. Its progress is shown
  // on the first uploading row.
  const [redacting] = useFileJobs().filter((job) => job.purpose === "upload" && !hasEnded(job));
  // Files of an earlier failure stay in here when another batch fails, until the alert is closed
  // or retried; the error is that of the latest failure.
  const [failed, setFailed] = useState<{
    readonly files: readonly File[];
    readonly error: unknown;
    readonly batchId?: string | undefined;
  }>();

  // A ref, because an upload started in an earlier render must read the present value when it
  // ends. It is set inside the effect so that it becomes true again when React's Strict Mode runs
  // cleanup and setup twice in development.
  const isSeen = useRef(false);
  useEffect(() => {
    isSeen.current = true;
    return () => {
      isSeen.current = false;
    };
  }, []);

  const notAdded = (all: readonly File[]) =>
    t("work.attachments.notAdded", { names: all.map(({ name }) => name).join(t("common.listSeparator")) });
  // Uploads a batch and keeps its rows in step. A failure is read from `outcome` instead of being
  // caught, since the files that were not stored and the batch to resume come with it.
  async function upload(picked: readonly File[], retryBatchId?: string): Promise<void> {
    const finish = (done: readonly File[]) =>
      setUploading((all) => all.filter((each) => !done.includes(each)));
    // Batches may overlap, so rows are added and removed by updater functions: each batch touches
    // its own files and keeps those of the others.
    setUploading((all) => [...all, ...picked]);
    const outcome = await followUpload(
      uploadFilesWithRecovery(
        picked,
        async (file, batchId) => {
          // The row goes only after the file is stored. The reload is started but not awaited, so
          // a slow one doesn't hold up the next file.
          await port.upload(workItemId, file, batchId);
          void onChanged();
          finish([file]);
        },
        port.batch,
        retryBatchId,
      ),
    );
    // After a failure this clears the rows of files that were never stored, which the alert lists
    // from here on.
    finish(picked);
    if (outcome.completed) return;
    const { remainingFiles, error, retryBatchId: batchId } = outcome;
    // A large file takes long enough to go elsewhere.
    if (!isSeen.current)
      productToast.error(notAdded(remainingFiles), { description: uploadErrorText(error, t) });
    // The newest failure comes first: if b.pdf failed before and c.pdf fails now, the alert names
    // c.pdf, then b.pdf.
    setFailed((earlier) => ({ files: [...remainingFiles, ...(earlier?.files ?? [])], error, batchId }));
    void onChanged();
  }
  /** One that can't be attached at all would hold up those behind it, and fail again at each retry. */
  async function addUsable(picked: readonly File[]): Promise<void> {
    const refused = picked.filter(({ size }) => !isAttachableSize(size));
    // The refused files are named at once, and the others still go ahead: of three files with one
    // refused, two are uploaded.
    if (refused.length > 0)
      productToast.error(notAdded(refused), { description: t("work.attachments.sizeInvalid") });
    await upload(picked.filter((file) => !refused.includes(file)));
  }
  // Takes a promise so that the picker opens within the click itself, as browsers demand, while
  // the mutation waits for the choice. A null choice counts as no files.
  const add = useMutation(async (picked: Promise<File[] | null>) => addUsable((await picked) ?? []), {
    concurrent: true,
  });
  // `fileId` isn't used by the action; it is there so that `pendingInputs` tells which card is
  // busy. `finally` also waits for a promise from `onChanged`, so the card stays busy during the
  // reload.
  const change = useMutation(
    ({ action }: { readonly fileId: string; readonly action: () => Promise<void> }) =>
      action().finally(onChanged),
    {
      errors: ATTACHMENT_ERRORS,
      concurrent: true,
    },
  );

  async function replace({ id, version }: WorkItemFile): Promise<void> {
    // Picking comes before the mutation, so a cancelled picker changes nothing and never marks the
    // card as busy.
    const [picked] = (await pickFiles({ multiple: false })) ?? [];
    if (!picked) return;
    // As a draft, so that the item never lists both.
    const action = async () =>
      port.replace(workItemId, id, version, (await port.upload(workItemId, picked, undefined, "COMMENT")).id);
    // Upload and replacement are followed as one piece of work, because the draft is of no use
    // until it has taken the old file's place.
    change.mutate({ fileId: id, action: () => followUpload(action()) });
  }
  // Nothing is sent unless the question is confirmed. The version is that of the card whose menu
  // was used.
  async function remove({ id, version, fileName }: WorkItemFile): Promise<void> {
    const question = {
      title: t("work.attachments.deleteTitle", { name: fileName }),
      description: t("work.attachments.deleteDescription"),
    };
    if (await confirm({ ...question, confirmLabel: t("common.delete"), dangerous: true })) {
      change.mutate({ fileId: id, action: () => port.remove(workItemId, id, version) });
    }
  }

  // Opening and saving to knowledge are open to readers too; changes need both `editable` and
  // `canManage`. A new version is offered only for files owned by the item itself, and deletion
  // only for those that no comment refers to: with `commentIds` of ["c1"], a file can be renamed
  // but not deleted here.
  const menu = (file: WorkItemFile) => (
    <ActionMenu
      label={t("work.attachments.actions", { name: file.fileName })}
      busy={change.pendingInputs.some(({ fileId }) => fileId === file.id)}
    >
      <DropdownMenuItem icon={PanelTop} onSelect={() => onOpen(file)}>
        {t("work.attachments.openInTab")}
      </DropdownMenuItem>
      <DropdownMenuItem
        icon={Library}
        onSelect={() =>
          requestKnowledgeAddition({
            files: [addableStoredFile(file.fileName, port.downloadHref(file), file.length)],
          })
        }
      >
        {t("knowledgeCenter.adding.saveTitle")}
      </DropdownMenuItem>
      {editable && file.canManage && (
        <>
          <DropdownMenuItem icon={Pencil} onSelect={() => setRenaming(file)}>
            {t("common.rename")}
          </DropdownMenuItem>
          {file.ownerType === "WORK_ITEM" && (
            <DropdownMenuItem icon={FileUp} onSelect={() => void replace(file)}>
              {t("work.attachments.newVersion")}
            </DropdownMenuItem>
          )}
          {!file.commentIds?.length && (
            <DropdownMenuItem dangerous icon={Trash} onSelect={() => void remove(file)}>
              {t("common.delete")}
            </DropdownMenuItem>
          )}
        </>
      )}
    </ActionMenu>
  );

  // A reader sees no section at all when there are no files, whereas an editor gets the empty text
  // and the button. This return must stay below the hooks, which have to run in each render.
  if (!editable && files.length === 0) return null;
  const adders = editable && (
    <>
      {actions}
      <Button size="compact" tone="ghost" icon={Paperclip} onClick={() => add.mutate(pickFiles())}>
        {t("work.attachments.add")}
      </Button>
    </>
  );
  // Uploading rows are keyed by index because names may repeat. The rename dialog falls back to
  // the file it was opened with when the refreshed list no longer has it, and passes on the file's
  // first comment id, if there is one.
  return (
    <FileDropZone onFiles={editable ? add.mutate : undefined}>
      <DetailSection title={t("work.attachments.title")} actions={adders}>
        {files.length + uploading.length === 0 ? (
          <p className="text-sm text-muted">{t("work.attachments.empty")}</p>
        ) : (
          <ul className={ATTACHMENT_GRID}>
            {files.map((file) => (
              <StoredAttachmentCard
                key={file.id}
                file={file}
                port={port}
                onOpen={onOpen}
                actions={menu(file)}
              />
            ))}
            {uploading.map(({ name }, index) => (
              <li
                key={index}
                aria-busy="true"
                className="flex h-11 min-w-0 items-center gap-3 rounded-lg border border-dashed border-line px-3.5 text-sm text-muted"
              >
                <Spinner />
                <span className="grow truncate">{name}</span>
                {index === 0 && redacting && (
                  <span className="shrink-0 text-xs">{jobProgress(redacting, t).text}</span>
                )}
              </li>
            ))}
          </ul>
        )}
        {failed && (
          <Alert
            className="mt-2 text-sm"
            title={notAdded(failed.files)}
            action={
              <div className="flex gap-1">
                <Button size="compact" tone="ghost" onClick={() => setFailed(undefined)}>
                  {t("common.close")}
                </Button>
                <Button
                  size="compact"
                  onClick={() => {
                    // Must come before the retry: a new failure is put in front of the files still
                    // held here, so a.pdf would be listed twice if it failed again.
                    setFailed(undefined);
                    // Goes straight to the upload, as these files have passed the size check
                    // before.
                    void upload(failed.files, failed.batchId);
                  }}
                >
                  {t("common.retry")}
                </Button>
              </div>
            }
          >
            {uploadErrorText(failed.error, t)}
          </Alert>
        )}
      </DetailSection>
      {renaming && (
        <RenameDialog
          file={renaming}
          load={async () => (await port.refresh(workItemId)).find(({ id }) => id === renaming.id) ?? renaming}
          rename={({ id, version, commentIds }, name) =>
            port.rename(workItemId, id, version, name, commentIds?.[0]).finally(onChanged)
          }
          onClose={() => setRenaming(undefined)}
        />
      )}
    </FileDropZone>
  );
}
