/*
 * Runs a conversation with one worker: it loads and refreshes the messages, shows an answer while
 * it is being written, and takes new messages. `useWorkerTimeline` builds the store that the
 * caller passes to `WorkerConversation`, which reads it and asks it to refresh after a change.
 * Sent messages go into the shared outbox, and its report of a sent message triggers the refresh
 * that brings in the stored one. A pending answer is part of the loaded page, so its row appears
 * and goes with the page data.
 */
import {
  MAX_CONVERSATION_MESSAGE_LENGTH,
  type ConversationContext,
  type DirectChatPageData,
  type PendingAnswer,
} from "@corvane/client-sdk/conversations/records.ts";
import { visibleExecutionReply } from "@corvane/client-sdk/workItems/executionReply.ts";
import { messageTextKind } from "@corvane/client-sdk/text/textKind.ts";
import FolderKanban from "lucide-react/icons/folder-kanban";
import ListTodo from "lucide-react/icons/list-todo";
import MessagesSquare from "lucide-react/icons/messages-square";
import Square from "lucide-react/icons/square";
import {
  useCallback,
  useDeferredValue,
  useEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { RemovableChip } from "../../components/feedback/RemovableChip.tsx";
import { Spinner } from "../../components/feedback/Spinner.tsx";
import { ChoiceList } from "../../components/forms/Combobox.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../components/overlays/Popover.tsx";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useStableCallback } from "../../data/useStableCallback.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useNow } from "../../components/text/useNow.ts";
import { AgentMarkdown } from "../../transcript/AgentMarkdown.tsx";
import { ChatComposer, type ChatComposerHandle } from "../composer/ChatComposer.tsx";
import { ConversationView, type ConversationHandle } from "../ConversationView.tsx";
import { withoutDeleted } from "../drawer/listPreferences.ts";
import { chatErrors } from "../errors.ts";
import type { MessageCommands } from "../messages/MessageActions.tsx";
import { MessageRow } from "../messages/MessageRow.tsx";
import { previewText } from "../messages/content.ts";
import { useCopyMessage } from "../messages/useCopyMessage.ts";
import { useMessageTask } from "../messages/useMessageTask.ts";
import { ForwardDialog } from "../rooms/ForwardDialog.tsx";
import { draftKeyOf, useRoomsScreen } from "../rooms/screen.ts";
import { UnsentWords } from "../rooms/UnsentWords.tsx";
import { ChatTimeline } from "../timeline/chatTimeline.ts";
import { useChatScope, type ChatMessage } from "../types.ts";
import { useWorkersScreen, workerOf, workerPage } from "./screen.ts";
import { useWrittenAnswer } from "./writtenAnswer.ts";

/**
 * The view that this timeline carries is the whole loaded page, which is why header, composer and
 * pending row can read session, agents and contexts from it.
 */
type WorkerTimeline = ChatTimeline<DirectChatPageData>;

/** The messages of a conversation with a worker, kept current while it is on screen. */
export function useWorkerTimeline(conversationId: string, beforeSequence?: number): WorkerTimeline {
  const t = useTranslate();
  const { viewer, draftPrefix } = useRoomsScreen();
  const { api, outbox, followConversations } = useWorkersScreen();
  // The timeline below is rebuilt whenever `load` changes, so `load` must keep its identity
  // between renders. A plain arrow function would throw away the loaded messages on each render.
  // Each page is first turned into chat messages and then stripped of the ones this viewer has
  // deleted.
  const load = useStableCallback(async (before?: number) =>
    withoutDeleted(workerPage(await api.load(conversationId, before), viewer, t), draftPrefix, {
      channel: "DIRECT",
      id: conversationId,
    }),
  );
  // oxlint-disable-next-line react/exhaustive-deps -- another conversation gets a timeline of its own
  const timeline = useMemo(() => new ChatTimeline(load), [conversationId, load]);
  // `void` discards the promise, since an effect may return nothing but a cleanup function. A
  // changed `beforeSequence` enters the same timeline again at the new place.
  useEffect(() => void timeline.enter(beforeSequence), [timeline, beforeSequence]);
  // The effect returns what `followConversations` returns, so the subscription ends with the
  // timeline it belongs to. The callback is not told what changed and refreshes on each call.
  useEffect(() => followConversations(() => void timeline.refresh()), [followConversations, timeline]);
  // The outbox serves all conversations, so messages sent elsewhere are passed over. For this
  // conversation the promise of the refresh is returned, which lets the outbox wait until the
  // stored message is here.
  useEffect(
    () =>
      outbox.receive(async (sent) =>
        sent.conversationId === conversationId ? timeline.refresh() : undefined,
      ),
    [outbox, conversationId, timeline],
  );
  return timeline;
}

