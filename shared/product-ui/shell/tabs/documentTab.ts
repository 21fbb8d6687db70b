import { createContext, use, useEffect, useEffectEvent } from "react";
import { createSignal } from "../../data/signal.ts";

/**
 * Resolves to whether the tab's content may be discarded; undefined when nothing would be lost by now. `isSlow` says that
 * something there has been sent and isn't answered yet.
 */
export type CloseGuard = (isSlow: boolean) => boolean | undefined | Promise<boolean | undefined>;

interface GuardOptions {
  /** Saves what it guards, before anybody is asked about the rest, and resolves to whether that succeeded. */
  readonly save?: () => Promise<boolean>;
  /**
   * What it asks about, unless that is texts. Whoever gives up one thing is still asked about the others, and once about
   * each.
   */
  readonly question?: "changes" | "shownOnce";
  /** What it stands in and may go without its tab, such as the content of a page's tabs. */
  readonly parts?: readonly symbol[];
  /**
   * What runs there goes on in another workspace, and ends only with the sign-in or the window's page. Whoever gives up
   * their texts is asked about it, too.
   */
  readonly outlivesWorkspace?: boolean;
}

/** What is being sent to the host, and whether that was accepted. */
interface Write {
  isAccepted?: boolean;
  readonly answered: Promise<unknown>;
}

export interface DocumentTab {
  /** Returns the function that removes the guard. */
  readonly addCloseGuard: (guard: CloseGuard, options?: GuardOptions) => () => void;
  /** Returns the function that takes the answer. */
  readonly beginWrite: () => (isAccepted: boolean) => void;
  /** Gives the tab another route and keeps its title. */
  readonly replaceRoute: (route: string) => Promise<boolean>;
}

export const DocumentTabContext = createContext<DocumentTab | undefined>(undefined);
export const DocumentTabVisibleContext = createContext(true);

/** Whether the enclosing tab is the one on screen; true outside of tabs. */
export const useDocumentTabVisible = (): boolean => use(DocumentTabVisibleContext);

/**
 * While `dirty`, `guard` is asked before the tab is closed or navigated elsewhere, and before the window, the workspace
 * or the sign-in ends. What is typed outside of tabs is asked about only then.
 */
export function useTabCloseGuard(
  dirty: boolean,
  guard: CloseGuard,
  { save, question }: Pick<GuardOptions, "save" | "question"> = {},
): void {
  const { addCloseGuard } = useSurroundingTab();
  const ask = useEffectEvent(guard);
  const saveNow = useEffectEvent(async () => (await save?.()) !== false);
  const savesItself = save !== undefined;
  useEffect(
    () =>
      dirty
        ? addCloseGuard((isSlow) => ask(isSlow), {
            ...(savesItself && { save: () => saveNow() }),
            ...(question && { question }),
          })
        : undefined,
    [dirty, addCloseGuard, savesItself, question],
  );
}

interface Entry extends GuardOptions {
  readonly tabKey: string | undefined;
}

/** All that is unsaved in this window, with the tab that holds it. */
const closeGuards = new Map<CloseGuard, Entry>();
const { emit, subscribe } = createSignal();

export function registerCloseGuard(
  tabKey: string | undefined,
  guard: CloseGuard,
  options?: GuardOptions,
): () => void {
  closeGuards.set(guard, { tabKey, ...options });
  emit();
  return () => {
    closeGuards.delete(guard);
    emit();
  };
}

const writes = new Map<Write, string | undefined>();
/** The one that is just beginning. If it leads away itself, it can't wait for its own answer. */
let beginning: Write | undefined;

/** Whoever leaves its tab meanwhile waits for the answer. */
export function registerWrite(tabKey: string | undefined): (isAccepted: boolean) => void {
  const { promise, resolve } = Promise.withResolvers<void>();
  const write: Write = { answered: promise };
  writes.set(write, tabKey);
  beginning = write;
  queueMicrotask(() => {
    if (beginning === write) beginning = undefined;
  });
  return (isAccepted) => {
    write.isAccepted = isAccepted;
    writes.delete(write);
    resolve();
  };
}

const OUTSIDE_TABS: DocumentTab = {
  addCloseGuard: (guard, options) => registerCloseGuard(undefined, guard, options),
  beginWrite: () => registerWrite(undefined),
  replaceRoute: async () => false,
};

