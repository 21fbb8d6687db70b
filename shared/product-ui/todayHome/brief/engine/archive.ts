import {
  currentTodayBriefEdition,
  nextTodayBriefEditions,
  type TodayBriefEditionId,
} from "@corvane/client-sdk/todayHome/brief/editionTimes.ts";
import {
  previousTodayBriefEdition,
  readDisplayedTodayBriefEditions,
  recordDisplayedTodayBriefEdition,
} from "@corvane/client-sdk/todayHome/brief/edition/earlier.ts";
import type { BriefStorage } from "@corvane/client-sdk/todayHome/brief/edition/factsCheckpoint.ts";
import {
  readTodayBriefEdition,
  type TodayBriefEdition,
} from "@corvane/client-sdk/todayHome/brief/edition/stored.ts";
import type { TodayBriefEditionPort } from "@corvane/client-sdk/todayHome/brief/editions.ts";
import type { TodayBriefSource } from "@corvane/client-sdk/todayHome/brief/source.ts";
import { readTodayBriefBatches, type TodayBriefBatch } from "@corvane/client-sdk/todayHome/briefBatches.ts";
import { isUnusableTodayBriefAnswer } from "@corvane/client-sdk/todayHome/brief/generationFailure.ts";
import { classifyTodayBriefFailure } from "@corvane/client-sdk/todayHome/briefFailure.ts";
import { isLastingModelFailure } from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import type { TodayBriefSchedule } from "@corvane/client-sdk/todayHome/settings.ts";
import type { TodayBriefStage } from "./compose.ts";

/** How far the current edition is. */
export type TodayBriefWork = { readonly edition: TodayBriefEditionId } & (
  | {
      readonly status: "composing";
      readonly stage: TodayBriefStage;
      readonly draft?: TodayBriefEdition | undefined;
    }
  /** Another desktop composes it. */
  | { readonly status: "elsewhere" }
  /** It goes on by itself, once the network or the model answers again. */
  | { readonly status: "waiting"; readonly draft?: TodayBriefEdition | undefined }
  /** "unusable" has failed because of what the model answers. */
  | {
      readonly status: "stopped" | "failed" | "unusable";
      readonly draft?: TodayBriefEdition | undefined;
      /** The code of what only people can mend, as a refused key. */
      readonly reason?: string | undefined;
    }
  /** There was nothing to write about. */
  | { readonly status: "empty" }
);

export interface TodayBriefArchiveState {
  /** Newest first; undefined while they load for the first time. */
  readonly editions: readonly TodayBriefEdition[] | undefined;
  readonly schedule?: TodayBriefSchedule | undefined;
  readonly work?: TodayBriefWork | undefined;
  /** The last attempt to read them has failed. */
  readonly isOutOfReach?: boolean;
}

export interface TodayBriefArchive {
  readonly state: () => TodayBriefArchiveState;
  readonly subscribe: (listener: () => void) => () => void;
  /**
   * Reads again what may have changed, here or on another desktop, and composes what is due. What has failed waits for
   * its next attempt, unless it failed offline and the computer is back online.
   */
  readonly refresh: (isBackOnline?: boolean) => Promise<void>;
  /** Another request has just failed: nobody has to wait until the archive's own give up, too. */
  readonly noteOutOfReach: () => void;
  /** Looks at the clock, for when a timer may have been late. */
  readonly wake: () => void;
  /** A brief can't be written without a model. */
  readonly setHasModel: (hasModel: boolean) => void;
  /** What has failed, or waits for a model that did, may succeed with the one that is chosen now. */
  readonly modelsChanged: () => void;
  /** Goes on with an edition that was stopped or has failed. */
  readonly resume: () => void;
  readonly stop: () => void;
  /** The member has the home page before them: briefs are written only for those who do now and then. */
  readonly noteVisit: () => void;
  /** The member has it on their page, so it needs no notice. */
  readonly markShown: (edition: TodayBriefEdition) => void;
  /** Leaves the record as it is, for the next start to go on with. */
  readonly close: () => void;
}

interface ArchiveOptions {
  readonly storage: BriefStorage;
  /** Called when an edition that is due is there to be read. Whoever tells of it later asks first whether it was shown. */
  readonly onReady?: (edition: TodayBriefEdition, isShown: () => boolean) => void;
  readonly isOnline?: () => boolean;
  readonly now?: () => number;
}

