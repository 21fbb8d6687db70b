/*
 * Holds one result list, one message and one busy flag for two ways to find a place: near
 * coordinates, or by typed text. Each way has its own abort controller in a ref; a new search
 * aborts the former one of its kind, and a search looks at its signal before it writes, so a
 * superseded answer is dropped. A failure near a position becomes a message in the state, while a
 * failed text search is told by a toast.
 */
import type { MeetingClient } from "@corvane/client-sdk/meetings/client.ts";
import type { MeetingLocation, MeetingPosition } from "@corvane/client-sdk/meetings/records.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import type { MessageKey } from "@corvane/localization";
import { useEffect, useRef, useState } from "react";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

const POSITION_TIMEOUT_MS = 10_000;

/**
 * The browser's lookup can't be cancelled, so an abort only rejects the promise; a position that
 * arrives later resolves a promise that is already settled, which does nothing. The signal must
 * not be aborted beforehand, because a listener added after the abort isn't called.
 */
function currentPosition(signal: AbortSignal): Promise<MeetingPosition> {
  return new Promise((resolve, reject) => {
    signal.addEventListener("abort", () => reject(signal.reason as Error), { once: true });
    navigator.geolocation.getCurrentPosition(
      ({ coords }) => resolve({ latitude: coords.latitude, longitude: coords.longitude }),
      () => reject(new Error("MEETING_POSITION_UNAVAILABLE")),
      { timeout: POSITION_TIMEOUT_MS },
    );
  });
}

interface SearchState {
  readonly results: readonly MeetingLocation[];
  readonly message: MessageKey | undefined;
  readonly isBusy: boolean;
}

const NOTHING: SearchState = { results: [], message: undefined, isBusy: false };

interface NearbyOptions {
  readonly position?: MeetingPosition | undefined;
  /** Also hands the position to the picker. */
  readonly apply?: boolean;
  /** The position is that of the place that the meeting has. */
  readonly saved?: boolean;
}

/** Looks for a meeting's place, near a position or by a text. A newer search ends the one before. */
export function useLocationSearch(
  client: Pick<MeetingClient, "nearbyLocations" | "suggestLocations">,
  meetingId: string,
  onPosition: (position: MeetingPosition) => void,
) {
  const t = useTranslate();
  const [state, setState] = useState<SearchState>(NOTHING);
  const searches = useRef<{ nearby?: AbortController; keyword?: AbortController }>({});
  useEffect(() => {
    // The ref's object is changed in place and not replaced, so the cleanup finds the controllers
    // that exist at unmount, not those of the first render.
    const { current } = searches;
    return () => {
      current.nearby?.abort();
      current.keyword?.abort();
    };
  }, []);

  async function searchNearby({ position, apply = false, saved = false }: NearbyOptions = {}): Promise<void> {
    searches.current.nearby?.abort();
    const { signal } = (searches.current.nearby = new AbortController());
    setState({
      results: [],
      message: saved ? "meetingClient.locationSavedNearby" : "meetingClient.locationNearby",
      isBusy: true,
    });
    // Stays undefined if the browser gives no position. The catch tells the two failures apart by
    // it: without a position the message is locationFailed, with one it is
    // locationNearbyUnavailable.
    let known = position;
    try {
      known ??= await currentPosition(signal);
      if (apply) onPosition(known);
      const results = await client.nearbyLocations(meetingId, known, signal);
      if (!signal.aborted) setState({ ...NOTHING, results });
    } catch {
      const message = known ? "meetingClient.locationNearbyUnavailable" : "meetingClient.locationFailed";
      if (!signal.aborted) setState({ ...NOTHING, message });
    }
  }

  async function searchKeyword(keyword: string): Promise<void> {
    searches.current.keyword?.abort();
    const { signal } = (searches.current.keyword = new AbortController());
    // Earlier results stay in view while a text is searched, whereas searchNearby empties the list
    // first.
    setState((last) => ({ ...last, isBusy: true }));
    try {
      const results = await client.suggestLocations(meetingId, keyword, signal);
      if (!signal.aborted) setState({ ...NOTHING, results });
    } catch (error) {
      if (signal.aborted) return;
      const isExhausted = /\bMEETING_LOCATION_SEARCH_QUOTA_EXHAUSTED\b/.test(failureText(error));
      productToast.error(
        t(isExhausted ? "meetingClient.locationSearchQuotaExhausted" : "meetingClient.locationSearchFailed"),
      );
      setState(NOTHING);
    }
  }

  return { ...state, searchNearby, searchKeyword };
}
