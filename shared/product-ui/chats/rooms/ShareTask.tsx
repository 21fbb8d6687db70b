/*
 * Covers sharing a work item into a chat: the message text that encodes the card, a warning about
 * members who can't see the item, and the dialog that picks it. The dialog only reports the chosen
 * id, and sending is left to the caller.
 */
import { SHARED_TASK_PREFIX } from "@corvane/client-sdk/messages/markers.ts";
import { useState } from "react";
import { ChoiceList } from "../../components/forms/Combobox.tsx";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogHeader,
  DialogTitle,
} from "../../components/overlays/Dialog.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { WorkStatusIcon } from "../../workItems/fields/glyphs.tsx";
import { CHATS, useRoomsScreen } from "./screen.ts";

/** A message that is a card of the work item. */
export const sharedTaskText = (workspaceSlug: string, taskId: string): string =>
  `${SHARED_TASK_PREFIX}${JSON.stringify({ workspaceSlug, taskId })}`;

/**
 * Limits the names, not the count: for 8 members the text gets at most 5 names and a count of 8.
 */
const MAX_NAMED = 5;

/** Says of those who would get a card of the task that they can't see it. */
export function useHiddenFromText(): (memberIds: readonly string[]) => string {
  // Hooks may run only during render, so they are called here, and the returned function can be
  // used later, for example in an event handler.
  const [t, format, nameOf] = [useTranslate(), useFormat(), useMemberNames()];
  return (memberIds) =>
    t("groupChat.task.hiddenFrom", {
      names: format.list(
        memberIds
          .slice(0, MAX_NAMED)
          .map((id) => nameOf(id))
          .filter(Boolean),
      ),
      count: memberIds.length,
    });
}

interface TaskDialogProps {
  readonly onPick: (taskId: string) => void;
  readonly onClose: () => void;
}

/** Picks the work item that is shared into the open chat. */
export function TaskDialog({ onPick, onClose }: TaskDialogProps) {
  const t = useTranslate();
  const { searchTasks } = useRoomsScreen();
  const [text, setText] = useState("");
  // Trimmed before it enters the query key, so "fix" and "fix " share one result.
  const query = text.trim();
  // The previous choices stay visible while the next search loads, so the list doesn't go blank
  // between keystrokes.
  const found = useQuery({
    key: [CHATS, "taskChoices", query],
    load: () => searchTasks(query),
    keepPrevious: true,
  });
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>{t("groupChat.task.share")}</DialogTitle>
        </DialogHeader>
        <DialogBody className="px-3 pb-3">
          <ChoiceList
            selected={[]}
            loading={found.isFetching}
            choices={(found.data ?? []).map(({ id, identifier, title, status }) => ({
              value: id,
              label: `${identifier} ${title}`,
              icon: <WorkStatusIcon status={status} />,
            }))}
            onSearch={setText}
            onPick={(id) => {
              // The id is handed over before the dialog is told to close.
              onPick(id);
              onClose();
            }}
          />
        </DialogBody>
      </DialogContent>
    </Dialog>
  );
}
