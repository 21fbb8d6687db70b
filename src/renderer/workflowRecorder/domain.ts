import { pageDomain } from "../routes/pageDomain.ts";

export const workflowRecorderDomain = pageDomain({
  slots: { services: async () => (await import("./RecordingGuard.ts")).RecordingGuard },
  pages: {
    workflowRecorder: async () =>
      (await import("./DesktopWorkflowRecorderPage.tsx")).DesktopWorkflowRecorderPage,
  },
});
