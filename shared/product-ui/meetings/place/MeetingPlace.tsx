/*
 * Shows where a meeting took place and lets the reader change it. Without a saved place it asks
 * for suggestions and offers the first as a guess to confirm; the popover holds the picker for
 * anything else. Confirming, picking and removing all run through one mutation, which invalidates
 * the meeting's detail so that the new place comes back with the meeting.
 */
import type { Meeting, MeetingLocation } from "@corvane/client-sdk/meetings/records.ts";
import MapPin from "lucide-react/icons/map-pin";
import { useState } from "react";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../components/overlays/Popover.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useMeetings } from "../context.ts";
import { MEETINGS, meetingChangeErrorText } from "../queries.ts";
import { MeetingLocationPicker } from "./MeetingLocationPicker.tsx";

/** The meeting's place, or a guess from earlier meetings that takes one click to confirm. */
export function MeetingPlace({ meeting }: { readonly meeting: Meeting }) {
  const t = useTranslate();
  const { client } = useMeetings();
  const { id, location } = meeting;
  const [isOpen, setOpen] = useState(false);
  // Runs only while the meeting has no place. The search text is empty, as nothing has been typed,
  // and an empty list becomes null, so that "no suggestion" is a value of its own.
  const suggestion = useQuery({
    key: [MEETINGS, "place", id],
    enabled: !location,
    load: async () => (await client.suggestLocations(id, ""))[0] ?? null,
  }).data;
  // Null removes the place; a guess or a picked location replaces it.
  const save = useMutation((next: MeetingLocation | null) => client.setLocation(id, next), {
    errors: meetingChangeErrorText,
    invalidates: [[MEETINGS, "detail", id]],
    // Closes only on success, so after a failure the picker is still open for another try.
    // Confirming a guess passes here too, where the popover is usually closed already.
    onSuccess: () => setOpen(false),
  });
  // The query may still hold its suggestion after a place has been saved, so a saved place
  // overrules it here.
  const guess = location ? undefined : suggestion;
  // The trigger shows the saved name, else "other" next to a guess, or "add" when there is nothing
  // to show. Only a saved name needs the longer label, since the name alone does not say that it
  // can be changed.
  return (
    <span className="inline-flex min-w-0 items-center gap-1.5">
      <MapPin aria-hidden="true" className="size-3.5 shrink-0" />
      {guess && (
        <>
          <span className="line-clamp-2">{t("meetingClient.location.guess", { name: guess.name })}</span>
          <TextButton className="shrink-0" disabled={save.isPending} onClick={() => save.mutate(guess)}>
            {t("meetingClient.location.yes")}
          </TextButton>
        </>
      )}
      <Popover open={isOpen} onOpenChange={setOpen}>
        <PopoverTrigger>
          <TextButton
            aria-label={location && t("meetingClient.location.change", { name: location.name })}
            className={location ? "truncate font-normal text-muted" : "shrink-0"}
          >
            {location?.name ?? t(guess ? "meetingClient.location.other" : "meetingClient.location.add")}
          </TextButton>
        </PopoverTrigger>
        <PopoverContent className="w-80 p-2" aria-label={t("meetingClient.location.title")}>
          <MeetingLocationPicker meeting={meeting} isSaving={save.isPending} onChoose={save.mutate} />
        </PopoverContent>
      </Popover>
    </span>
  );
}
