/*
 * Adapts the desktop bridge to the client that the meeting screens use. Commands go through a
 * wrapper that merges simultaneous requests for the first page, and changes come from one counted
 * realtime subscription. Workspace and account are fixed at creation and also form the cache key,
 * which keeps drafts of different accounts apart.
 */
import {
  createMeetingClient,
  meetingChange,
  type MeetingChange,
} from "@corvane/client-sdk/meetings/client.ts";
import type { MeetingCommand } from "@corvane/client-sdk/meetings/commands.ts";
import { createSignal } from "@corvane/product-ui/data/signal.ts";
import type { MeetingScreenClient } from "@corvane/product-ui/meetings/context.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import { onRealtimeRecovered, subscribeDesktopWorkspace } from "../realtime/subscriptions.ts";

type MeetingsBridge = DesktopBridgeApi["meetings"];

/**
 * Matches just the plain first page of ten; a search or another page size must not receive its
 * answer.
 */
const isFirstPage = (command: MeetingCommand): boolean =>
  command.action === "list" && command.page === 1 && command.pageSize === 10 && command.q === undefined;

/** Several parts of the window ask for the newest meetings at the same moment. */
function shareFirstPage(request: (command: MeetingCommand) => Promise<unknown>) {
  let running: Promise<unknown> | undefined;
  return (command: MeetingCommand): Promise<unknown> => {
    if (!isFirstPage(command)) return request(command);
    // Callers share the promise, including its failure, until it settles. Clearing it then makes
    // the next call fetch afresh, so this is no cache.
    return (running ??= request(command).finally(() => (running = undefined)));
  };
}

/** One subscription for however many parts of the page listen. */
function createChanges(workspaceId: string, meetingWindow?: DesktopBridgeApi["meetingWindow"]) {
  const { emit, subscribe } = createSignal<MeetingChange>();
  let listeners = 0;
  let end: (() => void) | undefined;
  return (receiver: (change: MeetingChange) => void): (() => void) => {
    const remove = subscribe(receiver);
    listeners += 1;
    end ??= subscribeDesktopWorkspace({
      workspaceId,
      ...(meetingWindow && { meetingWindow }),
      onEvent(event) {
        const change = meetingChange(event, workspaceId);
        if (change) emit(change);
      },
      // Events may have been missed, so an empty change goes out that names neither kind nor
      // meeting.
      onGap: () => emit({}),
      onState: onRealtimeRecovered(() => emit({})),
    });
    let isListening = true;
    return () => {
      // Removing twice must count once. With two listeners, a repeated call would otherwise bring
      // the count to 0 and end the subscription of the other.
      if (!isListening) return;
      isListening = false;
      remove();
      listeners -= 1;
      if (listeners > 0) return;
      end?.();
      end = undefined;
    };
  };
}

/** In a meeting's own window, its group of the bridge is where changes come from. */
export function createDesktopMeetingClient(
  meetings: MeetingsBridge,
  workspaceId: string,
  actorId: string,
  meetingWindow?: DesktopBridgeApi["meetingWindow"],
): MeetingScreenClient {
  const audioUrl = (meetingId: string) =>
    `cvn-file://meeting-audio/${[workspaceId, actorId, meetingId].map(encodeURIComponent).join("/")}`;
  const client = createMeetingClient(
    shareFirstPage((command) => meetings.request(workspaceId, command)),
    audioUrl,
    (meetingId, filename) => meetings.downloadAudio(workspaceId, actorId, meetingId, filename),
    createChanges(workspaceId, meetingWindow),
    `desktop:${workspaceId}:${actorId}`,
  );
  return {
    ...client,
    downloadExport: (id, resultVersion, kind) =>
      meetings.downloadExport(workspaceId, id, resultVersion, kind),
  };
}
