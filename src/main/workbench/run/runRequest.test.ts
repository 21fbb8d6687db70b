/*
 * Exercises the host's side of a run request against hand-made services, with no engine behind
 * them. The first and last tests submit through a helper and inspect what reaches createSession,
 * awaiting the context tasks themselves, since the stub workbench leaves them unresolved. The
 * middle test calls the media tools directly and follows one attachment through a refused, a
 * failed and a shared upload.
 */
import { expect, test, vi } from "vitest";
import { conversation } from "../../../shared/testing/conversations.ts";
import type { WorkbenchRunInput } from "../../../shared/workbench/payloads.ts";
import type { WorkbenchRequest } from "../ports.ts";
import { currentDesensitizationContext } from "../../desensitization/gateway.ts";
import { place } from "../testing/workbench.ts";
import {
  mediaTools,
  runWorkbenchRequest,
  type WorkbenchMediaServices,
  type WorkbenchRunServices,
} from "./runRequest.ts";

const { signal } = new AbortController();

/** Returns the request that reaches the workbench. */
async function run(services: Omit<WorkbenchRunServices, "workbench">, input: Partial<WorkbenchRunInput>) {
  const createSession = vi.fn(async (_request: WorkbenchRequest) => conversation());
  const workbench = {
    createSession,
    getSession: async () => conversation(),
    // Read just for a resumed request. The squad mentioned here counts as another addressee, which
    // is why the "s1" row expects no persona.
    history: async () => [
      { sequence: 1, at: 1, kind: "user-message", text: "[@S](mention://squad/s)" } as const,
    ],
  };
  await runWorkbenchRequest(
    { ...services, workbench },
    { ...place, prompt: "hello", userText: "hello", ...input },
  );
  return createSession.mock.calls[0]?.[0];
}

// In the fourth row the mention stands in the prompt while userText stays "hello": the delegate
// check reads userText, so the persona is still supplied.
test.each<[Partial<WorkbenchRunInput>, string | undefined]>([
  [{}, "persona"],
  [{ assistantConversation: true }, undefined],
  [{ userText: "[@A](mention://agent/a)" }, undefined],
  [{ prompt: "Ask [@A](mention://agent/a)?\nNo" }, "persona"],
  [{ resumeSessionId: "s1" }, undefined],
])("the companion's persona for %o is %s, and its failure to track is ignored", async (input, persona) => {
  const digitalCompanion = {
    workbenchRuntimeContext: async () => "persona",
    trackWorkbenchSession: () => Promise.reject(new Error("down")),
  };
  expect(await (await run({ digitalCompanion }, input))?.trustedContextTask).toBe(persona);
});

test("an attachment is uploaded once for all media tools, and again after a bad upload", async () => {
  const contexts = new Set<string | undefined>();
  // The first upload yields two ids for one file, which counts as a failure. That one-time result
  // bypasses the function above it, so contexts records later uploads alone.
  const uploadWorkbenchAttachments = vi
    .fn(async () => (contexts.add(currentDesensitizationContext()), ["f1"]))
    .mockResolvedValueOnce(["f1", "f2"]);
  const modelProviders: WorkbenchMediaServices["modelProviders"] = {
    speechFile: async () => ({ id: "j", status: "SUCCEEDED", text: "said" }),
    analyzeMedia: async (_, options) => ({ text: JSON.stringify(options) }),
  };
  const workbench = { prepareOrchestrationAttachments: async () => [] };
  const { transcribeAudio, analyzeMedia } = mediaTools(
    { workbench, agents: { uploadWorkbenchAttachments }, modelProviders },
    { ...place, prompt: "", userText: "", attachmentIds: ["a1"], desensitizationContextId: "session:s" },
  );
  // An id outside attachmentIds is refused before an upload begins, so this call adds nothing to
  // the count of two below.
  await expect(transcribeAudio?.("other", signal)).rejects.toThrow("WORKBENCH_ATTACHMENT_UNAVAILABLE");
  await expect(transcribeAudio?.("a1", signal)).rejects.toThrow("WORKBENCH_ATTACHMENT_UNAVAILABLE");
  // Both tools ask at the same time and share one pending upload, the second after the bad one.
  // The caller's fileId "forged" loses to the uploaded "f1", because that is spread in last.
  const results = await Promise.all([
    transcribeAudio?.("a1", signal),
    analyzeMedia?.({ attachmentId: "a1", fileId: "forged" }, signal),
  ]);
  expect(results).toMatchObject([{ text: "said" }, { text: '{"fileId":"f1"}' }]);
  expect(uploadWorkbenchAttachments).toHaveBeenCalledTimes(2);
  expect([...contexts]).toEqual(["session:s"]);
});

test.each([
  ["agreed", /\n"agreed"$/],
  ["token=k9Qx2mZ7", /\n"token=\[已脱敏\]"$/],
])("meeting evidence “%s” reaches the agent only without credentials", async (evidence, expected) => {
  const meetings = {
    isWorkbenchMeetingQuestion: () => true,
    readWorkbenchMeetingContext: async () => evidence,
  };
  // The context task is a function that the workbench would call with its own signal, so the test
  // has to call it to get the text.
  expect(await (await run({ meetings }, { meetingId: "m" }))?.attachmentContextTask?.(signal)).toMatch(
    expected,
  );
});
