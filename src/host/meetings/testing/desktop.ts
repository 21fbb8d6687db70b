/*
 * Builds a real meetings service on a test server, with a hand-made identity and a capture journal
 * in a given folder. What the identity answers is read from one login object at the time of the
 * call, so a test that changes its members changes who is signed in, and for which workspace the
 * helpers send their commands. Options given by the caller replace the defaults.
 */
import path from "node:path";
import type {
  MeetingAction,
  MeetingAnswers,
  MeetingCommandOf,
} from "@corvane/client-sdk/meetings/commands.ts";
import type { MeetingIdentity } from "../../../main/meetings/scope.ts";
import { DesktopMeetingsService, type MeetingsOptions } from "../../../main/meetings/service.ts";
import type { MeetingCaptureCommand, MeetingCaptureResults } from "../../../shared/meetings/capture.ts";
import { testSignedInState, testWorkspace } from "../../../shared/testing/authState.ts";
import { MeetingCaptureJournal } from "../captureJournal.ts";

export interface MeetingTestScope {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly actorId: string;
  readonly accessToken: string;
}

/** A desktop's meetings without its windows. Several of one folder are one computer that was started again. */
export function meetingDesktop(
  baseUrl: string,
  scope: MeetingTestScope,
  folder: string,
  options: Partial<MeetingsOptions> = {},
) {
  /** Replace its members to sign in as somebody else. */
  const login = { ...scope, sessionId: "session", isSignedIn: true, isOnline: true };
  const localStatus = async () =>
    login.isSignedIn
      ? {
          ...testSignedInState([login.workspaceId]),
          actorId: login.actorId,
          workspaces: [testWorkspace(login.workspaceId, { tenantId: login.tenantId })],
        }
      : { authenticated: false as const };
  const identity = {
    // Offline this throws while localStatus still answers, so a test can tell the two apart.
    async status() {
      if (!login.isOnline) throw new Error("DESKTOP_AUTH_SERVICE_UNAVAILABLE");
      return localStatus();
    },
    localStatus,
    // Hands out the login object itself, so later changes show in a session already held.
    requireSession: async () => login,
    async localSessionIdentity() {
      if (!login.isSignedIn) throw new Error("DESKTOP_AUTH_REQUIRED");
      return { actorId: login.actorId, sessionId: login.sessionId };
    },
  } as unknown as MeetingIdentity;
  const service = new DesktopMeetingsService({
    apiUrl: baseUrl,
    identity,
    fetchImpl: fetch,
    openJournal: (name) => new MeetingCaptureJournal(path.join(folder, name)),
    createSocket: async (url) => new WebSocket(url),
    reportSlow: () => undefined,
    ...options,
  });
  return {
    service,
    login,
    // The type of the answer follows from the command's action; the cast states it without a check
    // at run time.
    capture: <Command extends MeetingCaptureCommand>(command: Command) =>
      service.capture(login.workspaceId, command) as Promise<MeetingCaptureResults[Command["action"]]>,
    ask: <Action extends MeetingAction>(command: MeetingCommandOf<Action>) =>
      service.request(login.workspaceId, command) as Promise<MeetingAnswers[Action]>,
  };
}

/** Samples that tell their own place, so that a lost, doubled or moved one shows. */
export function countedSamples(from: number, samples: number): Buffer {
  const sound = Buffer.alloc(samples * 2);
  // The count wraps at 65,521 and not at 65,536, so sound moved by 65,536 samples differs by 15.
  // From 65,520, three samples are 65520, 0 and 1.
  for (let at = 0; at < samples; at += 1) sound.writeUInt16LE((from + at) % 65_521, at * 2);
  return sound;
}
