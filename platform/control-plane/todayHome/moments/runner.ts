import { setImmediate as nextTurn, setTimeout as wait } from "node:timers/promises";
import type { ControlPlane, StopHook, WorkspaceCaller } from "../../module.ts";
import { runPeriodically } from "../../periodic.ts";
import { serviceKey } from "../../services.ts";
import { announceMoments } from "./announcements.ts";
import { answerComment, leaveUnanswered, pendingComments } from "./comments.ts";
import {
  hasChanges,
  nextChanges,
  noteChanges,
  publishChange,
  settleChange,
  workspacesWithChanges,
} from "./publisher.ts";
import { callerOf } from "./store.ts";
import { finishTranslation, pendingTranslations, saveTranslation } from "./translations.ts";

const INTERVAL_MS = 10_000;
/** A model that hangs holds up only its own workspace, and there no more than so many at a time. */
const LANES = 4;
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

/** Writes posts, replies and translations. What is due stands in the database, so a restart loses nothing. */
export class MomentRunner {
  readonly #plane: ControlPlane;
  readonly #stop = new AbortController();
  readonly #jobs = new Map<string, { readonly actorId: string; readonly done: Promise<void> }>();
  /** How many of a workspace's changes are written about at the same time. */
  readonly #lanes = new Map<string, number>();
  #run: Promise<void> | undefined;

  constructor(plane: ControlPlane) {
    this.#plane = plane;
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
    for (const workspaceId of workspacesWithChanges(this.#plane)) {
      for (let lanes = this.#lanes.get(workspaceId) ?? 0; lanes < LANES; lanes += 1)
        void this.#followChanges(workspaceId);
    }
    announceMoments(this.#plane, this.#stop.signal);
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
      const jobs = [...this.#jobs.values()];
      const own = jobs.filter((job) => job.actorId === actorId);
      if (own.length === 0 && !hasChanges(this.#plane, caller)) break;
      const next = Promise.race((own.length > 0 ? own : jobs).map(({ done }) => done));
      isOver = await Promise.race([next.then(() => nextTurn(false)), deadline]);
    }
    timer.abort();
    announceMoments(this.#plane, this.#stop.signal);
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

  /** Writes about one change after the other, until none is left. */
  async #followChanges(workspaceId: string): Promise<void> {
    const plane = this.#plane;
    const keyOf = (change: { readonly actorId: string; readonly subject: string }) =>
      `change:${workspaceId}:${change.actorId}:${change.subject}`;
    // The database closes as soon as the jobs have stopped.
    const next = () =>
      this.#stop.signal.aborted
        ? undefined
        : nextChanges(plane, workspaceId, LANES + 1).find((change) => !this.#jobs.has(keyOf(change)));
    this.#lanes.set(workspaceId, (this.#lanes.get(workspaceId) ?? 0) + 1);
    for (let change = next(); change; change = next()) {
      const current = change;
      await this.#do({
        ...current,
        key: keyOf(current),
        run: (caller) => publishChange(plane, caller, current),
        giveUp: () => settleChange(plane, current),
      });
      // Thousands of changes may come at once.
      await nextTurn();
    }
    const lanes = (this.#lanes.get(workspaceId) ?? 1) - 1;
    if (lanes === 0) this.#lanes.delete(workspaceId);
    else this.#lanes.set(workspaceId, lanes);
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
