import { setTimeout as wait } from "node:timers/promises";
import type { ControlPlane, StopHook, WorkspaceCaller } from "../../module.ts";
import { runPeriodically } from "../../periodic.ts";
import { serviceKey } from "../../services.ts";
import { announceMoments } from "./announcements.ts";
import { answerComment, leaveUnanswered, pendingComments } from "./comments.ts";
import { dueChanges, noteChanges, publishChange, settleChange } from "./publisher.ts";
import { callerOf } from "./store.ts";
import { finishTranslation, pendingTranslations, saveTranslation } from "./translations.ts";

const INTERVAL_MS = 10_000;
/** A model that hangs holds up only its own workspace, and no more than this many of its jobs. */
const MAX_JOBS_OF_WORKSPACE = 4;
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
  readonly #running = new Map<string, Job & { readonly done: Promise<void> }>();

  #isMoreDue = false;

  constructor(plane: ControlPlane) {
    this.#plane = plane;
  }

  start(): StopHook {
    const stop = runPeriodically(INTERVAL_MS, () => this.run());
    return async () => {
      this.#stop.abort();
      await stop();
      await Promise.all([...this.#running.values()].map(({ done }) => done));
    };
  }

  run(): void {
    if (this.#stop.signal.aborted) return;
    noteChanges(this.#plane);
    for (const job of this.#due()) this.#begin(job);
    announceMoments(this.#plane, this.#stop.signal);
  }

  /** Looks for changes now, and waits a little for the member's posts. */
  async refresh({ workspaceId, actorId }: WorkspaceCaller): Promise<{ readonly published: number }> {
    const count = () =>
      Number(
        this.#plane.sql.get`SELECT count(*) AS total FROM today_moments
          WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}`?.["total"],
      );
    const before = count();
    this.run();
    const timer = new AbortController();
    const deadline = wait(REFRESH_MS, true, { signal: timer.signal, ref: false }).catch(() => true);
    for (let isOver = false; !isOver;) {
      const own = [...this.#running.values()].filter((job) => job.actorId === actorId);
      if (own.length === 0) break;
      isOver = await Promise.race([Promise.all(own.map(({ done }) => done)).then(() => false), deadline]);
    }
    timer.abort();
    return { published: Math.max(0, count() - before) };
  }

  #due(): Job[] {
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
      ...dueChanges(plane).map((change) => ({
        ...change,
        key: `change:${change.workspaceId}:${change.actorId}:${change.subject}`,
        run: (caller: WorkspaceCaller) => publishChange(plane, caller, change),
        giveUp: () => settleChange(plane, change),
      })),
    ];
  }

  #begin(job: Job): void {
    const ofWorkspace = [...this.#running.values()].filter(
      ({ workspaceId }) => workspaceId === job.workspaceId,
    );
    if (this.#running.has(job.key)) return;
    if (ofWorkspace.length >= MAX_JOBS_OF_WORKSPACE) {
      this.#isMoreDue = true;
      return;
    }
    const caller = callerOf(this.#plane, job, this.#stop.signal);
    if (!caller) return job.giveUp();
    const done = job
      .run(caller)
      .catch((failure: unknown) => {
        if (this.#stop.signal.aborted) return;
        console.error("[control-plane] A moment could not be written.", failure);
        job.giveUp();
      })
      .finally(() => {
        this.#running.delete(job.key);
        if (!this.#isMoreDue) return;
        this.#isMoreDue = false;
        this.run();
      });
    this.#running.set(job.key, { ...job, done });
  }
}

export const momentRunner = serviceKey<MomentRunner>("moment runner");