/** An edition begins to be written so long before its time. */
const AHEAD_MS = 10 * 60_000;
/** Nobody pays for briefs that have found no reader for so long. */
const ATTENTION_MS = 7 * 24 * 60 * 60_000;
/** A page that is open shows an edition at once, and then there is nothing to announce. */
const SHOWN_WITHIN_MS = 2000;
/** Timers rest while the computer sleeps, so a long one would be late by the whole night. */
const LONGEST_REST_MS = 60_000;
const MIN_RETRY_MS = 10_000;
const RETRY_MS = 60_000;
const RETRIES_MS = [RETRY_MS, 5 * 60_000, 15 * 60_000, 30 * 60_000];
const PASSING = ["TIMEOUT", "RATE_LIMIT", "UPSTREAM_5XX", "UNKNOWN"];

type Execution = Extract<
  Awaited<ReturnType<TodayBriefEditionPort["open"]>>,
  { outcome: "opened" }
>["execution"];

interface Run {
  stop?: "member" | "closed";
  execution?: Execution;
}

class Stopped extends Error {
  override readonly name = "AbortError";
}

/** Names this desktop to the record of editions, so that it goes on at once after a restart. */
function ownDesktopId(storage: BriefStorage, storageKey: string): string {
  const key = `${storageKey}:desktop`;
  const known = storage.getItem(key);
  if (known !== null) return known;
  const id = crypto.randomUUID();
  storage.setItem(key, id);
  return id;
}

