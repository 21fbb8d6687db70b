/*
 * Drives the whole workbench page as a user would, against actions that are faked in memory. A
 * test calls setUp with its tasks and overrides, pastes text or files into the message field,
 * presses Enter, and then looks at the requests that reached run or at what the page shows. The
 * host's side is played by change and signal, which alter a task and tell the page. For what must
 * outlive a window, the stored drafts are copied to a new scope and a second page is set up on
 * them, so the order of typing, copying and setting up matters.
 */
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { OFFLINE_ASSISTANT_MODEL } from "@corvane/client-sdk/modelProviders/options.ts";
import { ownText } from "@corvane/client-sdk/text/ownText.ts";
import { fireEvent } from "@testing-library/react";
import { act, createRef } from "react";
import { expect, test, vi } from "vitest";
import { pageText, screen, show, user, waitFor, within } from "../../../src/renderer/testing/page.tsx";
import { noteCopied } from "../components/forms/whoWrote.ts";
import { draftKeys, writeDraft } from "../data/drafts.ts";
import { createSignal } from "../data/signal.ts";
import { DesensitizationPortContext, type DesensitizationPort } from "../desensitization/port.ts";
import { entryQuestion } from "../orchestrations/runs/entry/entryInputs.ts";
import { RECENT_SESSIONS, type ChangeSignal } from "../transcript/types.ts";
import { ProductLocalWorkbenchPage } from "./ProductLocalWorkbenchPage.tsx";
import { keepGoingQueues, readGoingQueues } from "./state/goingQueues.ts";
import type {
  LocalWorkbenchSession,
  ProductLocalWorkbenchPageProps,
  WorkbenchActions,
  WorkbenchControls,
  WorkbenchRunRequest,
} from "./types.ts";

/**
 * The two folders differ in their binding, and tests tell by them where a message went: project is
 * one that the user has chosen, ownFolder is what a new conversation gets when nobody chooses.
 */
const project = { path: "/work/ledger", authorizationId: "grant", binding: "project" } as const;
const ownFolder = { path: "/managed", authorizationId: "own", binding: "conversation" } as const;
/**
 * Shared by many tests under one id. A test that needs several files at once spreads it and sets
 * ids of its own.
 */
const attachment = {
  id: crypto.randomUUID(),
  name: "sales.csv",
  mediaType: "text/csv",
  size: 3,
  path: "sales.csv",
};

/**
 * The id doubles as title and prompt, so a test can find a task on the page by its id. By default
 * it is completed, lies in project and was last updated at 1.
 */
const task = (id: string, fields?: Partial<LocalWorkbenchSession>): LocalWorkbenchSession => ({
  id,
  title: id,
  prompt: id,
  state: "completed",
  directory: project,
  sessionContext: null,
  mcpServerIds: [],
  executionLocation: "local",
  mode: "DEFAULT",
  approvalPolicy: "on-request",
  createdAt: 1,
  updatedAt: 1,
  ...fields,
});

/**
 * Shows the page with the given tasks and returns the handles to go on with. The overrides for
 * actions come second and the props third; the redaction port is left undefined unless a test is
 * about redaction.
 */
async function setUp(
  initial: LocalWorkbenchSession[],
  more?: Partial<WorkbenchActions>,
  props?: Partial<ProductLocalWorkbenchPageProps>,
  redaction?: DesensitizationPort,
) {
  let sessions = initial;
  const changes = createSignal<ChangeSignal>();
  // Puts the saved task in front and removes its older entry: of a and b, saving b gives b, a. The
  // array is replaced, and list reads the variable anew at each call.
  const save = (session: LocalWorkbenchSession) => {
    sessions = [session, ...sessions.filter(({ id }) => id !== session.id)];
    return session;
  };
  // Answers like a host that has begun the turn: the task comes back as running, under the id it
  // resumes or the one proposed for a new conversation. Messages sent after it therefore wait
  // until a test calls change with a finished task.
  const run = vi.fn(async (request: WorkbenchRunRequest) =>
    save(task(request.resumeSessionId ?? request.sessionId ?? "", { state: "running" })),
  );
  // The overrides are spread last and win. A test that passes its own run has to look at that
  // mock, since the one returned by setUp is then not called.
  const actions: WorkbenchActions = {
    list: async (id) => sessions.filter((session) => id === undefined || session.id === id),
    run,
    errorMessage: String,
    subscribe: changes.subscribe,
    createConversationDirectory: async () => ownFolder,
    ...more,
  };
  const modelOptions = [
    { provider: "CUSTOM", model: "swift", displayName: "swift", isDefault: true, reasoningEfforts: [] },
  ];
  const projectMemoryScope = crypto.randomUUID();
  // Props are not remembered between calls, so each call has to pass what should still hold. A
  // different projectMemoryScope changes the key, which makes React mount a new page with fresh
  // state; the same scope updates the page that is there.
  const showWith = (shown?: Partial<ProductLocalWorkbenchPageProps>) =>
    show(
      <DesensitizationPortContext value={redaction}>
        <ProductLocalWorkbenchPage
          key={shown?.projectMemoryScope}
          actions={actions}
          projectMemoryScope={projectMemoryScope}
          modelOptions={modelOptions}
          {...shown}
        />
      </DesensitizationPortContext>,
      { toasts: true },
    );
  await showWith(props);
  // Wrapped in an async act, so that the reads started by the signal have a chance to settle
  // before the test goes on.
  const signal = (sessionId: string, area: string) =>
    act(async () => changes.emit({ sessionId, areas: [area] }));
  return {
    run,
    signal,
    showWith,
    // Saves before it signals, because the page reads the task again when it is told of a change.
    change: (session: LocalWorkbenchSession) => signal(save(session).id, "session"),
  };
}

const editor = () => screen.getByRole("textbox", { name: "Message" });
/**
 * Text and files come in through the paste event, which is one step however long the text is. It
 * adds to what the field already holds, which several tests rely on.
 */
const paste = (text: string, files: File[] = []) =>
  act(
    async () => void fireEvent.paste(editor(), { clipboardData: { files, types: [], getData: () => text } }),
  );
/** As typed: who moves their own words about stays their author. */
const write = (text: string) => paste(noteCopied(ownText(text)));
/**
 * Writes and presses Enter. An empty text sends what is already in the field, such as a draft that
 * has come back.
 */
async function submit(text: string) {
  await write(text);
  await act(async () => void fireEvent.keyDown(editor(), { key: "Enter" }));
}
const rows = () => [...document.querySelectorAll<HTMLElement>("[data-session-id]")];
/**
 * The first matching button is taken because a project's group also contains its tasks' buttons.
 * The menu item is looked up on the whole screen and not within the row.
 */
async function chooseFromMenu(row: HTMLElement, name: string) {
  await user.click(within(row).getAllByRole("button", { name: /^More actions/ })[0]!);
  await user.click(screen.getByRole("menuitem", { name }));
}

// The first message waits because the task is running. The second is nothing but a call to stop,
// so it is not sent: stop is called once, the field is emptied, and the waiting message still
// stands there unsent.
test("“Stop!” ends the work at once, and doesn't wait for its end as other messages do", async () => {
  const stop = vi.fn(async () => {});
  const { run } = await setUp([task("a", { state: "running" })], { stop }, { initialSessionId: "a" });
  await submit("Add a title");
  await submit("停！");
  expect(stop).toHaveBeenCalledExactlyOnceWith("a");
  expect(editor().textContent).toBe("");
  screen.getByText("Add a title");
  expect(run).not.toHaveBeenCalled();
});

test.each([["Stop! Wrong file"], ["停！发错人了"]])(
  "“%s” ends the work, and is answered next",
  async (text) => {
    // Holding stop open shows the order: while it has not returned, nothing may be sent. Once it
    // has, the text that contained the stop goes out first, and the earlier message goes on
    // waiting.
    const { promise: told, resolve } = Promise.withResolvers<void>();
    const stop = vi.fn(() => told);
    const { run } = await setUp([task("a", { state: "running" })], { stop }, { initialSessionId: "a" });
    await submit("Add a title");
    await submit(text);
    expect(stop).toHaveBeenCalledExactlyOnceWith("a");
    expect(run).not.toHaveBeenCalled();
    await act(async () => resolve());
    await waitFor(() => expect(run.mock.lastCall?.[0]).toMatchObject({ prompt: text, resumeSessionId: "a" }));
    expect(run).toHaveBeenCalledOnce();
    screen.getByText("Add a title");
  },
);

