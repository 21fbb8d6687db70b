import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type {
  WorkbenchHistoryPage,
  WorkbenchHistoryPageRequest,
} from "@corvane/client-sdk/workbench/historyPages.ts";
import type { ChangeSignal, HistoryActions, HistorySignal } from "../types.ts";

type Entries = readonly StructuredHistoryEntry[];

/** A contiguous window of a conversation. Unchanged entries keep their identity. */
export interface HistorySnapshot {
  readonly entries: Entries;
  readonly loaded: boolean;
  readonly hasMoreBefore: boolean;
  /** Only after a jump to an old entry. */
  readonly hasMoreAfter: boolean;
  readonly failure?: { readonly error: unknown } | undefined;
}

const PAGE_SIZE = 50;
const REFRESH_DELAY_MS = 60;
const RETRY_INTERVAL_MS = 10_000;
/** Further behind than this many pages, the window restarts at the end. */
const MAX_CATCH_UP_PAGES = 20;

function upsert(entries: Entries, entry: StructuredHistoryEntry): Entries {
  const index = entries.findLastIndex(({ sequence }) => sequence <= entry.sequence);
  return entries[index]?.sequence === entry.sequence
    ? entries.with(index, entry)
    : entries.toSpliced(index + 1, 0, entry);
}

/** Replaces the end of the window with what was read. */
function replaceTail(entries: Entries, tail: Entries): Entries {
  const from = tail[0]?.sequence ?? 0;
  const kept = entries.filter(({ sequence }) => sequence < from);
  const known = new Map(entries.slice(kept.length).map((entry) => [entry.sequence, entry]));
  return kept.concat(
    tail.map((entry) => {
      const previous = known.get(entry.sequence);
      return previous && JSON.stringify(previous) === JSON.stringify(entry) ? previous : entry;
    }),
  );
}

/** The oldest entry that may still change: unfinished work of the last turn, else the last entry. */
function oldestOpenSequence(entries: Entries): number {
  const turn = entries.slice(entries.findLastIndex(({ kind }) => kind === "user-message") + 1);
  const open = turn.find(
    (entry) => entry.kind === "tool" && ["pending", "in_progress"].includes(entry.toolCall.status),
  );
  return (open ?? entries.at(-1))?.sequence ?? Infinity;
}

/**
 * The loaded part of one conversation. Deltas are only a shortcut: whenever a revision is missed, the end
 * of the history is read again. Listeners are notified of streamed changes at most once a frame.
 */
export class TranscriptHistory {
  readonly sessionId: string | undefined;
  #actions: HistoryActions = {};
  #current: HistorySnapshot;
  #published: HistorySnapshot;
  readonly #listeners = new Set<() => void>();
  #frame: number | undefined;
  #refreshTimer: ReturnType<typeof setTimeout> | undefined;
  #revision: number | undefined;
  /** The newest revision that a change signal announced and no delta has delivered. */
  #announced: number | undefined;
  #isStale = false;
  #isRefreshQueued = false;
  /** Deltas that arrive during a read may be newer than its response. */
  #deltasDuringRead: Map<number, StructuredHistoryEntry> | undefined;
  #reads: Promise<void> = Promise.resolve();
  readonly #paging = new Set<string>();

