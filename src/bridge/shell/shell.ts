/*
 * Assembles the shell events that a page can listen to. Window state, managed host, command and
 * gesture pushes are checked and delivered directly, while sign-in demands come from the request
 * frame's own listeners. Notification clicks go through a listener that also claims what the host
 * still holds, using a request built on the frame's invoke.
 */
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import {
  DESKTOP_MANAGED_HOST_CHANGED_CHANNEL,
  DESKTOP_NAVIGATION_GESTURE_CHANNEL,
  DESKTOP_SHELL_COMMAND_CHANNEL,
  DESKTOP_WINDOW_STATE_CHANGED_CHANNEL,
} from "../../shared/ipc/channels.ts";
import { isDesktopManagedHostSnapshot } from "../../shared/hostProgram/managedHost.ts";
import { isDesktopWindowState, isShellCommand } from "../../shared/shell/types.ts";
import { shellRequests } from "../../shared/shell/requests.ts";
import { bridgeExtension, requestMethods } from "../extension.ts";
import { listeners, push } from "../pushes.ts";
import { notificationOpenListener } from "./notificationOpen.ts";

const shellPushes = {
  onWindowStateChanged: push(DESKTOP_WINDOW_STATE_CHANGED_CHANNEL, isDesktopWindowState),
  onManagedHostChanged: push(DESKTOP_MANAGED_HOST_CHANGED_CHANNEL, isDesktopManagedHostSnapshot),
  onCommand: push(DESKTOP_SHELL_COMMAND_CHANNEL, isShellCommand),
  onNavigationGesture: push(DESKTOP_NAVIGATION_GESTURE_CHANNEL, (value): value is "back" | "forward" =>
    isOneOf(value, ["back", "forward"]),
  ),
};

/**
 * The claim request is handed to onNotificationOpen, which makes the claims itself; this object's
 * own entry for it is undefined.
 */
export const shellBridge = bridgeExtension("shell", ({ frame, subscribe }) => ({
  ...listeners(subscribe, shellPushes),
  onAuthRequired: frame.onAuthRequired,
  onNotificationOpen: notificationOpenListener(
    subscribe,
    requestMethods(frame.invoke, shellRequests).consumeNotificationOpen,
  ),
  consumeNotificationOpen: undefined,
}));
