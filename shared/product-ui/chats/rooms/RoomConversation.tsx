/*
 * Joins the timeline of one room with the place where its user writes, and routes what is written.
 * A message first has its typed mentions resolved; it then goes to the outbox, to a run that waits
 * for an answer, or, if it mentions orchestrations, through a form that asks for their inputs.
 * Drafts live in a store under a key rather than in this component, so the composer, the prompt
 * suggestion and the outbox must all be given matching keys. Below the messages stands one of
 * three things: the bar for selected messages, the unsent words of someone who cannot write, or
 * the composer. What has been seen is reported back with a short delay.
 */
import { isOwnChat } from "@corvane/client-sdk/groupChats/ownChats.ts";
import { MAX_ROOM_MESSAGE_LENGTH } from "@corvane/client-sdk/groupChats/records.ts";
import type { GroupChatWorkspaceView } from "@corvane/client-sdk/groupChats/views.ts";
import { findMentionTokens, withoutMentionTokens } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { messageOrchestrationInputs } from "@corvane/client-sdk/messages/orchestrationInputs.ts";
import Forward from "lucide-react/icons/forward";
import ListTodo from "lucide-react/icons/list-todo";
import ListChecks from "lucide-react/icons/list-checks";
import MessagesSquare from "lucide-react/icons/messages-square";
import Sparkles from "lucide-react/icons/sparkles";
import Trash2 from "lucide-react/icons/trash-2";
import {
  useCallback,
  useEffect,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
  type Ref,
} from "react";
import { takeFiles } from "../../attachments/takeFiles.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Spinner } from "../../components/feedback/Spinner.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { FileDropZone } from "../../composer/FileDropZone.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useStableCallback } from "../../data/useStableCallback.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { askEntryAnswer } from "../../orchestrations/runs/entry/entryInputs.ts";
import {
  ChatComposer,
  MAX_CHAT_FILES,
  type ChatComposerHandle,
  type ComposedMessage,
} from "../composer/ChatComposer.tsx";
import { readChatDraft } from "../composer/drafts.ts";
import type { NewMessage } from "../composer/outbox.ts";
import { ConversationView, type ConversationHandle } from "../ConversationView.tsx";
import { chatErrors, isChatGone } from "../errors.ts";
import { quotedText } from "../messages/MessageRow.tsx";
import type { CollaborationGoal } from "./CollaborationDialog.tsx";
import { ForwardDialog } from "./ForwardDialog.tsx";
import { roomMentionGroups, withEverybodyMention, withTypedMentions } from "./roster.ts";
import { useRoomRuns } from "../work/useRoomRuns.tsx";
import { useRunComposer } from "../work/useRunComposer.tsx";
import { useTaskSuggestions } from "../work/useTaskSuggestions.tsx";
import type { ChatMessage } from "../types.ts";
import { draftKeyOf, useRoomsScreen } from "./screen.ts";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { sharedTaskText, TaskDialog, useHiddenFromText } from "./ShareTask.tsx";
import { UnreadSummary } from "./UnreadSummary.tsx";
import { UnsentWords, useMarkedDraft } from "./UnsentWords.tsx";
import { useRoomCommands } from "./useRoomCommands.ts";
import type { RoomTimeline } from "./useRoomTimeline.ts";

/**
 * Counted from the last message seen, not the first, as each further one restarts the timer.
 */
const READ_DELAY_MS = 300;
/** Fewer are read as fast as their summary. */
const MIN_SUMMED_UP = 5;

/** Reports what has been read, once for many messages, and at the latest when the room is left. */
function useReadMarks(roomId: string): (sequence: number) => void {
  const { api } = useRoomsScreen();
  // A ref, since neither the timer nor the sequence is shown and a change must not cause a render.
  // It is undefined whenever there is nothing left to report.
  const pending = useRef<{ timer: ReturnType<typeof setTimeout>; sequence: number }>(undefined);
  const flush = useStableCallback(() => {
    // The cleanup on leaving also runs when the timer has already reported everything, and must
    // then send nothing.
    if (!pending.current) return;
    clearTimeout(pending.current.timer);
    const { sequence } = pending.current;
    // Emptied before the request starts, so that leaving the room while it is under way does not
    // report the same sequence again.
    pending.current = undefined;
    // The next message that is seen marks this one, too.
    api.markRead(roomId, sequence).catch(() => undefined);
  });
  // The effect does nothing but hand over `flush` as its cleanup, which reports the waiting
  // sequence on unmount. This relies on `flush` keeping its identity: if it changed with each
  // render, the cleanup would run each time and the delay would be lost.
  useEffect(() => flush, [flush]);
  return useStableCallback((sequence) => {
    // Replaces the waiting report. If 12 is seen at 0 ms, 13 at 100 ms and 15 at 250 ms, the timer
    // is set three times and a single `markRead` with 15 goes out at about 550 ms.
    clearTimeout(pending.current?.timer);
    pending.current = { sequence, timer: setTimeout(flush, READ_DELAY_MS) };
  });
}

