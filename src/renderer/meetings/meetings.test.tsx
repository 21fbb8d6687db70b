/*
 * Runs the meeting client, the main window's page and capture, and the meeting's own window
 * against a fake bridge, and renders the transcript alone in the last test. setUp answers the
 * meetings API from a table that a test can override, and records what is sent to the meeting
 * window's bridge. Tests then emit realtime messages or window events through that bridge and
 * check the text shown and the requests made. The transcript array stays open to the tests, so
 * pushing to it acts as new speech on the server.
 */
import type { DesktopRealtimeMessage } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { draftKeys, writeDraft } from "@corvane/product-ui/data/drafts.ts";
import { Transcript } from "@corvane/product-ui/meetings/Transcript.tsx";
import { groupTranscriptBlocks } from "@corvane/product-ui/meetings/rules/transcriptBlocks.ts";
import { unsentNotesOf } from "@corvane/product-ui/meetings/recording/unsentNotes.ts";
import { act } from "react";
import { expect, test, vi } from "vitest";
import type { MeetingWindowRequest, MeetingWindowState } from "../../shared/meetings/meetingWindow.ts";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { pageText, press, screen, show, user, waitFor, within } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { DesktopMeetingsPage } from "./DesktopMeetingsPage.tsx";
import { DesktopMeetingWindow } from "./DesktopMeetingWindow.tsx";
import { DesktopMeetingCapture } from "./MeetingCaptureProvider.tsx";
import { createDesktopMeetingClient } from "./meetingClient.ts";
import { MeetingsProvider } from "./MeetingsProvider.tsx";

const ID = "0b7c1c1e-6f1c-4a3e-9c55-5b0f5b1f3c11";
const meeting = {
  id: ID,
  title: "渠道评审",
  createdAt: "2026-12-24T06:02:00Z",
  captureState: "RECORDING",
  durationMs: 5000,
  samples: 80_000,
  missing: [],
  utteranceCount: 1,
  noteCount: 0,
  resultVersion: 0,
};

// This DOM has no locks. What they do for several windows shows only there.
Object.defineProperty(navigator, "locks", {
  value: { request: (_name: string, act: () => unknown) => act() },
});

/** The meetings API with one meeting whose text grows. */
function setUp(
  capture: (command: { readonly action: string }) => unknown = () => undefined,
  more: Record<string, (command?: object) => unknown> = {},
) {
  // Returned to the test and read afresh by each transcript request, so a later push appears in
  // the next answer.
  const said = ["大家好。"];
  const requests: MeetingWindowRequest[] = [];
  // Answers by action name. Entries in more come last and replace the defaults, and an action
  // without an entry answers undefined.
  const answers: Record<string, (command: { readonly after?: number }) => unknown> = {
    capabilities: () => ({ available: true, queueBytes: 1, missing: [] }),
    list: () => ({ items: [meeting], total: 1, page: 1, pageSize: 10 }),
    read: () => meeting,
    notes: () => ({ items: [], total: 0, page: 1, pageSize: 10 }),
    questions: () => ({ items: [] }),
    suggestLocations: () => ({ locations: [] }),
    // Sends the sentences after the given seq. The default of -1 lets seq 0 through, while after:
    // 0 starts at seq 1. The total counts all sentences in either case.
    transcript: ({ after = -1 }) => ({
      total: said.length,
      items: said
        .map((text, seq) => ({ seq, text, startMs: seq * 1000, endMs: seq * 1000 + 900, jobId: "j" }))
        .filter(({ seq }) => seq > after),
    }),
    ...more,
  };
  // A mock so that tests can count calls and look at their commands; the workspace id is recorded
  // but doesn't affect the answer.
  const request = vi.fn<(workspaceId: string, command: { readonly action: string }) => unknown>(
    (_workspaceId, command) => answers[command.action]?.(command as { readonly after?: number }),
  );
  const windowState: MeetingWindowState = {
    id: ID,
    scope: { tenantId: "t", workspaceId: "design", actorId: "a" },
    locale: "en-US",
    appearance: "light",
  };
  const { bridge, emit } = fakeBridge({
    meetings: {
      request: request as never,
      capture: ((_workspaceId: string, command: { readonly action: string }) => capture(command)) as never,
    },
    meetingWindow: {
      // Every request is kept in order for the assertions, but only "read" gets an answer: the
      // state with which the meeting's window starts.
      request(sent) {
        requests.push(sent);
        return sent.action === "read" ? windowState : undefined;
      },
    },
    realtime: { subscribe: () => undefined, unsubscribe: () => undefined },
    modelProviders: { available: () => [] as never },
    knowledgeCenter: {
      // One path serves the viewer's configuration and any other the document itself, whose
      // parsing has failed.
      request: (_workspaceId, path) =>
        path.includes("/config")
          ? { provider: "none", downloadUrl: "https://files.test/plan", title: "Plan" }
          : { id: "plan", revision: 2, canEdit: true, kind: "other", fileMeta: { parseStatus: "failed" } },
    },
    personalWiki: {
      listWorkbenchWikiDirectories: () => ({ repositoryId: "notes", repositoryName: "Notes" }) as never,
      queryRepository: () => ({ entries: [] }) as never,
      addReplyToRepository: () => ({ path: "Review.md" }) as never,
    },
  });
  return { bridge, emit, said, request, requests, windowState };
}

