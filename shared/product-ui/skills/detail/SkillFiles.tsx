/*
 * Shows the files of a skill as a list beside a pane in which the chosen file is previewed or
 * edited as text. The list joins the skill's own files with those that exist only as drafts, and
 * the pane switches to a text area whenever its path has a draft. The caller owns the drafts; the
 * list reads them to mark unsaved files, while the pane starts, changes and discards them. A draft
 * is dropped after a successful save or a cancel, so a failed save loses no text.
 */
import { shortcutKey } from "@corvane/localization/keyboard.ts";
import {
  isSkillManifestPath,
  isTextSkillFile,
  SKILL_MANIFEST,
  type SkillFileInput,
} from "@corvane/client-sdk/skills/files.ts";
import type { SkillPageFile } from "@corvane/client-sdk/skills/pageModels.ts";
import Download from "lucide-react/icons/download";
import FilePlus from "lucide-react/icons/file-plus";
import Pencil from "lucide-react/icons/pencil";
import Trash from "lucide-react/icons/trash";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { ProductFileTypeIcon } from "../../components/files/ProductFileTypeIcon.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { SplitView } from "../../components/layout/SplitView.tsx";
import { ListRow } from "../../components/lists/ListRow.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { NewFileDialog } from "./dialogs.tsx";
import { FileContent, type LoadSkillFile } from "./FileContent.tsx";
import { isChanged, type FileDrafts } from "./useFileDrafts.ts";

interface SkillFilesProps {
  readonly files: readonly SkillPageFile[];
  /**
   * Governs the buttons that create a file, delete one or start an edit.
   */
  readonly editable: boolean;
  /**
   * True while a command on the skill is running. The text area is then read-only and cancelling
   * is disabled, so the draft cannot change under a save.
   */
  readonly isBusy: boolean;
  /** Resolves to whether the file was saved. */
  readonly saveFile: (file: SkillFileInput) => Promise<boolean>;
  /** Resolves to the path that it was stored under. */
  readonly createFile: (file: SkillFileInput) => Promise<string>;
  readonly loadPreview: LoadSkillFile;
  /**
   * Without this callback the pane shows no download button; `onRemove` works the same way for
   * deletion.
   */
  readonly onDownload?: (path: string) => void;
  readonly onRemove?: (path: string) => void;
  readonly drafts: FileDrafts;
  /** Resolves to whether changes may be thrown away. */
  readonly confirmDiscard: () => Promise<boolean>;
}

/**
 * Everything shown depends on one path. The parent keys this component by that path, so choosing
 * another file mounts a new pane instead of reusing the text area.
 */
function FilePane({
  file,
  editable,
  isBusy,
  saveFile,
  loadPreview,
  onDownload,
  onRemove,
  drafts,
  confirmDiscard,
}: SkillFilesProps & { readonly file: SkillPageFile }) {
  const t = useTranslate();
  const format = useFormat();
  const { path, mediaType } = file;
  // The existence of a draft is the edit mode; there is no separate flag. The edit button creates
  // a draft from the file's current content, and discarding it brings the preview back.
  const draft = drafts.find(path);

  async function save() {
    // The draft goes only when `saveFile` resolves to true. On false it stays, and the user can
    // try again with the same text.
    if (draft && (await saveFile({ path, mediaType, content: draft.content }))) drafts.discard(path);
  }
  async function cancel() {
    // An unchanged draft is discarded without a question, because the `||` never reaches
    // `confirmDiscard`.
    if (!isChanged(draft) || (await confirmDiscard())) drafts.discard(path);
  }

  // A hash that differs from the draft's base means that the file changed after the editing began,
  // which brings up the warning. It is held back while busy, since the user's own save can deliver
  // the new hash before the draft is discarded. A file deleted elsewhere is represented by its
  // base, so both hashes are equal and no warning shows. The manifest gets no delete button,
  // whatever the rights.
  return (
    <>
      <div className="flex h-11 shrink-0 items-center gap-1.5 border-b border-line pr-6 pl-5">
        <h2 className="truncate font-medium">{path}</h2>
        <span className="mr-auto ml-1 shrink-0 text-sm text-muted">{format.bytes(file.size)}</span>
        {draft ? (
          <>
            <Button size="compact" disabled={isBusy} onClick={() => void cancel()}>
              {t("common.cancel")}
            </Button>
            <Button
              size="compact"
              tone="primary"
              busy={isBusy}
              disabled={!isChanged(draft)}
              onClick={() => void save()}
            >
              {t("common.save")}
            </Button>
          </>
        ) : (
          <>
            {onDownload && (
              <IconButton
                size="compact"
                icon={Download}
                label={t("common.download")}
                onClick={() => onDownload(path)}
              />
            )}
            {editable && onRemove && !isSkillManifestPath(path) && (
              <IconButton
                size="compact"
                icon={Trash}
                label={t("common.delete")}
                onClick={() => onRemove(path)}
              />
            )}
            {editable && isTextSkillFile(path, mediaType) && (
              <Button size="compact" icon={Pencil} onClick={() => drafts.edit(file, file.content)}>
                {t("common.edit")}
              </Button>
            )}
          </>
        )}
      </div>
      {draft ? (
        <div className="flex min-h-0 grow flex-col gap-3 py-4 pr-6 pl-5">
          {!isBusy && draft.base.sha256 !== file.sha256 && (
            <Alert tone="warning">{t("skills.detail.fileChanged")}</Alert>
          )}
          <Textarea
            autoFocus
            aria-label={t("skills.detail.fileContent", { name: path })}
            spellCheck={false}
            readOnly={isBusy}
            className="min-h-0 grow resize-none p-3 font-mono text-sm"
            value={draft.content}
            onValueChange={(content) => drafts.edit(file, content)}
            onKeyDown={(event) => {
              // Ctrl+S and Cmd+S both save; other keys go on to the text area untouched.
              if (shortcutKey(event) !== "s" || !(event.ctrlKey || event.metaKey)) return;
              // Comes before the check for changes, so that the browser's own save dialog stays
              // closed even when there is nothing to save.
              event.preventDefault();
              if (isChanged(draft)) void save();
            }}
          />
        </div>
      ) : (
        <section
          tabIndex={0}
          aria-label={path}
          className="flex min-h-0 grow flex-col overflow-auto py-4 pr-6 pl-5 -outline-offset-2"
        >
          <FileContent file={file} loadPreview={loadPreview} />
        </section>
      )}
    </>
  );
}

