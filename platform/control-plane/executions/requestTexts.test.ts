/*
 * Checks that people see only the request, while the agent is also told the background and the
 * briefing. A task is queued with its briefing apart, its stored rows are rewritten into the
 * joined form, and separateBriefings has to take them apart again without changing what the agent
 * reads.
 */
import { withBackground } from "@corvane/client-sdk/workbench/promptContext.ts";
import { expect, test } from "vitest";
import { separateBriefings } from "./requestTexts.ts";
import { startTestRunner } from "./testing/runner.ts";
import { testTask } from "./testing/tasks.ts";

test("whoever sees an execution reads what was asked, and nothing else that its agent was told", async () => {
  const { plane, scope, queue, run } = await startTestRunner();
  const briefing = "The squad's rules";
  const prompt = withBackground("What the project is about", "Sum it up");
  const requester = { ...scope, locale: "en-US" } as const;
  const task = testTask(prompt, { briefing, workItemId: crypto.randomUUID() });
  const { id, taskBrief } = queue.enqueue(requester, task);
  expect(taskBrief).toBe("Sum it up");

  // As earlier versions have stored it.
  const { briefing: _briefing, ...asked } = task;
  // The briefing stands both in request and at the end of the prompt. separateBriefings cuts it
  // off only where the two match.
  const joined = {
    ...asked,
    prompt: `${prompt}\n\n${briefing}`,
    request: { askedBy: scope.actorId, briefing },
  };
  plane.sql.run`UPDATE execution_tasks SET task = ${JSON.stringify(joined)}`;
  plane.sql.run`UPDATE executions SET record = json_set(record, '$.taskBrief', ${joined.prompt})`;
  separateBriefings(plane);
  expect([queue.find(id)?.taskBrief, queue.briefingOf(id)]).toEqual(["Sum it up", briefing]);
  expect((await run()).prompt).toMatch(/^What the project is about\n[^]*\nSum it up\n\nThe squad's rules$/);
});
