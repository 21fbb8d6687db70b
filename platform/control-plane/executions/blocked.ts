import { CONTINUED_RUN, UNATTENDED_RUN } from "@corvane/client-sdk/automations/prompt.ts";
import { earlierLine, earlierText, firstWithRoom } from "@corvane/client-sdk/text/earlierTexts.ts";
import { saidTimesFor } from "../models/today.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import { MAX_TOLD_STEPS, stepsTaken } from "./messages.ts";
import type { WorkPlace } from "./services.ts";
import { selectExecutions, taskOf, type Execution } from "./store.ts";
import { mayHaveActed } from "./transitions.ts";

const MAX_CUT_OFF = 3;
/** Of the latest runs. Whoever goes on with what was cut off before those says with what. */
const MAX_RUNS_AGO = 10;
const CUT_OFF_STATES = ["FAILED", "CANCELLED", "EXPIRED"];

/** People read this beside the run, and answer it in a comment. */
export function blockedIn(plane: ControlPlane, reader: WorkspaceCaller, workItemId: string): string[] {
  const timeOf = saidTimesFor(plane, reader);
  const blocked = selectExecutions(
    plane,
    fragment`work_item_id = ${workItemId} AND record ->> 'failureCode' = 'TASK_BLOCKED'
      AND record ->> 'visibility' = 'WORKSPACE' ORDER BY position`,
  );
  // Tried again, it may fail of the same.
  const latest = new Map(blocked.map(({ record }) => [record.failureSafeMessage ?? "", record]));
  return [...latest].map(([text, { workerName, finishedAt = "" }]) =>
    earlierLine(workerName, earlierText(text), { at: timeOf(finishedAt) }),
  );
}

/** An automation's, with the same words as the one before, which had perhaps done some of it. */
export const isNextRun = (prompt: string) =>
  prompt.includes(UNATTENDED_RUN) && !prompt.includes(CONTINUED_RUN);

/** Whoever goes on with an automation's run has nothing left of what those before it had done. */
function withoutEarlierRuns(plane: ControlPlane, latest: readonly Execution[]): readonly Execution[] {
  const prompts = latest.map(({ record }) => taskOf(plane, record.id).prompt);
  const begun = prompts.findIndex(isNextRun);
  return begun < 0
    ? latest
    : latest.filter((_, index) => index <= begun || !prompts[index]?.includes(UNATTENDED_RUN));
}

/**
 * What the latest runs had done there that have ended without a result. Who has answered a question since needn't have told
 * all of it.
 */
export function cutOffIn(plane: ControlPlane, reader: WorkspaceCaller, place: WorkPlace): string[] {
  const timeOf = saidTimesFor(plane, reader);
  const there =
    "workItemId" in place
      ? fragment`work_item_id = ${place.workItemId} AND record ->> 'visibility' = 'WORKSPACE'`
      : fragment`source_id = ${place.conversationId} AND record ->> 'workerId' = ${place.workerId}
          AND record ->> 'requesterId' = ${reader.actorId}`;
  const latest = selectExecutions(
    plane,
    fragment`${there} AND control ->> 'isTakenBack' IS NULL
      ORDER BY position DESC LIMIT ${MAX_RUNS_AGO}`,
  );
  const cutOff = withoutEarlierRuns(plane, latest).filter(({ record }) =>
    CUT_OFF_STATES.includes(record.state),
  );
  const told = cutOff.toReversed().flatMap((execution) => {
    const { id, requesterId, workerName, finishedAt = "" } = execution.record;
    const isOthers = requesterId !== reader.actorId;
    if (isOthers && !mayHaveActed(execution)) return [];
    const steps = stepsTaken(plane, id, isOthers);
    return steps.length > 0 ? earlierLine(workerName, steps.join("\n"), { at: timeOf(finishedAt) }) : [];
  });
  // Of those that had begun with something.
  const last = told.slice(-MAX_CUT_OFF);
  return last.slice(firstWithRoom(last, MAX_TOLD_STEPS));
}