/**
 * In milliseconds. It is both the tick of the running time and the least duration shown.
 */
const SECOND = 1000;

interface PendingRowProps {
  readonly data: DirectChatPageData;
  readonly pending: PendingAnswer;
  readonly commands: MessageCommands;
  /**
   * Loads the page again. It is handed to `useWrittenAnswer`, which follows the answer.
   */
  readonly refresh: () => void;
}

/**
 * One function for all renders, for callbacks that the row requires but that have no meaning for
 * an unfinished answer.
 */
const nothing = () => {};

/** An answer while it is written. */
function PendingRow({ data, pending, commands, refresh }: PendingRowProps) {
  const t = useTranslate();
  const format = useFormat();
  const { openRun } = useChatScope();
  const { startedAt, streamId, attemptId, asks } = pending;
  // Renders the row again each second so that the running time moves on even when no text arrives.
  const now = useNow(SECOND, true);
  const { text, step } = useWrittenAnswer(pending, refresh);
  // Text can arrive in quick succession. Deferring it lets React put typing and clicks before the
  // costly Markdown rendering.
  const written = useDeferredValue(visibleExecutionReply(text));
  const worker = workerOf(data);
  // The message is a shell that lends the row its sender and time: its content stays empty and the
  // growing text is drawn by `renderBelow`. The status line prefers a question from the agent,
  // then the current step while nothing is written, then the general phrase. The time has a floor
  // because the local clock may lag behind the one that set `startedAt`: 400 ms or minus 3000 ms
  // both show as one second.
  return (
    <>
      {written.trim() !== "" && worker && (
        <MessageRow
          message={{
            id: streamId,
            sequence: 0,
            createdAt: startedAt,
            content: "",
            mentions: [],
            attachments: [],
            senderId: worker.id,
            senderName: worker.name,
            senderType: "AGENT",
            senderAvatarType: worker.workerKind,
            senderAvatarObjectId: worker.avatarObjectId,
          }}
          continues={false}
          active={false}
          selected={undefined}
          quoted={undefined}
          commands={commands}
          onToggle={nothing}
          onOpenQuoted={nothing}
          renderBelow={() => (
            <div dir="auto" className="max-w-200 leading-6 wrap-anywhere">
              <AgentMarkdown text={written} readOnly streaming />
            </div>
          )}
        />
      )}
      <p className="flex items-center gap-2 px-6 py-2 pl-16.5 text-sm text-muted">
        {!asks && <Spinner />}
        <span role="status" className="truncate">
          {asks
            ? t("groupChat.execution.asking")
            : (written === "" && step?.content) || t("chat.answer.pending", { name: worker?.name ?? "" })}
        </span>
        <span className="shrink-0 tabular-nums">
          {format.duration(Math.max(SECOND, now - Date.parse(startedAt)))}
        </span>
        {attemptId && (
          <Button tone={asks ? "secondary" : "ghost"} size="compact" onClick={() => openRun(attemptId)}>
            {t(`groupChat.execution.${asks ? "answerAgent" : "details"}`)}
          </Button>
        )}
      </p>
    </>
  );
}

/**
 * Keyed by the kind of a context and used by the picker as well as the chip in the composer. A new
 * kind needs an icon here.
 */
const CONTEXT_ICONS = { WORK_ITEM: ListTodo, PROJECT: FolderKanban };

interface ContextButtonProps {
  readonly contexts: DirectChatPageData["contexts"];
  readonly onPick: (context: ConversationContext) => void;
}

/**
 * Lets one choose a work item or project to go with the next message. The list marks nothing as
 * selected, since the choice is shown as a chip in the composer and picking again replaces it.
 */
