import type { ShellPage } from "../../platform/desktop-shell/page.ts";
import { isDesktopAuthState, type DesktopAuthState } from "../shared/identity/authState.ts";
import {
  DESKTOP_AUTH_STATE_CHANGED_CHANNEL,
  DESKTOP_DEEP_LINK_AVAILABLE_CHANNEL,
} from "../shared/ipc/channels.ts";
import { appRequests } from "../shared/shell/appRequests.ts";
import { buildPayload, type GroupMethods, type Request, type RequestGroup } from "../shared/ipc/contract.ts";
import { deepLinksRequests } from "../shared/shell/deepLinkRequests.ts";
import { identityRequests } from "../shared/identity/requests.ts";
import { membershipsRequests } from "../shared/memberships/requests.ts";
import { personalPreferencesRequests } from "../shared/productSettings/personalPreferenceRequests.ts";
import { recoveryRequests } from "../shared/shell/recoveryRequests.ts";
import { shellRequests, windowRequests } from "../shared/shell/requests.ts";
import { appPushes } from "./appPushes.ts";
import { knowledgeUpload, stageNativeAttachment } from "./files.ts";
import { notificationOpenListener } from "./notificationOpen.ts";
import { listeners, signal, type Subscribe } from "./pushes.ts";
import { createRequestFrame, type RawInvoke } from "./requestFrame.ts";
import { shellPushes } from "./shellPushes.ts";

type FilePaths = Pick<ShellPage, "filePath" | "resolveFilePath">;

const noPaths: FilePaths = { filePath: () => "", resolveFilePath: async () => "" };

/** A group's requests as methods, each bound to its one channel. */
function methods<Requests>(invoke: RawInvoke, group: RequestGroup<Requests>) {
  const names = Object.keys(group.requests as object) as (keyof Requests & string)[];
  return Object.fromEntries(
    names.map((name) => {
      // Now, before any script of the page could replace what makes the name.
      const channel = group.channel(name);
      const spec = group.requests[name] as Request;
      return [name, (...values: unknown[]) => invoke(channel, buildPayload(spec, values))];
    }),
  ) as GroupMethods<RequestGroup<Requests>>;
}

/** The one object through which a page reaches the host. Nothing in it takes a channel's name. */
export function createBridgeApi(
  rawInvoke: RawInvoke,
  subscribe: Subscribe = () => () => undefined,
  files: FilePaths = noPaths,
  setPetDragging: (dragging: boolean) => void = () => undefined,
) {
  const frame = createRequestFrame(rawInvoke);
  const { consumeNotificationOpen, ...shellMethods } = methods(frame.invoke, shellRequests);
  return Object.freeze({
    app: Object.freeze({ ...methods(frame.invoke, appRequests), ...listeners(subscribe, appPushes) }),
    deepLinks: Object.freeze({
      ...methods(frame.invoke, deepLinksRequests),
      ...listeners(subscribe, { onAvailable: signal(DESKTOP_DEEP_LINK_AVAILABLE_CHANNEL) }),
    }),
    recovery: Object.freeze(methods(frame.invoke, recoveryRequests)),
    workbench: Object.freeze({
      sourcePath: files.filePath,
      stageNativeAttachment: stageNativeAttachment(frame, files.resolveFilePath),
    }),
    shell: Object.freeze({
      ...methods(frame.invoke, windowRequests),
      ...shellMethods,
      ...listeners(subscribe, shellPushes),
      onAuthRequired: frame.onAuthRequired,
      onNotificationOpen: notificationOpenListener(subscribe, consumeNotificationOpen),
    }),
    identity: Object.freeze({
      ...methods(frame.invoke, identityRequests),
      /** Silent between a sign-out that the user asked for and the next sign-in. */
      onStateChanged: (listener: (state: DesktopAuthState) => void) =>
        subscribe(DESKTOP_AUTH_STATE_CHANGED_CHANNEL, (state) => {
          if (!frame.signedOutByUser() && isDesktopAuthState(state)) listener(state);
        }),
    }),
    memberships: Object.freeze(methods(frame.invoke, membershipsRequests)),
    productSettings: Object.freeze(methods(frame.invoke, personalPreferencesRequests)),
    knowledgeCenter: Object.freeze({ uploadFile: knowledgeUpload(frame, files.resolveFilePath) }),
    digitalCompanion: Object.freeze({ setPetDragging }),
  });
}

export type DesktopBridgeApi = ReturnType<typeof createBridgeApi>;

declare global {
  /** Only in the top frame of the application's own pages. */
  var corvaneDesktop: DesktopBridgeApi;
}
