/*
 * Delivers checked realtime messages and event batches from the host to page listeners.
 */
import {
  isDesktopRealtimeDelivery,
  isDesktopRealtimeMessage,
} from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import {
  DESKTOP_REALTIME_EVENTS_CHANNEL,
  DESKTOP_REALTIME_MESSAGE_CHANNEL,
} from "../../shared/ipc/channels.ts";
import { bridgeExtension } from "../extension.ts";
import { listeners, push, pushAs } from "../pushes.ts";

/**
 * One bad entry costs only itself: of three events with one invalid, listeners get two. A batch
 * with none valid still arrives, as an empty array.
 */
export const realtimeBridge = bridgeExtension("realtime", ({ subscribe }) =>
  listeners(subscribe, {
    onMessage: push(DESKTOP_REALTIME_MESSAGE_CHANNEL, isDesktopRealtimeMessage),
    onEvents: pushAs(DESKTOP_REALTIME_EVENTS_CHANNEL, (payload) =>
      Array.isArray(payload) ? payload.filter(isDesktopRealtimeDelivery) : undefined,
    ),
  }),
);
