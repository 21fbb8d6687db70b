/*
 * Supplies the menu entries, dialogs and selection for acting on one or several documents.
 * Submitting and deleting run through the hook's own mutation, while moving and tagging first open
 * a dialog whose form calls `apply` itself. Both ways end in `apply`, which sends one request for
 * all the documents, takes those that succeeded out of the selection and reports the result. The
 * caller has to render the returned `dialog`, or the move and tag entries would show nothing.
 */
import type { KnowledgeDocument } from "@corvane/client-sdk/knowledge/records.ts";
import FolderInput from "lucide-react/icons/folder-input";
import Send from "lucide-react/icons/send";
import Tags from "lucide-react/icons/tags";
import Trash2 from "lucide-react/icons/trash-2";
import { useRef, useState, type ReactNode } from "react";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { TargetFields, type KnowledgePlaceChoice } from "../adding/TargetFields.tsx";
import { KNOWLEDGE, useKnowledge } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";
import { useDocumentPlace } from "./DocumentTable.tsx";
import { TagsInput } from "./TagsInput.tsx";

type Documents = readonly KnowledgeDocument[];
/**
 * `action` picks the variant and also the success text, `knowledgeCenter.changed.<action>`, so a
 * new action needs a text of its own.
 */
type Change =
  | { readonly action: "submit" | "delete" }
  | { readonly action: "tag"; readonly tags: readonly string[] }
  | ({ readonly action: "move" } & KnowledgePlaceChoice);

/**
 * Every entry of `DIALOGS` takes exactly these props, because the hook renders whichever is open
 * in the same way.
 */
interface DialogProps {
  readonly documents: Documents;
  readonly apply: (documents: Documents, change: Change) => Promise<unknown>;
  readonly onClose: () => void;
}

/**
 * Shared by the dialogs' forms and the menu's mutation, so that each kind of change refreshes the
 * knowledge queries and words its errors alike.
 */
const write = { invalidates: [[KNOWLEDGE]], errors: knowledgeErrors } as const;

/** One document keeps what somebody else has changed in it unseen; several all get what is chosen. */
function useDocumentsEdit<Value>(
  documents: Documents,
  chosen: Value,
  valueOf: (document: KnowledgeDocument) => Value,
  label: readonly [string, (document: KnowledgeDocument) => string],
) {
  const { api } = useKnowledge().client;
  // Holds the documents as last loaded, so that the label below describes their present values and
  // not those the dialog opened with.
  const loaded = useRef(documents);
  return useSharedEdit<Documents, { readonly value?: Value }>(
    documents,
    { value: chosen },
    {
      // Only a single document offers a value to compare with; for several, or none, there is no
      // common one and the result is empty.
      fieldsOf: ([first, ...others]) => (first && others.length === 0 ? { value: valueOf(first) } : {}),
      load: async () =>
        (loaded.current = await Promise.all(documents.map(({ id }) => api.getKnowledgeDocument(id)))),
      labels: { value: [label[0], () => loaded.current.map(label[1]).join("\n")] },
    },
  );
}

/**
 * Cuts a document or a choice down to the same two fields, so that both reach the shared edit in
 * one shape.
 */
const placeIn = ({ libraryId, folderId }: KnowledgePlaceChoice): KnowledgePlaceChoice => ({
  libraryId,
  folderId,
});

function MoveDialog({ documents, apply, onClose }: DialogProps) {
  const t = useTranslate();
  const [first] = documents;
  // With several documents the form starts at the place of the first, even if the others lie
  // elsewhere.
  const [place, setPlace] = useState<KnowledgePlaceChoice>({
    libraryId: first?.libraryId ?? "",
    folderId: first?.folderId ?? null,
  });
  const edit = useDocumentsEdit(documents, placeIn(place), placeIn, [
    t("knowledgeCenter.location"),
    useDocumentPlace(),
  ]);
  // `apply` gets the `newest` documents and so sends their row versions, not those of the props.
  // Should the edit hand over no value, the chosen place is used.
  const form = useWriteForm(
    () => edit(({ value = place }, newest) => apply(newest, { action: "move", ...value })),
    { ...write, onClose },
  );
  return (
    <FormDialog
      {...form}
      size="large"
      title={t("knowledgeCenter.moveTitle", { count: documents.length })}
      submitLabel={t("knowledgeCenter.move")}
    >
      <TargetFields value={place} onChange={setPlace} moved={documents} />
    </FormDialog>
  );
}

function TagsDialog({ documents, apply, onClose }: DialogProps) {
  const t = useTranslate();
  const format = useFormat();
  // One document starts with its own tags. Several start with none, since what is entered replaces
  // the tags of them all.
  const [tags, setTags] = useState<readonly string[]>((documents.length === 1 && documents[0]?.tags) || []);
  const edit = useDocumentsEdit(documents, tags, (document) => document.tags, [
    t("knowledgeCenter.tags"),
    (document) => format.list(document.tags),
  ]);
  const form = useWriteForm(
    () => edit(({ value = tags }, newest) => apply(newest, { action: "tag", tags: value })),
    { ...write, onClose },
  );
  return (
    <FormDialog {...form} title={t("knowledgeCenter.tagsTitle", { count: documents.length })}>
      <Field
        label={t("knowledgeCenter.tags")}
        description={
          documents.length > 1
            ? t("knowledgeCenter.tagsReplaceHint", { count: documents.length })
            : t("knowledgeCenter.tagsHint")
        }
      >
        <TagsInput autoFocus tags={tags} onChange={setTags} />
      </Field>
    </FormDialog>
  );
}