// The first text is taken as a correction and steers the running turn, as nothing else waits. "And
// write to Kim" then waits, so "No, to Lee!" might correct that one and has to wait behind it.
// Hence one run in total.
test("a correction reaches the agent while it still works, unless it may be about what waits", async () => {
  const { run } = await setUp([task("a", { state: "running" })], {}, { initialSessionId: "a" });
  await submit("不对，发给迈尔");
  await waitFor(() =>
    expect(run.mock.lastCall?.[0]).toMatchObject({ delivery: "steer", resumeSessionId: "a" }),
  );
  for (const text of ["And write to Kim", "No, to Lee!"]) await submit(text);
  screen.getByText("No, to Lee!");
  expect(run).toHaveBeenCalledOnce();
});

test("what is sent right after a click on Stop doesn't wait with the rest", async () => {
  // Keeps the stop under way while Enter is pressed. The message must neither go out before the
  // stop has returned nor be held back with a paused queue afterwards.
  const { promise: told, resolve } = Promise.withResolvers<void>();
  const stop = () => told;
  const { run } = await setUp([task("a", { state: "running" })], { stop }, { initialSessionId: "a" });
  await write("To Kim instead");
  await user.click(screen.getByRole("button", { name: "Stop" }));
  await act(async () => void fireEvent.keyDown(editor(), { key: "Enter" }));
  expect(run).not.toHaveBeenCalled();
  await act(async () => resolve());
  await waitFor(() => expect(run.mock.lastCall?.[0].prompt).toBe("To Kim instead"));
});

test("a long conversation can be left for one of the user's earlier messages", async () => {
  const turns = [1, 9].map((sequence) => ({
    sequence,
    at: 1,
    summary: `[@Ada](mention://agent/a) ${sequence}`,
  }));
  const entry = { kind: "user-message", at: 1, text: "Latest", sequence: 900 } as const;
  // Returns one entry of 900 with more before it, so the chosen message is not loaded yet. Picking
  // turn 9 has to ask for a page around that sequence.
  const historyPage = vi.fn<NonNullable<WorkbenchActions["historyPage"]>>(async () => ({
    entries: [entry],
    total: 900,
    hasMoreBefore: true,
    hasMoreAfter: false,
    navigation: { firstSequence: 1, lastSequence: 900, turns },
  }));
  await setUp([task("long")], { historyPage }, { initialSessionId: "long" });
  await user.click(await screen.findByRole("button", { name: "Go back to one of my messages" }));
  await user.click(await screen.findByRole("menuitem", { name: /^@Ada 9/ }));
  await waitFor(() =>
    expect(historyPage).toHaveBeenCalledWith("long", expect.objectContaining({ aroundSequence: 9 })),
  );
});

