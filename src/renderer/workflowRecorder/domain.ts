import { pageDomain } from "../routes/pageDomain.ts";

export const workflowRecorderDomain = pageDomain({
  pages: {
    workflowRecorder: async () =>
      (await import("./DesktopWorkflowRecorderPage.tsx")).DesktopWorkflowRecorderPage,
  },
});
