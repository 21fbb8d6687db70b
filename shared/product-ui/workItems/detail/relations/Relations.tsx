/*
 * Shows how a work item relates to others: its children, its parent, the items that block it and
 * those it blocks. The resources come in as props and are never changed here; each edit goes out
 * as a command through the one function that the caller passes. The child section also holds the
 * entry row for new children and the buttons for linking an existing item and for opening the
 * structure graph. Without the UPDATE action the same lists appear, but nothing in them can be
 * added or removed.
 */
import type { WorkItemDetail, WorkItemParentRelation } from "@corvane/client-sdk/workItems/records.ts";
import type { WorkItemResources } from "@corvane/client-sdk/workItems/relations.ts";
import { ownText, withoutGaps, type WrittenText } from "@corvane/client-sdk/text/ownText.ts";
import { MAX_WORK_TITLE } from "@corvane/client-sdk/workItems/vocabulary.ts";
import Bot from "lucide-react/icons/bot";
import Network from "lucide-react/icons/network";
import Plus from "lucide-react/icons/plus";
import X from "lucide-react/icons/x";
import { useState } from "react";
import { Button } from "../../../components/buttons/Button.tsx";
import { IconButton } from "../../../components/buttons/IconButton.tsx";
import { Input } from "../../../components/forms/Input.tsx";
import { writtenField } from "../../../components/forms/whoWrote.ts";
import { useMutation } from "../../../data/useMutation.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { requestProductQuickCreate } from "../../../quickActions/quickCreateRequests.ts";
import { lazyScreen } from "../../../start/lazyScreen.tsx";
import { WorkAssignees, WorkItemDueDateChip } from "../../fields/chips.tsx";
import { WorkStatusIcon } from "../../fields/glyphs.tsx";
import { workStatusLabel } from "../../fields/labels.ts";
import { DetailSection } from "../DetailSection.tsx";
import { useWorkItemPorts, type FormFields } from "../ports.ts";
import type { ItemCommand } from "../useItemCommand.ts";
import { RelationshipLinkButton } from "./RelationshipLinkButton.tsx";

/**
 * The dynamic import keeps the graph library, which only the dialog needs, out of this module's
 * static imports.
 */
const StructureDialog = lazyScreen(async () => (await import("./StructureDialog.tsx")).StructureDialog, null);

/**
 * Assignees and due date are optional because a plain parent relation doesn't carry them. A row
 * leaves out the assignees when the field is missing, whereas an empty array still renders and
 * reads as unassigned.
 */
type Related = WorkItemParentRelation & Partial<Pick<WorkItemDetail, "assignees" | "dueDate">>;

/**
 * Cancelled counts as closed too, both for the due date chip and for the progress count. Children
 * that are DONE, CANCELLED and IN_PROGRESS show as 2/3.
 */
const isClosed = ({ status }: Related) => status === "DONE" || status === "CANCELLED";

interface RelatedListProps {
  readonly items: readonly Related[];
  /**
   * Left undefined, the rows have no unlink button, though the space for it stays reserved.
   */
  readonly onUnlink?: ((id: string) => void) | undefined;
}

function RelatedList({ items, onUnlink }: RelatedListProps) {
  const t = useTranslate();
  const { onOpenWorkItemDetail } = useWorkItemPorts();
  return (
    <ul className="-mx-2">
      {items.map((item) => (
        <li key={item.id} className="group/row flex items-center rounded-md hover:bg-canvas">
          <button
            type="button"
            className="flex h-8 min-w-0 grow items-center gap-2 rounded-md px-2 text-left"
            onClick={() => onOpenWorkItemDetail(item.id)}
          >
            <WorkStatusIcon status={item.status} />
            <span className="sr-only">{workStatusLabel(item.status, t)}</span>
            <span className="min-w-15 shrink-0 text-sm text-muted tabular-nums">{item.identifier}</span>
            <span className="grow truncate">{item.title}</span>
            <WorkItemDueDateChip dueDate={item.dueDate} closed={isClosed(item)} />
            {item.assignees && <WorkAssignees assignees={item.assignees} />}
          </button>
          <span className="flex w-7 shrink-0 opacity-0 group-hover/row:opacity-100 focus-within:opacity-100">
            {onUnlink && (
              <IconButton
                icon={X}
                size="compact"
                label={t("work.relationships.unlink", { id: item.identifier })}
                onClick={() => onUnlink(item.id)}
              />
            )}
          </span>
        </li>
      ))}
    </ul>
  );
}

interface NewChildProps {
  readonly item: WorkItemDetail;
  readonly command: ItemCommand;
  readonly onClose: () => void;
}