function ContextButton({ contexts, onPick }: ContextButtonProps) {
  const t = useTranslate();
  const [isOpen, setOpen] = useState(false);
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger>
        <IconButton icon={ListTodo} label={t("chat.context.add")} />
      </PopoverTrigger>
      <PopoverContent side="top" aria-label={t("chat.context.add")} className="flex w-80 flex-col p-0">
        <ChoiceList
          selected={[]}
          choices={contexts.map(({ id, kind, title }) => ({
            value: id,
            label: title,
            icon: decorativeIcon(CONTEXT_ICONS[kind], "text-muted"),
            group: t(`chat.context.group.${kind}`),
          }))}
          onPick={(picked) => {
            // The list hands back just an id, while the chip needs title and kind too. If the
            // contexts were reloaded meanwhile and the id is gone, nothing is picked and the
            // popover still closes.
            const context = contexts.find(({ id }) => id === picked);
            if (context) onPick(context);
            setOpen(false);
          }}
        />
      </PopoverContent>
    </Popover>
  );
}

interface WorkerConversationProps {
  /** Give each conversation its own `key`. */
  readonly conversationId: string;
  /**
   * Has to be the one made for `conversationId`: messages are read from it, while sending,
   * deleting and marking as read go by the id.
   */
  readonly timeline: WorkerTimeline;
  readonly autoFocus?: boolean;
}