export function SkillFiles(props: SkillFilesProps) {
  const { editable, createFile, drafts } = props;
  const t = useTranslate();
  // Starts on the manifest. Undefined stands for the user having gone back to the list.
  const [chosen, setChosen] = useState<string | undefined>(SKILL_MANIFEST);
  const [isCreating, setCreating] = useState(false);
  // A file that was deleted elsewhere stays for as long as it is being edited.
  const orphans = drafts.all
    .map(({ base }) => base)
    .filter(({ path }) => !props.files.some((file) => file.path === path));
  // Orphans hold only paths that are missing from `props.files`, so paths stay unique and can
  // serve as row keys. With files `a` and `b` and drafts for `b` and `c`, the list is `a`, `b`,
  // `c`.
  const files = [...props.files, ...orphans];
  // Falls back to the first file when nothing is chosen or the chosen path no longer exists, for
  // example after its deletion. Only an empty list leaves this undefined, and then no pane is
  // rendered.
  const current = files.find(({ path }) => path === chosen) ?? files[0];

  // The highlighted row follows `current` rather than `chosen`, so it matches the pane when the
  // fallback applies. A row is marked unsaved only if its text differs from the base, not merely
  // because it is open for editing.
  const list = (
    <div className="flex min-h-0 grow flex-col gap-px overflow-y-auto py-2 pr-2 pl-4">
      {files.map(({ path }) => (
        <ListRow
          key={path}
          className="shrink-0"
          title={path}
          leading={<ProductFileTypeIcon filename={path} />}
          meta={isChanged(drafts.find(path)) && t("skills.detail.unsaved")}
          active={path === current?.path}
          onOpen={() => setChosen(path)}
        />
      ))}
      {editable && (
        <Button
          tone="ghost"
          icon={FilePlus}
          className="shrink-0 justify-start text-muted"
          onClick={() => setCreating(true)}
        >
          {t("skills.detail.newFile")}
        </Button>
      )}
    </div>
  );

  // After a file is created, the path that `createFile` resolves to is chosen, not the one that
  // was typed, since the two may differ. Until the refreshed files contain that path, the pane
  // shows the first file.
  return (
    <div className="-mt-2 flex min-h-0 grow flex-col">
      <SplitView
        start={list}
        startWidth={260}
        onBack={chosen === undefined ? "nothingChosen" : () => setChosen(undefined)}
      >
        {current && <FilePane key={current.path} {...props} file={current} />}
      </SplitView>
      {isCreating && (
        <NewFileDialog
          onCreate={(file) => createFile(file).then(setChosen)}
          onClose={() => setCreating(false)}
        />
      )}
    </div>
  );
}