/** The member's editions, and the engine that writes them when their time comes. At rest it is one timer. */
export function createTodayBriefArchive(
  source: TodayBriefSource,
  { storage, onReady, isOnline = () => true, now = Date.now }: ArchiveOptions,
): TodayBriefArchive {
  const { storageKey, locale } = source;
  const latestKey = `${storageKey}:latest:${locale}`;
  const visitKey = `${storageKey}:visited`;
  const listeners = new Set<() => void>();
  const cached = readTodayBriefBatches(storage.getItem(latestKey) ?? "[]").flatMap(
    (batch) => readTodayBriefEdition(batch) ?? [],
  );
  let state: TodayBriefArchiveState = { editions: cached.length > 0 ? cached : undefined };
  let hasModel = false;
  let isLoaded = false;
  let isClosed = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let run: Run | undefined;
  /** Of the edition that was begun last. */
  let latestExecution: Execution | undefined;
  let failures = 0;
  /** Until then nothing is composed: a model that has just failed would fail again. */
  let restsUntil = 0;
  let waitsForConnection = false;
  let announced: string | undefined;

  function change(next: Partial<TodayBriefArchiveState>): void {
    if (isClosed) return;
    state = { ...state, ...next };
    for (const listener of listeners) listener();
  }

  let visitedAt = Number(storage.getItem(visitKey) ?? 0);
  function noteVisit(): void {
    visitedAt = now();
    try {
      storage.setItem(visitKey, String(visitedAt));
    } catch {
      // It counts until the next start.
    }
  }
  // Whoever is new here gets a week to find the page.
  if (visitedAt === 0) noteVisit();

  function wakeAt(time: number): void {
    clearTimeout(timer);
    if (isClosed) return;
    const rest = Math.max(1000, time - now());
    timer = setTimeout(
      () => (rest > LONGEST_REST_MS ? wakeAt(time) : evaluate()),
      Math.min(rest, LONGEST_REST_MS),
    );
  }

  function keepLatest(): void {
    const [latest] = state.editions ?? [];
    try {
      storage.setItem(latestKey, JSON.stringify(latest ? [latest] : []));
    } catch {
      // It only lets the page open without a network.
    }
  }

  async function loadEditions(): Promise<void> {
    const batches = await source.loadBatches();
    // A source that was withdrawn since makes another publication of an edition.
    const keyOf = ({ id, generatedAt, publication }: TodayBriefBatch) =>
      JSON.stringify([id, generatedAt, publication]);
    const known = new Map(state.editions?.map((edition) => [keyOf(edition), edition]));
    // Checking them takes a while: each gets a task of its own, once.
    const editions: TodayBriefEdition[] = [];
    for (const batch of batches) {
      const seen = known.get(keyOf(batch));
      if (!seen) await new Promise((resolve) => setTimeout(resolve));
      const edition = seen ?? readTodayBriefEdition(batch);
      if (edition) editions.push(edition);
    }
    change({ editions });
    keepLatest();
  }

  /** Composes what is due, and sets the timer for what comes next. */
  function evaluate(): void {
    const { schedule, editions, work } = state;
    if (isClosed || run || !isLoaded || !schedule) return;
    const hasTimes = Boolean(schedule.morningAt ?? schedule.eveningAt);
    if (!hasTimes) return clearTimeout(timer);

    const shown = currentTodayBriefEdition(schedule, now());
    const ready = editions?.find(({ id }) => id === shown.id);
    if (ready && shown.kind !== "welcome" && announced !== ready.id) {
      announced = ready.id;
      const isShown = () =>
        readDisplayedTodayBriefEditions(storage, storageKey).some(({ batchId }) => batchId === ready.id);
      setTimeout(() => {
        if (!isClosed && !isShown()) onReady?.(ready, isShown);
      }, SHOWN_WITHIN_MS);
    }
    const next = nextTodayBriefEditions(schedule, now()).flatMap(({ at }) => [at - AHEAD_MS, at]);
    wakeAt(Math.min(...[...next, restsUntil].filter((at) => at > now())));

    const due = currentTodayBriefEdition(schedule, now() + AHEAD_MS);
    const isWritten = editions?.some(({ id }) => id === due.id || due.kind === "welcome") === true;
    const isSettled = work?.edition.id === due.id && work.status !== "waiting" && work.status !== "elsewhere";
    const isAwaited = now() - visitedAt < ATTENTION_MS;
    if (hasModel && isAwaited && !isWritten && !isSettled && restsUntil <= now()) void write(due);
  }

  async function write(edition: TodayBriefEditionId, mode?: "resume"): Promise<void> {
    const current: Run = {};
    run = current;
    let draft: TodayBriefEdition | undefined;
    restsUntil = 0;
    waitsForConnection = false;
    const throwIfStopped = () => {
      if (current.stop) throw new Stopped("The brief was stopped.");
    };
    const finish = async (status: "completed" | "failed" | "cancelled") => {
      await current.execution?.update({ action: "finish", status });
    };
    const settle = (work: TodayBriefWork | undefined) => change({ work });
    settle({ edition, status: "composing", stage: "collecting" });
    try {
      const { kind, localDate } = edition;
      const opening = { kind, localDate, locale, desktopId: ownDesktopId(storage, storageKey) };
      let opened = await source.editions.open({ ...opening, ...(mode && { mode }) });
      // What has failed before this start may succeed now. What the member has stopped stays so.
      if (opened.outcome === "ended" && opened.status === "failed")
        opened = await source.editions.open({ ...opening, mode: "resume" });
      if (opened.outcome === "busy") {
        settle({ edition, status: "elsewhere" });
        // A lease lasts no longer than that, whatever this computer's clock says.
        const left = Date.parse(opened.leaseUntil) + 1000 - now();
        restsUntil = now() + Math.min(Math.max(left, MIN_RETRY_MS), RETRY_MS);
        return;
      }
      if (opened.outcome === "ended") {
        await loadEditions();
        const isWritten = state.editions?.some(({ id }) => id === edition.id);
        const status = opened.status === "cancelled" ? "stopped" : "failed";
        return settle(isWritten ? undefined : { edition, status });
      }
      const { execution } = opened;
      current.execution = execution;
      latestExecution = execution;
      throwIfStopped();
      const { composeTodayBriefEdition } = await import("./compose.ts");
      const written = await composeTodayBriefEdition({
        source,
        storage,
        desktopId: opening.desktopId,
        edition,
        timeZone: state.schedule?.timeZone ?? new Intl.DateTimeFormat().resolvedOptions().timeZone,
        execution,
        previousEdition: previousTodayBriefEdition(edition, state.editions ?? []),
        // The welcome gives way to the first edition, which tells all of it.
        earlier: (state.editions ?? []).filter(({ id, kind }) => id !== edition.id && kind !== "welcome"),
        throwIfStopped,
        onProgress(stage, next) {
          draft = next ?? draft;
          if (!current.stop) settle({ edition, status: "composing", stage, draft });
        },
      });
      throwIfStopped();
      await source.saveBatch(written);
      await finish("completed");
      failures = 0;
      change({
        editions: [written, ...(state.editions ?? []).filter(({ id }) => id !== written.id)],
        work: undefined,
      });
      keepLatest();
    } catch (failure) {
      if (current.stop === "member") await finish("cancelled").catch(() => undefined);
      if (current.stop) return;
      const classified = classifyTodayBriefFailure(failure);
      const { code, details, stage } = classified;
      const isUnusable = isUnusableTodayBriefAnswer(classified);
      const sourceCode = String(details["sourceCode"]);
      const reason = isLastingModelFailure(sourceCode) ? sourceCode : undefined;
      const isPassing = PASSING.includes(code) && !isUnusable && !reason;
      if (details["sourceCode"] === "TODAY_BRIEF_LEASE_LOST") {
        settle({ edition, status: "elsewhere" });
        restsUntil = now() + RETRY_MS;
      } else if (isPassing && (!isOnline() || failures < RETRIES_MS.length)) {
        settle({ edition, status: "waiting", draft });
        restsUntil = now() + (RETRIES_MS[failures] ?? RETRY_MS);
        waitsForConnection = !isOnline();
        if (!waitsForConnection) failures += 1;
      } else {
        failures = 0;
        const status = code === "NO_CARD_CANDIDATE" ? "empty" : isUnusable ? "unusable" : "failed";
        // Its cards have been found wrong, or what they rest on is gone.
        const isRefused = code === "NO_CARD_CANDIDATE" || stage === "assembly-insufficient-material";
        settle({ edition, status, draft: isRefused ? undefined : draft, ...(reason && { reason }) });
        // Whoever asks again later wants to know what has happened since.
        const forgotten = {
          action: "checkpoint",
          stage: "prepared-batch",
          signature: "",
          value: null,
        } as const;
        if (status === "empty") await current.execution?.update(forgotten).catch(() => undefined);
        await finish("failed").catch(() => undefined);
      }
    } finally {
      // The member may have begun another one since they stopped this.
      if (run === current) {
        run = undefined;
        evaluate();
      }
    }
  }

  /** A source that is withdrawn takes along all that was prepared, and so the cards that are finished already. */
  async function checkDraft(): Promise<void> {
    const execution = latestExecution;
    if (!execution || !state.work || !("draft" in state.work && state.work.draft)) return;
    try {
      const { status, checkpoints } = await execution.refresh();
      if (status === "completed" || checkpoints["prepared-batch"]) return;
    } catch (failure) {
      // Another desktop goes on with it, and knows what is left.
      if (classifyTodayBriefFailure(failure).details["sourceCode"] !== "TODAY_BRIEF_LEASE_LOST") return;
    }
    const { work } = state;
    if (execution !== latestExecution || !work || !("draft" in work)) return;
    change({ work: { ...work, draft: undefined } });
    if (!run) return;
    run.stop = "closed";
    run = undefined;
    void write(work.edition);
  }

  function resume(): void {
    const { work } = state;
    if (!run && work) void write(work.edition, "resume");
  }

  const hasFailed = () => state.work?.status === "failed" || state.work?.status === "unusable";

  function modelsChanged(): void {
    restsUntil = 0;
    failures = 0;
    if (hasModel && hasFailed()) resume();
    else evaluate();
  }

  return {
    state: () => state,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    async refresh(isBackOnline = false) {
      if (isBackOnline && waitsForConnection) restsUntil = 0;
      try {
        const [schedule] = await Promise.all([source.loadSchedule(), loadEditions()]);
        change({ schedule, isOutOfReach: false });
      } catch (failure) {
        change({ isOutOfReach: true });
        throw failure;
      }
      isLoaded = true;
      const { work } = state;
      if (work && state.editions?.some(({ id }) => id === work.edition.id)) change({ work: undefined });
      else await checkDraft();
      evaluate();
    },
    noteOutOfReach: () => change({ isOutOfReach: true }),
    wake: evaluate,
    setHasModel(next) {
      const isNew = next && !hasModel;
      hasModel = next;
      // The list of models may only have been out of reach, so what waits goes on waiting.
      if (isNew && hasFailed()) resume();
      else evaluate();
    },
    modelsChanged,
    resume,
    stop() {
      const { work } = state;
      if (!run || work?.status !== "composing") return;
      run.stop = "member";
      // Ends the call to the model too, which the host makes.
      void run.execution?.update({ action: "finish", status: "cancelled" }).catch(() => undefined);
      run = undefined;
      const { edition, draft } = work;
      change({ work: { edition, draft, status: "stopped" } });
    },
    noteVisit() {
      noteVisit();
      evaluate();
    },
    markShown: (edition) => void recordDisplayedTodayBriefEdition(storage, storageKey, edition),
    close() {
      if (run) run.stop ??= "closed";
      isClosed = true;
      clearTimeout(timer);
    },
  };
}