/** The messages with a worker and where one writes, without the frame around them. */
export function WorkerConversation({ conversationId, timeline, autoFocus }: WorkerConversationProps) {
  const t = useTranslate();
  const rooms = useRoomsScreen();
  const { viewer, sendBehavior } = rooms;
  const { api, outbox } = useWorkersScreen();
  const data = useSyncExternalStore(timeline.subscribe, () => timeline.getSnapshot().view);
  // With the messages, so that a written answer makes room for the stored one.
  const shown = useDeferredValue(data);
  // Keeps its identity as long as the timeline does, so the hook that receives it in `PendingRow`
  // is not handed a new function on each render.
  const refresh = useCallback(() => void timeline.refresh(), [timeline]);
  // The two handles pass the focus back and forth: leaving the messages focuses the composer, and
  // the composer can enter the messages.
  const composer = useRef<ChatComposerHandle>(null);
  const conversation = useRef<ConversationHandle>(null);
  // One context at most, and for one message only: sending clears it.
  const [context, setContext] = useState<ConversationContext>();
  // The messages to forward. The dialog is open exactly while this is set.
  const [forwarded, setForwarded] = useState<readonly ChatMessage[]>();
  // Read from the current data and not from the deferred `shown`, so the stop button goes at once
  // when the answer ends, even if its row lingers for a moment.
  const pending = data?.pending;
  // The agent may be archived by now.
  const name = (data && (workerOf(data)?.name ?? data.activeSession?.title)) ?? "";

  const copy = useCopyMessage();
  const remove = useMutation(
    (messages: readonly ChatMessage[]) =>
      rooms.api.deleteMessages({
        channel: "DIRECT",
        conversationId,
        messageIds: messages.map(({ id }) => id),
      }),
    {
      errors: { ...chatErrors, fallback: "groupChat.message.deleteFailed" },
      // The server names the sequences it deleted, and the timeline takes out just those without
      // loading the page again.
      onSuccess: ({ sequences }) => timeline.remove(sequences),
    },
  );
  // An answer is stopped by its stream id. The refresh afterwards fetches what became of it.
  const stop = useMutation((streamId: string) => api.cancel(streamId), {
    errors: { ...chatErrors, fallback: "chat.notice.stopFailed" },
    successMessage: t("chat.notice.stopped"),
    onSuccess: () => void timeline.refresh(),
  });
  const confirmDeletion = useConfirmDeletion();
  // Declining the confirmation leaves everything as it is, since the mutation starts only after a
  // yes.
  const startRemoval = useStableCallback(async (messages: readonly ChatMessage[]) => {
    // Nobody else has them.
    if (await confirmDeletion(t("groupChat.message.deleteTitle", { count: messages.length })))
      remove.mutate(messages);
  });
  const openTask = useMessageTask();
  // Goes to the message rows, so it keeps its identity while its parts do. Otherwise each new pick
  // of a context would hand all rows new commands.
  const commands = useMemo<MessageCommands>(
    () => ({
      copy,
      forward: setForwarded,
      remove: (messages) => void startRemoval(messages),
      // The message becomes the description in full, and its preview, cut to 200 characters, the
      // title. A message with a preview of 450 characters gives a title of 200 and loses nothing
      // in the description.
      createTask(message) {
        const { content: description } = message;
        const descriptionKind = messageTextKind(message);
        const title = previewText(description, descriptionKind, t).slice(0, 200);
        void openTask(message, { title, description, descriptionKind });
      },
    }),
    [copy, openTask, startRemoval, t],
  );
  const sender = useMemo(
    () => ({ senderId: viewer.id, senderName: viewer.name, senderAvatarObjectId: viewer.avatarObjectId }),
    [viewer],
  );
  // Called for messages that come into view, so it asks the server only while the session has
  // unread ones. A count of 0 and a session that is not loaded both skip the call.
  const markRead = useStableCallback((sequence: number) => {
    // The next answer that is seen marks this one, too.
    if (data?.activeSession?.unreadCount) api.markRead(conversationId, sequence).catch(() => undefined);
  });

  // The pending row is keyed by stream, so the next answer starts without the text of the last
  // one. Viewers get their unsent words in place of the composer. `composer.current` is then null,
  // and leaving the messages moves no focus.
  return (
    <>
      <ConversationView
        ref={conversation}
        label={data?.activeSession?.title ?? name}
        timeline={timeline}
        outbox={outbox}
        conversationId={conversationId}
        viewer={sender}
        commands={commands}
        onSeen={markRead}
        onLeave={() => composer.current?.focus()}
        empty={<EmptyState icon={MessagesSquare} title={t("chat.empty.conversation", { name })} />}
      >
        {shown?.pending && (
          <PendingRow
            key={shown.pending.streamId}
            data={shown}
            pending={shown.pending}
            commands={commands}
            refresh={refresh}
          />
        )}
      </ConversationView>
      <div className="mx-auto w-full max-w-212 shrink-0 px-6 pt-1 pb-4">
        {rooms.workspace.role === "VIEWER" ? (
          <UnsentWords roomId={conversationId} isHidden={false} />
        ) : (
          <ChatComposer
            ref={composer}
            draftKey={draftKeyOf(rooms, conversationId)}
            placeholder={t("groupChat.composer.placeholder", { name })}
            sendBehavior={sendBehavior}
            maxLength={MAX_CONVERSATION_MESSAGE_LENGTH}
            takesFiles={false}
            autoFocus={autoFocus}
            context={
              context && (
                <div className="px-3 pt-3">
                  <RemovableChip removeLabel={t("common.remove")} onRemove={() => setContext(undefined)}>
                    {decorativeIcon(CONTEXT_ICONS[context.kind], "text-muted")}
                    <span className="truncate">{context.title}</span>
                  </RemovableChip>
                </div>
              )
            }
            actions={
              <>
                {data && data.contexts.length > 0 && (
                  <ContextButton contexts={data.contexts} onPick={setContext} />
                )}
                {pending && (
                  <IconButton
                    tone="secondary"
                    icon={Square}
                    label={t("chat.answer.stop")}
                    busy={stop.isPending}
                    className="ml-1 rounded-full [&>svg]:size-3 [&>svg]:fill-current"
                    onClick={() => stop.mutate(pending.streamId)}
                  />
                )}
              </>
            }
            onSend={({ content, userText }) => {
              // Nothing is awaited: the outbox takes over the message under the same draft key
              // that the composer uses. Of the context only kind and id are sent along, as the
              // title was just for the chip.
              outbox.add({
                conversationId,
                content,
                userText,
                draftKey: draftKeyOf(rooms, conversationId),
                ...(context && { context: { kind: context.kind, id: context.id } }),
              });
              setContext(undefined);
            }}
            onEnterMessages={() => conversation.current?.enter()}
          />
        )}
      </div>
      {forwarded && (
        <ForwardDialog
          channel="DIRECT"
          conversationId={conversationId}
          messages={forwarded}
          onDone={() => setForwarded(undefined)}
          onClose={() => setForwarded(undefined)}
        />
      )}
    </>
  );
}
