import { readableEarlierLines } from "@corvane/client-sdk/text/earlierTexts.ts";
import { DELEGATION_BACKGROUND_MARKER } from "@corvane/client-sdk/workbench/delegates.ts";
import { requestOf } from "@corvane/client-sdk/workbench/promptContext.ts";
import type { ControlPlane } from "../module.ts";
import type { ExecutionTask } from "./services.ts";
import { taskOf } from "./store.ts";

const TASK_BRIEF_LENGTH = 500;

/** All that its agent is told. */
export const fullPromptOf = ({ prompt, briefing }: Pick<ExecutionTask, "prompt" | "briefing">): string =>
  [prompt, briefing].filter(Boolean).join("\n\n");

/** The request without what somebody has told of its background. */
export const taskIn = (prompt: string): string =>
  requestOf(prompt).split(DELEGATION_BACKGROUND_MARKER, 1)[0] ?? "";

/** What was asked, which all read who see the execution. Not all of them may read what else its agent is told. */
export const taskBriefOf = ({ prompt }: Pick<ExecutionTask, "prompt">): string =>
  readableEarlierLines(taskIn(prompt)).slice(0, TASK_BRIEF_LENGTH).toWellFormed();

/** Prompts held their briefings once, and others could read the beginning of all that. */
export function separateBriefings(plane: ControlPlane): void {
  const rows = plane.sql.all`SELECT attempt_id AS id FROM execution_tasks JOIN executions ON id = attempt_id
    WHERE work_item_id IS NOT NULL`;
  for (const row of rows) {
    const id = String(row["id"]);
    const { request, ...task } = taskOf(plane, id);
    const { briefing = "", ...asked } = { ...request } as { readonly briefing?: string };
    const ending = `\n\n${briefing}`.toWellFormed();
    const isJoined = briefing !== "" && task.prompt.endsWith(ending);
    const prompt = isJoined ? task.prompt.slice(0, -ending.length) : task.prompt;
    if (isJoined)
      plane.sql
        .run`UPDATE execution_tasks SET task = ${JSON.stringify({ ...task, prompt, briefing, request: asked })}
        WHERE attempt_id = ${id}`;
    plane.sql
      .run`UPDATE executions SET record = json_set(record, '$.taskBrief', ${taskBriefOf({ prompt })}) WHERE id = ${id}`;
  }
}