const DIALOGS = { move: MoveDialog, tag: TagsDialog };

/** What can be done with one document or with several at once. Those that fail stay selected. */
export function useDocumentCommands() {
  const t = useTranslate();
  const { client } = useKnowledge();
  const confirm = useConfirm();
  // Ids of the selected documents; the caller changes them through `selection.onChange`, and
  // `apply` removes those that are done.
  const [keys, setKeys] = useState<ReadonlySet<string>>(new Set());
  // Keeps the documents as they were when the entry was chosen, so a later change of the selection
  // does not alter what an open dialog works on.
  const [dialog, setDialog] = useState<{
    readonly kind: keyof typeof DIALOGS;
    readonly documents: Documents;
  }>();

  async function apply(documents: Documents, change: Change): Promise<void> {
    // The row version goes along with each id, and the answer names the documents that failed, so
    // a request can succeed in part.
    const { count, failed } = await client.api.changeKnowledgeDocuments({
      ...change,
      items: documents.map(({ id, rowVersion }) => ({ id, rowVersion })),
    });
    // When nothing was changed the whole call counts as failed, under the code of the first
    // failure; the selection stays as it is and no toast is shown from here.
    if (count === 0 && failed[0]) throw new Error(failed[0].code);
    const failedIds = new Set(failed.map(({ id }) => id));
    // Of three documents a, b and c with b failed, a and c are changed: b stays selected, and the
    // warning tells 2 of 3.
    const changed = new Set(documents.map(({ id }) => id).filter((id) => !failedIds.has(id)));
    // Works on the selection as it is now, not as it was before the request, so documents selected
    // in the meantime are kept.
    setKeys((selected) => new Set([...selected].filter((id) => !changed.has(id))));
    if (failed.length > 0)
      productToast.warning(t("common.partlyChanged", { completed: count, total: documents.length }));
    else productToast.success(t(`knowledgeCenter.changed.${change.action}`, { count }));
  }
  // Serves submitting and deleting only. The dialogs call `apply` through their own forms, so the
  // returned `isPending` does not cover them.
  const change = useMutation(
    ({ documents, ...next }: Change & { readonly documents: Documents }) => apply(documents, next),
    { ...write, concurrent: true },
  );

  async function remove(documents: Documents) {
    const [first] = documents;
    // Testing `first` as well lets TypeScript know below that its title can be read.
    const isOne = documents.length === 1 && first;
    const isConfirmed = await confirm({
      title: isOne
        ? t("knowledgeCenter.deleteTitle", { title: first.title })
        : t("knowledgeCenter.deleteManyTitle", { count: documents.length }),
      description: t("knowledgeCenter.deleteHint"),
      confirmLabel: t("common.delete"),
      dangerous: true,
    });
    if (isConfirmed) change.mutate({ action: "delete", documents });
  }

  /** Each entry takes those of the documents that allow it. */
  function menuItems(documents: Documents): ReactNode {
    const allowing = (action: KnowledgeDocument["actions"][number]) =>
      documents.filter(({ actions }) => actions.includes(action));
    // Moving and tagging share the "metadata" permission. With five documents of which three allow
    // it, both dialogs open for those three and leave the other two alone; an entry that no
    // document allows is not shown.
    const [submitted, edited, deleted] = [allowing("submit"), allowing("metadata"), allowing("delete")];
    return (
      <>
        {submitted.length > 0 && (
          <DropdownMenuItem
            icon={Send}
            onSelect={() => change.mutate({ action: "submit", documents: submitted })}
          >
            {t("knowledgeCenter.submitForReview")}
          </DropdownMenuItem>
        )}
        {edited.length > 0 && (
          <>
            <DropdownMenuItem
              icon={FolderInput}
              onSelect={() => setDialog({ kind: "move", documents: edited })}
            >
              {t("knowledgeCenter.move")}
            </DropdownMenuItem>
            <DropdownMenuItem icon={Tags} onSelect={() => setDialog({ kind: "tag", documents: edited })}>
              {t("knowledgeCenter.editTags")}
            </DropdownMenuItem>
          </>
        )}
        {deleted.length > 0 && (
          <DropdownMenuItem dangerous icon={Trash2} onSelect={() => void remove(deleted)}>
            {t("common.delete")}
          </DropdownMenuItem>
        )}
      </>
    );
  }

  // JSX needs a capitalised name to render a component held in a variable; with no dialog open
  // this is undefined and nothing is rendered.
  const Shown = dialog && DIALOGS[dialog.kind];
  return {
    selection: { keys, onChange: (next: Set<string>) => setKeys(next) },
    menuItems,
    isPending: change.isPending,
    dialog: Shown && dialog && (
      <Shown documents={dialog.documents} apply={apply} onClose={() => setDialog(undefined)} />
    ),
  };
}
