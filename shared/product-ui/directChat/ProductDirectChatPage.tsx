/*
 * Renders the direct chat page: a conversation list beside the open conversation, or an empty
 * state when there is nothing to show. The page itself holds only the dialog state; conversations,
 * messages and the open session arrive in `data`, and changes leave through `actions` and
 * `onOpen`. Typed text lives in a draft store keyed by person and conversation, not in component
 * state. Sending reads that draft, shows the message as pending, and clears the draft only once
 * the action reports success.
 */
import type {
  Conversation,
  ConversationContextKind,
  ConversationPreference,
  DirectChatPageData,
} from "@corvane/client-sdk/conversations/records.ts";
import { MAX_CONVERSATION_TITLE_LENGTH } from "@corvane/client-sdk/conversations/records.ts";
import ArrowUp from "lucide-react/icons/arrow-up";
import { useEffect, useState } from "react";
import * as z from "zod/mini";
import { Button } from "../components/buttons/Button.tsx";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { Combobox } from "../components/forms/Combobox.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input } from "../components/forms/Input.tsx";
import { Page } from "../components/layout/Page.tsx";
import { SplitView } from "../components/layout/SplitView.tsx";
import { ActionMenu } from "../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../components/overlays/DropdownMenu.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import { useConfirmDeletion } from "../components/overlays/useConfirm.tsx";
import { MessageEditor, type SendBehavior } from "../composer/MessageEditor.tsx";
import { useDraft, writeDraft } from "../data/drafts.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { ConversationList, WorkerAvatar } from "./ConversationList.tsx";
import { Messages } from "./Messages.tsx";

/** Each resolves to whether it succeeded, and tells the user otherwise. */
export interface DirectChatActions {
  create(workerId: string, title: string): Promise<boolean>;
  rename(conversation: Conversation, title: string): Promise<boolean>;
  delete(conversation: Conversation): Promise<boolean>;
  /**
   * `context` is the entry found in `data.contexts`; undefined means that the message goes out
   * without one.
   */
  send(
    conversationId: string,
    message: string,
    context?: { readonly kind: ConversationContextKind; readonly id: string },
  ): Promise<boolean>;
  cancel(streamId: string): Promise<boolean>;
  /**
   * Called from an effect, so the same sequence can arrive more than once while the unread count
   * has yet to drop.
   */
  markRead(conversationId: string, sequence: number): Promise<boolean>;
  /**
   * The patch carries just the changed preference: the mute item sends `muted` alone, with the
   * opposite of its current value.
   */
  updatePreference(conversationId: string, patch: ConversationPreference): Promise<boolean>;
}

export interface ProductDirectChatPageProps {
  readonly data: DirectChatPageData;
  readonly actions: DirectChatActions;
  readonly workspaceId: string;
  /** Drafts are this person's. */
  readonly actorId: string;
  readonly ownName: string;
  readonly sendBehavior: SendBehavior;
  /**
   * `beforeSequence` comes with the id of the conversation that is already open when its earlier
   * messages are requested.
   */
  readonly onOpen: (conversationId: string, beforeSequence?: number) => void;
}

/**
 * `contextId` is optional because a draft without a chosen context is written with undefined in
 * its place.
 */
const draftSchema = z.object({ text: z.string(), contextId: z.optional(z.string()) });

interface TitleDialogProps {
  readonly data: DirectChatPageData;
  /** Absent for a new conversation. */
  readonly renamed?: Conversation | undefined;
  readonly actions: DirectChatActions;
  readonly onClose: () => void;
}

/**
 * Serves both creating and renaming, told apart by `renamed`. The title is taken from it only on
 * mount, so the dialog has to be unmounted between uses; the page does that by clearing its dialog
 * state on close.
 */
