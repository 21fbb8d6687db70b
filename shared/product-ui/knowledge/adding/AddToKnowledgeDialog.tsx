/*
 * Shows the dialog in which files, web addresses, new versions and blank documents are given a
 * place and sent off. Files and addresses become rows in the store of the Adding object, which run
 * then works through; a blank document skips the rows and is created by its own mutation. The rows
 * and the running flag live in that store rather than in the component, so a run can end after the
 * dialog has closed. What happens then depends on whether a dialog is shown at that moment: a
 * notice, the rows left for another try, or the new document opened.
 */
import type { KnowledgeUploadPrivacy } from "@corvane/client-sdk/knowledge/client.ts";
import { PERSONAL_LIBRARY } from "@corvane/client-sdk/knowledge/records.ts";
import FilePlus from "lucide-react/icons/file-plus";
import FileUp from "lucide-react/icons/file-up";
import Globe from "lucide-react/icons/globe";
import { use, useEffect, useState } from "react";
import { pickFiles } from "../../attachments/pickFiles.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../../components/overlays/Dialog.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { FileDropZone } from "../../composer/FileDropZone.tsx";
import { useInvalidate } from "../../data/invalidation.ts";
import { useTextDraft } from "../../data/drafts.ts";
import { useStore } from "../../data/store.ts";
import { useDraftMutation } from "../../data/useDraftMutation.ts";
import { DesensitizationToggle } from "../../desensitization/DesensitizationToggle.tsx";
import { DesensitizationPortContext, useFileJobs } from "../../desensitization/port.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { followUpload } from "../../shell/tabs/OngoingWork.ts";
import { KNOWLEDGE, useKnowledge, useKnowledgeBootstrap } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";
import { AddingRows, jobOf } from "./AddingRows.tsx";
import {
  addableFiles,
  requestKnowledgeAddition,
  type AddingMode,
  type KnowledgeAddition,
} from "./requests.ts";
import {
  TargetFields,
  useKnowledgeFolders,
  useKnowledgeLibrary,
  useTargetLibraries,
  type KnowledgePlaceChoice,
} from "./TargetFields.tsx";
import type { Adding, AddingRow, AddingTarget } from "./uploads.ts";

interface AddToKnowledgeDialogProps {
  readonly request: KnowledgeAddition;
  /** Outlives the dialog, so that an upload goes on without it. */
  readonly adding: Adding;
  /**
   * Stores the redaction choice under the context id that the upload later carries, so it has to
   * finish before the choice counts here.
   */
  readonly saveRedaction: (contextId: string, enabled: boolean) => Promise<unknown>;
  readonly onOpenDocument: (documentId: string, title: string, options?: { readonly edit: boolean }) => void;
  readonly onClose: () => void;
}

const MODES = { files: FileUp, page: Globe, blank: FilePlus } as const;
const FORMATS = ["md", "txt"] as const;

/** "example.com/page" is an address too. */
function addressOf(text: string): string | undefined {
  const trimmed = text.trim();
  const address = /^[a-z][a-z\d+.-]*:\/\//i.test(trimmed) ? trimmed : `https://${trimmed}`;
  const url = URL.parse(address);
  return url && /^https?:$/.test(url.protocol) && url.hostname.includes(".") ? url.href : undefined;
}

interface PageFieldProps {
  readonly text: string;
  readonly isInvalid: boolean;
  readonly onChange: (text: string) => void;
  /** Puts it on the list, so that another can follow. */
  readonly onAdd: () => void;
}

/**
 * Holds no text of its own: the dialog owns the text and the error, so the address can also be
 * taken when the main button is pressed.
 */
function PageField({ text, isInvalid, onChange, onAdd }: PageFieldProps) {
  const t = useTranslate();
  return (
    <Field
      label={t("knowledgeCenter.adding.address")}
      description={t("knowledgeCenter.adding.addressHint")}
      error={isInvalid ? t("knowledgeCenter.adding.addressInvalid") : undefined}
    >
      <div className="flex gap-2">
        <Input
          autoFocus
          type="url"
          inputMode="url"
          aria-label={t("knowledgeCenter.adding.address")}
          placeholder="https://"
          maxLength={8192}
          value={text}
          onValueChange={onChange}
          onEnter={onAdd}
        />
        <Button disabled={text.trim() === ""} onClick={onAdd}>
          {t("knowledgeCenter.adding.another")}
        </Button>
      </div>
    </Field>
  );
}