test("callers that want the newest meetings at the same moment share one request", async () => {
  const { bridge, request } = setUp();
  const client = createDesktopMeetingClient(bridge.meetings, "design", "a");
  const first = { page: 1, pageSize: 10 };
  // The two plain calls merge into one request and the search makes its own, which gives 2.
  await Promise.all([client.list(first), client.list(first), client.list({ ...first, q: "x" })]);
  expect(request).toHaveBeenCalledTimes(2);
  // The shared request has settled by now, so the same command goes out again and makes 3.
  await client.list(first);
  expect(request).toHaveBeenCalledTimes(3);
});

test("a meeting's window shows new text with one request, and sends its commands to the main window", async () => {
  const { bridge, emit, said, request, requests, windowState } = setUp();
  await show(<DesktopMeetingWindow />, { bridge });
  await screen.findByText("大家好。");
  const state = { ...windowState, capture: { active: true, meetingId: ID, levels: [0.5] } };
  await emit(bridge.meetingWindow.onEvent, { type: "state", state });

  // The window picks its own subscription id, and the message below must carry the same one to be
  // taken as its event.
  const watch = requests.find(({ action }) => action === "watch") as { readonly subscriptionId: string };
  said.push("我们开始吧。");
  // Forgets the requests of the first load, so the assertion below sees only what the event
  // caused.
  request.mockClear();
  await emit(bridge.realtime.onMessage, {
    kind: "event",
    subscriptionId: watch.subscriptionId,
    event: {
      eventType: "MeetingChanged",
      aggregateId: ID,
      payload: { workspaceId: "design", kind: "transcript.changed" },
    },
  } as unknown as DesktopRealtimeMessage);
  await screen.findByText("我们开始吧。");
  // Sentence 0 is already on the page, so only what follows it is fetched, and neither the meeting
  // nor its notes are read again.
  expect(request.mock.calls.map(([, command]) => command)).toEqual([
    { action: "transcript", id: ID, after: 0 },
  ]);

  await press("Pause");
  expect(requests.at(-1)).toEqual({ action: "control", command: "pause" });
});

test("without a server, a recording can still be paused and finished in its window", async () => {
  const { bridge, emit, requests, windowState } = setUp(undefined, {
    // Only reading the meeting fails. The state emitted below comes from the main window, not the
    // server, and is enough for the buttons to work.
    read: () => Promise.reject(new Error("CONTROL_PLANE_UNREACHABLE")),
  });
  await show(<DesktopMeetingWindow />, { bridge });
  const state = { ...windowState, capture: { active: true, meetingId: ID, levels: [0.5] } };
  await emit(bridge.meetingWindow.onEvent, { type: "state", state });
  await press("Pause");
  expect(requests.at(-1)).toEqual({ action: "control", command: "pause" });
  await press("Finish");
  expect(requests.at(-1)).toEqual({ action: "control", command: "finish" });
});

test("notes that wait for a connection keep nobody from writing the next, and arrive once", async () => {
  const notes: unknown[] = [];
  // Flipped in the middle of the test; until then addNote throws before it records anything.
  let isOffline = true;
  const { bridge, emit, windowState } = setUp(undefined, {
    addNote: (command?: object) => {
      if (isOffline) throw new Error("CONTROL_PLANE_UNREACHABLE");
      notes.push(command);
    },
  });
  await show(<DesktopMeetingWindow />, { bridge });
  const state = { ...windowState, capture: { active: true, meetingId: ID, levels: [0.5] } };
  await emit(bridge.meetingWindow.onEvent, { type: "state", state });
  const field = await screen.findByRole("textbox", { name: /note/ });
  // Each Enter hands over a note and empties the field, although the first note has not arrived
  // yet.
  await user.type(field, "Ask Legal{Enter}Call Ben{Enter}");
  expect(field).toHaveProperty("value", "");
  await screen.findByText("Sending 2 notes…");
  isOffline = false;
  // Nothing is pressed after the connection returns, so the waiting notes have to go out by
  // themselves, once each and in the order written.
  await waitFor(() => expect(notes).toHaveLength(2));
  expect(notes).toMatchObject([{ text: "Ask Legal" }, { text: "Call Ben" }]);
  await waitFor(() => expect(pageText()).not.toContain("Sending"));
});

