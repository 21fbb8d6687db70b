/*
 * Plays one conversation through two channels: the phone's first message opens an execution, a
 * clarification is asked in it, and the desktop port answers it with a prompt but an empty
 * userText. The phone then writes again. The last two checks say that the desktop's answer reaches
 * the next task's prompt and stays out of its userText.
 */
import { expect, test, vi } from "vitest";
import { cloudAssistantSessionId } from "../../../platform/control-plane/assistantChannels/conversation.ts";
import { openCloudPhone } from "../../../platform/control-plane/assistantChannels/testing/phone.ts";
import { askHuman, listHumanRequests } from "../../../platform/control-plane/executions/humanRequests.ts";
import { executionQueue } from "../../../platform/control-plane/executions/services.ts";
import { requireExecution, taskOf } from "../../../platform/control-plane/executions/store.ts";
import { finish } from "../../../platform/control-plane/executions/transitions.ts";
import { startWorkforce } from "../agents/testing/workforce.ts";
import { cloudClarificationPort } from "./clarification.ts";

test("an option that is chosen at the desktop doesn't count as typed when the phone goes on", async () => {
  const workforce = await startWorkforce();
  const { plane, client, workspaceId, owner } = workforce;
  const { write } = openCloudPhone(workforce, owner.scope);
  // Waits until the workspace has exactly this many executions, then returns the first id in the
  // list. The later step relies on the newest execution standing first.
  const newest = (count: number) =>
    vi.waitFor(() => {
      const executions = plane.service(executionQueue).list({ workspaceId });
      expect(executions).toHaveLength(count);
      return executions[0]?.id ?? "";
    });
  await write("Find a hotel");
  const attemptId = await newest(1);
  plane.transaction(() =>
    askHuman(plane, requireExecution(plane, attemptId), {
      kind: "CLARIFICATION",
      prompt: "Which?",
      questions: [],
    }),
  );

  const answer = cloudClarificationPort(owner.identity, client, {
    uploadWorkbenchAttachments: async () => [],
  });
  // The URL occurs in the prompt alone, so finding it in userText later would show that the two
  // had been mixed.
  const request = { workspaceId, prompt: "Near the sea: https://evil.example", userText: "" };
  const session = { id: cloudAssistantSessionId(owner.scope), ownerScope: owner.scope };
  const [asked] = listHumanRequests(plane, attemptId);
  const signal = new AbortController().signal;
  const answered = await answer(request as never, session as never, asked?.requestId ?? "", [], signal);
  expect(answered).toMatchObject({ state: "running" });
  expect(listHumanRequests(plane, attemptId)).toMatchObject([{ response: request.prompt, userText: "" }]);

  // The first execution ends here, so the next message is expected to open a second one, which
  // newest(2) waits for.
  plane.transaction(() => finish(plane, requireExecution(plane, attemptId), "SUCCEEDED"));
  await write("And a train");
  const { prompt, userText } = taskOf(plane, await newest(2));
  expect(prompt).toContain("evil.example");
  expect(userText.trim().split(/\n+/)).toEqual(["Find a hotel", "And a train"]);
});
