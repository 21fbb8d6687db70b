/*
 * Lists a meeting's notes in a panel, with more loaded on demand and a field for a new one below.
 * Choosing a row hands the note's time to the caller, which does the playing. A deletion is
 * confirmed first, and on success the notes are invalidated, so the list is refreshed from the
 * client and not edited here.
 */
import type { Meeting } from "@corvane/client-sdk/meetings/records.ts";
import Trash2 from "lucide-react/icons/trash-2";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { ListRow } from "../../components/lists/ListRow.tsx";
import { LoadMore } from "../../components/lists/LoadMore.tsx";
import { clockTime } from "../../components/media/clockTime.ts";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useMeetings } from "../context.ts";
import { MEETINGS, meetingChangeErrorText, meetingErrorText, useMeetingNotesFeed } from "../queries.ts";
import { NoteField } from "../recording/NoteField.tsx";
import { Panel } from "./Panel.tsx";

interface NotesPanelProps {
  readonly meeting: Meeting;
  /**
   * A function, so the position can be read at the moment it is needed and the panel does not have
   * to render again as time runs on.
   */
  readonly atMs: () => number;
  /** Closes the panel and plays from the note. */
  readonly onChoose: (atMs: number) => void;
  readonly onClose: () => void;
}

export function NotesPanel({ meeting, atMs, onChoose, onClose }: NotesPanelProps) {
  const t = useTranslate();
  const { client } = useMeetings();
  const confirmDeletion = useConfirmDeletion();
  const notes = useMeetingNotesFeed(client, meeting.id, true);
  // Several notes may be deleted at the same time. The ids under way are in pendingInputs, so each
  // row shows only its own deletion as busy.
  const remove = useMutation((noteId: string) => client.deleteNote(meeting.id, noteId), {
    errors: meetingChangeErrorText,
    invalidates: [[MEETINGS, "notes", meeting.id]],
    concurrent: true,
  });
  // Nothing is sent until the question is answered with yes; a refusal leaves the note as it is.
  async function askAndRemove(noteId: string): Promise<void> {
    if (await confirmDeletion(t("meetingClient.notes.deleteTitle"))) remove.mutate(noteId);
  }
  // The list and LoadMore scroll together, while the field sits outside the scrolling part and
  // stays in view however many notes there are. Each note's atMs is renamed so that it does not
  // hide the function of the same name.
  return (
    <Panel title={t("meetingClient.notes.title")} onClose={onClose}>
      <div className="flex min-h-0 grow flex-col overflow-y-auto px-3">
        <AsyncView
          query={notes}
          errors={meetingErrorText}
          empty={<EmptyState title={t("meetingClient.notes.empty")} />}
        >
          {(items) =>
            items.map(({ id, text, atMs: noteAtMs }) => (
              <ListRow
                key={id}
                title={text}
                meta={clockTime(noteAtMs)}
                onOpen={() => onChoose(noteAtMs)}
                actions={
                  <IconButton
                    icon={Trash2}
                    size="compact"
                    label={t("meetingClient.notes.delete")}
                    busy={remove.pendingInputs.includes(id)}
                    onClick={() => void askAndRemove(id)}
                  />
                }
              />
            ))
          }
        </AsyncView>
        <LoadMore query={notes} />
      </div>
      <div className="flex shrink-0 px-5 pt-2 pb-4">
        <NoteField meetingId={meeting.id} atMs={atMs} />
      </div>
    </Panel>
  );
}
