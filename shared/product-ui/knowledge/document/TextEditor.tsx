/*
 * Edits the text of a document, keeps a local draft while it is typed, and settles saves that
 * collide with somebody else's. `TextEditor` loads the text once per opening and passes it to
 * `OpenedText`, which starts from a kept draft if there is one. Each save names the row version
 * that it replaces, held in `base`. On a conflict the current text is fetched: the save then
 * counts as done, is sent once more, or leaves the choice to the member in `ConflictDialog`.
 * Closing goes through `close`, which also removes the draft.
 */
import { isVersionConflict } from "@corvane/client-sdk/validation/mergeEdit.ts";
import { shortcutKey } from "@corvane/localization/keyboard.ts";
import { MAX_TEXT_BYTES } from "@corvane/client-sdk/controlPlane/operations/knowledge.ts";
import type { KnowledgeDocument, KnowledgeText } from "@corvane/client-sdk/knowledge/records.ts";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import {
  Dialog,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../../components/overlays/Dialog.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { EditorDocument } from "../../components/text/editor/editorDocument.ts";
import { MarkdownEditor } from "../../components/text/editor/MarkdownEditor.tsx";
import { markdownExtensions } from "../../components/text/editor/markdownExtensions.ts";
import { pastedTables } from "../../components/text/editor/pastedTables.ts";
import { TextCompare } from "../../components/text/TextCompare.tsx";
import { readDraft, useSendingDraft, writeDraft } from "../../data/drafts.ts";
import { onWindowEvent } from "../../data/signal.ts";
import { useDraftMutation } from "../../data/useDraftMutation.ts";
import { useIsLeft } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useStableCallbacks } from "../../data/useStableCallback.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { KNOWLEDGE, KNOWLEDGE_CONTENT, useKnowledge } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";
import { TextSkeleton } from "./PassageText.tsx";
import { textDraftKey, textDraftSchema } from "./textDraft.tsx";

/**
 * The pause in typing after which the draft is written.
 */
const DRAFT_INTERVAL_MS = 500;

interface TextEditorProps {
  readonly document: KnowledgeDocument;
  readonly onClose: () => void;
}

/**
 * Holds no state and decides nothing: closing it any other way than by the two buttons leaves the
 * conflict open, and the alert in the editor can bring it back.
 */
