import { setImmediate as nextTurn, setTimeout as wait } from "node:timers/promises";
import type { ControlPlane, StopHook, WorkspaceCaller } from "../../module.ts";
import { runPeriodically } from "../../periodic.ts";
import { serviceKey } from "../../services.ts";
import { createMomentAnnouncer } from "./announcements.ts";
import { answerComment, leaveUnanswered, pendingComments } from "./comments.ts";
import {
  hasChanges,
  nextChanges,
  noteChanges,
  publishChange,
  settleChange,
  skipQuietChanges,
  workspacesWithChanges,
  type MomentChange,
} from "./publisher.ts";
import { callerOf } from "./store.ts";
import { finishTranslation, pendingTranslations, saveTranslation } from "./translations.ts";

const INTERVAL_MS = 10_000;
/** A model that hangs holds up only its own workspace, and there no more than so many at a time. */
const LANES = 4;
/** So many changes are looked at at once, and then requests get their time. */
const TURN = 50;
const PAUSE_MS = 20;
/** The client waits for six seconds. */
const REFRESH_MS = 4000;

interface Job {
  readonly key: string;
  readonly workspaceId: string;
  readonly actorId: string;
  readonly run: (caller: WorkspaceCaller) => Promise<void>;
  /** After a failure, and for a member who has left. */
  readonly giveUp: () => void;
}

const keyOf = ({ workspaceId, actorId, subject }: MomentChange): string =>
  `change:${workspaceId}:${actorId}:${subject}`;

/** Writes posts, replies and translations. What is due stands in the database, so a restart loses nothing. */
export class MomentRunner {
  readonly #plane: ControlPlane;
  readonly #stop = new AbortController();
  readonly #announce: () => void;
  readonly #jobs = new Map<string, { readonly actorId: string; readonly done: Promise<void> }>();
  /** The workspaces whose changes are being gone through. */
  readonly #followed = new Set<string>();
  #run: Promise<void> | undefined;

  constructor(plane: ControlPlane) {
    this.#plane = plane;
    this.#announce = createMomentAnnouncer(plane, this.#stop.signal);
  }

  start(): StopHook {
    const stop = runPeriodically(INTERVAL_MS, () => this.run());
    return async () => {
      this.#stop.abort();
      await stop();
      await Promise.all([...this.#jobs.values()].map(({ done }) => done));
    };
  }

  /** Begins what members have asked for. */
  attend(): void {
    for (const job of this.#requested()) void this.#do(job);
  }

  /** One run at a time; jobs go on after it. */
  run(): Promise<void> {
    this.#run ??= this.#begin().finally(() => (this.#run = undefined));
    return this.#run;
  }

  async #begin(): Promise<void> {
    if (this.#stop.signal.aborted) return;
    this.attend();
    while (noteChanges(this.#plane)) {
      await nextTurn();
      if (this.#stop.signal.aborted) return;
    }
    for (const workspaceId of workspacesWithChanges(this.#plane)) void this.#followChanges(workspaceId);
    this.#announce();
  }

  /** Looks for changes now, and waits a little for the member's posts. */
  async refresh(caller: WorkspaceCaller): Promise<{ readonly published: number }> {
    const { workspaceId, actorId } = caller;
    const count = () =>
      Number(
        this.#plane.sql.get`SELECT count(*) AS total FROM today_moments
          WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}`?.["total"],
      );
    const before = count();
    // A run that is under way may have looked already.
    await this.#run;
    await this.run();
    const timer = new AbortController();
    const deadline = wait(REFRESH_MS, true, { signal: timer.signal, ref: false }).catch(() => true);
    for (let isOver = false; !isOver;) {
      const own = [...this.#jobs.values()].filter((job) => job.actorId === actorId);
      if (own.length === 0 && !hasChanges(this.#plane, caller)) break;
      // Changes that deserve no post are settled without a job.
      const next = own.length > 0 ? Promise.race(own.map(({ done }) => done)) : wait(PAUSE_MS);
      isOver = await Promise.race([next.then(() => nextTurn(false)), deadline]);
    }
    timer.abort();
    this.#announce();
    return { published: Math.max(0, count() - before) };
  }

  #requested(): Job[] {
    const plane = this.#plane;
    return [
      ...pendingComments(plane).map((comment) => ({
        ...comment,
        key: `comment:${comment.id}`,
        run: (caller: WorkspaceCaller) => answerComment(plane, caller, comment),
        giveUp: () => leaveUnanswered(plane, comment),
      })),
      ...pendingTranslations(plane).map((translation) => ({
        ...translation,
        key: `translation:${translation.postId}:${translation.locale}`,
        run: (caller: WorkspaceCaller) => finishTranslation(plane, caller, translation),
        giveUp: () => saveTranslation(plane, translation, undefined),
      })),
    ];
  }

  /** Goes through a workspace's changes in turns, and has posts written about those that deserve one. */
  async #followChanges(workspaceId: string): Promise<void> {
    if (this.#followed.has(workspaceId)) return;
    this.#followed.add(workspaceId);
    try {
      // The database closes as soon as the jobs have stopped.
      while (!this.#stop.signal.aborted && this.#writing(workspaceId) < LANES) {
        const changes = nextChanges(this.#plane, workspaceId, TURN).filter(
          (change) => !this.#jobs.has(keyOf(change)),
        );
        if (changes.length === 0) break;
        const change = skipQuietChanges(this.#plane, changes, this.#stop.signal);
        if (change) void this.#write(change);
        // Thousands of changes may come at once.
        await wait(PAUSE_MS, undefined, { ref: false });
      }
    } catch (failure) {
      console.error("[control-plane] The changes for moments could not be followed.", failure);
    } finally {
      this.#followed.delete(workspaceId);
    }
  }

  #writing(workspaceId: string): number {
    return [...this.#jobs.keys()].filter((key) => key.startsWith(`change:${workspaceId}:`)).length;
  }

  async #write(change: MomentChange): Promise<void> {
    await this.#do({
      ...change,
      key: keyOf(change),
      run: (caller) => publishChange(this.#plane, caller, change),
      giveUp: () => settleChange(this.#plane, change),
    });
    await this.#followChanges(change.workspaceId);
  }

  async #do({ key, actorId, workspaceId, run, giveUp }: Job): Promise<void> {
    if (this.#jobs.has(key)) return;
    const caller = callerOf(this.#plane, { workspaceId, actorId }, this.#stop.signal);
    if (!caller) return giveUp();
    const done = run(caller)
      .catch((failure: unknown) => {
        if (this.#stop.signal.aborted) return;
        console.error("[control-plane] A moment could not be written.", failure);
        giveUp();
      })
      .finally(() => this.#jobs.delete(key));
    this.#jobs.set(key, { actorId, done });
    await done;
  }
}

export const momentRunner = serviceKey<MomentRunner>("moment runner");
