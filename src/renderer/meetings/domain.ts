/*
 * Registers the meetings page, its two slots and their shared provider; page and slot components
 * load on demand, the provider comes with this module.
 */
import { pageDomain } from "../routes/pageDomain.ts";
import { MeetingsProvider } from "./MeetingsProvider.tsx";

export const meetingsDomain = pageDomain({
  pages: { meetings: async () => (await import("./DesktopMeetingsPage.tsx")).DesktopMeetingsPage },
  slots: {
    railTools: async () => (await import("./RecordingRailButton.tsx")).RecordingRailButton,
    services: async () => (await import("./MeetingCaptureProvider.tsx")).DesktopMeetingCapture,
  },
  provider: MeetingsProvider,
});
