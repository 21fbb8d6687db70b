/*
 * Collects files for an employee's knowledge, lets each be previewed, and uploads them with a
 * chosen access. Files come from a drop or from the file and folder pickers and end up in one
 * list, identified by their upload path. During an upload each file leaves the list as it arrives
 * while a counter goes up, and the progress bar, the partial-failure message and a retry all build
 * on that pair. The upload policy supplies the size limit, the accepted extensions and the hint,
 * and the dialog also works before it has loaded.
 */
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import type { KnowledgeSourceAccess } from "@corvane/client-sdk/knowledge/sourceAccess.ts";
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import { isSkillUploadSystemPath } from "@corvane/client-sdk/skills/files.ts";
import Eye from "lucide-react/icons/eye";
import FileUp from "lucide-react/icons/file-up";
import FolderOpen from "lucide-react/icons/folder-open";
import X from "lucide-react/icons/x";
import { useRef, useState } from "react";
import { withoutForeignFolders } from "../../attachments/foreignFolders.ts";
import { pickFiles } from "../../attachments/pickFiles.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { ProgressBar } from "../../components/feedback/ProgressBar.tsx";
import { ProductFileTypeIcon } from "../../components/files/ProductFileTypeIcon.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { FileDropZone } from "../../composer/FileDropZone.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { followUpload } from "../../shell/tabs/OngoingWork.ts";
import { uploadPathOf } from "../../skills/upload/serialize.ts";
import { AGENTS, useAgentsScreen } from "../context.ts";
import { KNOWLEDGE_ERRORS } from "../errors.ts";
import { useWrite } from "../writes.ts";
import { AccessFields, isCompleteAccess } from "./AccessFields.tsx";
import { Passage } from "./Passage.tsx";
import { UploadPolicyDialog } from "./UploadPolicyDialog.tsx";
import { knowledgeMediaType, previewKnowledgeFile, uploadEmployeeKnowledgeFiles } from "./upload.ts";

/**
 * Shows how a file would be split into passages before it is uploaded. The description sets the
 * total chunkCount against the number of chunks returned, as the preview may hold fewer than the
 * total.
 */