test("a recording can be transcribed before it is sent, and the agent gets that text", async () => {
  const recording = { ...attachment, id: crypto.randomUUID(), name: "call.mp3", mediaType: "audio/mpeg" };
  const start = vi.fn(async () => ({ id: "job", status: "RUNNING" as const }));
  const said = { id: "job", status: "SUCCEEDED" as const, text: "We ship on Friday." };
  // The job starts as running, and the first reading finds it failed. Retrying switches the later
  // readings to the finished text, so the test passes through failure and recovery without a
  // second start.
  const read = vi.fn(async () => ({ id: "job", status: "FAILED" as const, errorCode: "SPEECH_FILE_FAILED" }));
  const retry = async () => {
    read.mockResolvedValue(said as never);
    return said;
  };
  const { run } = await setUp([], {
    stageAttachments: async () => [recording, attachment],
    speechFiles: { start, read, retry },
  });
  await paste("", [new File(["mp3"], "call.mp3")]);
  await user.click(screen.getByRole("button", { name: /^Transcribe/ }));
  await user.click(await screen.findByRole("button", { name: /couldn't be transcribed/ }));
  await user.click(await screen.findByRole("button", { name: "Show what is said in call.mp3" }));
  await screen.findByText("We ship on Friday.");
  // Still one start after the retry: the failed job is taken up again under its id and not begun
  // anew. The folder is ownFolder, as nobody has chosen one.
  expect(start).toHaveBeenCalledExactlyOnceWith(ownFolder, recording.id, undefined);

  await user.keyboard("{Escape}");
  await submit("When do we ship?");
  // Of the two staged files, the recording alone has a job, so it is the one that is referred to.
  expect(run.mock.calls[0]![0].speechFileReferences).toEqual([{ attachmentId: recording.id, jobId: "job" }]);
});

test("what is still being said when a message is sent belongs to it", async () => {
  // The words arrive when the dictation is stopped, as the result of stop. Sending has to wait for
  // them, or the prompt would end after "Sum it up".
  const dictation = {
    availability: async () => ({ available: true, mode: "STREAMING" as const }),
    start: async () => ({ stop: async () => "by region", cancel() {} }),
  };
  const { run } = await setUp([], {}, { dictation });
  await paste("Sum it up ");
  await user.click(screen.getByRole("button", { name: "Dictate" }));
  await submit("");
  await waitFor(() => expect(run).toHaveBeenCalledOnce());
  expect(run.mock.lastCall?.[0].prompt).toBe("Sum it up by region");
});

test("without a connection a task goes on with its model, and nobody is told to set one up", async () => {
  const model = { provider: "CUSTOM", model: "swift" } as const;
  // An empty list of models together with knowsModels false means that the models could not be
  // read, which is different from having none. The page must not advise a setup in that case.
  const offline = { modelOptions: [], knowsModels: false, onConfigureModels: () => undefined };
  const { run } = await setUp([task("Ledger", { model })], {}, offline);
  await submit("Look");
  await screen.findByText(/^There is no connection/);
  expect(pageText()).not.toMatch(/Set up a model/);
  expect(run).not.toHaveBeenCalled();
  // The new conversation was refused for want of a model. This task brings its own from its
  // earlier turns, so the same page can send in it.
  await user.click(within(rows()[0]!).getByText("Ledger"));
  await submit("Go on");
  await waitFor(() => expect(run).toHaveBeenCalledOnce());
  expect(run.mock.lastCall?.[0].model).toEqual(model);
});

test("what a page says before the models are known stands in the conversation, and goes once they are", async () => {
  const controls = createRef<WorkbenchControls>();
  // With the models still unknown, a message sent through the controls is shown but held back. It
  // must not mix with what the user is typing, which is why the field is filled first.
  const unknown = { controls, modelOptions: [], knowsModels: false, loadModels: async () => undefined };
  const { run, showWith } = await setUp([], {}, unknown);
  await paste("typed meanwhile");
  await act(async () => controls.current?.send("Remind me", ""));
  screen.getByText("Remind me");
  expect(editor().textContent).toBe("typed meanwhile");
  expect(run).not.toHaveBeenCalled();
  // No scope is given here or in setUp, so the key stays the same and the page keeps its state.
  // The default modelOptions return, which releases the held message.
  await showWith({ controls });
  await waitFor(() => expect(run).toHaveBeenCalledOnce());
  expect(run.mock.lastCall?.[0]).toMatchObject({ prompt: "Remind me", model: { model: "swift" } });
  expect(editor().textContent).toBe("typed meanwhile");
});

test("a failed send gives back the draft, its files and what was typed meanwhile", async () => {
  const { run } = await setUp([], { stageAttachments: async () => [attachment] });
  // Kept open so that the user can type on while the message is on its way; the failure comes
  // after "by region" has been written.
  const failing = Promise.withResolvers<never>();
  run.mockReturnValueOnce(failing.promise);
  await paste("", [new File(["1,2"], "sales.csv")]);
  await submit("Sum it up");
  await paste("by region");
  await act(async () => failing.reject(new Error("WORKBENCH_LAUNCH_FAILED")));
  await screen.findByText(/WORKBENCH_LAUNCH_FAILED/);

  await submit("");
  // What was sent comes first and what was typed later follows on a new line. The file keeps its
  // id and the conversation its folder, so sending again does not stage anything new.
  expect(run.mock.lastCall?.[0]).toMatchObject({
    prompt: "Sum it up\nby region",
    attachmentIds: [attachment.id],
    directory: ownFolder,
  });
});

test.each([
  [false, "Mine"],
  [true, ""],
])(
  "what another desktop's takeover has refused returns to its field, unless the conversation has it: %s",
  async (isHeld, left) => {
    // Plays the host's answer to which messages it has. If it has the refused message, giving the
    // text back would invite the user to send it twice, so the field stays empty.
    const receivedMessages = async (_id: string | undefined, ids: readonly string[]) => (isHeld ? ids : []);
    const { run } = await setUp([task("a")], { receivedMessages }, { initialSessionId: "a" });
    run.mockRejectedValueOnce(new Error("WORKBENCH_CLOUD_SESSION_WRITE_CONFLICT"));
    await submit("Mine");
    await screen.findByText(/WRITE_CONFLICT/);
    await waitFor(() => expect(editor().textContent).toBe(left));
  },
);

test("staged files follow a new task into the folder that is chosen afterwards", async () => {
  // Uses the folder's path as the file's id, so the id in the request reveals where the file was
  // staged last. At first that is /managed, and after the choice it has to be /work/ledger.
  const stageAttachments = vi.fn<NonNullable<WorkbenchActions["stageAttachments"]>>(async ({ path }) => [
    { ...attachment, id: path },
  ]);
  const { run } = await setUp([], {
    stageAttachments,
    pickDirectory: async () => project,
    // The file is already staged when the folder changes. Its content can be read back from the
    // first folder and staged again in the second.
    readResource: async () => new File(["1,2"], "sales.csv"),
  });
  await paste("", [new File(["1,2"], "sales.csv")]);
  await user.click(screen.getByRole("button", { name: "Choose a folder" }));
  await submit("Go");
  expect(run.mock.lastCall?.[0]).toMatchObject({ directory: project, attachmentIds: [project.path] });
});

/** Another window has a memory of its own, read from what was stored. */
async function scopeOfNextWindow(scope: string): Promise<string> {
  // The pagehide event plays the end of the window, the last moment at which drafts can be stored.
  // The stored text is copied to a fresh scope, because the old scope could still be answered from
  // this process's memory.
  await act(async () => void dispatchEvent(new Event("pagehide")));
  const stored = localStorage.getItem(`cvn.workbench.drafts.v1:${scope}`) ?? "";
  const next = crypto.randomUUID();
  localStorage.setItem(`cvn.workbench.drafts.v1:${next}`, stored);
  return next;
}

test("a draft and its staged files outlive the window", async () => {
  const projectMemoryScope = crypto.randomUUID();
  // Returns the same folder bound as a project. The request is expected with ownFolder as it was,
  // so the restored draft has to keep its binding to the conversation.
  const resolveProjectDirectory = vi.fn(async () => ({ ...ownFolder, binding: "project" as const }));
  const actions = { stageAttachments: async () => [attachment], resolveProjectDirectory };
  await setUp([], actions, { projectMemoryScope });
  await paste("", [new File(["1,2"], "sales.csv")]);
  await paste("Sum it up");
  const next = await scopeOfNextWindow(projectMemoryScope);
  const { run } = await setUp([], actions, { projectMemoryScope: next });
  await submit("");
  expect(run.mock.lastCall?.[0]).toMatchObject({
    prompt: "Sum it up",
    attachmentIds: [attachment.id],
    directory: ownFolder,
  });
});

test("a message on its way stays in view, and outlives the window unless the host has it", async () => {
  const projectMemoryScope = crypto.randomUUID();
  // Never settles, so the messages remain on their way for the whole test.
  const run = vi.fn<WorkbenchActions["run"]>(() => new Promise(() => undefined));
  await setUp([task("a")], { run }, { projectMemoryScope, initialSessionId: "a" });
  await submit("Never arrives");
  const startNew = () => user.click(screen.getAllByRole("button", { name: "New conversation" })[0]!);
  await startNew();
  expect(pageText()).not.toContain("Never arrives");
  await user.click(screen.getByRole("button", { name: /^a/ }));
  await screen.findByText("Never arrives");
  await startNew();
  await paste("This arrives");
  // The browser has stored no more when it ends.
  const late = await scopeOfNextWindow(projectMemoryScope);
  await submit("");

  // Belongs to "This arrives", the last message sent. In a new conversation the session's id
  // equals the message's, and the host's answers below confirm this id alone.
  const { clientMessageId, sessionId } = run.mock.lastCall![0];
  expect(sessionId).toBe(clientMessageId);
  const receivedMessages = vi.fn(async (_session: string | undefined, ids: readonly string[]) =>
    ids.filter((id) => id === clientMessageId),
  );
  const inTime = await scopeOfNextWindow(projectMemoryScope);
  // Another conversation with the very same words, updated just now. It must not be taken as proof
  // that the message of task a has arrived; the id decides and not the text.
  const sameWords = task("b", { prompt: "Never arrives", updatedAt: Date.now() });
  // One copy was made after "This arrives" was sent, the other while it was still typed text. Both
  // windows must give back "Never arrives" in its own conversation, and leave the new
  // conversation's field empty because the host has the other message.
  for (const next of [inTime, late]) {
    await setUp(
      [sameWords, task("a")],
      { receivedMessages },
      { projectMemoryScope: next, initialSessionId: "a" },
    );
    await waitFor(() => expect(editor().textContent).toBe("Never arrives"));
    await startNew();
    await waitFor(() => expect(editor().textContent).toBe(""));
  }
});

test("a message that a crash has left in the host's queue waits there alone, whatever the host says first", async () => {
  const projectMemoryScope = crypto.randomUUID();
  const run = vi.fn<WorkbenchActions["run"]>(() => new Promise(() => undefined));
  await setUp([task("a")], { run }, { projectMemoryScope, initialSessionId: "a" });
  await paste("Sum it up");
  // Copied before the message is sent, so this window knows it as a draft. The copy made after the
  // send knows it as a message on its way.
  const late = await scopeOfNextWindow(projectMemoryScope);
  await submit("");
  const inTime = await scopeOfNextWindow(projectMemoryScope);
  const id = run.mock.lastCall![0].clientMessageId!;
  const waiting = { id, prompt: "Sum it up", userText: "", createdAt: 1 };
  for (const next of [inTime, late]) {
    // These two promises fix the order of the host's answers: the queue is settled first, and the
    // question about received messages is answered after that. The message must not show up twice
    // in between.
    const asked = Promise.withResolvers<readonly string[]>();
    const returned = Promise.withResolvers<readonly never[]>();
    const actions: Partial<WorkbenchActions> = {
      receivedMessages: () => asked.promise,
      // Called with nothing to keep, the host gives the message back. Called with ids to keep, it
      // gives back nothing, and that call is what the test waits for.
      returnQueuedMessages: async (_id, kept) => {
        if (kept.length === 0) return [waiting];
        returned.resolve([]);
        return returned.promise;
      },
    };
    await setUp([task("a", { queuedMessages: [waiting] })], actions, {
      projectMemoryScope: next,
      initialSessionId: "a",
    });
    await act(() => returned.promise);
    await act(async () => asked.resolve([id]));
    expect(screen.getAllByRole("button", { name: "Send now" })).toHaveLength(1);
    expect(editor().textContent).toBe("");
  }
});

test("what was written behind a message that began a conversation comes back with it", async () => {
  const projectMemoryScope = crypto.randomUUID();
  // The first message starts the conversation and gets no answer. The second therefore queues
  // behind it, and the third stays in the field.
  const run = () => new Promise<never>(() => undefined);
  await setUp([], { run }, { projectMemoryScope });
  await submit("One");
  await submit("Two");
  await paste("Three");
  const next = await scopeOfNextWindow(projectMemoryScope);
  await setUp([], { receivedMessages: async () => [] }, { projectMemoryScope: next });
  // The order matters more than the spacing between the three. textContent is the fallback where
  // innerText is empty or not supported.
  await waitFor(() => expect(editor().innerText || editor().textContent).toMatch(/One\s*Two\s*Three/));
});

test("messages written during a turn wait for it, can steer it, and are held back by a stop", async () => {
  const stop = vi.fn(async () => {});
  const { run, change } = await setUp(
    [task("a", { state: "running" }), task("b")],
    { stop },
    { initialSessionId: "a" },
  );
  for (const text of ["one", "two", "three"]) await submit(text);
  // Taken after the messages were written and before one is sent at its turn. The request's
  // writtenAt is compared with it below, to show that it tells when the user wrote and not when
  // the message left.
  const written = Date.now();
  expect(run).not.toHaveBeenCalled();
  // The second button belongs to "two", which overtakes "one" because it joins the running turn
  // instead of waiting for its end.
  await user.click(screen.getAllByRole("button", { name: "Steer now" })[1]!);
  expect(run.mock.lastCall?.[0]).toMatchObject({ prompt: "two", delivery: "steer", resumeSessionId: "a" });

  // Also while another task is in view.
  await user.click(screen.getByRole("button", { name: /^b/ }));
  await change(task("a"));
  await waitFor(() => expect(run.mock.lastCall?.[0]).toMatchObject({ prompt: "one", resumeSessionId: "a" }));
  expect(run.mock.lastCall?.[0].writtenAt).toBeLessThanOrEqual(written);
  await user.click(screen.getByRole("button", { name: /^a/ }));
  // Sending "one" has made the task run again. After the stop its end must not release "three", so
  // run stays at two calls and the message offers "Send now".
  await user.click(screen.getByRole("button", { name: "Stop" }));
  await change(task("a"));
  await screen.findByRole("button", { name: "Send now" });
  expect(stop).toHaveBeenCalledWith("a");
  expect(run).toHaveBeenCalledTimes(2);
});

test.each([
  ["a page that is loaded anew sends what waited", [], ["one"]],
  ["a page that is loaded anew leaves alone what the host has", ["one"], []],
  ["after a restart it waits for its user", undefined, []],
] as const)("%s", async (_name, received, sent) => {
  const projectMemoryScope = crypto.randomUUID();
  await setUp([task("a", { state: "running" })], {}, { projectMemoryScope, initialSessionId: "a" });
  await submit("one");
  const next = await scopeOfNextWindow(projectMemoryScope);
  // Marks the queues as still going, which is how a reload differs from a restart. Without it the
  // restored queue is paused and waits for its user.
  if (received) keepGoingQueues(next, readGoingQueues(projectMemoryScope));
  // Just whether the list is empty counts here. A filled one makes the host claim whatever ids it
  // is asked about, so nothing is sent a second time.
  const receivedMessages = async (_id: string | undefined, ids: readonly string[]) =>
    received?.length ? ids : [];
  const { run } = await setUp(
    [task("a")],
    { receivedMessages },
    { projectMemoryScope: next, initialSessionId: "a" },
  );
  // A reload has settled when no message offers "Send now" any longer, be it sent or left to the
  // host. After a restart the notice is awaited instead.
  if (received) await waitFor(() => expect(screen.queryByRole("button", { name: "Send now" })).toBeNull());
  else await screen.findByText("The queue is paused");
  expect(run.mock.calls.map(([{ prompt }]) => prompt)).toEqual(sent);
});

test("what waits in a page that was closed goes out at its turn, once", async () => {
  const projectMemoryScope = crypto.randomUUID();
  const shown = { projectMemoryScope, initialSessionId: "a" };
  const { run, change, showWith } = await setUp([task("a", { state: "running" })], {}, shown);
  for (const text of ["one", "two"]) await submit(text);
  // Another scope replaces the page, so the queue has to go on without the page it was written in.
  // The first message leaves while that page is closed and the second while it is open again.
  const elsewhere = { projectMemoryScope: crypto.randomUUID(), initialSessionId: null };
  await showWith(elsewhere);
  // The time rises with each change, so that the page takes it as news and not as an older state
  // of the task.
  await change(task("a", { updatedAt: 2 }));
  await waitFor(() => expect(run).toHaveBeenCalledOnce());
  await showWith(shown);
  await change(task("a", { updatedAt: 3 }));
  await waitFor(() => expect(run).toHaveBeenCalledTimes(2));
  await showWith(elsewhere);
  await change(task("a", { updatedAt: 4 }));
  // After the last change the queue is empty. A page and the queue left from its predecessor must
  // not both have sent the same message.
  expect(run.mock.calls.map(([{ prompt }]) => prompt)).toEqual(["one", "two"]);
});

test("a stop keeps what waits at the host, but for a message whose turn has just come", async () => {
  const queuedMessages = ["one", "two"].map((prompt) => ({
    id: prompt,
    prompt,
    userText: prompt,
    createdAt: 1,
  }));
  const running = task("a", { state: "running", queuedMessages });
  // The host has already taken "one" into a turn when the stop arrives. It must not come back as
  // waiting, so after the stop "two" alone offers "Send now".
  const receivedMessages = async () => ["one"];
  const { change } = await setUp(
    [running],
    { stop: async () => {}, receivedMessages },
    { initialSessionId: "a" },
  );
  await user.click(screen.getByRole("button", { name: "Stop" }));
  // The cancelled task no longer lists a queue. The page has to keep what it knew of it, or "two"
  // would be lost.
  await change(task("a", { state: "cancelled", updatedAt: 2 }));
  expect(await screen.findAllByRole("button", { name: "Send now" })).toHaveLength(1);
  screen.getByText("two");
  screen.getByText("The queue is paused");
});

test("before a window closes, the host gets what waits there, in order", async () => {
  const controls = createRef<WorkbenchControls>();
  const { run } = await setUp([task("a", { state: "running" })], {}, { initialSessionId: "a", controls });
  for (const text of ["one", "two"]) await submit(text);
  await act(async () => controls.current?.handOver());
  // The delivery "queue" lets the host hold the messages behind the running turn, so the handover
  // neither steers that turn nor waits for its end.
  expect(run.mock.calls.map(([{ prompt, delivery }]) => [prompt, delivery])).toEqual([
    ["one", "queue"],
    ["two", "queue"],
  ]);
});

test("a better wording keeps the skill that is called and whoever is mentioned", async () => {
  // Puts "Please" before whatever it is given. The page has to hide the skill and the mention from
  // it and put them back into the answer.
  const optimizePrompt = vi.fn(async (prompt: string) => `Please ${prompt.trim()}`);
  const commands = async () => [{ name: "plan", description: "", source: "skill" as const }];
  const { run } = await setUp([], { optimizePrompt, commands });
  const ann = mentionToken({ id: "a1", name: "Ann", type: "AGENT" });
  await write(`/plan ask ${ann}`);
  const improve = () => user.click(screen.getByRole("button", { name: "Improve the prompt" }));
  await improve();
  expect(optimizePrompt.mock.lastCall?.[0]).not.toMatch(/plan|Ann/);
  // This answer has lost the place of the mention. It has to be refused, or Ann would no longer be
  // addressed, and the wording from the first improvement stays in the field.
  optimizePrompt.mockResolvedValueOnce("Please ask somebody");
  await improve();
  await screen.findByText(/^Couldn't improve the prompt/);
  await submit(" today");
  // The prompt has the improved words, while userText leaves them out as not written by the user.
  // What remains there is the skill, the mention and " today", with the two spaces that surrounded
  // the removed words.
  expect(run.mock.lastCall?.[0]).toMatchObject({
    prompt: `/plan Please ask ${ann} today`,
    userText: `/plan  ${ann} today`,
  });
});

test("text that looks like a credential goes out only with consent", async () => {
  const { run } = await setUp([]);
  await submit("password=hunter2hunter2");
  await user.click(screen.getByRole("button", { name: "Cancel" }));
  expect(run).not.toHaveBeenCalled();
  // Cancelling has left the text in the field, so an empty submit asks again about the same words.
  // Consent is then noted in the request itself.
  await submit("");
  await user.click(screen.getByRole("button", { name: "Send anyway" }));
  expect(run.mock.lastCall?.[0]).toMatchObject({
    prompt: "password=hunter2hunter2",
    sensitivePromptConfirmed: true,
  });
});

test("a message that waits is asked about at once, and goes out at its turn without another question", async () => {
  const { run, change } = await setUp([task("a", { state: "running" })], {}, { initialSessionId: "a" });
  const text = "Password: hunter2";
  await submit(text);
  await user.click(screen.getByRole("button", { name: "Cancel" }));
  expect(editor().textContent).toBe(text);
  expect(screen.queryByRole("button", { name: "Steer now" })).toBeNull();
  // The refused text did not join the queue but stayed in the field. This time consent is given,
  // and it is stored with the waiting message, so that its turn can come without anybody at the
  // screen.
  await submit("");
  await user.click(screen.getByRole("button", { name: "Send anyway" }));
  screen.getByRole("button", { name: "Steer now" });
  expect(run).not.toHaveBeenCalled();
  await change(task("a"));
  await waitFor(() =>
    expect(run.mock.lastCall?.[0]).toMatchObject({ prompt: text, sensitivePromptConfirmed: true }),
  );
});

test("tasks are reordered, renamed within 80 characters, and a project with a running task is not archived", async () => {
  const renameSession = vi.fn(async (id: string, title: string) => task(id, { title }));
  await setUp([task("a"), task("b"), task("c", { state: "running" })], { renameSession });
  await chooseFromMenu(rows()[0]!, "Move down");
  expect(rows().map(({ dataset }) => dataset["sessionId"])).toEqual(["b", "a", "c"]);

  await chooseFromMenu(rows()[0]!, "Rename");
  // The first name has 81 characters and is refused. In the second, spaces at the ends are cut and
  // inner ones joined, which leaves "x", a space and 78 emoji: exactly 80. An emoji counts as one,
  // although it takes two UTF-16 units.
  for (const value of ["😀".repeat(81), `  x   ${"😀".repeat(78)} `]) {
    fireEvent.input(screen.getByLabelText("Name"), { target: { value } });
    await user.click(screen.getByRole("button", { name: "Save" }));
  }
  expect(renameSession.mock.calls).toEqual([["b", `x ${"😀".repeat(78)}`]]);

  // Task c is still running, so the whole project stays, including the two finished tasks.
  await chooseFromMenu(screen.getByRole("group", { name: "ledger" }), "Archive");
  await screen.findByText(/still running/);
  expect(rows()).toHaveLength(3);
});

test("what an agent keeps running ends when its task or project is archived", async () => {
  const [endKeptWork, endKeptWorkOfProject] = [vi.fn(async () => {}), vi.fn(async () => {})];
  await setUp([task("a"), task("b")], { endKeptWork, endKeptWorkOfProject, archivedPage: vi.fn() });
  // Archiving one task ends the work of that task by its id; archiving the project ends it by
  // folder, in a single call for whatever tasks it has.
  await chooseFromMenu(rows()[0]!, "Archive");
  expect(endKeptWork).toHaveBeenCalledExactlyOnceWith("a");
  await chooseFromMenu(screen.getByRole("group", { name: "ledger" }), "Archive");
  expect(endKeptWorkOfProject).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ path: project.path }),
  );
});

test("a folder that is gone leaves the list with its conversations, and nobody has to choose it again", async () => {
  const deleteProject = vi.fn(async () => {});
  const authorizeProjectDirectory = vi.fn(async () => null);
  const projectMemoryScope = crypto.randomUUID();
  // Prefix of the marks that belong to task a in this scope. One is stored beforehand, to show
  // that deleting the project also clears what was kept for its conversations.
  const marks = `marks:${projectMemoryScope}:a:`;
  writeDraft(`${marks}report.md`, { comments: {} });
  await setUp([task("a")], { deleteProject, authorizeProjectDirectory }, { projectMemoryScope });
  await chooseFromMenu(screen.getByRole("group", { name: "ledger" }), "Delete");
  await user.click(within(screen.getByRole("alertdialog")).getByRole("button", { name: "Delete" }));
  await waitFor(() =>
    expect(deleteProject).toHaveBeenCalledWith(expect.objectContaining({ path: project.path })),
  );
  // Asking for access would open a choice of folder, which nobody can answer for a folder that no
  // longer exists.
  expect(authorizeProjectDirectory).not.toHaveBeenCalled();
  await waitFor(() => expect(draftKeys(marks)).toEqual([]));
});

test("the agent's screen commands are performed where they can be, and acknowledged", async () => {
  const commands = [
    ["open", "outputs"],
    ["open", "home"],
    ["close", "archived"],
    ["open", "wiki"],
    ["open", "skills"],
    ["close", "sidebar"],
  ] as const;
  // The last command has expired, as its time is 0, and is refused for that reason. The other five
  // do not expire, so their answers depend on what the page can do.
  const pending = async () =>
    commands.map(([action, target], index) => ({
      id: target,
      command: { action, target },
      expiresAt: index < 5 ? Infinity : 0,
    }));
  const resolve = vi.fn<NonNullable<WorkbenchActions["ui"]>["resolve"]>(async () => {});
  const { signal } = await setUp(
    [task("a")],
    { ui: { pending, resolve } },
    { initialSessionId: "a", sections: { skills: "All skills" } },
  );
  await signal("a", "ui");
  // In order: outputs opens, home and the archive are refused, wiki is refused because no such
  // section was passed in, skills opens, and the expired one is refused. A refused command is
  // answered too, so the agent is not left waiting.
  expect(resolve.mock.calls.map(([, , { status }]) => status)).toEqual([
    "applied",
    "unavailable",
    "unavailable",
    "unavailable",
    "applied",
    "unavailable",
  ]);
  expect(resolve.mock.calls[0]?.[2].components).toContainEqual({ target: "outputs", open: true });
  expect(document.body.textContent).toContain("All skills");
});

test("an agent opens no page while the user writes, or in place of one that they have opened", async () => {
  // The same command stays pending throughout, so each signal has the page decide anew and the
  // differing answers come from the user's situation alone.
  const pending = async () => [
    { id: "1", command: { action: "open", target: "wiki" } as const, expiresAt: Infinity },
  ];
  const resolve = vi.fn<NonNullable<WorkbenchActions["ui"]>["resolve"]>(async () => {});
  const sections = { skills: "All skills", wiki: "All notes" };
  const { signal } = await setUp(
    [task("a")],
    { ui: { pending, resolve } },
    { initialSessionId: "a", sections },
  );
  const statusOfNext = async () => {
    await signal("a", "ui");
    return resolve.mock.lastCall?.[2].status;
  };
  await paste("And then");
  expect(await statusOfNext()).toBe("unavailable");
  // Emptying the field removes the first obstacle. The page that the user opens next is the second
  // one, and it holds until they return to the conversation.
  await user.clear(editor());
  await user.click(screen.getByRole("button", { name: "Skills" }));
  expect(await statusOfNext()).toBe("unavailable");
  await user.click(rows()[0]!);
  expect(await statusOfNext()).toBe("applied");
});

test("what an agent asks for before its conversation is known to have begun is there all the same", async () => {
  const request = {
    requestId: "1",
    options: [{ id: "allow_once", name: "Allow once", kind: "allow_once" }],
    requestedAt: 1,
    toolCall: { id: "call", title: "rm old-list.txt", kind: "execute" },
  } as const;
  const command = { id: "2", command: { action: "open", target: "outputs" }, expiresAt: Infinity } as const;
  const resolve = vi.fn<NonNullable<WorkbenchActions["ui"]>["resolve"]>(async () => {});
  // The list is empty and no signal is sent: the question and the command are already pending when
  // the message goes out. The page has to ask for them itself once the conversation has an id.
  await setUp(
    [],
    {
      permissions: async (sessionId) => [{ ...request, sessionId }],
      resolvePermission: async () => undefined,
      ui: { pending: async () => [command], resolve },
    },
    { layout: "conversation", initialSessionId: null, initialDirectory: ownFolder },
  );
  await submit("Delete the old list");
  await waitFor(() => expect(document.querySelector("[data-slot=permission-card]")).toBeTruthy());
  expect(resolve.mock.lastCall?.[2].status).toBe("applied");
});

test("“Never mind” refuses the step that an agent asks about, and “Stop!” still ends the work", async () => {
  const permission = {
    requestId: "1",
    options: [{ id: "no", name: "Reject", kind: "reject_once" }],
    requestedAt: 1,
    toolCall: { id: "call", title: "rm old-list.txt", kind: "execute" },
  } as const;
  const stop = vi.fn(async () => {});
  const resolvePermission = vi.fn(async () => undefined);
  const permissions = async (sessionId: string) => [{ ...permission, sessionId }];
  const actions = { stop, permissions, resolvePermission };
  await setUp([task("a", { state: "running" })], actions, { initialSessionId: "a" });
  await waitFor(() => expect(document.querySelector("[data-slot=permission-card]")).toBeTruthy());
  await submit("不用了");
  expect(resolvePermission).toHaveBeenCalledExactlyOnceWith({
    sessionId: "a",
    requestId: "1",
    optionId: "no",
  });
  // With a question open, "Never mind" concerns that step and the turn goes on. A clear "Stop!"
  // afterwards still goes past the question to the work itself.
  expect(stop).not.toHaveBeenCalled();
  await submit("Stop!");
  expect(stop).toHaveBeenCalledExactlyOnceWith("a");
});

test("what other devices did shows without reading thousands of old tasks again", async () => {
  const hour = 3_600_000;
  const elsewhere = { directory: { ...project, authorizationId: "corvane-web-cloud:x" } };
  // Both are too old for the recent window. They differ in their folder's authorization, and the
  // one from elsewhere is expected to go when it is no longer listed.
  const old = [task("old", { updatedAt: hour }), task("gone elsewhere", { updatedAt: hour, ...elsewhere })];
  let listed = [task("new", { updatedAt: 9 * hour }), task("gone", { updatedAt: 9 * hour }), ...old];
  const list = vi.fn(async (_id?: string, since = 0) => listed.filter(({ updatedAt }) => updatedAt >= since));
  const { signal } = await setUp([], { list });
  // The host now returns neither "old" nor the two that are gone. "old" is expected to stay, which
  // shows that its absence from a partial list is not taken as a deletion.
  listed = [task("newer", { updatedAt: 10 * hour }), task("new", { updatedAt: 9 * hour })];
  await signal(RECENT_SESSIONS, "session");
  await waitFor(() =>
    expect(rows().map(({ dataset }) => dataset["sessionId"])).toEqual(["newer", "new", "old"]),
  );
  // The newest known task is from hour 9, and the page asks from one hour before that. "gone" lay
  // inside this window, so not being returned means that it was deleted.
  expect(list).toHaveBeenLastCalledWith(undefined, 8 * hour);
});

test("the newest tasks of a long list show at once, and the others when all have come", async () => {
  const at = (id: string, updatedAt: number, folder: string) =>
    task(id, { updatedAt, directory: { ...project, path: `/work/${folder}` } });
  let tasks = [
    ...Array.from({ length: 150 }, (_, index) => at(`new ${index}`, 1e8 - index, "desk")),
    // Too old to be among those that other devices may have changed lately.
    at("old", 3, "attic"),
    at("open", 2, "cellar"),
    at("deleted", 1, "bin"),
  ];
  const rest = Promise.withResolvers<void>();
  const { signal } = await setUp(
    [],
    {
      // Without a time it looks up one task by id. That is how "open", which is on a later page,
      // can be shown before that page has come.
      list: async (id, since) =>
        tasks.filter((each) => (since === undefined ? each.id === id : each.updatedAt >= since)),
      async listPage(page, pageSize) {
        // Cut out before the wait, so the later page still contains "deleted" although it has been
        // removed meanwhile. The page must not bring it back when the answer finally arrives.
        const items = tasks.slice((page - 1) * pageSize, page * pageSize);
        if (page > 1) await rest.promise;
        return { items, total: tasks.length, page, pageSize };
      },
    },
    { initialSessionId: "open" },
  );
  const projects = () => screen.getAllByRole("group").map((group) => group.getAttribute("aria-label"));
  // The first page holds tasks from desk alone, and cellar is there because of the linked
  // conversation. attic and bin have to wait for the rest.
  expect(projects()).toEqual(["cellar", "desk"]);
  expect(screen.getByRole("banner").textContent).toContain("open");
  tasks = tasks.filter(({ id }) => id !== "deleted");
  await signal("deleted", "session");
  await act(async () => rest.resolve());
  await waitFor(() => expect(projects()).toEqual(["attic", "cellar", "desk"]));
});

test("a link to a conversation of another computer says so each time, and the assistant's opens there", async () => {
  const projectMemoryScope = crypto.randomUUID();
  const onSessionChange = vi.fn();
  // The assistant's conversation exists on this computer but is kept out of the list. A link to it
  // therefore leads to the assistant's section and not to the notice.
  const isListed = (id: string) => id !== "assistant's";
  const shown = { projectMemoryScope, onSessionChange, sections: { assistant: "The assistant" } };
  const { showWith } = await setUp(
    [task("a"), task("assistant's")],
    { isListed },
    { ...shown, initialSessionId: "elsewhere" },
  );
  const notice = "This conversation isn't on this computer";
  await screen.findByText(notice);
  expect(onSessionChange).toHaveBeenLastCalledWith(undefined);
  await user.click(within(rows()[0]!).getByRole("button", { name: /^a/ }));
  expect(screen.queryByText(notice)).toBeNull();
  // Taking the link away and giving it again makes the same id a new request. Otherwise an
  // unchanged prop would not bring the notice back.
  await showWith({ ...shown, initialSessionId: undefined });
  await showWith({ ...shown, initialSessionId: "elsewhere" });
  await screen.findByText(notice);
  expect(onSessionChange).toHaveBeenLastCalledWith("a");
  await showWith({ ...shown, initialSessionId: "assistant's" });
  await waitFor(() => expect(screen.queryByText(notice)).toBeNull());
  expect(screen.getByText("The assistant")).toBeTruthy();
});

test("a conversation alone begins under its fixed id, and continues it", async () => {
  const { run, change } = await setUp(
    [],
    {},
    { layout: "conversation", fixedSessionId: "chat", initialDirectory: ownFolder },
  );
  await submit("Hello");
  await change(task("chat"));
  await screen.findByRole("button", { name: "Send" });
  await submit("Again");
  // The first message proposes the fixed id for a new session, the second resumes it. Sending
  // sessionId again would begin the conversation a second time.
  expect(run.mock.calls.map(([{ sessionId, resumeSessionId }]) => [sessionId, resumeSessionId])).toEqual([
    ["chat", undefined],
    [undefined, "chat"],
  ]);
  expect(screen.queryByRole("navigation")).toBeNull();
});

/**
 * Has just the parts of the port that these tests touch. With the tenant's redaction enabled, the
 * page offers the switch that the tests click.
 */
const redactingPort = {
  api: { governance: async () => ({ tenant: { enabled: true } }), fileJobs: async () => [] },
  onStatusChanged: () => () => {},
  onFileJobsChanged: () => () => {},
} as unknown as DesensitizationPort;

test("an orchestration gets a new task's files under the draft's redaction", async () => {
  const id = crypto.randomUUID();
  const saveRedaction = vi.fn(async () => {});
  const prepareAttachments = vi.fn(async () => ["file"]);
  const orchestrations = {
    prepareAttachments,
    send: vi.fn(async () => ({ launches: [] })),
    loadSummaries: async () => ({}),
    subscribeList: () => () => {},
  } as unknown as NonNullable<WorkbenchActions["orchestrations"]>;
  // Reports the file through progress, the fifth argument, and returns an empty list. The page has
  // to take files as they are staged and not rely on the result.
  const stageAttachments: WorkbenchActions["stageAttachments"] = async (...[, , , , progress]) => {
    progress?.onStaged([attachment]);
    return [];
  };
  await setUp([], { saveRedaction, stageAttachments, orchestrations }, {}, redactingPort);
  await user.click(await screen.findByRole("switch", { name: "Redact files before sending" }));
  await waitFor(() => expect(saveRedaction).toHaveBeenCalled());
  await paste("", [new File(["1,2"], "sales.csv")]);
  await submit(`[@Report](mention://orchestration/${id}) Go to [@Li](mention://member/li)`);
  // Rejecting while no question is open makes waitFor try again until one is.
  const question = await waitFor(() => entryQuestion.get().current ?? Promise.reject(new Error("not asked")));
  // Typed while the question is still open. It belongs to the next message, so it must neither
  // enter the prompt nor be cleared by the sending.
  await paste(" Then rest");
  await act(async () =>
    question.answer({ inputs: { [id]: { snapshotId: id, input: "Go", fields: {} } }, fieldFiles: {} }),
  );
  await waitFor(() => expect(orchestrations.send).toHaveBeenCalled());
  // The orchestration's own mention is taken off as it says who is addressed, while the member's
  // mention becomes plain text.
  expect(vi.mocked(orchestrations.send).mock.lastCall?.[1].prompt).toBe("Go to @Li");
  expect(editor().textContent).toBe(" Then rest");
  const [[draftId]] = saveRedaction.mock.calls as unknown as [[string]];
  expect(draftId).toMatch(/^draft:/);
  // The files were redacted under the draft's id before a session existed, so the orchestration
  // has to get them under that same id.
  expect(prepareAttachments).toHaveBeenCalledExactlyOnceWith(ownFolder, [attachment.id], true, draftId);
});

test("what was to start an orchestration when the window ended returns to its field unless it has", async () => {
  const projectMemoryScope = crypto.randomUUID();
  const id = crypto.randomUUID();
  // Never settles: the window ends while the start is under way, and nobody there learns whether
  // it succeeded.
  const send = vi.fn<(sessionId: string, message: { readonly messageId: string }) => Promise<never>>(
    () => new Promise(() => undefined),
  );
  const load = vi.fn(async (_sessionId: string): Promise<object[]> => []);
  const orchestrations = {
    prepareAttachments: async () => [],
    send,
    load,
    loadSummaries: async () => ({}),
    subscribeList: () => () => {},
  } as unknown as NonNullable<WorkbenchActions["orchestrations"]>;
  await setUp([], { orchestrations }, { projectMemoryScope });
  await submit(`[@Report](mention://orchestration/${id}) Go`);
  const question = await waitFor(() => entryQuestion.get().current ?? Promise.reject(new Error("not asked")));
  await act(async () =>
    question.answer({ inputs: { [id]: { snapshotId: id, input: "Go", fields: {} } }, fieldFiles: {} }),
  );
  await waitFor(() => expect(send).toHaveBeenCalled());
  expect(editor().textContent).toBe("");
  const [sessionId, { messageId }] = send.mock.lastCall!;

  // Two copies of the same state, one for each answer the next window may get. They need separate
  // scopes because the first window already changes what is kept for its own.
  const [lost, started] = [
    await scopeOfNextWindow(projectMemoryScope),
    await scopeOfNextWindow(projectMemoryScope),
  ];
  await setUp([], { orchestrations }, { projectMemoryScope: lost });
  await waitFor(() => expect(editor().textContent).toContain("Go"));
  expect(load).toHaveBeenLastCalledWith(sessionId);
  // Now the launch with this message's id exists, so the words must not return. The message's id
  // is compared, as the text alone could not tell a repeated request apart.
  load.mockResolvedValue([{ messageId }]);
  await setUp([], { orchestrations }, { projectMemoryScope: started });
  await waitFor(() => expect(load).toHaveBeenCalledTimes(2));
  expect(editor().textContent).toBe("");
});

test("a new task's files are redacted from the draft on, and one that can't be stays behind with the reason", async () => {
  // Records both kinds of calls in one list, so that their order can be checked: the choice to
  // redact has to be saved before a file is staged.
  const calls: unknown[] = [];
  const { run } = await setUp(
    [],
    {
      saveRedaction: async (...change) => calls.push(change),
      async stageAttachments(_directory, files, enabled, contextId, progress) {
        calls.push([files.map(({ name }) => name), enabled, contextId]);
        progress?.onJob(crypto.randomUUID());
        // Files are reported one by one, and the bad one ends the call with an error. "first.csv"
        // is staged by then and "sales.csv" has not been looked at.
        for (const { name } of files) {
          if (name === "bad.csv") throw new Error("DESENSITIZATION_FILE_INVALID");
          progress?.onStaged([{ ...attachment, id: name, name }]);
        }
        return [];
      },
    },
    {},
    redactingPort,
  );
  await user.click(await screen.findByRole("switch", { name: "Redact files before sending" }));
  await waitFor(() => expect(calls).toHaveLength(1));
  const [[draftId]] = calls as [[string]];
  expect(draftId).toMatch(/^draft:/);

  const editor = screen.getByRole("textbox", { name: "Message" });
  const files = ["first.csv", "bad.csv", "sales.csv"].map((name) => new File(["x"], name));
  fireEvent.paste(editor, { clipboardData: { files, items: [], types: ["Files"], getData: () => "" } });
  await screen.findByText("sales.csv");
  // The second call has the one file that the failure cut off. The finished file is not redacted
  // twice, and the bad one is not tried again.
  expect(calls.slice(1)).toEqual([
    [["first.csv", "bad.csv", "sales.csv"], true, draftId],
    [["sales.csv"], true, draftId],
  ]);

  await user.click(screen.getByRole("button", { name: "Send" }));
  // A file that could not be redacted blocks the sending until the user removes it, so the message
  // does not leave silently without it.
  expect(run).not.toHaveBeenCalled();
  await user.click(screen.getByRole("button", { name: "Remove bad.csv" }));
  await user.click(screen.getByRole("button", { name: "Send" }));
  await waitFor(() => expect(run).toHaveBeenCalled());
  const [request] = run.mock.lastCall ?? [];
  expect(request).toMatchObject({
    attachmentIds: ["first.csv", "sales.csv"],
    desensitizationEnabled: true,
    desensitizationContextId: `session:${request?.sessionId}`,
  });
  // With the message the draft becomes a session. The setting is saved again under the session's
  // id, which is also the context named in the request.
  expect(calls.at(-1)).toEqual([request?.desensitizationContextId, true]);
});

test("of files that were attached before redaction is switched on, only the redacted copies stay", async () => {
  const names = ["a.csv", "b.csv"];
  const discardAttachments = vi.fn(async () => {});
  // Plays a host that, once redaction is on, no longer finds the originals. Without redaction
  // nothing is reported.
  const missingAttachments = vi.fn<NonNullable<WorkbenchActions["missingAttachments"]>>(
    async (_directory, ids, enabled) => (enabled ? ids.filter((id) => names.includes(id)) : []),
  );
  const { run } = await setUp(
    [],
    {
      saveRedaction: async () => {},
      readResource: async (_directory, path) => new File(["1,2"], path.split("/").at(-1) ?? ""),
      missingAttachments,
      async stageAttachments(_directory, files, enabled, _contextId, progress) {
        const staged = files.map(({ name }) => ({ ...attachment, id: name, name, path: name }));
        if (!enabled) return staged;
        // Hands over the copies one at a time, so there is a moment when "a.csv" is replaced and
        // "b.csv" is not. An original found missing in that moment must not end up marked beside
        // its copy.
        for (const each of staged) {
          progress?.onStaged([{ ...each, id: `redacted ${each.id}` }]);
          // The first copy has the draft looked through for missing files.
          await vi.waitFor(() => expect(missingAttachments.mock.lastCall?.[2]).toBe(true));
        }
        return [];
      },
      discardAttachments,
    },
    {},
    redactingPort,
  );
  await paste(
    "",
    names.map((name) => new File(["1,2"], name)),
  );
  await screen.findByText("b.csv");
  await user.click(await screen.findByRole("switch", { name: "Redact files before sending" }));
  await waitFor(() => expect(discardAttachments).toHaveBeenCalledWith(expect.anything(), names));
  await submit("Sum them up");
  // The ids show that the copies have taken the originals' places in their order. The originals
  // were discarded under their plain names.
  expect(run.mock.lastCall?.[0].attachmentIds).toEqual(names.map((name) => `redacted ${name}`));
});

test("what failed returns to the composer with its missing file marked, and goes once that is chosen again", async () => {
  const chosen = { ...attachment, id: crypto.randomUUID() };
  const stageAttachments = vi.fn<NonNullable<WorkbenchActions["stageAttachments"]>>(
    async (...[, , , , progress]) => {
      progress?.onStaged([chosen]);
      return [];
    },
  );
  const { run } = await setUp(
    [task("a", { state: "failed", desensitizationEnabled: true })],
    {
      history: async () => [
        { sequence: 1, at: 1, kind: "user-message", text: "Sum it up", attachments: [attachment] },
        { sequence: 2, at: 2, kind: "error", message: "it failed" },
      ],
      // Retrying on the host fails because the file is gone there. The page then has to rebuild
      // the message in the composer from the history, with its text and its attachment.
      recover: async () => {
        throw new Error("WORKBENCH_ATTACHMENT_RESELECT_REQUIRED");
      },
      // Reports the old id alone as missing, so the file that is chosen anew under another id
      // counts as present.
      missingAttachments: async (_directory, ids) => ids.filter((id) => id === attachment.id),
      stageAttachments,
    },
    { initialSessionId: "a" },
  );
  await user.click(await screen.findByRole("button", { name: "Try again" }));
  await screen.findByText("Choose it again");
  await user.click(screen.getByRole("button", { name: "Send" }));
  expect(run).not.toHaveBeenCalled();

  async function chooseAgain() {
    await user.click(screen.getByRole("button", { name: "Choose sales.csv again" }));
    const chooser = document.querySelector<HTMLInputElement>("input[type=file]")!;
    await user.upload(chooser, new File(["1,2"], "sales.csv"));
  }
  // The first new choice fails and appears as a second entry of the same name. Removing that entry
  // must leave the original demand standing, or the message could go out without its file.
  stageAttachments.mockRejectedValueOnce(new Error("WORKBENCH_ATTACHMENT_UNAVAILABLE"));
  await chooseAgain();
  const [, refused] = await screen.findAllByRole("button", { name: /^Remove sales.csv/ });
  await user.click(refused!);
  screen.getByText("Choose it again");

  await chooseAgain();
  await waitFor(() => expect(screen.queryByText("Choose it again")).toBeNull());
  await user.click(screen.getByRole("button", { name: "Send" }));
  await waitFor(() => expect(run).toHaveBeenCalled());
  expect(run.mock.lastCall?.[0]).toMatchObject({ prompt: "Sum it up", attachmentIds: [chosen.id] });
});

test("after a quit, a file that was being redacted and that of a waiting message have to be chosen again", async () => {
  const projectMemoryScope = crypto.randomUUID();
  const redacted = task("a", { state: "failed", desensitizationEnabled: true });
  // Never finishes, so the window ends while the file is still being redacted and no staged copy
  // exists to restore.
  const stageAttachments = () => new Promise<never>(() => undefined);
  await setUp([redacted], { stageAttachments }, { projectMemoryScope, initialSessionId: "a" });
  await paste("", [new File(["1,2"], "large.csv")]);
  await screen.findByText("large.csv");

  const next = await scopeOfNextWindow(projectMemoryScope);
  const prompt = "Sum it up";
  const waiting = { id: "q1", prompt, userText: prompt, attachments: [attachment], createdAt: 1 };
  const actions: Partial<WorkbenchActions> = {
    // Whatever is asked about is gone. Together with the refused run, this sends the waiting
    // message back into the composer beside the draft's unfinished file.
    missingAttachments: async (_directory, ids) => ids,
    returnQueuedMessages: async (_id, kept) => (kept.length > 0 ? [] : [waiting]),
  };
  const { run } = await setUp([{ ...redacted, queuedMessages: [waiting] }], actions, {
    projectMemoryScope: next,
    initialSessionId: "a",
  });
  run.mockRejectedValueOnce(new Error("WORKBENCH_ATTACHMENT_RESELECT_REQUIRED"));
  await user.click(await screen.findByRole("button", { name: "Send now" }));
  // One file comes from the stored draft and the other from the queued message. Both have to be
  // named, since the user must pick each of them again.
  for (const name of ["large.csv", "sales.csv"])
    await screen.findByRole("button", { name: `Choose ${name} again` });
  expect(editor().textContent).toBe("Sum it up");
  expect(screen.queryByRole("button", { name: "Send now" })).toBeNull();
});

test("a message that asks for a recording starts one, whose meeting the conversation then knows", async () => {
  const start = vi.fn(async () => "meeting-1");
  const stop = vi.fn(async () => true);
  const { run } = await setUp([], { meetingRecording: { start, stop } });
  // Asks for a meeting recording and nothing else, so it is carried out by the page and no run
  // starts.
  await submit("帮我开始会议录音。");
  expect([start.mock.calls.length, run.mock.calls.length]).toEqual([1, 0]);
  // Has similar words but is a task for the agent. It is sent as usual and carries the id of the
  // meeting that is being recorded.
  await submit("Record the meeting notes of Monday in a file");
  expect(run.mock.lastCall?.[0]).toMatchObject({ meetingId: "meeting-1" });
  const sessionId = run.mock.lastCall?.[0].sessionId;
  await vi.waitFor(() => expect(rows().map((row) => row.dataset["sessionId"])).toEqual([sessionId]));
});

test("a task shows what its orchestrations do, until they are done or nobody can tell", async () => {
  const summary = { total: 1, running: 1, latestStatus: "RUNNING" };
  const loadSummaries = vi.fn(async (): Promise<Record<string, typeof summary>> => ({ a: summary }));
  const changes = createSignal<string | undefined>();
  const orchestrations = { loadSummaries, subscribeList: changes.subscribe } as unknown as NonNullable<
    WorkbenchActions["orchestrations"]
  >;
  // Together with task a these are 102 tasks, which are asked about in batches of 100 and 2.
  const many = Array.from({ length: 101 }, (_, index) => task(`task ${index}`));
  await setUp([task("a"), ...many], { orchestrations });
  const row = () => within(rows().find(({ dataset }) => dataset["sessionId"] === "a")!);
  await row().findByRole("img", { name: "Running" });
  expect(loadSummaries.mock.calls.map(([ids]: readonly unknown[]) => (ids as string[]).length)).toEqual([
    100, 2,
  ]);

  loadSummaries.mockResolvedValueOnce({ a: { ...summary, latestStatus: "WAITING" } });
  await act(async () => changes.emit("a"));
  expect(loadSummaries).toHaveBeenLastCalledWith(["a"]);
  row().getByText("Waiting");
  // An id that is not listed here causes no reading, so the count stays at the two batches and the
  // one for task a.
  await act(async () => changes.emit("of another screen"));
  expect(loadSummaries).toHaveBeenCalledTimes(3);
  loadSummaries.mockRejectedValueOnce(new Error("offline"));
  // A change without an id may concern whichever task, so the page reads again. As that reading
  // fails, the old status has to go: a stale "Waiting" would claim something nobody knows.
  await act(async () => changes.emit(undefined));
  expect(row().queryByText("Waiting")).toBeNull();
});

test("all that a task has started can be looked at, however long ago", async () => {
  const launches = Array.from({ length: 30 }, (_, index) => ({
    sequence: index + 1,
    runId: `run-${index + 1}`,
    orchestrationName: `Flow ${index + 1}`,
    prompt: "",
  }));
  const orchestrations = {
    // The ten latest, newest first: 30 down to 21. "Flow 27" is among them and still not shown, so
    // the short view cuts the list further.
    load: async () => launches.slice(-10).toReversed(),
    async history(_session: string, { limit = 0, beforeSequence = launches.length + 1 }) {
      // Pages backwards by sequence, which is one more than the index. With a limit of 20, for
      // example, the first page is 11 to 30; asking before 11 then gives 1 to 10, and hasEarlier
      // turns false because sequence 1 is included.
      const items = launches.slice(Math.max(0, beforeSequence - 1 - limit), beforeSequence - 1);
      return { items, hasEarlier: items[0]?.sequence !== 1 };
    },
    subscribe: () => () => {},
    loadSummaries: async () => ({}),
    subscribeList: () => () => {},
  } as unknown as NonNullable<WorkbenchActions["orchestrations"]>;
  await setUp([task("a")], { orchestrations }, { initialSessionId: "a" });
  await screen.findByText("Flow 30");
  expect(screen.queryByText("Flow 27")).toBeNull();
  await user.click(screen.getByRole("button", { name: "All runs" }));
  const all = within(await screen.findByRole("dialog", { name: "All runs" }));
  await all.findByText("Flow 11");
  await user.click(all.getByRole("button", { name: "Load more" }));
  await all.findByText("Flow 1");
  // The full count shows that the two pages join without a gap or a repeated run.
  expect(all.getAllByText(/^Flow/)).toHaveLength(30);
});

test("without a model, a task that the offline assistant understands is put into the composer", async () => {
  const offline = { provider: "CUSTOM", model: OFFLINE_ASSISTANT_MODEL, displayName: "Offline assistant" };
  // The offline assistant is the sole model and the default, which is when the page offers tasks
  // that it understands.
  const { run } = await setUp([], undefined, {
    modelOptions: [{ ...offline, isDefault: true, reasoningEfforts: [] }],
  });
  // The click fills the composer but sends nothing yet, so the user can still change the words.
  // The empty submit then sends them as they are.
  await user.click(screen.getByRole("button", { name: "Create notes.md with buy milk" }));
  await submit("");
  await waitFor(() =>
    expect(run).toHaveBeenCalledWith(expect.objectContaining({ prompt: "Create notes.md with buy milk" })),
  );
});