function ConflictDialog({
  mine,
  theirs,
  onKeepMine,
  onTakeTheirs,
  onClose,
}: {
  readonly mine: string;
  readonly theirs: string;
  readonly onKeepMine: () => void;
  readonly onTakeTheirs: () => void;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent size="full" className="max-w-300" aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>{t("knowledgeCenter.editConflict")}</DialogTitle>
        </DialogHeader>
        <div className="flex min-h-0 grow flex-col px-6">
          <TextCompare
            before={{ label: t("knowledgeCenter.theirText"), text: theirs }}
            after={{ label: t("knowledgeCenter.myText"), text: mine }}
          />
        </div>
        <DialogFooter>
          <Button onClick={onTakeTheirs}>{t("knowledgeCenter.takeTheirs")}</Button>
          <Button tone="primary" onClick={onKeepMine}>
            {t("knowledgeCenter.keepMine")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

function OpenedText({
  document,
  opened,
  draftKey,
  onClose,
}: TextEditorProps & { readonly opened: KnowledgeText; readonly draftKey: string }) {
  const t = useTranslate();
  const { translate } = useStableCallbacks({ translate: t });
  const confirm = useConfirm();
  const { client } = useKnowledge();
  const isLeft = useIsLeft();
  // Read once, when the editor is made. A draft brings its own `rowVersion` and `revision`, which
  // become the first `base`; if somebody has saved since it was begun, the next save therefore
  // meets a conflict and doesn't silently replace their text.
  const [kept] = useState(() => {
    const draft = readDraft(draftKey, textDraftSchema);
    // It was saved after all, though the response was lost.
    return draft?.text === opened.text ? undefined : draft;
  });
  // Removes a draft that turned out to equal the saved text. Writing to storage waits for an
  // effect, since rendering must have no side effects.
  useEffect(() => {
    if (!kept) writeDraft(draftKey, undefined);
  }, [kept, draftKey]);
  /** The version that a save replaces. */
  const [base, setBase] = useState(kept ?? opened);
  const [theirs, setTheirs] = useState<KnowledgeText>();
  // Separate from `theirs`, so that closing the comparison keeps the alert and the conflict.
  const [isComparing, setComparing] = useState(false);
  const [changes, setChanges] = useState(0);
  // Made once, because it holds the text being typed. React learns of edits only through the
  // counter; the updater form matters since this callback is from the first render and would
  // otherwise go on adding to the old count.
  const [editor] = useState(
    () =>
      new EditorDocument(
        kept?.text ?? opened.text,
        [
          markdownExtensions(opened.text, document.title, translate),
          opened.mediaType === "text/markdown" ? pastedTables : [],
        ],
        () => setChanges((count) => count + 1),
      ),
  );
  // Counts edits and doesn't compare texts, so typing a letter and deleting it still leaves the
  // text changed.
  const isChanged = kept !== undefined || changes > 0;

  // True while there is typing that the stored draft lacks. It is a ref, so that the timer,
  // `pagehide` and unmounting all see its present value, and whichever comes first does the
  // writing.
  const isUnkept = useRef(false);
  const keepDraft = useEffectEvent(() => {
    if (!isUnkept.current) return;
    isUnkept.current = false;
    const { rowVersion, revision } = base;
    writeDraft(draftKey, { text: editor.text, rowVersion, revision });
  });
  // Each change cancels the timer of the one before: keys at 0, 200 and 400 ms lead to one write
  // at about 900 ms. The flag is set before the timer starts, so that leaving in between still
  // writes the draft.
  useEffect(() => {
    if (changes === 0) return;
    isUnkept.current = true;
    const timer = setTimeout(keepDraft, DRAFT_INTERVAL_MS);
    return () => clearTimeout(timer);
  }, [changes]);
  // Whoever closes the tab or the window right after the last key has typed that one, too.
  useEffect(() => {
    const unsubscribe = onWindowEvent("pagehide")(keepDraft);
    return () => {
      unsubscribe();
      keepDraft();
    };
  }, []);

  const close = () => {
    // Must come first: unmounting calls `keepDraft`, which would otherwise write back the draft
    // that the next line removes.
    isUnkept.current = false;
    writeDraft(draftKey, undefined);
    if (!isLeft.current) onClose();
  };
  const save = useDraftMutation(
    draftKey,
    async (rowVersion: number) => {
      // Taken together before anything is awaited. The editor stays usable during the request, and
      // `onSuccess` needs the content that was really sent to tell whether more was typed.
      const { text, content } = editor;
      // Measures the bytes of the UTF-8 form and not the characters: "é" has a length of 1 but
      // takes 2 bytes.
      if (new Blob([text]).size > MAX_TEXT_BYTES) throw new Error("uploadSizeError");
      const send = async (version: number) => ({
        saved: await client.api.saveKnowledgeText(document.id, { rowVersion: version, text }),
        content,
      });
      try {
        return await send(rowVersion);
      } catch (failure) {
        if (!isVersionConflict(failure)) throw failure;
        // A conflict alone doesn't say that the text differs, so the current state decides. Say
        // this save began from row version 7 and revision 3: if the server now has 9 and still
        // revision 3, the text is sent again with 9; if it has revision 4 and another text, the
        // member must choose.
        const current = await client.api.getKnowledgeText(document.id, undefined);
        // Only the response of the last try was lost.
        if (current.text === text) return { saved: current, content };
        // Only its tags or its place have changed, or its text was being read.
        if (current.revision === base.revision && current.rowVersion !== rowVersion)
          return await send(current.rowVersion);
        // Rethrown after this, so that the mutation still counts as failed and `onSuccess` doesn't
        // close the editor.
        setTheirs(current);
        throw failure;
      }
    },
    {
      invalidates: [[KNOWLEDGE]],
      errors: knowledgeErrors,
      inlineError: true,
      successMessage: t("common.saved"),
      onSuccess({ saved, content }) {
        // The same content as when it was sent means that nothing was typed meanwhile, so the
        // editor can close. Otherwise it stays open with the saved version as its new base; with
        // the old one, the next save would conflict with the member's own.
        if (editor.content === content) return close();
        // What was typed meanwhile is a change to the version that this save has made.
        const { rowVersion, revision } = saved;
        const text = editor.text;
        setBase({ text, rowVersion, revision });
        writeDraft(draftKey, { text, rowVersion, revision });
      },
    },
  );
  // Asks only when there are changes, since `close` throws the draft away for good.
  async function leave(): Promise<void> {
    const isWanted =
      !isChanged ||
      (await confirm({
        title: t("knowledgeCenter.discardChangesTitle"),
        confirmLabel: t("knowledgeCenter.discardChanges"),
        dangerous: true,
      }));
    if (isWanted) close();
  }
  const saveNow = () => save.mutate(base.rowVersion);
  function takeTheirs(current: KnowledgeText): void {
    // The own text comes back with Undo.
    editor.replaceText(current.text, true);
    setBase(current);
    setTheirs(undefined);
    setComparing(false);
    // With `theirs` cleared, the alert falls back to `save.errorText`, so the failure of the
    // settled conflict has to go as well.
    save.reset();
  }
  return (
    <div
      className="flex min-h-0 grow flex-col"
      onKeyDown={(event) => {
        if (shortcutKey(event).toLowerCase() !== "s" || !(event.ctrlKey || event.metaKey)) return;
        // Keeps the browser from opening its own dialog for saving the page.
        event.preventDefault();
        saveNow();
      }}
    >
      <div className="flex shrink-0 items-center gap-2 border-b border-line px-6 py-2">
        <p className="min-w-0 grow truncate text-muted">
          {t(isChanged ? "knowledgeCenter.draftKept" : "knowledgeCenter.editing")}
        </p>
        <Button onClick={() => void leave()}>
          {t(isChanged ? "knowledgeCenter.discardChanges" : "common.close")}
        </Button>
        <Button tone="primary" disabled={!isChanged} busy={save.isPending} onClick={saveNow}>
          {t("common.save")}
        </Button>
      </div>
      {theirs ? (
        <Alert
          tone="warning"
          className="mx-6 mt-3"
          action={<Button onClick={() => setComparing(true)}>{t("knowledgeCenter.compare")}</Button>}
        >
          {t("knowledgeCenter.editConflict")}
        </Alert>
      ) : (
        save.errorText && <Alert className="mx-6 mt-3">{save.errorText}</Alert>
      )}
      <MarkdownEditor document={editor} takesFocus={() => true} className="mx-auto w-full max-w-200" />
      {theirs && isComparing && (
        <ConflictDialog
          mine={editor.text}
          theirs={theirs.text}
          onKeepMine={() => {
            setBase(theirs);
            setTheirs(undefined);
            setComparing(false);
            // The version is passed along explicitly, because `setBase` takes effect only with the
            // next render and `saveNow` would still send the old one here.
            save.mutate(theirs.rowVersion);
          }}
          onTakeTheirs={() => takeTheirs(theirs)}
          onClose={() => setComparing(false)}
        />
      )}
    </div>
  );
}

/** Plain text and Markdown. What is typed is kept on this computer until it has been saved or discarded. */
export function TextEditor(props: TextEditorProps) {
  const { client } = useKnowledge();
  const { id } = props.document;
  const draftKey = textDraftKey(client.scope, id);
  const isSaving = useSendingDraft(draftKey) !== undefined;
  // Somebody who comes back during a save goes on with what it leaves.
  const [isOpen, setOpen] = useState(!isSaving);
  // Setting state while rendering makes React render again at once. `isOpen` never goes back to
  // false, so a save begun in this editor doesn't switch its query off.
  if (!isOpen && !isSaving) setOpen(true);
  // Part of the query key, so that each opening loads the text afresh. Together with the infinite
  // `staleMs`, the loaded text doesn't go stale under somebody who is editing.
  const [openedAt] = useState(Date.now);
  const text = useQuery({
    enabled: isOpen,
    key: [KNOWLEDGE_CONTENT, "edited", id, openedAt],
    load: () => client.api.getKnowledgeText(id, undefined),
    staleMs: Infinity,
  });
  return (
    <AsyncView query={text} errors={knowledgeErrors} skeleton={<TextSkeleton />}>
      {(opened) => <OpenedText opened={opened} draftKey={draftKey} {...props} />}
    </AsyncView>
  );
}
