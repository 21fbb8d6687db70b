import { isDesktopRealtimeMessage } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { DESKTOP_REALTIME_MESSAGE_CHANNEL } from "../../shared/ipc/channels.ts";
import { bridgeExtension } from "../extension.ts";
import { listeners, push } from "../pushes.ts";

export const realtimeBridge = bridgeExtension("realtime", ({ subscribe }) =>
  listeners(subscribe, { onMessage: push(DESKTOP_REALTIME_MESSAGE_CHANNEL, isDesktopRealtimeMessage) }),
);
