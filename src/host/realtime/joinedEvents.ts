import type {
  DesktopRealtimeDelivery,
  DesktopRealtimeMessage,
} from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import {
  DESKTOP_REALTIME_EVENTS_CHANNEL,
  DESKTOP_REALTIME_MESSAGE_CHANNEL,
} from "../../shared/ipc/channels.ts";

const MAXIMUM_PUSH_INTERVAL_MS = 30;

interface Waiting extends DesktopRealtimeDelivery {
  readonly subscriptionIds: string[];
}

/**
 * Sends a page its messages in their order. Events that come together go in one push, each of them once for all its
 * subscriptions: after an import, thousands of pushes would keep the page busy for minutes.
 */
export function joinRealtimeEvents(send: (channel: string, payload: unknown) => void) {
  let waiting: Waiting[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  let nextPush = 0;

  function flush(): void {
    clearTimeout(timer);
    timer = undefined;
    if (waiting.length === 0) return;
    const events = waiting;
    waiting = [];
    // A single event is followed at once, a flood is joined more and more.
    nextPush = performance.now() + Math.min(events.length, MAXIMUM_PUSH_INTERVAL_MS);
    send(DESKTOP_REALTIME_EVENTS_CHANNEL, events);
  }

  return (message: DesktopRealtimeMessage): void => {
    if (message.kind !== "event") {
      flush();
      return send(DESKTOP_REALTIME_MESSAGE_CHANNEL, message);
    }
    const { event, subscriptionId } = message;
    const last = waiting.at(-1);
    if (last?.event === event) last.subscriptionIds.push(subscriptionId);
    else waiting.push({ event, subscriptionIds: [subscriptionId] });
    timer ??= setTimeout(flush, Math.max(0, nextPush - performance.now()));
  };
}