function PreviewSheet({
  worker,
  file,
  onClose,
}: {
  readonly worker: Agent;
  readonly file: File;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const { api } = useAgentsScreen();
  // A File has no id, so path, size and modification time together stand for its content. A file
  // that was changed and picked again under the same path thus gets a new preview instead of the
  // cached one.
  const preview = useQuery({
    key: ["knowledge-preview", worker.id, uploadPathOf(file), file.size, file.lastModified],
    load: () => previewKnowledgeFile(api, worker.id, file),
  });
  return (
    <Sheet
      size="large"
      title={file.name}
      description={
        preview.data &&
        t("agents.knowledge.previewSummary", {
          count: preview.data.chunkCount,
          shown: preview.data.chunks.length,
        })
      }
      bodyClassName="flex flex-col gap-3"
      onClose={onClose}
    >
      <AsyncView query={preview} errors={KNOWLEDGE_ERRORS}>
        {({ chunks }) =>
          chunks.map((chunk, index) => <Passage key={index} label={`#${index + 1}`} passage={chunk} />)
        }
      </AsyncView>
    </Sheet>
  );
}

interface UploadDialogProps {
  readonly worker: Agent;
  readonly onClose: () => void;
}

export function UploadDialog({ worker, onClose }: UploadDialogProps) {
  const t = useTranslate();
  const format = useFormat();
  const { api, role, onChanges } = useAgentsScreen();
  // Undefined until loaded. Until then no file is reported as too large, the pickers get no
  // extension filter and the hint stays blank.
  const policy = useQuery({
    key: [AGENTS, "upload-policy"],
    load: () => api.knowledgeUploadPolicy(),
    invalidateOn: [onChanges(["knowledge_upload_policy"])],
  }).data;
  const [files, setFiles] = useState<readonly File[]>([]);
  const [displayName, setDisplayName] = useState("");
  const [access, setAccess] = useState<KnowledgeSourceAccess>({ visibility: "WORKSPACE", actorIds: [] });
  const [previewed, setPreviewed] = useState<File>();
  const [isEditingPolicy, setEditingPolicy] = useState(false);
  const [completed, setCompleted] = useState(0);
  const stop = useRef<AbortController>(undefined);
  // Compares by identity and uses the updater form, because the upload calls it long after the
  // render it was created in.
  const remove = (file: File) => setFiles((current) => current.filter((each) => each !== file));
  // A newly added file replaces the one with the same path, which keeps a path picked twice from
  // appearing twice. With a.txt and b.txt listed, adding b.txt and c.txt gives a.txt, the new
  // b.txt, then c.txt. Paths that count as system files are dropped without a message.
  function add(added: readonly File[]) {
    const paths = new Set(added.map(uploadPathOf));
    setFiles((current) => [
      ...current.filter((file) => !paths.has(uploadPathOf(file))),
      ...added.filter((file) => !isSkillUploadSystemPath(uploadPathOf(file))),
    ]);
  }
  // Returns the translation key of the first problem found, or undefined. Type comes first, so an
  // empty file of an unknown type is reported as unsupported. A file of exactly maxFileBytes
  // passes.
  function problemOf(file: File) {
    if (!knowledgeMediaType(file)) return "agents.knowledge.unsupported";
    if (file.size === 0) return "agents.knowledge.emptyFile";
    return policy && file.size > policy.maxFileBytes ? "agents.knowledge.tooLarge" : undefined;
  }
  // Builds the picker's filter: "pdf" and "docx" become ".pdf,.docx".
  const accept = policy?.allowedExtensions.map((extension) => `.${extension}`).join(",");
  // The flag selects between picking files and picking a whole folder. A pick that yields nothing
  // becomes an empty list, and adding that leaves the files as they were.
  const choose = (webkitdirectory: boolean) =>
    void pickFiles({ webkitdirectory, accept }).then((picked) => add(withoutForeignFolders(picked ?? [], t)));

  const upload = useWrite(
    async () => {
      // A new controller for each attempt, since one that was aborted in an earlier attempt would
      // stop this one too. The cancel button beside the progress bar aborts whichever is current.
      const { signal } = (stop.current = new AbortController());
      setCompleted(0);
      // Files leave the list as they arrive, so that trying again sends only the rest.
      function onUploaded(file: File) {
        // Both updates happen per file, so completed plus the files still listed stays equal to
        // the size of the batch, which the progress bar uses as its total.
        remove(file);
        setCompleted((count) => count + 1);
      }
      await followUpload(
        uploadEmployeeKnowledgeFiles(api, {
          employeeId: worker.id,
          files,
          displayName,
          access,
          signal,
          onUploaded,
        }),
      );
      // After a cancel there is no success notice and the dialog stays open, with the files that
      // did not arrive still listed for another try.
      if (signal.aborted) return;
      // This closure still sees the list from when the upload began, although the state has been
      // emptied since. That is why files[0] and files.length here describe the whole batch and not
      // what is left.
      const name = displayName.trim() || (files[0]?.name ?? "");
      productToast.success(
        files.length === 1
          ? t("agents.knowledge.notice.uploaded", { name })
          : t("agents.knowledge.notice.uploadedMany", { count: files.length }),
      );
      onClose();
    },
    { errors: KNOWLEDGE_ERRORS, inlineError: true },
  );
  const { errorText: reason, isPending } = upload;
  // Here files is the current list, so its length is what remains. If 3 of 5 files arrive before a
  // failure, the message says 3 completed and 2 remaining, followed by the reason. With none
  // completed the reason stands alone.
  const error =
    reason && completed > 0
      ? t("agents.knowledge.notice.uploadPartial", { completed, remaining: files.length, reason })
      : reason;

  // The bar shows only for batches of more than one file: with 2 arrived and 3 still listed its
  // value is 2 / (2 + 3) = 0.4. The name field depends on the current list instead, so it shows
  // whenever exactly one file is listed.
  return (
    <FormDialog
      title={t("agents.knowledge.upload")}
      submitLabel={t("agents.knowledge.upload")}
      submitDisabled={files.length === 0 || !isCompleteAccess(access)}
      busy={isPending}
      error={error}
      onSubmit={upload.mutate}
      onClose={onClose}
    >
      <FileDropZone
        onFiles={(dropped) =>
          void dropped.then(add, () => productToast.error(t("agents.knowledge.error.fileChanged")))
        }
        className="mb-3 flex flex-col items-center gap-3 rounded-lg border border-dashed border-edge/60 px-4 py-5 text-center"
      >
        <p className="min-h-10 text-sm text-muted">
          {policy &&
            t("agents.knowledge.uploadHint", {
              types: policy.allowedExtensions.join(", "),
              size: format.bytes(policy.maxFileBytes),
              count: policy.maxFiles,
            })}{" "}
          {policy && canManageWorkspace(role) && (
            <TextButton onClick={() => setEditingPolicy(true)}>
              {t("agents.knowledge.policy.edit")}
            </TextButton>
          )}
        </p>
        <div className="flex gap-2">
          <Button icon={FileUp} disabled={isPending} onClick={() => choose(false)}>
            {t("agents.knowledge.chooseFiles")}
          </Button>
          <Button icon={FolderOpen} disabled={isPending} onClick={() => choose(true)}>
            {t("skills.chooseFolder")}
          </Button>
        </div>
      </FileDropZone>
      <ul className="mb-3 max-h-48 overflow-y-auto">
        {files.map((file) => {
          // Worked out on each render, so the badges follow the policy once it loads or changes. A
          // file with a problem shows the badge in place of its preview button.
          const problem = problemOf(file);
          return (
            <li key={uploadPathOf(file)} className="flex h-8 items-center gap-2">
              <ProductFileTypeIcon filename={file.name} />
              <span className="truncate">{uploadPathOf(file)}</span>
              <span className="mr-auto shrink-0 text-sm text-muted">{format.bytes(file.size)}</span>
              {problem ? (
                <Badge tone="danger">{t(problem)}</Badge>
              ) : (
                <IconButton
                  size="compact"
                  icon={Eye}
                  label={t("agents.knowledge.preview")}
                  onClick={() => setPreviewed(file)}
                />
              )}
              <IconButton
                size="compact"
                icon={X}
                label={t("common.remove")}
                disabled={isPending}
                onClick={() => remove(file)}
              />
            </li>
          );
        })}
      </ul>
      {isPending && completed + files.length > 1 && (
        <div className="mb-4 flex items-center gap-3">
          <ProgressBar
            aria-label={t("agents.knowledge.upload")}
            className="grow"
            value={completed / (completed + files.length)}
          />
          <TextButton onClick={() => stop.current?.abort()}>{t("agents.test.cancel")}</TextButton>
        </div>
      )}
      {files.length === 1 && (
        <Field label={t("common.name")}>
          <Input
            maxLength={255}
            placeholder={files[0]?.name}
            value={displayName}
            onValueChange={setDisplayName}
          />
        </Field>
      )}
      <AccessFields access={access} onChange={setAccess} />
      {isEditingPolicy && policy && (
        <UploadPolicyDialog policy={policy} onClose={() => setEditingPolicy(false)} />
      )}
      {previewed && <PreviewSheet worker={worker} file={previewed} onClose={() => setPreviewed(undefined)} />}
    </FormDialog>
  );
}