test("notes that a closed window has left are sent by the main one, and lost only with their meeting", async () => {
  const note = (key: string, text: string) => ({ meetingId: ID, key, text, atMs: 5000 });
  // The prefix must equal the one that the rendered component derives from its client's cache key,
  // here workspace "design" and account "ann". Otherwise the drafts below would not be found.
  const prefix = unsentNotesOf({ cacheKey: "desktop:design:ann" });
  // One note for each outcome: the first is accepted, the second needs a sign-in, the third
  // belongs to a meeting that no longer exists.
  for (const each of [note("1", "Ask Legal"), note("2", "Call Ben"), note("3", "Too late")])
    writeDraft(prefix + each.key, each);
  const notes: unknown[] = [];
  const { bridge } = setUp(undefined, {
    addNote: (command) => {
      const text = valueAt(command, "text");
      if (text === "Call Ben") throw new Error("MEETING_HTTP_401");
      if (text === "Too late") throw new Error("MEETING_NOT_FOUND");
      notes.push(command);
    },
  });
  const main = fakeShell().at("/meetings", <DesktopMeetingCapture />);
  await show(<MeetingsProvider>{main}</MeetingsProvider>, { bridge, toasts: true });
  // The text can only come from the error toast, since nothing else rendered here shows notes.
  await screen.findByText("Too late");
  expect(notes).toMatchObject([{ id: ID, key: "1", text: "Ask Legal", atMs: 5000 }]);
  // The accepted note and the lost one are gone from the drafts; the one refused with 401 stays
  // for later.
  expect(draftKeys(prefix)).toEqual([`${prefix}2`]);
});

// Follows three ways out of a finished meeting's window. Tasks and wiki pages are passed on as
// "show" requests for the main window to carry out, while a cited document is opened in the
// meeting's window itself.
test("a meeting's own window leads to the wiki, to new work items and to the documents that an answer cites", async () => {
  const { bridge, requests } = setUp(undefined, {
    read: () => ({ ...meeting, captureState: "STOPPED", minutesState: "READY", resultVersion: 1 }),
    minutes: () => ({
      resultVersion: 1,
      summary: "We reviewed the channels.",
      discussion: { title: { text: "" }, topics: [] },
      decisions: [],
      tasks: [{ text: "Send the figures", owner: "Ben", due: "May 3" }],
    }),
    questions: () => ({
      items: [
        {
          id: "q",
          question: "Which plan?",
          state: "ANSWERED",
          answer: "The second.",
          citations: [],
          documents: [{ documentId: "plan", revision: 1, title: "Plan" }],
          createdAt: meeting.createdAt,
        },
      ],
    }),
  });
  await show(<DesktopMeetingWindow />, { bridge });
  await user.click(await screen.findByRole("button", { name: "Create a task: Send the figures" }));
  // Owner and due date are passed on as they were said, without being turned into an account or a
  // calendar date.
  const target = { meetingTitle: meeting.title, text: "Send the figures", owner: "Ben", due: "May 3" };
  expect(requests.at(-1)).toEqual({ action: "show", target });
  // No year was said.
  screen.getByText("May 3");

  await user.click(screen.getByRole("button", { name: "Add to wiki" }));
  // The dialog's button has the same name as the one that opened it, so the search is limited to
  // the dialog.
  const dialog = within(await screen.findByRole("dialog"));
  await dialog.findByRole("combobox");
  await user.click(dialog.getByRole("button", { name: "Add to wiki" }));
  await user.click(await screen.findByRole("button", { name: "Open" }));
  const route = "/wiki?repository=notes&path=Review.md";
  expect(requests.at(-1)).toEqual({ action: "show", target: { route } });

  // Replaces scrolling with a recorder; mock.contexts then holds the elements on which it was
  // called.
  const reveal = vi.spyOn(Element.prototype, "scrollIntoView").mockReturnValue();
  await user.click(screen.getByRole("button", { name: "Ask about the meeting" }));
  await user.click(await screen.findByRole("button", { name: "Plan" }));
  // Opening the questions has to bring the existing question into view, so its surrounding element
  // is among those scrolled to.
  expect(reveal.mock.contexts).toContain(screen.getByText("Which plan?").parentElement);
  await screen.findByText("The document couldn't be opened.");
  expect(screen.queryByRole("link", { name: "Download" })).toBeNull();
});

