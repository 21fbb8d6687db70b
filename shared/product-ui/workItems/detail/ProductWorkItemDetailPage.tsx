/*
 * Puts the whole detail of a work item together and gives its parts what they share. On mounting
 * it creates the feeds for collaboration and executions and the scroll references, follows both
 * feeds, and merges newer snapshots from the props into them. These objects, the ids and the
 * viewer's rights form the scope that the parts below read from context. Changes go the other way,
 * through one command made for the item, which the header, the texts, the properties and the
 * relations all receive. Single letters pressed on the page open its fields.
 */
import type { WorkbenchMentionGroup } from "@corvane/client-sdk/messages/mentionTokens.ts";
import type { WorkCollaborationSnapshot } from "@corvane/client-sdk/workItems/collaboration.ts";
import { workItemLastActivityAt } from "@corvane/client-sdk/workItems/collaborationView.ts";
import type { WorkItemDetail } from "@corvane/client-sdk/workItems/records.ts";
import type { WorkItemResources } from "@corvane/client-sdk/workItems/relations.ts";
import {
  isInactiveWorkStatus,
  MAX_WORK_DESCRIPTION,
  MAX_WORK_TITLE,
} from "@corvane/client-sdk/workItems/vocabulary.ts";
import { descriptionTextKind } from "@corvane/client-sdk/text/textKind.ts";
import CircleCheck from "lucide-react/icons/circle-check";
import { useEffect, useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from "react";
import { cn } from "../../components/cn.ts";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Page } from "../../components/layout/Page.tsx";
import { DecidedTextContext } from "../../components/text/decidedText.ts";
import { takeLostFocus } from "../../components/overlays/useReturnFocus.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { normalizeProductShortcutKey } from "../../quickActions/shortcuts.ts";
import { ReadText } from "../../transcript/ReadText.tsx";
import { Activity } from "./activity/Activity.tsx";
import { createCollaborationFeed } from "./activity/collaborationFeed.ts";
import { CommentComposer } from "./activity/CommentComposer.tsx";
import { createExecutionFeed } from "./activity/executionFeed.ts";
import { createReferences } from "./activity/references.ts";
import { ResultToReview } from "./activity/ResultToReview.tsx";
import { WaitingRuns } from "./activity/WaitingRuns.tsx";
import { Delegations } from "./Delegations.tsx";
import { DetailHeader } from "./DetailHeader.tsx";
import { DetailSection } from "./DetailSection.tsx";
import { DETAIL_GRID } from "./DetailStates.tsx";
import { keepEarlierDrafts } from "./drafts.ts";
import { EditableText } from "./EditableText.tsx";
import type { FrameActions } from "./HeaderBar.tsx";
import { FullTextNote } from "./FullTextNote.tsx";
import { HumanDecisionCard } from "./HumanDecisionCard.tsx";
import { useWorkItemPorts } from "./ports.ts";
import { openField } from "./openField.ts";
import { Properties } from "./Properties.tsx";
import { Relations } from "./relations/Relations.tsx";
import { DetailScopeContext } from "./scope.ts";
import { TaskQuestionCard } from "./TaskQuestionCard.tsx";
import { UnsentItemTexts } from "./UnsentItemTexts.tsx";
import { useItemCommand } from "./useItemCommand.ts";

interface DetailPageProps extends FrameActions {
  /**
   * The title, the texts and the allowed actions are read from here on each render, while
   * executions and collaboration also pass through the feeds.
   */
  readonly item: WorkItemDetail;
  readonly resources: WorkItemResources;
  /**
   * Concerns the relations alone; the rest of the page is shown without waiting for the resources.
   */
  readonly resourcesLoading: boolean;
  /** Undefined until it has been read. */
  readonly collaboration: WorkCollaborationSnapshot | undefined;
  readonly collaborationError: string | undefined;
  readonly mentionGroups: readonly WorkbenchMentionGroup[];
  readonly workspaceId: string;
  readonly viewerId: string;
  /** The viewer may delete others' comments. */
  readonly canModerate: boolean;
  /** The identifier of the copy that was just made. */
  readonly duplicated?: string | undefined;
  readonly highlightCommentId?: string | undefined;
  /** Grows whenever that comment is asked for again. */
  readonly visit?: number;
  /** Takes the focus, so that its shortcuts work at once. */
  readonly autoFocus: boolean;
  /**
   * Built by the caller and placed as it is: this one above the description, `files` below the
   * relations.
   */
  readonly preparation: ReactNode;
  readonly files: ReactNode;
}

