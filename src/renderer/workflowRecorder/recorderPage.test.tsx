/*
 * Checks how the recorder's failures are worded, and drives the whole recorder page against a fake
 * host. `recorder` keeps one recording in a closure: the page's requests replace it and `list`
 * answers with the newest one, so the page reads back what it wrote. Skill uploads end up in
 * `calls`, which a test can compare after its clicks. The page tests pass that bridge to `show`
 * together with a fake shell, which supplies the route and records navigation.
 */
import type { WorkflowRecorderAnalysis } from "@corvane/client-sdk/workflowRecorder/analysis.ts";
import { workflowRecorderErrorKey } from "@corvane/product-ui/workflowRecorder/errors.ts";
import { expect, test } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { button, field, press, screen, show, type, user } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { DesktopWorkflowRecorderPage } from "./DesktopWorkflowRecorderPage.tsx";

// A code may carry a detail after a colon, as in the row with NotReadableError, and still finds
// its text. The last row shows that an unlisted code gets the generic text.
test.each([
  ["WORKFLOW_RECORDER_ANALYSIS_TIMEOUT", "timeout"],
  ["WORKFLOW_RECORDER_FRAME_LIMIT", "storage"],
  ["WORKFLOW_RECORDER_DIRECTORY_SELECTION_CANCELLED", "analysis"],
  ["MODEL_PURPOSE_NOT_AVAILABLE", "modelRequired"],
  ["WORKFLOW_RECORDER_SCREEN_CAPTURE_FAILED:NotReadableError", "capture"],
  ["WORKBENCH_SESSION_RUNNING", "analysisRunning"],
  ["SOMETHING_REQUIRED", "generic"],
])("%s is worded as %s", (code, text) => {
  expect(workflowRecorderErrorKey(new Error(code))).toBe(`workflowRecorder.error.${text}`);
});

// Browsers reject a screen capture with NotAllowedError when the user or the system declines it.
// The code has the same start as the NotReadableError row above, which gives "capture", so the
// start alone can't decide the wording.
test("a screen that the user did not share is a matter of permission", () => {
  const cause = new DOMException("", "NotAllowedError");
  const failure = new Error("WORKFLOW_RECORDER_SCREEN_CAPTURE_FAILED:NotAllowedError", { cause });
  expect(workflowRecorderErrorKey(failure)).toBe("workflowRecorder.error.permission");
});

const proposal: WorkflowRecorderAnalysis = {
  title: "Claim",
  description: "Files a claim",
  prerequisites: [],
  steps: [
    {
      title: "Open",
      instruction: "Open the form",
      expectedResult: "",
      evidenceRefs: [],
      assumptions: [],
      origin: "recorded",
      confidence: 1,
      inputPolicy: "none",
      requiresConfirmation: false,
    },
  ],
  successCriteria: [],
};

/** A host with one recording, which changes as its requests say. */
function recorder(start: object) {
  // `start` is spread last, so a test's state or analysis wins over these defaults.
  let recording = {
    id: crypto.randomUUID(),
    title: "Claims",
    objective: "",
    notes: "",
    transcript: "",
    createdAt: "2026-12-01T08:00:00.000Z",
    durationMs: 60_000,
    eventCount: 1,
    frameCount: 0,
    frames: [],
    ...start,
  };
  // One entry per upload, so comparing the whole array also proves that nothing was published
  // twice.
  const calls: unknown[][] = [];
  // The assignment is also the return value, so each handler that uses it answers with the
  // recording as just changed.
  const change = (changes: object) => (recording = { ...recording, ...changes });
  const { bridge } = fakeBridge({
    modelProviders: { resolvePurpose: () => Promise.reject(new Error("MODEL_PURPOSE_NOT_AVAILABLE")) },
    skills: {
      // An expectation that fails in here rejects the page's request, and the test then stops at
      // the missing "Open the skill" button.
      importUploaded(_, layer, files, resolution, _category, recordingId) {
        expect(recordingId).toBe(recording.id);
        const [file] = files;
        // The file travels as Base64 of UTF-8 text. Without a file this gives an empty text, and
        // the comparison of `calls` reports it.
        const text = new TextDecoder().decode(Uint8Array.fromBase64(file?.content ?? ""));
        calls.push([layer, file?.name, file?.path, resolution, text]);
        // This id comes back in the path that the last test step of publishing expects:
        // "/skills/skill".
        return { id: "skill" };
      },
    },
    workflowRecorder: {
      list: () => [recording],
      updateDetails: (_, _id, title, objective, notes, transcript) =>
        change({ title, objective, notes, transcript }),
      saveAnalysis: (_, _id, analysis) => change({ analysis }),
      markPublished: (_, _id, publishedSkillId) => change({ state: "published", publishedSkillId }),
    },
  });
  // `recording` is a function because `change` puts a new object in the variable. A plain property
  // would keep showing the first one.
  return { bridge, calls, recording: () => recording };
}

test("the corrected proposal is published as a personal skill and opened", async () => {
  const { bridge, calls } = recorder({ state: "review", analysis: proposal });
  const { at, navigation } = fakeShell();
  await show(at("/skills/recorder", <DesktopWorkflowRecorderPage />), { bridge, toasts: true });
  await user.click(await screen.findByRole("button", { name: /Open the form/ }));
  await type("What to do", "");
  // A step without an instruction blocks publishing until it has text again.
  expect(button("Publish as my skill")?.disabled).toBe(true);
  await type("What to do", "Open the claims form");
  await press("Publish as my skill");
  await user.click(await screen.findByRole("button", { name: "Open the skill" }));
  expect(calls).toEqual([
    ["PERSONAL", "SKILL.md", "SKILL.md", "RENAME", expect.stringContaining("Open the claims form")],
  ]);
  expect(navigation.navigate).toHaveBeenCalledWith("/skills/skill");
});

test("details can be edited afterwards, and the page says that no model is set up", async () => {
  const { bridge, recording } = recorder({ state: "ready" });
  const { at } = fakeShell();
  await show(at("/skills/recorder", <DesktopWorkflowRecorderPage />), { bridge, toasts: true });
  await screen.findByText("Transcript");
  await type("Transcript", "First the door");
  await press("Save");
  await screen.findByText("Saved");
  expect(recording().transcript).toBe("First the door");
  // A save sends all four texts at once, so editing the transcript must not lose the title.
  expect(field("Title").value).toBe("Claims");
  // The fake `resolvePurpose` rejects with MODEL_PURPOSE_NOT_AVAILABLE, which is what brings up
  // the sentence about the missing model.
  await user.click(screen.getByRole("tab", { name: "2 Analyze" }));
  await screen.findByText("The analysis needs a model, and none is set up.");
});

test("texts typed before drafts named their workspace are still there, and go with it", async () => {
  const { bridge, recording } = recorder({ state: "ready" });
  const { id, title, objective, notes } = recording();
  // The stored recording has an empty transcript, so "An old thought" can come from this draft
  // alone.
  const draft = JSON.stringify({ title, objective, notes, transcript: "An old thought" });
  localStorage.setItem(`cvn.draft.v1:${id}:recording.details`, draft);
  const { at } = fakeShell();
  await show(at("/skills/recorder", <DesktopWorkflowRecorderPage />), { bridge });
  await screen.findByDisplayValue("An old thought");
  // Filtering by the recording's id finds the old key as well as the new one. A single match
  // therefore proves that the draft was moved and not copied.
  expect(Object.keys(localStorage).filter((key) => key.includes(id))).toEqual([
    `cvn.draft.v1:recording:ann:design:${id}:details`,
  ]);
});
