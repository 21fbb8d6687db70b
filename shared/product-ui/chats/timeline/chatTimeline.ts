import { createSignal, type Subscribe } from "../../data/signal.ts";
import { isChatGone } from "../errors.ts";
import type { ChatMessage } from "../types.ts";

type Messages = readonly ChatMessage[];

/** Messages before a place, with what is known of the conversation itself. */
export interface ChatPage<View> {
  readonly view: View;
  /** In ascending order. */
  readonly messages: Messages;
  readonly hasMoreBefore: boolean;
  /** Of the conversation's last message. */
  readonly latestSequence: number;
  /** What the reader hasn't seen yet. */
  readonly unread?: UnreadMark | undefined;
}

export interface UnreadMark {
  readonly firstSequence: number;
  readonly count: number;
}

/** A contiguous part of a conversation. Unchanged messages keep their identity. */
export interface TimelineSnapshot<View = unknown> {
  readonly view: View | undefined;
  readonly messages: Messages;
  readonly loaded: boolean;
  readonly hasMoreBefore: boolean;
  readonly hasMoreAfter: boolean;
  readonly latestSequence: number;
  /** As it was when the conversation was opened. */
  readonly unread: UnreadMark | undefined;
  readonly failure?: { readonly error: unknown } | undefined;
}

/** A page that is read holds more; drawing all of it at once would be felt. */
const STEP = 30;
/** Scrolling up draws in smaller steps, which are read already. */
const OLDER_STEP = 10;
const FIRST_STEP = 25;
/** However long the conversation is, no more of it is on the page. */
const MAX_MESSAGES = 150;
/** How much is shown around a message that was looked for. */
const CONTEXT = 25;
const MAX_SEARCHED_PAGES = 20;
const MAX_SEEN = 2000;

const keepIdentity = (previous: ChatMessage | undefined, next: ChatMessage) =>
  previous && JSON.stringify(previous) === JSON.stringify(next) ? previous : next;

const firstOf = (messages: Messages): number => messages[0]?.sequence ?? 0;
const lastOf = (messages: Messages): number => messages.at(-1)?.sequence ?? 0;

/** The page without what stands before a sequence. */
function startingAt<View>(page: ChatPage<View>, first: number): ChatPage<View> {
  const messages = page.messages.filter(({ sequence }) => sequence >= first);
  const isCut = messages.length < page.messages.length;
  return { ...page, messages, hasMoreBefore: page.hasMoreBefore || isCut };
}

/** What is drawn first: the end of the page, or the surroundings of one message. */
function windowOf<View>(page: ChatPage<View>, before = Infinity, focused?: number) {
  const first = focused === undefined ? page.messages.at(-FIRST_STEP)?.sequence : focused - CONTEXT;
  const { view, messages, hasMoreBefore, latestSequence } = startingAt(page, first ?? 0);
  return { view, messages, hasMoreBefore, hasMoreAfter: before <= latestSequence, latestSequence };
}

