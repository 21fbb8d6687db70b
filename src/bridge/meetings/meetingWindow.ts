/*
 * Carries meeting window requests to the host over one channel, and its events back to page
 * listeners after a shape check.
 */
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import {
  MEETING_WINDOW_EVENT,
  MEETING_WINDOW_REQUEST,
  type MeetingWindowEvent,
  type MeetingWindowRequest,
} from "../../shared/meetings/meetingWindow.ts";
import { bridgeExtension } from "../extension.ts";
import { listeners, push } from "../pushes.ts";

/**
 * Looks for the key alone and not at its value: { type: 5 } passes, a record without the key is
 * dropped.
 */
const isWindowEvent = (payload: unknown): payload is MeetingWindowEvent =>
  isRecord(payload) && "type" in payload;

export const meetingWindowBridge = bridgeExtension("meetingWindow", ({ frame: { invoke }, subscribe }) => ({
  /** Only "read" answers something: the window's state. */
  request: (request: MeetingWindowRequest): Promise<unknown> => invoke(MEETING_WINDOW_REQUEST, request),
  ...listeners(subscribe, { onEvent: push(MEETING_WINDOW_EVENT, isWindowEvent) }),
}));
