/*
 * Lists the messages waiting behind a turn: first those the session already holds in
 * queuedMessages, which can only be looked at, then the staged ones from the local draft, which
 * can be sent, edited or removed. The draft is found by the key of the current selection, so it
 * also works without a session. The sending functions do the actual work; this component decides
 * which actions are offered and whether the queue counts as paused.
 */
import { visibleWorkbenchTitlePrompt } from "@corvane/client-sdk/workbench/titles.ts";
import Clock from "lucide-react/icons/clock";
import CornerDownRight from "lucide-react/icons/corner-down-right";
import Pencil from "lucide-react/icons/pencil";
import X from "lucide-react/icons/x";
import type { ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { Message } from "../state/drafts.ts";
import { draftKeyOf, selectedSession, useDraft, useScreen, useScreenState } from "../state/screen.ts";
import {
  restoreMessage,
  sendNextStagedMessages,
  sendStagedMessage,
  takeStagedMessage,
} from "../state/sending.ts";
import { isActive } from "../state/sessions.ts";

function Row({ text, attachments, children }: Omit<Message, "userText"> & { readonly children: ReactNode }) {
  // Empty parts are dropped before joining, so a message without text but with a.txt and b.txt
  // reads "a.txt · b.txt", with no leading separator.
  const summary = [visibleWorkbenchTitlePrompt(text), ...attachments.map(({ name }) => name)]
    .filter(Boolean)
    .join(" · ");
  return (
    <li className="flex min-h-9 items-center gap-1 pr-1.5 pl-3">
      {decorativeIcon(Clock, "mr-1 text-muted")}
      <p title={summary} className="grow truncate">
        {summary}
      </p>
      {children}
    </li>
  );
}

/** The messages that wait for the running turn: the host's, then those that can still be changed. */
export function MessageQueue() {
  const t = useTranslate();
  const confirmDeletion = useConfirmDeletion();
  const { screen } = useScreen();
  const key = useScreenState(draftKeyOf);
  const session = useScreenState(selectedSession);
  const staged = useDraft(key, (draft) => draft.steering);
  const automatic = useDraft(key, (draft) => draft.autoSteering);
  const queued = session?.queuedMessages ?? [];
  // True while the session is active or its state begins with "completed". In the other states the
  // queue doesn't move on by itself.
  const goesOn = isActive(session) || session?.state.startsWith("completed");
  // Paused either because autoSteering is off or because the session can't go on. Only in the
  // first case, with goesOn true, is the resume button offered; in the second the notice stands
  // alone. Without a session, autoSteering alone decides.
  const isPaused = !automatic || (session !== undefined && !goesOn);
  // The message stays in the queue until the user confirms; declining leaves everything as it was.
  async function remove(id: string): Promise<void> {
    if (await confirmDeletion(t("common.deleteWritten"))) takeStagedMessage(screen, key, id);
  }
  // Host and staged messages are counted together, so the section disappears only when both lists
  // are empty.
  if (staged.length + queued.length === 0) return undefined;
  return (
    <section
      data-slot="message-queue"
      aria-label={t("desktop.workbench.queue.label")}
      className="max-h-40 shrink-0 overflow-y-auto rounded-lg bg-fill/60 py-0.5"
    >
      {isPaused && staged.length > 0 && (
        <p className="flex gap-2 px-3 pt-1.5 text-sm text-muted">
          {t("desktop.workbench.queue.paused")}
          {goesOn && (
            <TextButton
              onClick={() => {
                // The flag is set before sending, so that the queue is no longer marked as paused
                // when sendNextStagedMessages looks at the draft.
                screen.changeDraft(key, { autoSteering: true });
                sendNextStagedMessages(screen);
              }}
            >
              {t("desktop.workbench.queue.resume")}
            </TextButton>
          )}
        </p>
      )}
      <ol>
        {queued.map(({ id, prompt, attachments = [] }) => (
          <Row key={id} text={prompt} attachments={attachments}>
            <Badge>{t("desktop.workbench.queue.accepted")}</Badge>
          </Row>
        ))}
        {staged.map((message) => (
          <Row key={message.id} {...message}>
            <Button
              tone="ghost"
              size="compact"
              icon={CornerDownRight}
              disabled={!session || session.state === "stopping"}
              onClick={() => void sendStagedMessage(screen, key, message.id)}
            >
              {t(`desktop.workbench.queue.${session && !isActive(session) ? "sendNow" : "steer"}`)}
            </Button>
            <IconButton
              size="compact"
              icon={Pencil}
              label={t("common.edit")}
              onClick={() => {
                // Taken out of the queue first, then restored from the copy this row holds.
                // Without the first step the message would stay queued while the user edits it,
                // and could be sent in its old form.
                takeStagedMessage(screen, key, message.id);
                restoreMessage(screen, key, message);
              }}
            />
            <IconButton
              size="compact"
              icon={X}
              label={t("common.remove")}
              onClick={() => void remove(message.id)}
            />
          </Row>
        ))}
      </ol>
    </section>
  );
}