  constructor(sessionId: string | undefined) {
    this.sessionId = sessionId;
    this.#current = {
      entries: [],
      loaded: sessionId === undefined,
      hasMoreBefore: false,
      hasMoreAfter: false,
    };
    this.#published = this.#current;
  }

  readonly getSnapshot = (): HistorySnapshot => this.#published;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  /** Loads the newest entries and follows changes until the returned function is called. */
  connect(actions: HistoryActions): () => void {
    if (this.sessionId === undefined) return () => {};
    this.#actions = actions;
    const stops = [
      actions.subscribeHistoryDeltas?.((signal) => this.#onDelta(signal)),
      actions.subscribe?.((signal) => this.#onChange(signal)),
    ];
    void this.refresh();
    // A turn that ended during an outage sends no further signal.
    const retrying = setInterval(() => {
      if (this.#current.failure) void this.refresh();
    }, RETRY_INTERVAL_MS);
    return () => {
      clearInterval(retrying);
      for (const stop of stops) stop?.();
      clearTimeout(this.#refreshTimer);
      this.#refreshTimer = undefined;
    };
  }

  refresh(): Promise<void> {
    if (this.#isRefreshQueued) return this.#reads;
    this.#isRefreshQueued = true;
    return this.#read(async () => {
      this.#isRefreshQueued = false;
      if (this.#current.hasMoreAfter) return {};
      const target = oldestOpenSequence(this.#current.entries);
      let page = await this.#page({});
      let tail = page.entries;
      const isBehind = () => page.hasMoreBefore && (tail[0]?.sequence ?? 0) > target;
      for (let count = 0; isBehind() && count < MAX_CATCH_UP_PAGES; count += 1) {
        page = await this.#page({ beforeSequence: tail[0]?.sequence ?? 0 });
        tail = page.entries.concat(tail);
      }
      const entries = isBehind() ? tail : replaceTail(this.#current.entries, tail);
      return { entries, ...(entries.length === tail.length && { hasMoreBefore: page.hasMoreBefore }) };
    });
  }

  loadOlder(): Promise<void> {
    return this.#readOnce("older", async () => {
      const first = this.#current.entries[0];
      if (!first || !this.#current.hasMoreBefore) return {};
      const { entries, hasMoreBefore } = await this.#page({ beforeSequence: first.sequence });
      return { entries: entries.concat(this.#current.entries), hasMoreBefore };
    });
  }

  loadNewer(): Promise<void> {
    return this.#readOnce("newer", async () => {
      const last = this.#current.entries.at(-1);
      if (!last || !this.#current.hasMoreAfter) return {};
      const { entries, hasMoreAfter } = await this.#page({ afterSequence: last.sequence });
      return { entries: this.#current.entries.concat(entries), hasMoreAfter };
    });
  }

  /** Moves the window to an entry, or to the end without one, unless it is there already. */
  reveal(sequence?: number): Promise<void> {
    return this.#read(async () => {
      const { entries: loaded, hasMoreAfter: isDetached } = this.#current;
      if (sequence === undefined ? !isDetached : loaded.some((entry) => entry.sequence === sequence))
        return {};
      const { entries, hasMoreBefore, hasMoreAfter } = await this.#page(
        sequence === undefined ? {} : { aroundSequence: sequence },
      );
      return { entries, hasMoreBefore, hasMoreAfter };
    });
  }

  async #page(request: WorkbenchHistoryPageRequest): Promise<WorkbenchHistoryPage> {
    const { historyPage, history } = this.#actions;
    const { sessionId = "" } = this;
    if (historyPage) return historyPage(sessionId, { limit: PAGE_SIZE, ...request });
    const entries = (await history?.(sessionId)) ?? [];
    return { entries, hasMoreBefore: false, hasMoreAfter: false, total: entries.length };
  }

  #readOnce(name: string, read: () => Promise<Partial<HistorySnapshot>>): Promise<void> {
    if (this.#paging.has(name)) return this.#reads;
    this.#paging.add(name);
    return this.#read(() => read().finally(() => this.#paging.delete(name)));
  }

  /** Reads run one after another, so each starts from the window that the last one left. */
  #read(read: () => Promise<Partial<HistorySnapshot>>): Promise<void> {
    return (this.#reads = this.#reads.then(async () => {
      const deltas = (this.#deltasDuringRead = new Map<number, StructuredHistoryEntry>());
      try {
        const change = await read();
        this.#current = { ...this.#current, ...change, loaded: true, failure: undefined };
        for (const entry of deltas.values()) this.#merge(entry);
      } catch (error) {
        this.#current = { ...this.#current, failure: { error } };
      }
      this.#deltasDuringRead = undefined;
      this.#publish();
    }));
  }

  #merge(entry: StructuredHistoryEntry): void {
    const { entries, loaded, hasMoreBefore, hasMoreAfter } = this.#current;
    const isBefore = hasMoreBefore && entry.sequence < (entries[0]?.sequence ?? 0);
    const isAfter = hasMoreAfter && entry.sequence > (entries.at(-1)?.sequence ?? 0);
    if (loaded && !isBefore && !isAfter)
      this.#current = { ...this.#current, entries: upsert(entries, entry) };
  }

  #onDelta({ sessionId, historyRevision, entry, requiresHistoryRefresh }: HistorySignal): void {
    if (sessionId !== this.sessionId) return;
    const known = this.#revision;
    this.#revision = historyRevision;
    if (requiresHistoryRefresh || (historyRevision !== known && historyRevision - 1 !== known)) {
      this.#isStale = true;
      this.#refreshSoon();
    }
    if (historyRevision >= (this.#announced ?? 0)) this.#announced = undefined;
    // A shortened tool call must not replace the whole one that is shown.
    if (requiresHistoryRefresh && this.#current.entries.some(({ sequence }) => sequence === entry.sequence))
      return;
    this.#deltasDuringRead?.set(entry.sequence, entry);
    this.#merge(entry);
    this.#frame ??= requestAnimationFrame(() => this.#publish());
  }

  #onChange({ sessionId, areas, historyRevision }: ChangeSignal): void {
    if (sessionId !== this.sessionId || !areas.includes("history")) return;
    if (historyRevision === undefined) this.#isStale = true;
    else if (historyRevision === this.#revision) return;
    else this.#announced = historyRevision;
    this.#refreshSoon();
  }

  /** The delay lets the delta of an announced revision arrive, and merges bursts into one read. */
  #refreshSoon(): void {
    this.#refreshTimer ??= setTimeout(() => {
      const isNeeded = this.#isStale || this.#announced !== undefined;
      this.#revision = this.#announced ?? this.#revision;
      this.#refreshTimer = this.#announced = undefined;
      this.#isStale = false;
      if (isNeeded) void this.refresh();
    }, REFRESH_DELAY_MS);
  }

  #publish(): void {
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame);
    this.#frame = undefined;
    this.#published = this.#current;
    for (const listener of this.#listeners) listener();
  }
}
