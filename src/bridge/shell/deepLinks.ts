/*
 * Tells page listeners that a deep link is available; the signal hands them no payload.
 */
import { DESKTOP_DEEP_LINK_AVAILABLE_CHANNEL } from "../../shared/ipc/channels.ts";
import { bridgeExtension } from "../extension.ts";
import { listeners, signal } from "../pushes.ts";

export const deepLinksBridge = bridgeExtension("deepLinks", ({ subscribe }) =>
  listeners(subscribe, { onAvailable: signal(DESKTOP_DEEP_LINK_AVAILABLE_CHANNEL) }),
);