export interface RoomConversationProps {
  /**
   * Exposes `reveal` alone, so that a parent can scroll to a message without getting hold of the
   * rest of the conversation's handle.
   */
  readonly ref?: Ref<Pick<ConversationHandle, "reveal">>;
  /** Give each room its own `key`. */
  readonly roomId: string;
  readonly timeline: RoomTimeline;
  /**
   * Undefined until the room has been loaded. The code below has to cope with that, and treats the
   * viewer as no manager in the meantime.
   */
  readonly view: GroupChatWorkspaceView | undefined;
  readonly autoFocus?: boolean;
  /** Offers to go on with a goal whose agents have reached a limit. */
  readonly onContinueGoal?: (goal: CollaborationGoal) => void;
}

/**
 * Tells whether the room counts as the viewer's own chat, judged by the room and the types of its
 * participants. Without an active room there is no answer, and undefined is passed on instead of a
 * guess.
 */
const readersIn = ({ activeRoom, participants }: GroupChatWorkspaceView) =>
  activeRoom &&
  (isOwnChat(
    activeRoom,
    participants.map(({ type }) => type),
  )
    ? "own"
    : "chat");

/** The messages of a room and where one writes, without the frame around them. */
export function RoomConversation({
  ref,
  roomId,
  timeline,
  view,
  autoFocus,
  onContinueGoal,
}: RoomConversationProps) {
  const [t, locale] = [useTranslate(), useLocale()];
  const screen = useRoomsScreen();
  const { outbox, viewer, workspace, sendBehavior } = screen;
  const isManager = view?.currentRole === "OWNER" || view?.currentRole === "ADMIN";
  const { runs, renderBelow: renderRun } = useRoomRuns(
    roomId,
    timeline,
    isManager,
    view && readersIn(view),
    onContinueGoal,
  );
  const { renderSuggestion, findTasks, isSearching } = useTaskSuggestions(roomId);
  // Puts a message's runs above its task suggestion. The callback is memoized so that the
  // conversation gets a new one only when either renderer changes, and not at each render of this
  // component.
  const renderBelow = useCallback(
    (message: ChatMessage) => (
      <>
        {renderRun(message)}
        {renderSuggestion(message)}
      </>
    ),
    [renderRun, renderSuggestion],
  );
  const composer = useRef<ChatComposerHandle>(null);
  const conversation = useRef<ConversationHandle>(null);
  const [isSharingTask, setSharingTask] = useState(false);
  const confirm = useConfirm();
  const hiddenFromText = useHiddenFromText();
  // Shares a task as an ordinary message of this room, after asking if some members cannot see it.
  async function shareTask(taskId: string): Promise<void> {
    // A failed lookup yields an empty list, so the task is then shared without a question.
    const hidden = await screen.api.findMembersWithoutTask(taskId, [roomId], []).catch(() => []);
    const question = {
      title: t("groupChat.task.share"),
      description: hiddenFromText(hidden),
      confirmLabel: t("groupChat.composer.send"),
    };
    // With nobody hidden from, the left side is already true and no question appears. Otherwise
    // the message is added only if the user confirms.
    if (hidden.length === 0 || (await confirm(question)))
      outbox.add({
        conversationId: roomId,
        content: sharedTaskText(workspace.slug, taskId),
        userText: "",
      });
  }
  const focusComposer = () => composer.current?.focus();
  const marks = useReadMarks(roomId);
  const room = useRoomCommands({ roomId, timeline, view, focusComposer });
  const { commands, selection, forwarded } = room;
  // Subscribes to the timeline for this one fact. The snapshot is reduced to the result of the
  // check, so changes of the timeline that leave it as it was do not cause a render from here.
  const isGone = useSyncExternalStore(timeline.subscribe, () =>
    isChatGone(timeline.getSnapshot().failure?.error),
  );
  // Reads the inner ref at the time of the call, so the handle works even though it is made before
  // the conversation may be ready. Until then a call does nothing.
  useImperativeHandle(ref, () => ({ reveal: (sequence) => conversation.current?.reveal(sequence) }));

  const { participants, messages = [], activeRoom } = view ?? {};
  const title = activeRoom?.title ?? "";
  const unreadCount = timeline.getSnapshot().unread?.count ?? 0;
  const roster = useMemo(
    () => ({ mentionGroups: roomMentionGroups(participants ?? [], messages, viewer.id, t) }),
    // oxlint-disable-next-line react/exhaustive-deps -- a new message needn't reorder an open list
    [participants, viewer.id, t],
  );
  // The viewer's own entry in this room, matched by type as well as id. It is undefined for
  // someone who is not a participant.
  const own = participants?.find(({ type, targetId }) => type === "MEMBER" && targetId === viewer.id);
  // What the viewer's own messages are shown with. The label from the room comes before the
  // general name, so a name that applies only here is used where there is one. Memoized to keep
  // its identity while neither source changes.
  const sender = useMemo(
    () => ({
      senderId: viewer.id,
      senderName: own?.label ?? viewer.name,
      senderAvatarObjectId: viewer.avatarObjectId,
    }),
    [viewer, own?.label],
  );
  const draftKey = draftKeyOf(screen, roomId);
  useMarkedDraft(draftKey);
  // While `answer` is set, the composer belongs to the run that asks: its draft key, placeholder
  // and context replace those of the room, and the roster and the menu are withheld.
  const { answer, stopButton } = useRunComposer(runs, draftKey);
  const withMentions = (text: string) => withTypedMentions(text, participants ?? [], viewer.id, t);
  /** An order to another agent than the one that asks, which begins with that one's name. */
  function isForAnother({ content: written }: ComposedMessage): boolean {
    // Mentions must be resolved first, since a name typed by hand is found as a token only
    // afterwards.
    const content = withMentions(written);
    // Only the first token counts, and only at position 0. Say the run asking is named Ada: a
    // message that opens with a mention of the agent Bob and goes on with "check this" is for
    // another. The mention of Bob alone is not, as no text is left without it, and neither is one
    // that mentions him in mid-sentence. Those go to Ada as answers.
    const [first] = findMentionTokens(content);
    return (
      answer?.name !== undefined &&
      first?.start === 0 &&
      ["AGENT", "SQUAD"].includes(first.mention.type) &&
      first.mention.name !== answer.name &&
      withoutMentionTokens(content) !== ""
    );
  }
  // Sends to the room. Without orchestrations the message is added at once. With them the result
  // is a promise, where false means that nothing was added and true that the message is in the
  // outbox.
  function send({ content: written, userText, replyTo, files }: ComposedMessage): void | Promise<boolean> {
    const content = withMentions(written);
    // The draft key repeats the choice made for the composer below. The two must agree, so that
    // the message is tied to the draft it was written in, even when it is sent past a waiting run.
    const message = {
      conversationId: roomId,
      content: withEverybodyMention(content),
      userText: withEverybodyMention(withMentions(userText)),
      replyTo,
      draftKey: answer?.draftKey ?? draftKey,
    };
    // Collects the ids of mentioned orchestrations and drops other mentions, as an empty array
    // adds nothing in `flatMap`. A member, flow "f1" and "f1" again give ["f1", "f1"].
    const flows = findMentionTokens(content).flatMap(({ mention }) =>
      mention.type === "ORCHESTRATION" ? mention.id : [],
    );
    if (flows.length === 0) return outbox.add(message, files);
    const text = withoutMentionTokens(content);
    // The set removes repeats, so "f1" mentioned twice is asked about once. Within the callback,
    // `answer` is what the form returned and hides the run's `answer` from above.
    return askEntryAnswer([...new Set(flows)], text).then((answer) => {
      // Stays falsy when the form gave no answer, which ends in false below. Otherwise the
      // composer's files and those of the form's fields are brought together here.
      const asked = answer && messageOrchestrationInputs(files, answer.inputs, answer.fieldFiles);
      // All files or none: if 10 are asked for and only 8 are taken, 8 < 10 and the message is not
      // added. Inputs that refer to a missing file would otherwise be sent.
      if (!asked || takeFiles(asked.files, { count: MAX_CHAT_FILES }, t).length < asked.files.length)
        return false;
      const orchestrationInputs = asked.inputs as NewMessage["orchestrationInputs"];
      // Passes on the combined files, not the composer's own, because the inputs were built
      // together with them.
      outbox.add({ ...message, orchestrationInputs }, asked.files);
      return true;
    });
  }
  const suggestion = useMutation(
    () => {
      // Read from the store when the request starts, so it holds the latest words without this
      // component rendering at each keystroke. A blank draft is left out of the request, since
      // spreading "" adds no property.
      const { text } = readChatDraft(draftKey);
      return screen.api.suggestPrompt({
        channel: "GROUP",
        conversationId: roomId,
        locale,
        ...(text.trim() && { draft: text }),
      });
    },
    {
      errors: { ...chatErrors, fallback: "assistantDrawer.suggestion.failed" },
      // The draft is read again, as it may have changed during the request. With the draft "Can
      // you" and the text "Can you check?", only " check?" is suggested. If the text does not
      // begin with the draft, it is suggested whole; null means that there was nothing to suggest.
      onSuccess(text) {
        const { text: draft } = readChatDraft(draftKey);
        if (text === null) productToast.info(t("assistantDrawer.suggestion.none"));
        // What was written meanwhile stays.
        else composer.current?.suggest(text.startsWith(draft) ? text.slice(draft.length) : text);
      },
    },
  );
  // Undefined and empty differ for `selection`: undefined shows the composer, an empty one still
  // shows the bar with its actions disabled. Here both become an empty array.
  const selected = [...(selection?.values() ?? [])];

  return (
    <FileDropZone
      className="flex min-h-0 grow flex-col"
      onFiles={(dropped) => void dropped.then((files) => composer.current?.addFiles(files))}
      onKeyDown={(event) => {
        // Escape is taken only while messages are being selected. Stopping it there keeps handlers
        // further out from reacting to the same key press; otherwise it passes through untouched.
        if (event.key === "Escape" && selection) {
          event.stopPropagation();
          room.clearSelection();
        }
      }}
    >
      <ConversationView
        ref={conversation}
        label={title}
        timeline={timeline}
        outbox={outbox}
        conversationId={roomId}
        viewer={sender}
        commands={commands}
        selection={selection}
        onToggle={room.toggle}
        onSeen={marks}
        onLeave={focusComposer}
        renderBelow={renderBelow}
        unreadAction={unreadCount >= MIN_SUMMED_UP && <UnreadSummary timeline={timeline} />}
        empty={
          <EmptyState
            icon={MessagesSquare}
            title={t("groupChat.empty.room")}
            description={activeRoom?.kind !== "DIRECT" && t("groupChat.empty.roomHint")}
          />
        }
      />
      <div className="mx-auto w-full max-w-212 shrink-0 px-6 pt-1 pb-4">
        {selection ? (
          <div className="flex h-14 items-center gap-2 rounded-xl border border-line bg-raised px-4">
            <span className="grow">{t("common.selectedCount", { count: selection.size })}</span>
            <Button
              icon={Forward}
              disabled={selection.size === 0}
              onClick={() => room.setForwarded(selected)}
            >
              {t("groupChat.message.forward")}
            </Button>
            <Button
              icon={Trash2}
              tone="danger"
              busy={room.isRemoving}
              disabled={selection.size === 0}
              onClick={() => room.removeSelected(selected)}
            >
              {t("common.delete")}
            </Button>
            <Button tone="ghost" onClick={room.clearSelection}>
              {t("common.cancel")}
            </Button>
          </div>
        ) : workspace.role === "VIEWER" || isGone ? (
          <UnsentWords roomId={roomId} isHidden={!view} />
        ) : (
          <ChatComposer
            ref={composer}
            draftKey={answer?.draftKey ?? draftKey}
            placeholder={answer?.placeholder ?? t("groupChat.composer.placeholder", { name: title })}
            context={answer?.context}
            sendBehavior={sendBehavior}
            maxLength={MAX_ROOM_MESSAGE_LENGTH}
            roster={answer || activeRoom?.kind === "DIRECT" ? undefined : roster}
            autoFocus={autoFocus}
            quote={(id) => {
              // A quoted message may lie outside what the timeline has seen. A general label then
              // stands in for its text.
              const quoted = timeline.findSeen(id);
              return quoted ? quotedText(quoted, t) : t("groupChat.message.earlier");
            }}
            menuItems={
              answer ? undefined : (
                <>
                  <DropdownMenuItem icon={ListTodo} onSelect={() => setSharingTask(true)}>
                    {t("groupChat.task.share")}
                  </DropdownMenuItem>
                  {activeRoom?.currentRole && (
                    <>
                      <DropdownMenuItem icon={ListChecks} disabled={isSearching} onSelect={() => findTasks()}>
                        {t("groupChat.tasks.find")}
                      </DropdownMenuItem>
                      <DropdownMenuItem
                        icon={Sparkles}
                        disabled={suggestion.isPending}
                        onSelect={() => suggestion.mutate()}
                      >
                        {t("assistantDrawer.suggestion.action")}
                      </DropdownMenuItem>
                    </>
                  )}
                </>
              )
            }
            actions={
              <>
                {(isSearching || suggestion.isPending) && <Spinner className="mx-1 text-muted" />}
                {stopButton}
              </>
            }
            onSend={(message) => (answer && !isForAnother(message) ? answer.send(message) : send(message))}
            onEnterMessages={() => conversation.current?.enter()}
          />
        )}
      </div>
      {forwarded && (
        <ForwardDialog
          channel="GROUP"
          conversationId={roomId}
          messages={forwarded}
          onDone={() => {
            // Once forwarded, the selection has served its purpose and goes too. Closing the
            // dialog without forwarding keeps it, so the user can change it and try again.
            room.setForwarded(undefined);
            room.clearSelection();
          }}
          onClose={() => room.setForwarded(undefined)}
        />
      )}
      {isSharingTask && (
        <TaskDialog onPick={(taskId) => void shareTask(taskId)} onClose={() => setSharingTask(false)} />
      )}
    </FileDropZone>
  );
}
