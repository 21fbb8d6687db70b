import type { MeetingClient } from "@corvane/client-sdk/meetings/client.ts";
import type { MeetingTranscript, MeetingUtterance } from "@corvane/client-sdk/meetings/records.ts";
import { useEffect, useState } from "react";
import { createStore, type Store } from "../data/store.ts";

export interface TranscriptState {
  readonly items: readonly MeetingUtterance[];
  readonly partial: MeetingTranscript["partial"];
  readonly isLoading: boolean;
  readonly error: unknown;
}

type TranscriptClient = Pick<MeetingClient, "transcript" | "subscribeChanges">;

/**
 * A meeting's whole text. While it is being recorded only what is new is read, at once with each change; later
 * changes, such as a speaker's name, concern all of it.
 */
export class TranscriptFeed {
  readonly store: Store<TranscriptState> = createStore<TranscriptState>({
    items: [],
    partial: undefined,
    isLoading: true,
    error: undefined,
  });
  readonly #client: TranscriptClient;
  readonly #meetingId: string;
  #isLive: boolean;
  #isReading = false;
  #wanted: "new" | "all" | undefined;
  #isOpen = false;

  constructor(client: TranscriptClient, meetingId: string, isLive: boolean) {
    this.#client = client;
    this.#meetingId = meetingId;
    this.#isLive = isLive;
  }

  open(): () => void {
    this.#isOpen = true;
    this.refresh("all");
    const unsubscribe = this.#client.subscribeChanges(({ meetingId, kind }) => {
      if (meetingId !== undefined && meetingId !== this.#meetingId) return;
      if (kind === undefined) this.refresh("all");
      else if (kind === "transcript.changed") this.refresh(this.#isLive ? "new" : "all");
    });
    return () => {
      this.#isOpen = false;
      unsubscribe();
    };
  }

  setLive(isLive: boolean): void {
    if (isLive === this.#isLive) return;
    this.#isLive = isLive;
    if (!isLive) this.refresh("all");
  }

  /** Changes that come while it reads are read once afterwards. */
  refresh = (what: "new" | "all" = "all"): void => {
    this.#wanted = this.#wanted === "all" ? "all" : what;
    if (!this.#isReading) void this.#read();
  };

  async #read(): Promise<void> {
    this.#isReading = true;
    while (this.#wanted && this.#isOpen) {
      const what = this.#wanted;
      this.#wanted = undefined;
      try {
        await this.#readPages(what);
        this.store.set({ isLoading: false, error: undefined });
      } catch (error) {
        this.store.set({ isLoading: false, error });
      }
    }
    this.#isReading = false;
  }

  async #readPages(what: "new" | "all"): Promise<void> {
    const shown = this.store.get().items;
    let items: readonly MeetingUtterance[] = what === "all" ? [] : shown;
    for (let after = items.at(-1)?.seq; this.#isOpen;) {
      const page: MeetingTranscript = await this.#client.transcript(this.#meetingId, after);
      if (!this.#isOpen) return;
      items = [...items, ...page.items];
      // A long text appears page by page, but one that is there doesn't shrink while it is read again.
      if (items.length >= shown.length || page.next === undefined)
        this.store.set({ items, partial: page.partial });
      if (page.next === undefined) return;
      after = page.next;
    }
  }
}

/** Give the component another key for another meeting. */
export function useTranscriptFeed(
  client: TranscriptClient,
  meetingId: string,
  isLive: boolean,
): TranscriptFeed {
  const [feed] = useState(() => new TranscriptFeed(client, meetingId, isLive));
  useEffect(() => feed.open(), [feed]);
  useEffect(() => feed.setLive(isLive), [feed, isLive]);
  return feed;
}