/** The part of one conversation that is on the page. Reads run one after another. */
export class ChatTimeline<View = unknown> {
  readonly #load: (beforeSequence?: number) => Promise<ChatPage<View>>;
  readonly #changes = createSignal();
  #current: TimelineSnapshot<View> = {
    view: undefined,
    messages: [],
    loaded: false,
    hasMoreBefore: false,
    hasMoreAfter: false,
    latestSequence: 0,
    unread: undefined,
  };
  #reads: Promise<void> = Promise.resolve();
  #enteredBefore: number | undefined;
  #queuedRefresh: "end" | "whole" | undefined;
  readonly #paging = new Set<string>();
  /** Read and not shown yet: what stands before a sequence. */
  #above: { readonly before: number; readonly page: ChatPage<View> } | undefined;
  /** Every message that was on the page, for quotations. */
  readonly #seen = new Map<string, ChatMessage>();

  constructor(load: (beforeSequence?: number) => Promise<ChatPage<View>>) {
    this.#load = load;
  }

  readonly getSnapshot = (): TimelineSnapshot<View> => this.#current;

  readonly subscribe: Subscribe = (listener) => this.#changes.subscribe(listener);

  findSeen(messageId: string): ChatMessage | undefined {
    return this.#seen.get(messageId);
  }

  /** Shows the first unread message, or the end, or what stands before a sequence. */
  open(beforeSequence?: number): Promise<void> {
    return this.#read(async () => {
      const newest = await this.#load(beforeSequence);
      const { unread } = newest;
      const first = unread?.firstSequence;
      // Seldom more than a screen away: then the end is shown with it.
      if (first === undefined || first > (newest.messages.at(-FIRST_STEP)?.sequence ?? 0))
        return { ...windowOf(newest, beforeSequence), unread };
      const before = first + CONTEXT;
      return { ...windowOf(await this.#load(before), before, first), unread };
    });
  }

  /** Opens it, or, when it has been hidden meanwhile, brings up to date what it showed. */
  enter(beforeSequence?: number): Promise<void> {
    const isBack = this.#current.loaded && this.#enteredBefore === beforeSequence;
    this.#enteredBefore = beforeSequence;
    return isBack ? this.refresh(true) : this.open(beforeSequence);
  }

  /** Reads the end of what is shown again, or all of it when older messages may have changed. */
  refresh(whole = false): Promise<void> {
    if (this.#queuedRefresh) {
      if (whole) this.#queuedRefresh = "whole";
      return this.#reads;
    }
    this.#queuedRefresh = whole ? "whole" : "end";
    return this.#read(async () => {
      const readsWhole = this.#queuedRefresh === "whole";
      this.#queuedRefresh = undefined;
      this.#above = undefined;
      if (!this.#current.loaded) {
        const page = await this.#load();
        return { ...windowOf(page), unread: page.unread };
      }
      const shownEnd = this.#current.hasMoreAfter ? lastOf(this.#current.messages) + 1 : undefined;
      const page = await this.#load(shownEnd);
      const { view, latestSequence } = page;
      const { messages } = this.#current;
      const isBehind =
        messages.length > 0 && page.hasMoreBefore && firstOf(page.messages) > lastOf(messages) + 1;
      if (isBehind) return { view, latestSequence, hasMoreAfter: true };
      const first = firstOf(messages);
      let change = this.#merge(startingAt(page, first), shownEnd);
      for (let top = page; readsWhole && top.hasMoreBefore && firstOf(top.messages) > first;) {
        const before = firstOf(top.messages);
        top = await this.#load(before);
        change = this.#merge(startingAt(top, first), before, change.messages);
      }
      return { view, latestSequence, ...change };
    });
  }

  loadOlder(): Promise<void> {
    return this.#readOnce("older", async () => {
      const before = firstOf(this.#current.messages);
      if (!this.#current.hasMoreBefore || before === 0) return {};
      const page = this.#above?.before === before ? this.#above.page : await this.#load(before);
      const step = startingAt(page, page.messages.at(-OLDER_STEP)?.sequence ?? 0);
      const rest = page.messages.slice(0, -OLDER_STEP);
      this.#above =
        rest.length > 0 ? { before: firstOf(step.messages), page: { ...page, messages: rest } } : undefined;
      const { messages, hasMoreBefore } = this.#merge(step, before);
      const { hasMoreAfter } = this.#current;
      return {
        messages: messages.slice(0, MAX_MESSAGES),
        hasMoreBefore,
        hasMoreAfter: hasMoreAfter || messages.length > MAX_MESSAGES,
      };
    });
  }

  loadNewer(): Promise<void> {
    return this.#readOnce("newer", async () => {
      if (!this.#current.hasMoreAfter) return {};
      const before = lastOf(this.#current.messages) + STEP + 1;
      const page = startingAt(await this.#load(before), firstOf(this.#current.messages));
      const { messages, hasMoreBefore } = this.#merge(page, before);
      return {
        view: page.view,
        latestSequence: page.latestSequence,
        messages: messages.slice(-MAX_MESSAGES),
        hasMoreBefore: hasMoreBefore || messages.length > MAX_MESSAGES,
        hasMoreAfter: before <= page.latestSequence,
      };
    });
  }

  /** Moves to a message, or to the end without one, unless it is there already. */
  reveal(sequence?: number): Promise<void> {
    return this.#read(async () => {
      const { messages, hasMoreAfter } = this.#current;
      const isThere =
        sequence === undefined ? !hasMoreAfter : messages.some((message) => message.sequence === sequence);
      if (isThere) return {};
      const before = sequence && sequence + CONTEXT;
      return windowOf(await this.#load(before), before, sequence);
    });
  }

  /** All that the reader hadn't seen when the conversation was opened, or the latest of it, also what isn't shown. */
  async readUnread(maximum: number): Promise<Messages> {
    const first = this.#current.unread?.firstSequence ?? 0;
    let page = await this.#load();
    let messages = page.messages;
    while (page.hasMoreBefore && firstOf(messages) > first && messages.length < maximum) {
      page = await this.#load(firstOf(messages));
      messages = [...page.messages, ...messages];
    }
    return messages.filter(({ sequence }) => sequence >= first).slice(-maximum);
  }

  /** The sequence of a message that lies further up. */
  async locate(messageId: string): Promise<number | undefined> {
    const seen =
      this.#seen.get(messageId) ??
      this.#current.messages.find(({ quoted }) => quoted?.id === messageId)?.quoted;
    if (seen) return seen.sequence;
    let before = firstOf(this.#current.messages);
    for (let count = 0; count < MAX_SEARCHED_PAGES && before > 1; count += 1) {
      const { messages, hasMoreBefore } = await this.#load(before);
      const found = messages.find(({ id }) => id === messageId);
      if (found) return found.sequence;
      if (!hasMoreBefore) break;
      before = firstOf(messages);
    }
    return undefined;
  }

  /** Shows a message that the sender got back at once. One that doesn't follow on is read. */
  add(message: ChatMessage): Promise<void> {
    const { messages, hasMoreAfter, latestSequence } = this.#current;
    if (messages.some(({ id }) => id === message.id)) return Promise.resolve();
    const follows = message.sequence === latestSequence + 1 && !hasMoreAfter;
    if (!follows) return this.refresh();
    this.#publish({ messages: [...messages, message], latestSequence: message.sequence });
    return Promise.resolve();
  }

  remove(sequences: readonly number[]): void {
    const messages = this.#current.messages.filter(({ sequence }) => !sequences.includes(sequence));
    if (messages.length < this.#current.messages.length) this.#publish({ messages });
  }

  /** For a reader who stays at the end all day. */
  trim(): void {
    const { messages } = this.#current;
    if (messages.length > MAX_MESSAGES + STEP)
      this.#publish({ messages: messages.slice(-MAX_MESSAGES), hasMoreBefore: true });
  }

  /** What the page doesn't hold any more within its bounds has been deleted. */
  #merge(page: ChatPage<View>, before: number | undefined, messages = this.#current.messages) {
    const from = page.hasMoreBefore ? firstOf(page.messages) : 0;
    const to = before === undefined ? page.latestSequence : before - 1;
    const known = new Map(messages.map((message) => [message.sequence, message]));
    const older = messages.filter(({ sequence }) => sequence < from);
    return {
      messages: [
        ...older,
        ...page.messages.map((message) => keepIdentity(known.get(message.sequence), message)),
        ...messages.filter(({ sequence }) => sequence > to),
      ],
      hasMoreBefore: older.length > 0 ? this.#current.hasMoreBefore : page.hasMoreBefore,
    };
  }

  #readOnce(name: string, read: () => Promise<Partial<TimelineSnapshot<View>>>): Promise<void> {
    if (this.#paging.has(name)) return this.#reads;
    this.#paging.add(name);
    return this.#read(() => read().finally(() => this.#paging.delete(name)));
  }

  #read(read: () => Promise<Partial<TimelineSnapshot<View>>>): Promise<void> {
    return (this.#reads = this.#reads.then(async () => {
      try {
        this.#publish({ ...(await read()), loaded: true, failure: undefined });
      } catch (error) {
        this.#queuedRefresh = undefined;
        // Whoever has been taken out of a room reads nothing more of it.
        const isGone = isChatGone(error);
        if (isGone) this.#seen.clear();
        this.#publish({
          ...(isGone && { view: undefined, messages: [], loaded: false }),
          failure: { error },
        });
      }
    }));
  }

  #publish(change: Partial<TimelineSnapshot<View>>): void {
    this.#current = { ...this.#current, ...change };
    for (const message of change.messages ?? []) this.#seen.set(message.id, message);
    for (const id of this.#seen.keys().take(Math.max(0, this.#seen.size - MAX_SEEN))) this.#seen.delete(id);
    this.#changes.emit();
  }
}