function ConversationDialog({ data, renamed, actions, onClose }: TitleDialogProps) {
  const t = useTranslate();
  const [workerId, setWorkerId] = useState<string>();
  const [title, setTitle] = useState(renamed?.title ?? "");
  const [busy, setBusy] = useState(false);
  const worker = data.agents.find(({ id }) => id === workerId);
  // A blank title falls back to the chosen worker's name: "  " with worker "Helper" gives
  // "Helper", while " Plans " gives "Plans". A rename has no chosen worker, so there a blank title
  // gives "" and disables submitting.
  const text = title.trim() || (worker?.name ?? "");
  async function submit() {
    setBusy(true);
    // Submitting a new conversation is disabled until a worker is found, so the empty id serves to
    // satisfy the type. The actions have to resolve to false on failure, because a rejection would
    // skip the lines below and leave the dialog busy.
    const done = await (renamed ? actions.rename(renamed, text) : actions.create(workerId ?? "", text));
    setBusy(false);
    // After a failure the dialog stays open with its input intact, ready for another try.
    if (done) onClose();
  }
  return (
    <FormDialog
      title={t(renamed ? "chat.rename" : "chat.new")}
      busy={busy}
      submitDisabled={text === "" || (!renamed && !worker)}
      onSubmit={() => void submit()}
      onClose={onClose}
    >
      {!renamed && (
        <Field label={t("chat.worker")}>
          <Combobox
            value={workerId}
            onValueChange={setWorkerId}
            choices={data.agents.map(({ id, name, roleTitle }) => ({
              value: id,
              label: name,
              description: roleTitle,
            }))}
          />
        </Field>
      )}
      <Field label={t("chat.title.label")}>
        <Input
          value={title}
          maxLength={MAX_CONVERSATION_TITLE_LENGTH}
          placeholder={worker?.name}
          onChange={(event) => setTitle(event.target.value)}
        />
      </Field>
    </FormDialog>
  );
}

interface OpenConversationProps extends ProductDirectChatPageProps {
  readonly conversation: Conversation;
  readonly onRename: () => void;
}

/**
 * Has to be mounted with the conversation's id as its `key`. Otherwise the pending message of one
 * conversation would still be held, and block sending, after switching to another.
 */
