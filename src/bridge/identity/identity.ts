/*
 * Hands the host's sign-in state changes to page listeners once the payload has passed a type
 * check.
 */
import { isDesktopAuthState, type DesktopAuthState } from "../../shared/identity/authState.ts";
import { DESKTOP_AUTH_STATE_CHANGED_CHANNEL } from "../../shared/ipc/channels.ts";
import { bridgeExtension } from "../extension.ts";

export const identityBridge = bridgeExtension("identity", ({ frame, subscribe }) => ({
  /** Silent between a user-initiated sign-out and the next sign-in. */
  onStateChanged: (listener: (state: DesktopAuthState) => void) =>
    subscribe(DESKTOP_AUTH_STATE_CHANGED_CHANNEL, (state) => {
      // Asked anew for each push, so a subscription works again after the next sign-in.
      if (!frame.signedOutByUser() && isDesktopAuthState(state)) listener(state);
    }),
}));
