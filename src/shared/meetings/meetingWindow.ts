/** What meeting windows ask of the host, and what the host tells them. */
export const MEETING_WINDOW_REQUEST = "meetings:window-request";
export const MEETING_WINDOW_EVENT = "meetings:window-event";
