import type { FunctionComponent } from "react";

/** The page of each window beside the main one, by its `surface`. Sorted, one entry a line. */
export const surfaces: Readonly<Record<string, () => Promise<FunctionComponent>>> = {
  "digital-companion-chat": async () =>
    (await import("./digitalCompanion/chat/DigitalCompanionChatSurface.tsx")).DigitalCompanionChatSurface,
  "digital-companion-pet": async () =>
    (await import("./digitalCompanion/DigitalCompanionPetSurface.tsx")).DigitalCompanionPetSurface,
  "digital-companion-preview": async () =>
    (await import("./digitalCompanion/DigitalCompanionPreviewSurface.tsx")).DigitalCompanionPreviewSurface,
  "external-markdown": async () =>
    (await import("./personalWiki/DesktopExternalMarkdownWindow.tsx")).DesktopExternalMarkdownWindow,
  "meeting-window": async () => (await import("./meetings/DesktopMeetingWindow.tsx")).DesktopMeetingWindow,
  "workflow-recorder-control": async () =>
    (await import("./workflowRecorder/WorkflowRecorderControlSurface.tsx")).WorkflowRecorderControlSurface,
};