/** One letter opens the field that carries it. */
function runShortcut(event: KeyboardEvent<HTMLElement>) {
  const { currentTarget, ctrlKey, metaKey, altKey } = event;
  const target = event.target as HTMLElement;
  // A key that cannot be normalised becomes an empty string, which the letter test below turns
  // away.
  const key = normalizeProductShortcutKey(event.nativeEvent) ?? "";
  // Popovers pass their keys on through their portals.
  const isFree = currentTarget.contains(target) && !target.closest("input, textarea, [contenteditable]");
  // Typing in a field and combinations with Ctrl, Cmd or Alt are left alone, and only a single
  // letter from a to z goes further.
  if (!isFree || ctrlKey || metaKey || altKey || !/^[a-z]$/.test(key)) return;
  // If no field was opened for the letter, the event goes on as though nothing had listened.
  if (!openField(currentTarget, key)) return;
  // Without this, the letter could end up as the first character in the field that has just taken
  // the focus.
  event.preventDefault();
  event.stopPropagation();
}

/** Give it the item's id as its `key`. */
export function ProductWorkItemDetailPage(props: DetailPageProps) {
  const { item, resources, collaboration, mentionGroups, workspaceId, viewerId, canModerate, autoFocus } =
    props;
  // An item without a description is handled as one with an empty text, since the editor needs a
  // string.
  const { id, version, allowedActions, acceptanceCriteria, description = "" } = item;
  const t = useTranslate();
  const ports = useWorkItemPorts();
  const command = useItemCommand(item);
  const root = useRef<HTMLDivElement>(null);
  // The initialiser runs once for each mount, so the feeds and references stay the same objects
  // through every render. They are not made anew when the item changes, which is why another item
  // needs another `key`.
  const [live] = useState(() => ({
    collaboration: createCollaborationFeed(ports.collaboration),
    runs: createExecutionFeed(ports.executions),
    references: createReferences(),
  }));
  // State is used here only to run this once and during rendering. The editors below read their
  // drafts in the same pass, so an effect would come too late for their first render. Strict Mode
  // may call it twice, so it must bear being repeated.
  useState(() => keepEarlierDrafts({ viewerId, workspaceId, workItemId: id }));
  // What `follow` returns goes to React as the cleanup, so it has to be a function that ends the
  // following, or undefined. The same holds for the executions below.
  useEffect(() => live.collaboration.follow(), [live]);
  useEffect(() => live.runs.follow(), [live]);
  // Does nothing until the snapshot has been read. Effects run in the order they are written, so
  // on mounting the feed is already being followed when the first snapshot is merged.
  useEffect(() => collaboration && live.collaboration.merge(collaboration), [live, collaboration]);
  // Depends on the array itself, so a new array is merged even if it holds the same executions.
  useEffect(() => live.runs.merge(resources.executions), [live, resources.executions]);
  useEffect(() => {
    // Letters are shortcuts here, so an item that came by itself takes nothing that was typed for another.
    const isAwaited = document.activeElement?.matches(`[data-shown="${CSS.escape(id)}"], [role=dialog]`);
    // The focus is taken when the caller asks for it, or when it rests on the element that stands
    // for this item or on a dialog itself. The page can receive it only because of its `tabIndex`
    // of -1.
    if (autoFocus || isAwaited) takeLostFocus(root.current);
  }, [autoFocus, id]);

  const canComment = allowedActions.includes("COMMENT");
  const location = item.executionLocationPreference;
  // Derived from the status alone, so it turns with the item when a command changes it, without a
  // new feed.
  const startsAgents = !isInactiveWorkStatus(item.status);
  // Kept as one object while nothing in it changes, so that parts reading the scope are not
  // rendered again with every new item. A field added here also has to go into the dependency
  // list, or the parts would keep seeing its old value.
  const scope = useMemo(
    () => ({
      ...live,
      workspaceId,
      workItemId: id,
      viewerId,
      canComment,
      canModerate,
      startsAgents,
      location,
      mentionGroups,
    }),
    [live, workspaceId, id, viewerId, canComment, canModerate, startsAgents, location, mentionGroups],
  );
  // The question then says it all.
  const isQuestion = item.humanDecision?.status === "PENDING" && item.humanDecision.prompt === description;
  // Marks the description as a text that somebody is asked about, either by a pending decision or
  // because an answer is allowed. It has no effect when the description is left out as a repeat of
  // the question.
  const isAsked = item.humanDecision?.status === "PENDING" || allowedActions.includes("ANSWER");
  // Shared by the three editable texts, so title, description and acceptance criteria save through
  // the same command and start from the same version. Its `editable` also decides whether a result
  // in review can be accepted and whether an empty list of criteria is shown.
  const text = { version, userTexts: item.userTexts, command, editable: allowedActions.includes("UPDATE") };
  // The provider has to enclose the header too, as its follow button reads the scope. The criteria
  // are edited as one text with a line for each: "A" and "B" are joined by a line break and shown
  // as two list entries. Until collaboration has been read, the item's own update time stands in
  // for the last activity. Whoever may not comment gets the unsent texts in the composer's place,
  // so what was written earlier can still be reached.
  return (
    <DetailScopeContext value={scope}>
      <Page
        ref={root}
        tabIndex={-1}
        role="article"
        aria-label={t("work.detail.label", { id: item.identifier })}
        data-notification-work-item={id}
        data-notification-workspace={workspaceId}
        className="@container outline-none"
        onKeyDown={runShortcut}
      >
        <DetailHeader
          item={item}
          parent={resources.parent}
          command={command}
          onBack={props.onBack}
          onOpenPage={props.onOpenPage}
          onClose={props.onClose}
        />
        <div
          ref={live.references.attach}
          data-slot="work-item-detail-content-scroll"
          data-tab-scroll-root="work-item"
          className="relative min-h-0 grow scroll-pb-32 overflow-y-auto"
        >
          <div className={cn(DETAIL_GRID, "min-h-full grid-rows-[auto_auto_1fr] @4xl:grid-rows-[auto_1fr]")}>
            <div className="grid gap-3 pt-5 pb-2">
              {props.duplicated && (
                <Alert tone="success">{t("work.detail.copyCreated", { id: props.duplicated })}</Alert>
              )}
              <EditableText
                {...text}
                isTitle
                name="title"
                label={t("workItems.field.title")}
                value={item.title}
                maxLength={MAX_WORK_TITLE}
              >
                <h1 className="text-xl font-semibold tracking-tight text-wrap wrap-anywhere">{item.title}</h1>
              </EditableText>
            </div>
            <div
              role="group"
              aria-label={t("work.detail.properties")}
              className="mb-3 self-start border-line pb-3 @max-4xl:border-b @4xl:sticky @4xl:top-0 @4xl:row-span-2 @4xl:pt-6"
            >
              <Properties
                item={item}
                resources={resources}
                mentionGroups={mentionGroups}
                lastActivityAt={
                  collaboration
                    ? workItemLastActivityAt(item, collaboration, resources.executions)
                    : item.updatedAt
                }
                command={command}
              />
            </div>
            <div className="flex min-w-0 flex-col gap-4">
              <WaitingRuns />
              {item.humanDecision && (
                <HumanDecisionCard
                  draftOf={scope}
                  decision={item.humanDecision}
                  fullText={item.fullText}
                  canDecide={allowedActions.includes("DECIDE")}
                  onDecide={async (decision, comment) =>
                    command({ command: "decideHumanTask", decision, comment })
                  }
                />
              )}
              {allowedActions.includes("ANSWER") && (
                <TaskQuestionCard draftOf={scope} onAnswer={ports.answerTask} />
              )}
              {item.status === "IN_REVIEW" && (
                <ResultToReview
                  onAccept={text.editable ? () => command({ command: "update", status: "DONE" }) : undefined}
                />
              )}
              {props.preparation}
              {!isQuestion && (
                <EditableText
                  {...text}
                  name="description"
                  label={t("common.description")}
                  placeholder={t("work.detail.addDescription")}
                  value={description}
                  maxLength={MAX_WORK_DESCRIPTION}
                >
                  <DecidedTextContext value={isAsked}>
                    <ReadText text={description} kind={descriptionTextKind(item)} />
                  </DecidedTextContext>
                </EditableText>
              )}
              {!isQuestion && item.fullText && <FullTextNote file={item.fullText} />}
              {(text.editable || acceptanceCriteria.length > 0) && (
                <DetailSection title={t("work.detail.acceptance")}>
                  <EditableText
                    {...text}
                    name="acceptanceCriteria"
                    label={t("work.detail.acceptance")}
                    placeholder={t("work.detail.addAcceptance")}
                    value={acceptanceCriteria.join("\n")}
                    maxLength={MAX_WORK_DESCRIPTION}
                  >
                    <ul className="grid gap-1">
                      {acceptanceCriteria.map((criterion, index) => (
                        <li key={index} className="flex gap-2 wrap-anywhere">
                          <CircleCheck aria-hidden="true" className="mt-0.75 size-4 shrink-0 text-edge" />
                          {criterion}
                        </li>
                      ))}
                    </ul>
                  </EditableText>
                </DetailSection>
              )}
              <Relations
                item={item}
                resources={resources}
                loading={props.resourcesLoading}
                command={command}
              />
              {props.files}
              <Delegations />
              <Activity
                error={props.collaborationError}
                highlightCommentId={props.highlightCommentId}
                visit={props.visit ?? 0}
                humanRequests={resources.humanRequests}
              />
              <div
                data-shortcut="m"
                className="sticky bottom-0 z-10 -mx-1 mt-auto bg-linear-to-t from-surface from-[calc(100%-0.75rem)] px-1 pt-3 pb-4"
              >
                {canComment ? (
                  <CommentComposer onDone={live.references.followEnd} />
                ) : (
                  <UnsentItemTexts scope={scope} />
                )}
              </div>
            </div>
          </div>
        </div>
      </Page>
    </DetailScopeContext>
  );
}
