/*
 * Declares the keys under which the meetings step provides its lazy service, its windows and its
 * page binder to the host, all three with the code MEETING_UNAVAILABLE.
 */
import type { DesktopMeetingsService } from "../../main/meetings/service.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import type { ShellWebPage } from "../../../platform/desktop-shell/index.ts";
import { serviceToken } from "../lifecycle/host.ts";
import type { ShellMeetingWindows } from "./meetingWindows.ts";

export const meetingsService = serviceToken<Lazy<DesktopMeetingsService>>("MEETING_UNAVAILABLE");
export const meetingWindows = serviceToken<ShellMeetingWindows>("MEETING_UNAVAILABLE");
/** Called with the page of each main window. */
export const bindMeetingPage = serviceToken<(page: ShellWebPage) => void>("MEETING_UNAVAILABLE");