function OpenConversation(props: OpenConversationProps) {
  const { conversation, data, actions, workspaceId, actorId, ownName, sendBehavior, onOpen, onRename } =
    props;
  const { id, title, target, preference, unreadCount } = conversation;
  const t = useTranslate();
  const confirmDeletion = useConfirmDeletion();
  // Person "u1" in conversation "c7" gets "direct-chat:u1:c7", so neither another person nor
  // another conversation shares the text.
  const draftKey = `direct-chat:${actorId}:${id}`;
  const { text, contextId } = useDraft(draftKey, draftSchema) ?? { text: "" };
  // The message on its way, or undefined when idle. It doubles as the lock against sending twice
  // and as the text that the message list shows as pending.
  const [sending, setSending] = useState<string>();
  // Falls back to the title when the worker is no longer among the agents. The header then leaves
  // out its second line, since both names are equal.
  const workerName = data.agents.find((worker) => worker.id === target.workerId)?.name ?? title;
  const { latestSequence } = data;

  useEffect(() => {
    // Runs again when a newer message arrives while the conversation is open, and stops once the
    // unread count is 0. `actions` is a dependency, so a caller that rebuilds it on each render
    // repeats the call while messages are unread.
    if (unreadCount > 0 && latestSequence > 0) void actions.markRead(id, latestSequence);
  }, [actions, id, unreadCount, latestSequence]);

  async function send() {
    const message = text.trim();
    // The editor can submit by itself, without the button and its disabled state, so the empty and
    // busy cases are checked here too.
    if (message === "" || sending !== undefined) return;
    setSending(message);
    // An id that is no longer among the contexts finds nothing, and the message is sent without
    // context.
    const context = data.contexts.find((each) => each.id === contextId);
    // The draft stays until the message has been accepted, so that nothing gets lost in between.
    if (await actions.send(id, message, context)) writeDraft(draftKey, undefined);
    setSending(undefined);
  }
  async function remove() {
    // The title identifies the conversation in the confirmation; declining leaves everything as it
    // is.
    if (await confirmDeletion(title)) await actions.delete(conversation);
  }
  return (
    <section aria-label={title} className="flex min-h-0 grow flex-col">
      <header className="flex items-center gap-3 border-b border-line px-6 py-3">
        <WorkerAvatar data={data} workspaceId={workspaceId} workerId={target.workerId} />
        <div className="min-w-0 grow">
          <h2 className="truncate font-semibold">
            <bdi>{title}</bdi>
          </h2>
          {workerName !== title && <p className="truncate text-sm text-muted">{workerName}</p>}
        </div>
        <ActionMenu label={t("chat.conversationMenu")} size="default">
          <DropdownMenuItem onSelect={onRename}>{t("chat.rename")}</DropdownMenuItem>
          <DropdownMenuItem onSelect={() => void actions.updatePreference(id, { muted: !preference.muted })}>
            {t(preference.muted ? "chat.unmute" : "chat.mute")}
          </DropdownMenuItem>
          <DropdownMenuItem dangerous onSelect={() => void remove()}>
            {t("common.delete")}
          </DropdownMenuItem>
        </ActionMenu>
      </header>
      <Messages
        data={data}
        workspaceId={workspaceId}
        workerName={workerName}
        ownName={ownName}
        sending={sending}
        onShowEarlier={(beforeSequence) => onOpen(id, beforeSequence)}
        onStop={(streamId) => void actions.cancel(streamId)}
      />
      <div className="px-6 pb-5">
        <div className="mx-auto max-w-200 rounded-lg border border-edge/60 bg-surface p-2 shadow-raised focus-within:border-accent-ink">
          <MessageEditor
            key={id}
            className="max-h-60 min-h-10 overflow-y-auto px-2 py-1.5"
            label={t("chat.message")}
            placeholder={t("chat.placeholder", { name: workerName })}
            value={sending === undefined ? text : ""}
            sendBehavior={sendBehavior}
            onValueChange={(next) => {
              // While a message is on its way the editor is shown empty although the draft still
              // holds the text. Writing its changes then would overwrite the very draft that has
              // to survive a failed send.
              if (sending === undefined) writeDraft(draftKey, { text: next, contextId });
            }}
            onSubmit={() => void send()}
          />
          <div className="flex items-center gap-2 pt-1">
            {data.contexts.length > 0 && (
              <Combobox
                aria-label={t("chat.context")}
                size="compact"
                className="w-60"
                value={contextId ?? ""}
                onValueChange={(next) => writeDraft(draftKey, { text, contextId: next || undefined })}
                choices={[
                  { value: "", label: t("chat.context.none") },
                  ...data.contexts.map((context) => ({ value: context.id, label: context.title })),
                ]}
              />
            )}
            <span className="grow" />
            <IconButton
              icon={ArrowUp}
              tone="primary"
              label={t("chat.send")}
              busy={sending !== undefined}
              disabled={text.trim() === ""}
              onClick={() => void send()}
            />
          </div>
        </div>
      </div>
    </section>
  );
}

/** One-to-one conversations with agents and digital employees. */
export function ProductDirectChatPage(props: ProductDirectChatPageProps) {
  const { data, actions, workspaceId, onOpen } = props;
  const t = useTranslate();
  // Undefined means closed, `{}` a new conversation, and an object with `renamed` a rename. The
  // object is spread into the dialog's props.
  const [dialog, setDialog] = useState<{ readonly renamed?: Conversation }>();
  // Can be absent although there are sessions, in which case the right side asks the user to
  // choose one.
  const { activeSession } = data;
  const create = <Button onClick={() => setDialog({})}>{t("chat.new")}</Button>;
  return (
    <Page>
      {data.sessions.length === 0 ? (
        <EmptyState title={t("chat.empty")} description={t("chat.emptyDescription")} action={create} />
      ) : (
        <SplitView
          startWidth={280}
          start={
            <ConversationList
              data={data}
              workspaceId={workspaceId}
              openId={activeSession?.id}
              onOpen={onOpen}
              onCreate={() => setDialog({})}
            />
          }
        >
          {activeSession ? (
            <OpenConversation
              key={activeSession.id}
              {...props}
              conversation={activeSession}
              onRename={() => setDialog({ renamed: activeSession })}
            />
          ) : (
            <EmptyState title={t("chat.choose")} action={create} />
          )}
        </SplitView>
      )}
      {dialog && (
        <ConversationDialog data={data} {...dialog} actions={actions} onClose={() => setDialog(undefined)} />
      )}
    </Page>
  );
}
