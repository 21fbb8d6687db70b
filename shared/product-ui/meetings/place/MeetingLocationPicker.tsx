/*
 * Lets the reader pick a meeting's place from search results, enter a free name, search nearby or
 * remove the place. Typing changes the keyword, which starts a search through useLocationSearch;
 * the hook supplies the results, a message and the busy state, and reports a position back through
 * setPosition. Nothing is saved here: each choice goes to onChoose, and the caller saves it.
 */
import type { Meeting, MeetingLocation } from "@corvane/client-sdk/meetings/records.ts";
import LocateFixed from "lucide-react/icons/locate-fixed";
import MapPin from "lucide-react/icons/map-pin";
import Plus from "lucide-react/icons/plus";
import Trash2 from "lucide-react/icons/trash-2";
import { useEffect, useEffectEvent, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { ListRow } from "../../components/lists/ListRow.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useMeetings } from "../context.ts";
import { useLocationSearch } from "./useLocationSearch.ts";

/** Where the system lets nobody ask for the position, nobody is offered it. */
function useCanLocate(): boolean {
  // False until the answer is in, so the button appears late at worst and is not shown only to
  // vanish.
  const [canLocate, setCanLocate] = useState(false);
  // "prompt" counts as allowed, since the reader can still be asked. Where navigator.permissions
  // is absent, the optional chain skips the whole expression, then and catch included, and the
  // value stays false; a rejected query ends the same way. The state is read once, so a later
  // change shows only after mounting again.
  useEffect(() => {
    navigator.permissions
      ?.query({ name: "geolocation" })
      .then(({ state }) => setCanLocate(state !== "denied"))
      .catch(() => undefined);
  }, []);
  return canLocate;
}

interface LocationPickerProps {
  readonly meeting: Meeting;
  readonly isSaving: boolean;
  /**
   * Null takes the place away.
   */
  readonly onChoose: (location: MeetingLocation | null) => void;
}

/** Offers the places of earlier meetings, and takes any other name. */
export function MeetingLocationPicker({ meeting, isSaving, onChoose }: LocationPickerProps) {
  const t = useTranslate();
  const { client } = useMeetings();
  const [keyword, setKeyword] = useState("");
  // Empty until the search reports a position. A free name is saved together with it, or with no
  // coordinates if there is none.
  const [position, setPosition] = useState<Pick<MeetingLocation, "latitude" | "longitude">>({});
  const { results, message, isBusy, searchNearby, searchKeyword } = useLocationSearch(
    client,
    meeting.id,
    setPosition,
  );
  // Wrapping the function lets the effect depend on the keyword alone; otherwise a new
  // searchKeyword on a later render would have to start the search again.
  const search = useEffectEvent(searchKeyword);
  // Also runs on mounting with an empty keyword, which brings up places before anything is typed.
  // The void matters: React takes what an effect returns for its cleanup function.
  useEffect(() => void search(keyword), [keyword]);
  const canLocate = useCanLocate();
  const { latitude, longitude } = meeting.location ?? {};
  // Both coordinates are needed. They are compared with undefined because 0 is a valid latitude,
  // on the equator.
  const saved = latitude !== undefined && longitude !== undefined ? { latitude, longitude } : undefined;
  const name = keyword.trim();
  // Only an exact match hides the row for a free name: typing " Room 4 " is trimmed and matches
  // "Room 4", but "room 4" is still offered as a new name.
  const isKnown = results.some((each) => each.name === name);
  // The nearby button also appears when the position may not be asked for but the meeting has one
  // saved, because the search then starts from the saved coordinates.
  return (
    <div aria-busy={isSaving || isBusy} className="flex flex-col gap-1">
      <SearchField
        autoFocus
        className="w-full"
        value={keyword}
        onValueChange={setKeyword}
        placeholder={t("meetingClient.location.search")}
      />
      <div className="max-h-64 overflow-y-auto">
        {results.map((location) => (
          <ListRow
            key={`${location.name}:${location.address}`}
            leading={decorativeIcon(MapPin, "text-muted")}
            title={location.name}
            description={location.address}
            active={location.name === meeting.location?.name}
            onOpen={() => onChoose(location)}
          />
        ))}
        {name !== "" && !isKnown && (
          <ListRow
            leading={decorativeIcon(Plus, "text-muted")}
            title={t("meetingClient.location.use", { name })}
            onOpen={() => onChoose({ name, ...position })}
          />
        )}
        {message && (
          <p role="status" className="px-2.5 py-2 text-sm text-muted">
            {t(message)}
          </p>
        )}
        {!message && !isBusy && results.length === 0 && name === "" && (
          <p className="px-2.5 py-2 text-sm text-muted">{t("meetingClient.location.none")}</p>
        )}
      </div>
      {(canLocate || saved) && (
        <Button
          tone="ghost"
          size="compact"
          icon={LocateFixed}
          className="self-start"
          onClick={() => void searchNearby(saved ? { position: saved, saved: true } : { apply: true })}
        >
          {t("meetingClient.location.nearby")}
        </Button>
      )}
      {meeting.location && (
        <Button
          tone="ghost"
          size="compact"
          icon={Trash2}
          className="self-start"
          onClick={() => onChoose(null)}
        >
          {t("meetingClient.location.remove")}
        </Button>
      )}
    </div>
  );
}
