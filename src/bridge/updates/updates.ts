/*
 * Offers the page an `onChanged` listener for desktop update pushes, with the snapshot guard
 * deciding which payloads fit.
 */
import { DESKTOP_UPDATE_CHANGED_CHANNEL } from "../../shared/ipc/channels.ts";
import { bridgeExtension } from "../extension.ts";
import { listeners, push } from "../pushes.ts";
import { isUpdateSnapshot } from "./guards.ts";

export const updatesBridge = bridgeExtension("updates", ({ subscribe }) =>
  listeners(subscribe, { onChanged: push(DESKTOP_UPDATE_CHANGED_CHANNEL, isUpdateSnapshot) }),
);