/** Stays open after each one, for a list of them. */
function NewChild({ item, command, onClose }: NewChildProps) {
  const t = useTranslate();
  const { id, identifier, projectId = "" } = item;
  // Holds the title together with its user-written part, so both must be cleared and restored as
  // one value.
  const [written, setWritten] = useState(ownText(""));
  // Works on the state at the moment of the refusal, not on the value from the render that sent
  // the title, because the next title may be half typed by then.
  const putBack = (refused: WrittenText) =>
    setWritten((now) => {
      // The refused title goes first and the newer typing after it: refused "Fix login" with "Add
      // tests" in the field becomes "Fix login Add tests". Filtering out empty parts avoids a
      // stray space when the field is still empty.
      const join = (key: keyof WrittenText) => [refused[key], now[key]].filter(Boolean).join(" ");
      return { text: join("text"), userText: join("userText") };
    });
  const create = useMutation(
    (child: WrittenText) => {
      const userText = withoutGaps(child);
      return command({ command: "createChild", childTitle: child.text, userText, projectId });
    },
    {
      concurrent: true,
      // A refused command still resolves, with a kind other than success, so it arrives here and
      // not in onError. Both paths must put the title back, or the text would be lost, since the
      // field was cleared on sending.
      onSuccess: ({ kind }, child) => kind === "success" || putBack(child),
      onError: (_error, child) => putBack(child),
    },
  );
  /** The field is free at once: who writes a list doesn't wait after each line. */
  function add(): void {
    // Blank input is ignored, so pressing Enter on an empty field creates nothing and keeps the
    // row open.
    if (written.text.trim() === "") return;
    // The value sent is the one of this render, so clearing the field right after doesn't touch
    // it.
    create.mutate(written);
    setWritten(ownText(""));
  }
  // Hands the draft to the quick create flow in agent mode instead of creating the child here.
  // Unlike add, it accepts an empty title, and it closes the row at once. The parent goes along so
  // that the new item can be attached to this one.
  function delegate() {
    requestProductQuickCreate({
      mode: "agent",
      prompt: written.text,
      userText: withoutGaps(written),
      projectId: item.projectId,
      parent: { id, identifier, title: item.title, projectName: item.projectName },
    });
    onClose();
  }
  return (
    <div data-editing className="mt-1 flex gap-2">
      <Input
        autoFocus
        aria-label={t("work.children.add")}
        placeholder={t("work.children.placeholder")}
        maxLength={MAX_WORK_TITLE}
        {...writtenField(written, setWritten)}
        onEnter={add}
        onKeyDown={(event) => {
          if (event.key !== "Escape") return;
          // Keeps Escape within this row; a key handler further up would otherwise react to the
          // same press.
          event.stopPropagation();
          onClose();
        }}
      />
      <Button icon={Bot} onClick={delegate}>
        {t("work.children.delegate")}
      </Button>
      <IconButton icon={X} label={t("common.cancel")} onClick={onClose} />
    </div>
  );
}

interface RelationsProps {
  readonly item: WorkItemDetail;
  readonly resources: WorkItemResources;
  readonly loading: boolean;
  readonly command: ItemCommand;
}

export function Relations({ item, resources, loading, command }: RelationsProps) {
  const t = useTranslate();
  const { parent, children, dependencies } = resources;
  // Decides on every editing control in this component, including whether the child section
  // appears while it is empty.
  const editable = item.allowedActions.includes("UPDATE");
  const [adding, setAdding] = useState(false);
  const [showsStructure, setShowsStructure] = useState(false);
  const change = useMutation(command);
  // Turns a builder of command fields into a row handler. For a reader who can't edit it gives
  // undefined instead, which is what makes RelatedList drop its unlink buttons.
  const unlink = (fields: (id: string) => FormFields) =>
    editable ? (id: string) => change.mutate(fields(id)) : undefined;
  // Clearing the parent needs no id, as there is at most one. Blocked items have no handler, so
  // that link can't be removed from this side. Groups with no items are skipped when rendering.
  const groups = [
    {
      title: t("work.detail.parent"),
      items: parent ? [parent] : [],
      onUnlink: unlink(() => ({ command: "clearParent" })),
    },
    {
      title: t("work.dependencies.blockers"),
      items: dependencies.blockers,
      onUnlink: unlink((blockerId) => ({ command: "unlinkDependency", blockerId })),
    },
    { title: t("work.dependencies.blocked"), items: dependencies.blocked },
  ];
  // Editors see the child section even when it is empty, since it is where they add the first
  // child. The structure button needs a parent or at least one child, as a graph of a single card
  // would tell nothing.
  return (
    <>
      {(editable || children.length > 0) && (
        <DetailSection
          title={t("work.children.title")}
          meta={children.length > 0 && `${children.filter(isClosed).length}/${children.length}`}
          actions={
            <>
              {editable && (
                <RelationshipLinkButton pending={loading} resources={resources} command={command} />
              )}
              {(parent ?? children[0]) && (
                <IconButton
                  icon={Network}
                  size="compact"
                  label={t("work.structure.title")}
                  onClick={() => setShowsStructure(true)}
                />
              )}
              {editable && (
                <IconButton
                  icon={Plus}
                  size="compact"
                  label={t("work.children.add")}
                  onClick={() => setAdding(true)}
                />
              )}
            </>
          }
        >
          <RelatedList
            items={children}
            onUnlink={unlink((childId) => ({ command: "removeChild", childId }))}
          />
          {adding && <NewChild item={item} command={command} onClose={() => setAdding(false)} />}
        </DetailSection>
      )}
      {groups.map(
        ({ title, ...list }) =>
          list.items.length > 0 && (
            <DetailSection key={title} title={title}>
              <RelatedList {...list} />
            </DetailSection>
          ),
      )}
      {showsStructure && (
        <StructureDialog item={item} resources={resources} onClose={() => setShowsStructure(false)} />
      )}
    </>
  );
}
