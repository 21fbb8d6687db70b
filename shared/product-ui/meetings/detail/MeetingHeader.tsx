/*
 * Heads a meeting with its title, a line of facts and the menu for renaming, opening in a window
 * and deleting. Renaming goes through NameDialog, which the meeting page also uses for speakers;
 * the caller supplies the save and the dialog handles the form. Deleting asks first, then runs a
 * mutation that refreshes the list and tells the parent.
 */
import type { Meeting } from "@corvane/client-sdk/meetings/records.ts";
import AppWindow from "lucide-react/icons/app-window";
import Pencil from "lucide-react/icons/pencil";
import Trash2 from "lucide-react/icons/trash-2";
import { useState, type ReactNode } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useMeetings } from "../context.ts";
import { MeetingPlace } from "../place/MeetingPlace.tsx";
import { MEETINGS, meetingChangeErrorText } from "../queries.ts";

const MAX_TITLE_LENGTH = 200;

interface NameDialogProps {
  readonly title: string;
  readonly label: string;
  readonly name: string;
  readonly maxLength: number;
  readonly onSave: (name: string) => Promise<unknown>;
  readonly meetingId: string;
  readonly onClose: () => void;
}

/** Renames the meeting, or one of its speakers. */
export function NameDialog({ title, label, name, maxLength, onSave, meetingId, onClose }: NameDialogProps) {
  // Takes the name only when mounted, so later changes to the prop don't overwrite what is being
  // typed. Callers render the dialog only while it is needed, which gives it the current name on
  // each opening.
  const [text, setText] = useState(name);
  // Surrounding spaces are dropped on saving, and a name of spaces alone can't be submitted. The
  // meeting's detail is invalidated for a speaker's name as well as for a title.
  const form = useWriteForm(() => onSave(text.trim()), {
    errors: meetingChangeErrorText,
    invalidates: [[MEETINGS, "detail", meetingId]],
    onClose,
  });
  return (
    <FormDialog title={title} size="small" submitDisabled={text.trim() === ""} {...form}>
      <Field label={label}>
        <Input autoFocus value={text} maxLength={maxLength} onValueChange={setText} />
      </Field>
    </FormDialog>
  );
}

interface MeetingHeaderProps {
  readonly meeting: Meeting;
  readonly speakers: number;
  readonly actions: ReactNode;
  readonly onDeleted: () => void;
}

export function MeetingHeader({ meeting, speakers, actions, onDeleted }: MeetingHeaderProps) {
  const t = useTranslate();
  const format = useFormat();
  const { client, openLive } = useMeetings();
  const confirmDeletion = useConfirmDeletion();
  const [isRenaming, setRenaming] = useState(false);
  const { id, title, createdAt, durationMs, captureState } = meeting;
  // The list is invalidated because it would still show the meeting, and onDeleted lets the parent
  // leave a page whose meeting is gone.
  const remove = useMutation(() => client.delete(id), {
    errors: meetingChangeErrorText,
    invalidates: [[MEETINGS, "list"]],
    onSuccess: onDeleted,
  });
  // The mutation starts only after a confirmed answer; declining leaves everything as it is.
  async function askAndRemove(): Promise<void> {
    if (await confirmDeletion(t("meetingClient.deleteTitle", { title }))) remove.mutate();
  }
  // Until the recording has stopped, the duration is left out of the facts and the menu has no
  // entry for deleting.
  const isOver = captureState === "STOPPED";
  // A stopped meeting with 3 speakers shows date, duration and speaker count; a live one with a
  // single speaker shows the date alone. The texts serve as React keys below, so two facts must
  // not read the same.
  const facts = [
    format.date(createdAt, {
      month: "short",
      day: "numeric",
      weekday: "short",
      hour: "2-digit",
      minute: "2-digit",
    }),
    ...(isOver ? [format.duration(durationMs)] : []),
    ...(speakers > 1 ? [t("meetingClient.speakers", { count: speakers })] : []),
  ];
  // The entry for a separate window appears only where the host provides openLive. MeetingPlace is
  // keyed by the meeting, so its local state doesn't carry over to another one.
  return (
    <header className="flex shrink-0 items-center gap-1 border-b border-line px-5 py-3">
      <div className="min-w-0 grow">
        <h1 className="line-clamp-2 wrap-anywhere text-xl font-semibold tracking-tight">{title}</h1>
        <div className="flex flex-wrap gap-x-4 text-sm text-muted">
          {facts.map((fact) => (
            <span key={fact}>{fact}</span>
          ))}
          <MeetingPlace key={id} meeting={meeting} />
        </div>
      </div>
      {actions}
      <ActionMenu size="default">
        <DropdownMenuItem icon={Pencil} onSelect={() => setRenaming(true)}>
          {t("common.rename")}
        </DropdownMenuItem>
        {openLive && (
          <DropdownMenuItem icon={AppWindow} onSelect={() => openLive(id)}>
            {t("meetingClient.openWindow")}
          </DropdownMenuItem>
        )}
        {isOver && (
          <DropdownMenuItem icon={Trash2} dangerous onSelect={() => void askAndRemove()}>
            {t("common.delete")}
          </DropdownMenuItem>
        )}
      </ActionMenu>
      {isRenaming && (
        <NameDialog
          title={t("meetingClient.rename")}
          label={t("common.name")}
          name={title}
          maxLength={MAX_TITLE_LENGTH}
          meetingId={id}
          onSave={(name) => client.rename(id, name)}
          onClose={() => setRenaming(false)}
        />
      )}
    </header>
  );
}
