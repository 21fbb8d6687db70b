import { useRef, useState } from "react";
import { Input } from "../../components/forms/Input.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useMeetings } from "../context.ts";
import { MEETINGS, meetingChangeErrorText } from "../queries.ts";

interface NoteFieldProps {
  readonly meetingId: string;
  /** Where in the recording it belongs: asked when the writing begins. */
  readonly atMs: () => number;
}

/** Writes notes that lead back to this moment of the recording. */
export function NoteField({ meetingId, atMs }: NoteFieldProps) {
  const t = useTranslate();
  const { client } = useMeetings();
  const [text, setText] = useState("");
  /** The same note keeps its key, so that sending it again after a lost answer adds no second one. */
  const begun = useRef<{ readonly atMs: number; readonly key: string }>(undefined);
  const add = useMutation(
    async (note: string) => {
      const { atMs: at, key } = (begun.current ??= { atMs: atMs(), key: crypto.randomUUID() });
      await client.addNote(meetingId, note, at, key);
    },
    {
      errors: meetingChangeErrorText,
      invalidates: [[MEETINGS, "notes", meetingId]],
      onSuccess(_result, sent) {
        begun.current = undefined;
        setText((now) => (now.trim() === sent ? "" : now));
      },
    },
  );
  return (
    <Input
      className="min-w-40 grow basis-0"
      aria-label={t("meetingClient.notes.add")}
      placeholder={t("meetingClient.notes.add")}
      value={text}
      onValueChange={(next) => {
        if (next === "") begun.current = undefined;
        else begun.current ??= { atMs: Math.round(atMs()), key: crypto.randomUUID() };
        setText(next);
      }}
      onEnter={() => text.trim() !== "" && add.mutate(text.trim())}
    />
  );
}
