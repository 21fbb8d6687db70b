/*
 * Describes shell pushes as data, each a channel with the guard that its payload must pass.
 * Nothing is subscribed when this table is made.
 */
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import {
  DESKTOP_MANAGED_HOST_CHANGED_CHANNEL,
  DESKTOP_NAVIGATION_GESTURE_CHANNEL,
  DESKTOP_SHELL_COMMAND_CHANNEL,
  DESKTOP_WINDOW_STATE_CHANGED_CHANNEL,
} from "../shared/ipc/channels.ts";
import { isDesktopManagedHostSnapshot } from "../shared/hostProgram/managedHost.ts";
import { isDesktopWindowState, isShellCommand } from "../shared/shell/types.ts";
import { push } from "./pushes.ts";

/**
 * The listeners function keeps each key as a method name. A gesture other than "back" or "forward"
 * reads as undefined, which means dropped.
 */
export const shellPushes = {
  onWindowStateChanged: push(DESKTOP_WINDOW_STATE_CHANGED_CHANNEL, isDesktopWindowState),
  onManagedHostChanged: push(DESKTOP_MANAGED_HOST_CHANGED_CHANNEL, isDesktopManagedHostSnapshot),
  onCommand: push(DESKTOP_SHELL_COMMAND_CHANNEL, isShellCommand),
  onNavigationGesture: push(DESKTOP_NAVIGATION_GESTURE_CHANNEL, (value): value is "back" | "forward" =>
    isOneOf(value, ["back", "forward"]),
  ),
};