test("an earlier run's recording is offered first, and the window's commands are carried out", async () => {
  const commands: string[] = [];
  const { bridge, emit, requests } = setUp(({ action }) => {
    // The capture answers "status" with a meeting id, which stands for a recording that an earlier
    // run left unfinished.
    commands.push(action);
    return action === "status" ? ID : undefined;
  });
  const { at, navigation } = fakeShell();
  await show(
    <MeetingsProvider>
      {at(
        "/meetings",
        <>
          <DesktopMeetingCapture />
          <DesktopMeetingsPage />
        </>,
      )}
    </MeetingsProvider>,
    { bridge, isOutsideTabs: true },
  );
  await screen.findByText("Your last recording was interrupted");
  await user.click(await screen.findByRole("button", { name: /渠道评审/ }));
  // The id consists of hex digits and hyphens, so encoding it for the query leaves it unchanged.
  expect(navigation.navigate).toHaveBeenCalledWith(`/meetings?meeting=${ID}`);
  await emit(bridge.meetingWindow.onEvent, { type: "command", id: "other", action: "finishRecovery" });
  // The command named another meeting, so the port has still seen nothing but the initial status
  // request.
  expect(commands).toEqual(["status"]);
  await emit(bridge.meetingWindow.onEvent, { type: "command", id: ID, action: "finishRecovery" });
  // With the right id, finishRecovery reaches the port as "finishSaved".
  await waitFor(() => expect(commands).toEqual(["status", "finishSaved"]));
  // Lets pending updates reach the page before the absence of the toast is checked.
  await act(async () => undefined);
  expect(pageText()).not.toContain("Your last recording was interrupted");
  // The latest update is the one that counts: it tells the meeting's window that this recording is
  // finished and nothing is left to recover.
  const update = requests.findLast(({ action }) => action === "update");
  expect(update).toMatchObject({ context: { capture: { finishedMeetingId: ID, recoveryId: undefined } } });
});

test("Tab passes a transcript at once; the up and down keys lead through it, and Space plays", async () => {
  const sentence = (seq: number, speakerId: string, text: string) => {
    // Each sentence starts on its own second and lasts 900 ms, so seq 2 runs from 2000 to 2900.
    // The gaps leave room for a note between two sentences.
    const [startMs, endMs] = [seq * 1000, seq * 1000 + 900];
    return { seq, startMs, endMs, jobId: "j", speakerId, speakerLabel: speakerId, text };
  };
  const said = [sentence(0, "Ann", "Hello."), sentence(1, "Ann", "Who begins?"), sentence(2, "Ben", "Me.")];
  const onPlay = vi.fn<(atMs: number) => void>();
  await show(
    <>
      <Transcript
        blocks={groupTranscriptBlocks(said as never, "")}
        notes={[{ id: "n", atMs: 1950, text: "Ask Carol" } as never]}
        isBrokenOff={false}
        empty=""
        onPlay={onPlay}
        onNameSpeaker={() => undefined}
      />
      <button>Player</button>
    </>,
  );
  const focused: (string | null | undefined)[] = [];
  // The fourth entry ends with a space, so it moves to "Me." and also presses Space there.
  for (const keys of [
    "{Tab}",
    "{ArrowDown}",
    "{ArrowDown}",
    "{ArrowDown} ",
    "{Tab}",
    "{Shift>}{Tab}{/Shift}",
  ]) {
    await user.keyboard(keys);
    focused.push(document.activeElement?.textContent);
  }
  // The note at 1950 ms comes after the second sentence, which ends at 1900, and before the third
  // at 2000. One Tab leaves the whole transcript for the player, and going back returns to the
  // sentence left, not to the first.
  expect(focused).toEqual(["Hello.", "Who begins?", "Ask Carol0:01", "Me.", "Player", "Me."]);
  // Moving with the arrows plays nothing; the single call comes from Space and carries the start
  // of seq 2.
  expect(onPlay.mock.calls).toEqual([[2000]]);
  // A further step back reaches the speaker's name, which is a stop of its own outside the arrow
  // keys' path.
  await user.tab({ shift: true });
  expect(document.activeElement?.textContent).toBe("Ben");
});
