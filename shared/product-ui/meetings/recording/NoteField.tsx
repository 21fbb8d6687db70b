/*
 * Lets a member write a note during a recording and sends it on Enter. The begun note's draft is
 * the source of the text: typing goes through write, which changes that draft, and send passes a
 * trimmed copy to the mutation and clears the draft at once. Several notes can thus be on their
 * way while the next is written, and a refused one returns to the field.
 */
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { Input } from "../../components/forms/Input.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useMeetings } from "../context.ts";
import { MEETINGS, meetingChangeErrorText } from "../queries.ts";
import { addNote, forgetUnsentNote, unsentNotesOf, useBegunNote, type UnsentNote } from "./unsentNotes.ts";

interface NoteFieldProps {
  readonly meetingId: string;
  /** Where in the recording it belongs: asked when the writing begins. */
  readonly atMs: () => number;
}

/** Writes notes that lead back to this moment of the recording. Without a connection they wait, and the field doesn't. */
export function NoteField({ meetingId, atMs }: NoteFieldProps) {
  const t = useTranslate();
  const { client } = useMeetings();
  const [begun, keep] = useBegunNote(client, meetingId);
  const text = begun?.text ?? "";
  // The first character fixes the moment and the key, and later edits keep both. Emptying the
  // field drops the draft, so the next text gets a new moment and a new key.
  const write = (textOf: (now: string) => string) =>
    keep((current) => {
      const next = textOf(current?.text ?? "");
      if (next === "") return undefined;
      return {
        meetingId,
        atMs: current?.atMs ?? Math.round(atMs()),
        key: current?.key ?? crypto.randomUUID(),
        text: next,
      };
    });
  const add = useMutation((note: UnsentNote) => addNote(client, note), {
    concurrent: true,
    errors: meetingChangeErrorText,
    invalidates: [[MEETINGS, "notes", meetingId]],
    // A refused note is still stored, so it is removed here before its text goes back. It is put
    // before what was typed since: "one" refused while the field holds "two" gives "one two". In
    // an empty field it gets a new moment and key.
    onError(_error, { text: refused, key }) {
      forgetUnsentNote(unsentNotesOf(client) + key);
      write((now) => (now === "" ? refused : `${refused} ${now}`));
    },
  });
  function send(): void {
    const written = trimText(text);
    // Text that is blank after trimming isn't sent and stays in the field.
    if (!begun || written === "") return;
    add.mutate({ ...begun, text: written });
    keep(() => undefined);
  }
  const waiting = add.pendingInputs.length;
  return (
    <>
      <Input
        className="min-w-40 grow basis-0"
        aria-label={t("meetingClient.notes.add")}
        placeholder={t("meetingClient.notes.add")}
        value={text}
        onValueChange={(next) => write(() => next)}
        onEnter={send}
      />
      {waiting > 0 && (
        <span role="status" className="animate-fade text-sm text-muted [animation-delay:1s]">
          {t("meetingClient.notes.sending", { count: waiting })}
        </span>
      )}
    </>
  );
}
