/** Requests from meeting windows to the host, and the host's events for them. */
export const MEETING_WINDOW_REQUEST = "meetings:window-request";
export const MEETING_WINDOW_EVENT = "meetings:window-event";