/** The enclosing tab, or the window itself. */
export const useSurroundingTab = (): DocumentTab => use(DocumentTabContext) ?? OUTSIDE_TABS;

/** Parts whose unsaved content their user has just given up. */
const given = new Set<symbol>();

/** Replaces a part of a page, at once if nothing in it is unsaved, or else when its user gives it up. */
export function leavePart(part: symbol, leave: () => unknown): unknown {
  const asked = confirmDiscard(({ parts }) => parts?.includes(part) === true);
  if (!asked) return leave();
  return asked.then((mayLeave) => {
    if (!mayLeave) return undefined;
    // Where that is a navigation, it would ask again.
    given.add(part);
    setTimeout(() => given.delete(part));
    return leave();
  });
}

/** Whoever leaves waits no longer for an answer. */
const SLOW_ANSWER_MS = 2000;
/** Until the page shows an answer. */
const DRAWN_WITHIN_MS = 20;

const wait = (milliseconds: number) => new Promise((resolve) => void setTimeout(resolve, milliseconds));

/** Whether all that is being sent was accepted; undefined when that takes long. */
async function answerOf(sent: readonly Write[]): Promise<boolean | undefined> {
  if (sent.length === 0) return true;
  await Promise.race([Promise.all(sent.map(({ answered }) => answered)), wait(SLOW_ANSWER_MS)]);
  await wait(DRAWN_WITHIN_MS);
  if (sent.some(({ isAccepted }) => isAccepted === false)) return false;
  return sent.every(({ isAccepted }) => isAccepted) || undefined;
}

/** Whether a field has saved itself; only then nobody is asked about it. */
function followSave(save: () => Promise<boolean>): Write {
  const write: Write = {
    answered: save().then((isSaved) => {
      write.isAccepted = isSaved;
    }),
  };
  return write;
}

/**
 * Asks once about all texts, once about each other thing, and then about what runs; undefined when there is nothing, so
 * that nobody has to wait. What saves itself does so first, and what is being saved isn't asked about, unless that takes
 * long. If it fails, its form stays and says so.
 */
function confirmDiscard(isLeft: (entry: Entry) => boolean): Promise<boolean> | undefined {
  const guards = () =>
    [...closeGuards].filter(([, entry]) => isLeft(entry) && !entry.parts?.some((part) => given.has(part)));
  const left = guards();
  if (left.length === 0) return undefined;
  const asking = beginning;
  return (async () => {
    // A form whose own answer leads away is busy from then on.
    await Promise.resolve();
    const saves = new Map(left.flatMap(([guard, { save }]) => (save ? [[guard, followSave(save)]] : [])));
    const tabs = new Set(left.map(([, { tabKey }]) => tabKey));
    const answer = await answerOf([
      ...saves.values(),
      ...[...writes].flatMap(([write, tabKey]) => (tabs.has(tabKey) && write !== asking ? [write] : [])),
    ]);
    if (answer === false && saves.size === 0) return false;
    const unsaved = [...saves].flatMap(([guard, { isAccepted }]) => (isAccepted ? [] : [guard]));
    const others = guards().flatMap(([guard, { outlivesWorkspace }]) =>
      saves.has(guard) || outlivesWorkspace ? [] : [guard],
    );
    const givenUp = new Set<GuardOptions["question"]>();
    for (const guard of [...unsaved, ...others]) {
      const question = closeGuards.get(guard)?.question;
      if (givenUp.has(question)) continue;
      const mayDiscard = await guard(answer === undefined);
      if (mayDiscard === false) return false;
      if (mayDiscard) givenUp.add(question);
    }
    for (const [guard, { outlivesWorkspace }] of guards())
      if (outlivesWorkspace && (await guard(answer === undefined)) === false) return false;
    return true;
  })();
}

export const confirmDocumentTabsClose = (tabKeys: readonly string[]): Promise<boolean> | undefined =>
  confirmDiscard(({ tabKey }) => tabKey !== undefined && tabKeys.includes(tabKey));

/** Before all that the window shows goes: with its page or the sign-in, or else with the workspace. */
export const confirmWindowLeave = (endsPage = true): Promise<boolean> | undefined =>
  confirmDiscard(({ outlivesWorkspace }) => endsPage || !outlivesWorkspace);

export const hasUnsaved = (): boolean => closeGuards.size > 0;
export const onUnsavedChange = subscribe;