/** Files, web pages, blank documents and new versions: all that comes into the knowledge centre comes through here. */
export function AddToKnowledgeDialog({
  request,
  adding,
  saveRedaction,
  onOpenDocument,
  onClose,
}: AddToKnowledgeDialogProps) {
  const t = useTranslate();
  const format = useFormat();
  const { client } = useKnowledge();
  const invalidate = useInvalidate();
  const port = use(DesensitizationPortContext);
  const jobs = useFileJobs();
  const limits = useKnowledgeBootstrap().data?.limits;
  const rows = useStore(adding.store, (state) => state.rows);
  const isRunning = useStore(adding.store, (state) => state.isRunning);

  const { version } = request;
  // The material is fixed by the request, so the choice of mode and the area for picking files are
  // left out.
  const hasFiles = request.files !== undefined || version !== undefined;

  const [mode, setMode] = useState<AddingMode>(request.mode ?? "files");
  // Read without subscribing, because it only gives the states below their first values.
  const last = adding.store.get().target;
  // A library named in the request wins, with null where it names no folder. Otherwise the last
  // target is taken, and without one the place stays undefined until the member picks or the
  // personal fallback below applies.
  const [picked, setPlace] = useState<KnowledgePlaceChoice | undefined>(
    request.libraryId === undefined
      ? last && { libraryId: last.libraryId, folderId: last.folderId }
      : { libraryId: request.libraryId, folderId: request.folderId ?? null },
  );
  const [publication, setPublication] = useState(last?.publication ?? "submit");
  // The initialiser is a function so that the random context id is made once per opening. An id
  // made anew in each render would no longer match the one under which the redaction choice was
  // saved.
  const [privacy, setPrivacy] = useState<
    Pick<KnowledgeUploadPrivacy, "desensitizationContextId" | "desensitizationEnabled">
  >(() => ({
    desensitizationContextId: `draft:knowledge-${crypto.randomUUID()}`,
    desensitizationEnabled: false,
  }));
  // Set on an attempt to submit, so the member isn't shown an error before trying.
  const [isTargetMissing, setTargetMissing] = useState(false);
  const { actorId, workspaceId } = client.scope;
  // Workspace and member are part of the key, which keeps their drafts apart. The title uses the
  // key itself and the address a suffix, so neither overwrites the other.
  const draftKey = `knowledge.adding:${workspaceId}:${actorId}`;
  const [address = "", setAddress] = useTextDraft(`${draftKey}:address`);
  const [isAddressInvalid, setAddressInvalid] = useState(false);
  const [title = "", setTitle] = useTextDraft(draftKey);
  const [extension, setExtension] = useState<(typeof FORMATS)[number]>("md");

  // Where there is no library, only the member's own documents are left to choose.
  const isOnlyPersonal = useTargetLibraries().data?.items.every(({ canContribute }) => !canContribute);
  // An empty list of libraries also leads to the personal one, as every is true for it. While the
  // list is loading the result is undefined, and nothing is chosen yet.
  const chosenPlace =
    picked ?? (isOnlyPersonal ? { libraryId: PERSONAL_LIBRARY, folderId: null } : undefined);

  // The last place may have gone since, or take nothing from this member any more.
  const library = useKnowledgeLibrary(chosenPlace?.libraryId);
  const folders = useKnowledgeFolders(chosenPlace?.libraryId).data?.items;
  // Stays undefined until the folders are known, so a chosen folder isn't dropped during loading.
  // If "a" was chosen and the list holds just "b" and "c", this is true and the folder becomes
  // null. A folder that is already null also counts as gone, which changes nothing.
  const isFolderGone = folders && !folders.some(({ id }) => id === chosenPlace?.folderId);
  // A library that fails to load or takes no contributions leaves no place at all, so submitting
  // asks for one. A library still loading keeps its place.
  const place =
    library.error || library.data?.canContribute === false
      ? undefined
      : chosenPlace && { ...chosenPlace, folderId: isFolderGone ? null : chosenPlace.folderId };
  const isTeam = place !== undefined && place.libraryId !== PERSONAL_LIBRARY;
  const canPublish = library.data?.canManage === true;
  // A choice of "publish" made for one library is sent as "submit" to another that the member
  // doesn't manage. The state itself is left alone, so going back to the first library brings
  // "publish" back.
  const target = place && {
    ...place,
    publication: publication === "publish" && !canPublish ? ("submit" as const) : publication,
  };
  // Rows that can still be added: waiting, running, or failed but not refused. A refused file
  // stays in view but doesn't enable the main button.
  const open = rows.filter(({ state, isRefused }) => state !== "saved" && !isRefused);

  // Another one may be open when what this one began ends.
  useEffect(() => {
    // This is in the store and not in component state because run reads it after its await, when
    // this component may be gone.
    adding.store.set({ isShown: true });
    return () => adding.store.set({ isShown: false });
  }, [adding]);

  // Adds the open rows, or just the one given when a failed row is tried again. Target and
  // redaction are those of the render it was called from, so later changes in the dialog don't
  // touch a run under way.
  async function run(only?: AddingRow) {
    // Also clears an earlier error once there is a target.
    setTargetMissing(!target);
    if (!target || isRunning) return;
    const { saved, failed, left } = await followUpload(adding.run(target, privacy, only));
    // Comes before the outcome is looked at, since a run that partly failed may have saved
    // documents too.
    void invalidate([KNOWLEDGE]);
    const { isShown } = adding.store.get();
    // Whoever closed the dialog on what isn't added is told, and finds it there.
    const [savedCount, failedCount] = [saved.length, failed + (isShown ? 0 : left)];
    // With 3 saved, 1 failed and 1 left, a closed dialog reports 3 saved and 2 failed, an open one
    // 3 and 1. This branch returns in either case, so the rows are neither cleared nor the dialog
    // closed while something is still to be done.
    if (failedCount > 0) {
      // Beside the rows, which say why, a notice would only repeat it.
      if (isShown && savedCount === 0) return;
      productToast.warning(
        t("knowledgeCenter.uploadBatchPartial", {
          saved: format.number(savedCount),
          failed: format.number(failedCount),
        }),
        isShown
          ? undefined
          : {
              action: {
                label: t("common.open"),
                // A version needs its own request again, as that names the document. For anything
                // else an empty request is enough: it names no library, so the dialog starts from
                // the last target.
                onClick: () => requestKnowledgeAddition(version ? request : {}),
              },
            },
      );
      return;
    }
    // Reached with nothing saved when a run was stopped early in an open dialog: nothing failed
    // either, so there is nothing to report.
    if (savedCount === 0) return;
    if (saved.some(({ reviewerRequired }) => reviewerRequired))
      productToast.warning(t("knowledgeCenter.reviewerDraftSaved"));
    const [first] = saved;
    // Does nothing for a row without a document id. When several were saved, it opens the first.
    const openFirst = () => first?.documentId && onOpenDocument(first.documentId, first.name);
    // From a conversation nobody wants to be led away.
    const staysHere = hasFiles || !isShown;
    // The notice offers to open the document when exactly one was saved and the dialog won't lead
    // there by itself.
    productToast.success(
      version
        ? t("knowledgeCenter.adding.versionSaved")
        : t("knowledgeCenter.uploadBatchComplete", { count: savedCount }),
      // A version is added where its document is in view.
      staysHere && savedCount === 1 && !(version && isShown)
        ? { action: { label: t("common.open"), onClick: openFirst } }
        : undefined,
    );
    // Nothing failed or was left over at this point, so the rows can go and the next opening
    // starts with an empty list.
    if (!isShown) return adding.clear();
    // What may be incomplete is looked at first.
    const isSettled = ({ state, warnings = [] }: AddingRow) => state === "saved" && warnings.length === 0;
    // Taken from the store because the rows of this closure date from before the run. A retry of
    // one row also ends here while others are unsaved, which keeps the dialog open for them.
    if (!adding.store.get().rows.every(isSettled)) return;
    onClose();
    if (!staysHere) openFirst();
  }

  // Creates an empty document with the trimmed title. The error is shown inside the dialog, above
  // the footer, and not elsewhere.
  const blank = useDraftMutation(
    draftKey,
    (asked: Pick<AddingTarget, "libraryId" | "folderId"> & { readonly format: typeof extension }, id) =>
      client.api.createKnowledgeDocument({ ...asked, title: title.trim(), text: "", id }),
    {
      invalidates: [[KNOWLEDGE]],
      errors: knowledgeErrors,
      inlineError: true,
      onSuccess({ id, title: created }) {
        // Clearing the draft waits for success, so a failed attempt keeps the typed title.
        setTitle(undefined);
        onClose();
        onOpenDocument(id, created, { edit: true });
      },
    },
  );

  const isTyping = mode === "page" && address.trim() !== "";
  // An address still in the field counts as one more: 2 open rows and a typed address make 3 on
  // the button.
  const openCount = open.length + (isTyping ? 1 : 0);

  /** Whether what was typed is on the list now. */
  function addPage(): boolean {
    const url = addressOf(address);
    // Set on each attempt, so a valid address also removes the earlier error. An invalid one stays
    // in the field to be corrected.
    setAddressInvalid(url === undefined);
    if (!url) return false;
    adding.add([{ url }], limits);
    setAddress(undefined);
    return true;
  }

  function submit() {
    // A typed address is put on the list first, so nobody has to press the other button before. If
    // it is invalid, the run doesn't start, even when other rows are waiting.
    if (mode !== "blank") return void ((!isTyping || addPage()) && run());
    setTargetMissing(!target);
    if (!target || title.trim() === "") return;
    // The publication is left behind here, as a blank document is created without that choice.
    const { libraryId, folderId } = target;
    blank.mutate({ libraryId, folderId, format: extension });
  }

  // Ends the run itself and also asks for the file job behind the running row to be cancelled,
  // where there is one that allows it. A failed cancellation is ignored, and without a port
  // nothing is asked.
  function stop() {
    adding.stop();
    const job = rows.map((row) => jobOf(jobs, row)).find(Boolean);
    if (job?.cancellable) port?.api.cancelFileJob(job.id).catch(() => undefined);
  }

  // Takes an array or a promise of one, so that picked and dropped files go the same way through
  // addableFiles and the limits.
  const addFiles = async (files: Promise<File[]> | File[]) =>
    adding.add(await addableFiles(await files), limits);

  // A click outside doesn't close the dialog, so what is being put together isn't lost by a slip.
  // Dropping files is switched off for blank documents, for versions and during a run, but works
  // while the page mode is on, as both modes share the same rows.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent size="large" onInteractOutside={(event) => event.preventDefault()}>
        <FileDropZone
          className="flex min-h-0 grow flex-col"
          onFiles={mode === "blank" || version || isRunning ? undefined : (files) => void addFiles(files)}
          givesOriginals
        >
          <DialogHeader>
            <DialogTitle>
              {version
                ? t("knowledgeCenter.adding.versionTitle", { title: version.title })
                : t(request.files ? "knowledgeCenter.adding.saveTitle" : "knowledgeCenter.adding.title")}
            </DialogTitle>
          </DialogHeader>
          <DialogBody className="space-y-1">
            {!version && (
              <TargetFields
                value={place}
                disabled={isRunning}
                error={isTargetMissing && !place ? t("knowledgeCenter.adding.targetMissing") : undefined}
                onChange={setPlace}
              />
            )}
            {!hasFiles && (
              <SegmentedControl
                aria-label={t("knowledgeCenter.adding.mode")}
                className="mb-3"
                value={mode}
                disabled={isRunning}
                onValueChange={setMode}
                choices={(["files", "page", "blank"] as const).map((value) => ({
                  value,
                  label: t(`knowledgeCenter.adding.mode.${value}`),
                  icon: decorativeIcon(MODES[value]),
                }))}
              />
            )}
            {mode === "files" && !hasFiles && (
              <div className="mb-4 flex flex-col items-center gap-2 rounded-lg border border-dashed border-edge px-6 py-6 text-center">
                <Button
                  disabled={isRunning}
                  onClick={() =>
                    void pickFiles({ givesOriginals: true }).then((files) => files && addFiles(files))
                  }
                >
                  {t("knowledgeCenter.adding.chooseFiles")}
                </Button>
                <p className="text-sm text-balance text-muted">
                  {t("knowledgeCenter.adding.dropHint", {
                    document: format.number(limits?.maximumDocumentMb ?? 200),
                  })}
                </p>
              </div>
            )}
            {mode === "page" && (
              <PageField
                text={address}
                isInvalid={isAddressInvalid}
                onChange={(text) => setAddress(text || undefined)}
                onAdd={addPage}
              />
            )}
            {mode === "blank" && (
              <div className="grid grid-cols-[1fr_auto] gap-x-4">
                <Field label={t("knowledgeCenter.adding.documentTitle")}>
                  <Input
                    autoFocus
                    maxLength={200}
                    value={title}
                    onValueChange={(text) => setTitle(text || undefined)}
                    onEnter={submit}
                  />
                </Field>
                <Field label={t("knowledgeCenter.adding.format")}>
                  <Select
                    className="w-36"
                    value={extension}
                    onValueChange={setExtension}
                    choices={FORMATS.map((value) => ({
                      value,
                      label: t(`knowledgeCenter.adding.format.${value}`),
                    }))}
                  />
                </Field>
              </div>
            )}
            {mode !== "blank" && rows.length > 0 && (
              <AddingRows
                rows={rows}
                isRedacted={privacy.desensitizationEnabled}
                isRunning={isRunning}
                onRemove={adding.remove}
                onRetry={(row) => void run(row)}
                onOpen={({ documentId = "", name }) => {
                  onClose();
                  onOpenDocument(documentId, name);
                }}
              />
            )}
            {mode !== "blank" && isTeam && (
              <Field label={t("knowledgeCenter.adding.publication")} className="pt-4">
                <Select
                  value={target?.publication}
                  disabled={isRunning}
                  onValueChange={setPublication}
                  choices={(["submit", "draft", ...(canPublish ? (["publish"] as const) : [])] as const).map(
                    (value) => ({ value, label: t(`knowledgeCenter.adding.publication.${value}`) }),
                  )}
                />
              </Field>
            )}
          </DialogBody>
          <FormError text={mode === "blank" ? blank.errorText : undefined} className="px-6 pt-1" />
          <DialogFooter>
            {mode !== "blank" && (
              <div className="mr-auto">
                <DesensitizationToggle
                  enabled={privacy.desensitizationEnabled}
                  disabled={isRunning}
                  onChange={async (desensitizationEnabled) => {
                    // Awaited before the state changes: if saving fails, the switch and the value
                    // handed to the next run both stay as they were.
                    await saveRedaction(privacy.desensitizationContextId, desensitizationEnabled);
                    setPrivacy({ ...privacy, desensitizationEnabled });
                  }}
                />
              </div>
            )}
            {isRunning ? (
              <>
                <Button onClick={stop}>{t("knowledgeCenter.adding.stop")}</Button>
                <Button onClick={onClose}>{t("knowledgeCenter.adding.background")}</Button>
              </>
            ) : (
              <>
                <Button onClick={onClose}>{t(openCount > 0 ? "common.cancel" : "common.close")}</Button>
                <Button
                  tone="primary"
                  autoFocus={version !== undefined}
                  busy={blank.isPending}
                  disabled={mode === "blank" ? title.trim() === "" : openCount === 0}
                  onClick={submit}
                >
                  {mode === "blank"
                    ? t("common.create")
                    : version
                      ? t("knowledgeCenter.adding.submitVersion")
                      : t("knowledgeCenter.adding.submit", { count: openCount })}
                </Button>
              </>
            )}
          </DialogFooter>
        </FileDropZone>
      </DialogContent>
    </Dialog>
  );
}
