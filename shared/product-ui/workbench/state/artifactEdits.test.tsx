import { createTranslator } from "@corvane/localization";
import { expect, test, vi } from "vitest";
import type { TranscriptHistory } from "../../transcript/history/transcriptHistory.ts";
import type { LocalWorkbenchSession, WorkbenchActions, WorkbenchRunRequest } from "../types.ts";
import { requestArtifactEdits } from "./artifactEdits.ts";
import { Screen } from "./screen.ts";

test("in the cloud, changes asked for in an attached file bring the file along", async () => {
  const attachment = { id: crypto.randomUUID(), name: "plan.docx", mediaType: "text/plain", size: 1 };
  const history = {
    getSnapshot: () => ({ entries: [{ kind: "user-message", attachments: [attachment] }] }),
  } as unknown as TranscriptHistory;
  const file = { path: "plan.docx", name: "plan.docx", attachment };
  const session = { id: "s", state: "completed", mode: "DEFAULT", directory: { path: "/w" }, updatedAt: 1 };
  const run = vi.fn(async (_request: WorkbenchRunRequest) => session as LocalWorkbenchSession);
  const screen = new Screen({
    props: {
      actions: { run, errorMessage: String } as unknown as WorkbenchActions,
      projectMemoryScope: crypto.randomUUID(),
      modelOptions: [
        { provider: "CUSTOM", model: "swift", displayName: "", isDefault: true, reasoningEfforts: [] },
      ],
    },
    t: createTranslator("en-US"),
    confirm: async () => true,
  });
  for (const executionLocation of ["cloud", "local"] as const) {
    screen.store.set({
      selectedId: "s",
      sessions: [{ ...session, executionLocation } as LocalWorkbenchSession],
    });
    const annotations = [{ target: {}, comment: "Shorter", userText: "Shorter" }];
    expect(await requestArtifactEdits(screen, "en-US", history)({ file, annotations })).toBe(true);
  }
  expect(run.mock.calls.map(([{ attachmentIds }]) => attachmentIds)).toEqual([[attachment.id], []]);
});
