import type { RequestSender, ShellWindow } from "../../../platform/desktop-shell/index.ts";
import type { IpcRouter } from "../../main/router.ts";
import { DESKTOP_PERSONAL_WIKI_CHANGED_CHANNEL } from "../../shared/ipc/channels.ts";
import { MEETING_WINDOW_REQUEST } from "../../shared/meetings/meetingWindow.ts";
import { sendToLiveWindow } from "../window/sendToLiveWindow.ts";
import { desktopDiagnosticWorkspaceId, recordRequestFailure } from "./failures.ts";
import { followIdentity, type IdentityFollower } from "./identityFollowers.ts";

type RequestResult = Promise<unknown>;

export type RequestInvocation = (channel: string, payload: unknown, sender: RequestSender) => RequestResult;

/** Handlers that intercept a few requests; without them those are routed normally. */
export interface RequestInvocationPorts {
  readonly meetingWindows?: {
    request(sender: RequestSender, payload: unknown): RequestResult;
    /** Runs a download that asks for its place in the sender's window; false when that has gone. */
    downloadFrom(sender: RequestSender, download: () => RequestResult): RequestResult;
  };
  readonly draftHtmlPreview?: {
    open(payload: unknown): unknown;
    close(payload: unknown): unknown;
  };
}

export interface RequestInvocationOptions extends RequestInvocationPorts {
  readonly entry: IpcRouter;
  readonly followers: readonly IdentityFollower[];
  readonly windows: () => readonly ShellWindow[];
}

const WIKI_CHANGES = new Set([
  "personalWiki:favorite",
  "personalWiki:add-reply-to-repository",
  "personalWiki:save-repository-document-copy",
  "personalWiki:add-file-to-repository",
]);

const MEETING_DOWNLOADS = new Set(["meetings:downloadAudio", "meetings:downloadExport"]);

/** Handles page requests and applies their side effects to the rest of the host. */
export function createRequestInvocation({
  entry,
  followers,
  windows,
  meetingWindows,
  draftHtmlPreview,
}: RequestInvocationOptions): RequestInvocation {
  const follow = followIdentity(followers);

  async function dispatch(channel: string, payload: unknown): RequestResult {
    if (draftHtmlPreview && channel === "workItems:open-draft-html-preview") {
      return draftHtmlPreview.open(payload);
    }
    if (draftHtmlPreview && channel === "workItems:close-draft-html-preview") {
      return draftHtmlPreview.close(payload);
    }
    const result = await entry.invoke(channel, payload);
    const workspaceId = WIKI_CHANGES.has(channel) ? desktopDiagnosticWorkspaceId(payload) : undefined;
    if (workspaceId !== undefined) {
      for (const window of windows()) {
        sendToLiveWindow(window, DESKTOP_PERSONAL_WIKI_CHANGED_CHANNEL, workspaceId);
      }
    }
    await follow(channel, result);
    return result;
  }

  async function invokeWithDiagnostics(channel: string, payload: unknown): RequestResult {
    try {
      return await dispatch(channel, payload);
    } catch (failure) {
      recordRequestFailure(channel, payload, failure);
      throw failure;
    }
  }

  return (channel, payload, sender) => {
    const request = () => invokeWithDiagnostics(channel, payload);
    if (meetingWindows && channel === MEETING_WINDOW_REQUEST) return meetingWindows.request(sender, payload);
    if (meetingWindows && MEETING_DOWNLOADS.has(channel)) return meetingWindows.downloadFrom(sender, request);
    return request();
  };
}
