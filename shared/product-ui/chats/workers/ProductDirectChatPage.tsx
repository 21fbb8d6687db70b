/*
 * Shows the list of conversations with workers beside the open one, and lets people start, rename,
 * mute and delete them. The page gets the list from its caller, while the open conversation loads
 * its own data through a timeline that the header and the messages share. Writes go through `api`
 * of the workers screen and then invalidate the list, so that rows and header agree again. Which
 * conversation is open is decided outside: the code here only calls `openConversation` and follows
 * the `conversationId` it is given.
 */
import {
  MAX_CONVERSATION_TITLE_LENGTH,
  type Conversation,
  type DirectChatPageData,
} from "@corvane/client-sdk/conversations/records.ts";
import ArrowLeft from "lucide-react/icons/arrow-left";
import Bell from "lucide-react/icons/bell";
import BellOff from "lucide-react/icons/bell-off";
import Bot from "lucide-react/icons/bot";
import Pencil from "lucide-react/icons/pencil";
import SquarePen from "lucide-react/icons/square-pen";
import Trash2 from "lucide-react/icons/trash-2";
import { useState, useSyncExternalStore } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { ChoiceState, EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { VirtualList } from "../../components/lists/VirtualList.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem, DropdownMenuSeparator } from "../../components/overlays/DropdownMenu.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import type { AsyncState } from "../../data/useQuery.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ChatRow } from "../ChatRow.tsx";
import { chatErrors } from "../errors.ts";
import { MessagesFrame, type MessagesTab } from "../MessagesFrame.tsx";
import { previewText } from "../messages/content.ts";
import { DirectoryAvatar } from "../rooms/avatars.tsx";
import { CHATS, draftKeyOf, useRoomsScreen } from "../rooms/screen.ts";
import { useCalmOrder } from "../useCalmOrder.ts";
import { useWorkersScreen } from "./screen.ts";
import { useWorkerTimeline, WorkerConversation } from "./WorkerConversation.tsx";

/**
 * Key of the conversation list. Each write here passes it on, since the rows show the title, the
 * muted state and the existence of a conversation.
 */
const LIST = [[CHATS, "workers"]] as const;

type Workers = DirectChatPageData["agents"];

/**
 * Gives a worker the shape that `DirectoryAvatar` takes, so that dialog, header and list row draw
 * it alike.
 */
const workerEntry = ({ id, name, workerKind, avatarObjectId }: Workers[number]) => ({
  id,
  type: workerKind,
  label: name,
  avatarObjectId,
});

/**
 * Asks for a worker and an optional subject. Submitting stays disabled until a worker is chosen,
 * because a conversation is bound to one.
 */
function CreateDialog({ workers, onClose }: { readonly workers: Workers; readonly onClose: () => void }) {
  const t = useTranslate();
  const { api, openConversation } = useWorkersScreen();
  const [workerId, setWorkerId] = useState<string>();
  const [title, setTitle] = useState("");
  // Serves as placeholder and as fallback title, so the field shows what will be used. With the
  // worker "Ada" and a subject of two spaces, `title.trim()` is empty and the conversation is
  // called "Ada".
  const name = workers.find(({ id }) => id === workerId)?.name ?? "";
  const form = useWriteForm(() => api.create(workerId ?? "", title.trim() || name), {
    errors: { ...chatErrors, fallback: "chat.notice.createFailed" },
    successMessage: t("chat.notice.created"),
    invalidates: LIST,
    onClose,
    // `api.create` answers with the id of the new conversation, which is opened as soon as the
    // dialog is closed.
    onSuccess(id) {
      onClose();
      openConversation(id);
    },
  });
  return (
    <FormDialog
      {...form}
      title={t("chat.create.title")}
      submitLabel={t("common.create")}
      submitDisabled={workerId === undefined}
    >
      <Field label={t("chat.create.worker")}>
        <Combobox
          value={workerId}
          onValueChange={setWorkerId}
          emptyText={t("agents.empty")}
          choices={workers.map((worker) => ({
            value: worker.id,
            label: worker.name,
            ...(worker.roleTitle && { description: worker.roleTitle }),
            icon: <DirectoryAvatar entry={workerEntry(worker)} />,
            group: t(`actorPicker.type.${worker.workerKind}`),
          }))}
        />
      </Field>
      <Field label={t("chat.create.subject")}>
        <Input
          value={title}
          placeholder={name}
          maxLength={MAX_CONVERSATION_TITLE_LENGTH}
          onValueChange={setTitle}
        />
      </Field>
    </FormDialog>
  );
}

function RenameDialog({
  session,
  onClose,
}: {
  readonly session: Conversation;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const { api } = useWorkersScreen();
  // Only the first render reads the title from the session. A later refresh of the session leaves
  // what was typed alone.
  const [title, setTitle] = useState(session.title);
  // Compares and saves by field: `fieldsOf` reads from a stored conversation the same fields that
  // are edited here, so both must list the same keys. A further editable field needs an entry in
  // the edited values, in `fieldsOf` and in `labels`.
  const write = useSharedEdit(
    session,
    { title },
    {
      fieldsOf: (conversation: Conversation) => ({ title: conversation.title }),
      reloads: LIST,
      labels: { title: t("chat.create.subject") },
    },
  );
  // Id and version come from the record that `write` hands over, not from `session`, so the
  // version sent belongs to the record the edit is based on. The title is trimmed only here, and a
  // blank one cannot be submitted.
  const form = useWriteForm(
    () => write((next, { id, version }) => api.rename(id, version, next.title.trim())),
    {
      errors: { ...chatErrors, fallback: "chat.notice.renameFailed" },
      successMessage: t("chat.notice.renamed"),
      invalidates: LIST,
      onClose,
    },
  );
  return (
    <FormDialog {...form} title={t("common.rename")} size="small" submitDisabled={title.trim() === ""}>
      <Field label={t("chat.create.subject")}>
        <Input autoFocus value={title} maxLength={MAX_CONVERSATION_TITLE_LENGTH} onValueChange={setTitle} />
      </Field>
    </FormDialog>
  );
}

interface OpenConversationProps {
  readonly conversationId: string;
  readonly beforeSequence: number | undefined;
}

/**
 * The header and messages of one conversation. The page gives it the conversation id as `key`, so
 * another conversation starts with fresh state and an open rename dialog does not carry over.
 */
function OpenConversation({ conversationId, beforeSequence }: OpenConversationProps) {
  const t = useTranslate();
  const { api, openConversation } = useWorkersScreen();
  // Created here and handed down to `WorkerConversation`, so that there is one timeline, and one
  // set of requests, for both the header and the messages.
  const timeline = useWorkerTimeline(conversationId, beforeSequence);
  // Takes just `view` from the snapshot. React compares it by identity, so the header renders
  // again when the page data is replaced and not for other changes in the timeline.
  const data = useSyncExternalStore(timeline.subscribe, () => timeline.getSnapshot().view);
  const [isRenaming, setRenaming] = useState(false);
  const confirmDeletion = useConfirmDeletion();
  // Undefined until the first page has arrived. Until then the header has its back button but no
  // title and no menu.
  const session = data?.activeSession;
  // May be undefined even with a session, when the worker is not among `agents`. The avatar and
  // the second name are then left out.
  const worker = data?.agents.find(({ id }) => id === session?.target.workerId);
  // Takes the state to reach, not a toggle: a muted conversation sends `false`.
  const mute = useMutation((muted: boolean) => api.updatePreference(conversationId, { muted }), {
    errors: { ...chatErrors, fallback: "assistantDrawer.recent.preferenceUpdateFailed" },
    successMessage: t("assistantDrawer.recent.preferenceUpdated"),
    invalidates: LIST,
    // The menu reads `preference.muted` from the timeline and not from the list, so invalidating
    // the list alone would leave the old menu entry in place.
    onSuccess: () => void timeline.refresh(),
  });
  // Gets the whole conversation because the server call needs its version next to the id.
  const remove = useMutation(({ id, version }: Conversation) => api.delete(id, version), {
    errors: { ...chatErrors, fallback: "chat.notice.deleteFailed" },
    successMessage: t("chat.notice.deleted"),
    invalidates: LIST,
    // The conversation is gone, so the pane goes back to the state in which nothing is chosen.
    onSuccess: () => openConversation(undefined),
  });
  return (
    <>
      <header className="flex h-13 shrink-0 items-center gap-2 border-b border-line pr-4 pl-6">
        <IconButton
          icon={ArrowLeft}
          label={t("common.back")}
          className="-ml-3 @min-[640px]/chats:hidden"
          onClick={() => openConversation(undefined)}
        />
        {worker && <DirectoryAvatar entry={workerEntry(worker)} />}
        <h2 className="min-w-0 truncate font-semibold">
          <bdi>{session?.title}</bdi>
        </h2>
        {worker && worker.name !== session?.title && <bdi className="truncate text-muted">{worker.name}</bdi>}
        <div className="grow" />
        {session && (
          <ActionMenu size="default">
            <DropdownMenuItem icon={Pencil} onSelect={() => setRenaming(true)}>
              {t("common.rename")}
            </DropdownMenuItem>
            <DropdownMenuItem
              icon={session.preference.muted ? Bell : BellOff}
              onSelect={() => mute.mutate(!session.preference.muted)}
            >
              {t(`groupChat.preference.${session.preference.muted ? "unmute" : "mute"}`)}
            </DropdownMenuItem>
            <DropdownMenuSeparator />
            <DropdownMenuItem
              icon={Trash2}
              dangerous
              onSelect={() =>
                void confirmDeletion(t("chat.notice.confirmDelete", { name: session.title })).then(
                  (isConfirmed) => isConfirmed && remove.mutate(session),
                )
              }
            >
              {t("common.delete")}
            </DropdownMenuItem>
          </ActionMenu>
        )}
      </header>
      <WorkerConversation conversationId={conversationId} timeline={timeline} />
      {isRenaming && session && <RenameDialog session={session} onClose={() => setRenaming(false)} />}
    </>
  );
}

interface ProductDirectChatPageProps {
  /**
   * Passed whole to `AsyncView`, which needs the loading and error state and not just the data.
   */
  readonly conversations: AsyncState<DirectChatPageData>;
  readonly conversationId: string | undefined;
  /**
   * Where the open conversation begins to load its messages. Undefined means no particular place.
   */
  readonly beforeSequence: number | undefined;
  /** Unread messages by tab. */
  readonly counts: Partial<Record<MessagesTab, number>>;
  readonly onTabChange: (tab: MessagesTab) => void;
}

/** Conversations with one worker each. */
export function ProductDirectChatPage(props: ProductDirectChatPageProps) {
  const { conversations, conversationId, beforeSequence, counts, onTabChange } = props;
  const t = useTranslate();
  // The role and the draft keys come from the rooms screen, the rest from the workers screen, so
  // the page has to stand inside both.
  const rooms = useRoomsScreen();
  const { openConversation, outbox } = useWorkersScreen();
  const [isCreating, setCreating] = useState(false);
  // Before the data arrives both are empty, so the hooks and the dialog below need no case of
  // their own for loading.
  const { sessions = [], agents = [] } = conversations.data ?? {};
  // Two parts that belong together: `calm.hold` goes onto the box around the list, and the list
  // draws `calm.items` instead of `sessions`. Drawing `sessions` directly would bypass the held
  // order.
  const calm = useCalmOrder(sessions);
  // Viewers get neither the button in the frame nor the one in the empty list, the two places that
  // open the dialog.
  const canWrite = rooms.workspace.role !== "VIEWER";
  const start = () => setCreating(true);
  return (
    <MessagesFrame
      tab="WORKERS"
      onTabChange={onTabChange}
      counts={counts}
      isOpen={conversationId !== undefined}
      action={canWrite && <IconButton icon={SquarePen} label={t("chat.create.title")} onClick={start} />}
      list={
        <div className="flex min-h-0 grow flex-col px-2 py-2" {...calm.hold}>
          <AsyncView
            query={conversations}
            errors={{ ...chatErrors, fallback: "chat.notice.loadFailed" }}
            isEmpty={() => sessions.length === 0}
            empty={
              <EmptyState
                icon={Bot}
                title={t("chat.empty.list")}
                description={t("chat.empty.startHint")}
                action={canWrite && <Button onClick={start}>{t("chat.create.title")}</Button>}
              />
            }
          >
            {() => (
              <VirtualList
                aria-label={t("groupChat.tab.WORKERS")}
                items={calm.items}
                itemKey={({ id }) => id}
                estimatedHeight={52}
              >
                {({ id, title, target, updatedAt, latestMessage, unreadCount, preference }) => {
                  // The row has only the id of its worker, so name and avatar are looked up among
                  // the agents of the page.
                  const worker = agents.find((each) => each.id === target.workerId);
                  // A worker that is no longer listed still needs an avatar. The conversation
                  // title stands in for its name: a chat "Budget" gets an entry labelled "Budget",
                  // which is also its last line while it has no message to preview.
                  const entry = worker
                    ? workerEntry(worker)
                    : ({
                        id: target.workerId,
                        type: "AGENT",
                        label: title,
                        avatarObjectId: undefined,
                      } as const);
                  // Without a latest message the row shows when the conversation was updated. The
                  // last line falls back with `||`, so a preview that comes out empty gives way to
                  // the worker's name as well.
                  return (
                    <ChatRow
                      chatId={id}
                      avatar={<DirectoryAvatar entry={entry} className="size-8" />}
                      title={title}
                      time={latestMessage?.createdAt ?? updatedAt}
                      lastLine={
                        (latestMessage && previewText(latestMessage.content, "literal", t)) || entry.label
                      }
                      draftKey={draftKeyOf(rooms, id)}
                      outbox={outbox}
                      unreadCount={unreadCount}
                      muted={preference.muted}
                      active={id === conversationId}
                      onOpen={openConversation}
                    />
                  );
                }}
              </VirtualList>
            )}
          </AsyncView>
        </div>
      }
    >
      {conversationId === undefined ? (
        <ChoiceState icon={Bot} title={t("chat.empty.start")} description={t("chat.empty.startHint")} />
      ) : (
        <OpenConversation
          key={conversationId}
          conversationId={conversationId}
          beforeSequence={beforeSequence}
        />
      )}
      {isCreating && <CreateDialog workers={agents} onClose={() => setCreating(false)} />}
    </MessagesFrame>
  );
}
