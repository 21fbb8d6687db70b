/*
 * Renders the companion's figure, its settings and its chat against a fake bridge, and checks both
 * what the page shows and what is sent over the bridge. `openCompanion` serves the tests of the
 * figure and the settings: it holds one saved snapshot, which `load` reads, `update` alters, and
 * `change` alters and announces, so that a test can play another window. The two chat tests build
 * bridges of their own and control by hand when the models arrive or a launch fails.
 */
import { announceMemoryUpdate } from "@corvane/product-ui/digitalCompanion/memory/memoryPort.ts";
import { act, fireEvent } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import type {
  DigitalCompanionSnapshot,
  DigitalCompanionUpdate,
} from "../../shared/digitalCompanion/types.ts";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { button, pageText, press, screen, show, user, waitFor } from "../testing/page.tsx";
import { DigitalCompanionChatSurface } from "./chat/DigitalCompanionChatSurface.tsx";
import { CompanionSettingsSection } from "./CompanionSettingsSection.tsx";
import { DigitalCompanionPetSurface } from "./DigitalCompanionPetSurface.tsx";

// This DOM has no locks. What they do for several windows shows only there.
Object.defineProperty(navigator, "locks", {
  value: { request: async () => undefined, query: async () => ({ held: [] }) },
});

/**
 * The content doubles as the name of the button that the settings tests click, and the quote is
 * what shows up after opening it.
 */
const fact = {
  id: "fact-1",
  content: "I write weekly reports as tables",
  source: "explicit",
  pinned: false,
  learnedAt: "2026-12-27T06:00:00.000Z",
  updatedAt: "2026-12-27T06:00:00.000Z",
  profileEvidence: [{ quote: "please use tables" }],
};

/**
 * `dreamingProfile` is JSON in a string, and its entry points back to the fact by id. The entry
 * has its own copy of the words, so changing the fact alone leaves the text in the profile as it
 * was.
 */
const state = {
  learningEnabled: true,
  version: 3,
  memoryVersion: 7,
  profile: "",
  dreamingProfile: JSON.stringify({
    entries: [{ factId: fact.id, text: fact.content, confidence: "explicit", category: "work" }],
  }),
};

function openCompanion(request = vi.fn<(...values: unknown[]) => unknown>()) {
  let saved = {
    workspaceId: "design",
    enabled: true,
    name: "Aurora",
    mission: "Help me",
    personality: "calm",
    avatar: "aurora",
    memories: [fact],
  } as unknown as DigitalCompanionSnapshot;
  // Merges the changes and returns the result without announcing it. Only `change` emits, so a
  // test decides when news from other windows arrives.
  const update = vi.fn<(id: string, update: DigitalCompanionUpdate) => DigitalCompanionSnapshot>(
    (_id, changes) => (saved = { ...saved, ...changes }),
  );
  const calls: Record<string, ReturnType<typeof vi.fn>> = {};
  for (const name of ["movePet", "openChat", "openApplication", "setPetDragging"]) calls[name] = vi.fn();
  const { bridge, emit } = fakeBridge({
    digitalCompanion: {
      // Reads the variable at each call, so a load after an update gets the newest snapshot.
      load: () => saved,
      update,
      ...calls,
    },
    productSettings: {
      // A mock that returns undefined falls back to `state`, so a test has to answer only the
      // operations it is about.
      companionMemoryRequest: (_id: string, _actor: string, sent: { operation: string }) =>
        request(sent) ?? state,
    },
  } as never);
  const change = (changes: Partial<DigitalCompanionSnapshot>) =>
    emit(bridge.digitalCompanion.onChanged, (saved = { ...saved, ...changes }));
  return { bridge, update, calls, change };
}

test("the figure tells a drag from a click, and follows a new name", async () => {
  const { bridge, calls, change } = openCompanion();
  await show(<DigitalCompanionPetSurface />, { bridge });
  const figure = await screen.findByRole("button", { name: /Aurora/ });
  Object.assign(figure, {
    setPointerCapture() {},
    releasePointerCapture() {},
    hasPointerCapture: () => true,
  });
  // The client position stays at 40, 50 while the screen position moves, as it does when a window
  // travels along under the pointer.
  const at = (x: number) => ({
    button: 0,
    buttons: 1,
    pointerId: 1,
    clientX: 40,
    clientY: 50,
    screenX: x,
    screenY: 250,
  });

  fireEvent.pointerDown(figure, at(240));
  fireEvent.pointerMove(figure, at(243));
  // Three pixels, from 240 to 243, are not a drag yet; the next move, to 300, is.
  expect(calls["movePet"]).not.toHaveBeenCalled();
  fireEvent.pointerMove(figure, at(300));
  fireEvent.pointerUp(figure, at(320));
  fireEvent.click(figure, { detail: 1 });
  // The window's corner is the screen position less the client position at release: 320 − 40 = 280
  // and 250 − 50 = 200.
  expect(calls["movePet"]!.mock.lastCall).toEqual(["design", { x: 280, y: 200 }]);
  expect(calls["setPetDragging"]!.mock.calls).toEqual([[true], [false]]);

  fireEvent.pointerDown(figure, at(240));
  fireEvent.pointerUp(figure, at(240));
  fireEvent.click(figure, { detail: 1 });
  // Once in the whole test: the click that ended the drag opened nothing, and this one, without
  // any movement, did.
  await waitFor(() => expect(calls["openChat"]).toHaveBeenCalledOnce());
  // Snapshots of other workspaces arrive on the same channel and must not rename the figure.
  await change({ workspaceId: "sales", name: "Somebody" });
  expect(screen.queryByText("Somebody")).toBeNull();
  await change({ workspaceId: "design", name: "Nova" });
  expect(screen.getByText("Nova")).toBeTruthy();
});

test("the switch saves itself alone, and an edit outlasts what other windows change", async () => {
  const { bridge, update, change } = openCompanion();
  await show(<CompanionSettingsSection />, { bridge, toasts: true });
  const name = await screen.findByLabelText("Name");
  await user.type(name, " II");
  await user.click(screen.getByRole("switch", { name: "Show on desktop" }));
  // The switch sends the saved name and not the one being typed, which stays in its field as an
  // unsaved change.
  expect(update.mock.lastCall?.[1]).toMatchObject({ enabled: false, name: "Aurora" });
  expect((name as HTMLInputElement).value).toBe("Aurora II");
  expect(pageText()).toContain("Unsaved changes");

  // Hidden from its own menu: saving the name must not bring it back.
  await change({ enabled: true });
  await change({ enabled: false });
  await press("Save changes");
  expect(update.mock.lastCall?.[1]).toMatchObject({ enabled: false, name: "Aurora II" });
  await user.clear(name);
  expect(pageText()).toContain("Enter a name");
  expect((button("Save changes") as HTMLButtonElement).disabled).toBe(true);
});

test("a statement shows its words, and a correction waits for the connection", async () => {
  // Set by the first edit. From then on any other request hangs for good, as with a lost
  // connection, so the screen must get by with what it has. Before that, undefined lets the
  // default state answer.
  let isOffline = false;
  const request = vi.fn<(...values: unknown[]) => unknown>((sent) => {
    if ((sent as { operation: string }).operation !== "edit")
      return isOffline ? new Promise(() => undefined) : undefined;
    isOffline = true;
    return { offlineEdit: "queued" };
  });
  const { bridge } = openCompanion(request);
  await show(<CompanionSettingsSection />, { bridge, toasts: true });
  await user.click(await screen.findByRole("button", { name: fact.content }));
  expect(pageText()).toContain("please use tables");
  await press("Correct");
  const text = screen.getByLabelText("What it should say");
  await user.clear(text);
  await user.type(text, "I write them as lists");
  await press("Save");
  const edits = [{ id: fact.id, content: "I write them as lists", summary: "I write them as lists" }];
  // The version sent is the state's `memoryVersion`, 7, and not its `version`, which is 3.
  expect(request).toHaveBeenCalledWith({ operation: "edit", version: 7, edits, forgetIds: [] });
  await screen.findByText(/once you're online/);
  // It can be changed again at once, though nothing else answers.
  await press("Correct");
  // The bridge's snapshot still holds the old words, so the field must have been filled from the
  // queued correction.
  expect((screen.getByLabelText("What it should say") as HTMLTextAreaElement).value).toBe(
    "I write them as lists",
  );
});

test("what is known is told as one text, until the memory changes", async () => {
  // The mock reads this at each request, so raising it is enough to make the next answer that of a
  // changed memory.
  let memoryVersion = 7;
  const { bridge } = openCompanion(vi.fn(() => ({ ...state, memoryVersion })));
  const paragraph = (text: string) => ({ text, entryKeys: [`memory:${fact.id}`] });
  const profileNarrative = {
    intro: paragraph("You like things in order."),
    sections: [{ category: "work", paragraphs: [paragraph("Your reports are tables.")] }],
  };
  Object.assign(bridge.todayBriefs, {
    composeProfile: async () => ({ profileNarrative, profileUpdates: [] }),
  });
  await show(<CompanionSettingsSection />, { bridge, toasts: true });
  await press("Write it as an introduction");
  await screen.findByText("Your reports are tables.");
  memoryVersion = 8;
  // Comes after the new number, so that a read set off by the announcement finds 8 and not 7.
  await act(async () => void announceMemoryUpdate());
  await screen.findByRole("button", { name: "Write it as an introduction" });
  expect(pageText()).not.toContain("Your reports");
});

test("a correction that was begun earlier replaces no newer text unseen", async () => {
  const request = vi.fn<(...values: unknown[]) => unknown>();
  const { bridge, change } = openCompanion(request);
  const begin = async (name: string) => {
    await show(<CompanionSettingsSection />, { bridge, toasts: true });
    await user.click(await screen.findByRole("button", { name }));
  };
  await begin(fact.content);
  await press("Correct");
  await user.type(screen.getByLabelText("What it should say"), " and lists");
  // Takes the section off the page with the correction unsaved; `begin` then mounts it anew.
  await show(undefined, { bridge });
  const newer = "I write weekly reports as one page";
  await change({ memories: [{ ...fact, content: newer }] } as never);
  // The button is still found by the old words, because the profile's entry keeps them; only the
  // fact behind it has changed.
  await begin(fact.content);
  await press("Save");
  await screen.findByText(new RegExp(`is now: ${newer}`));
  // The first save shows the newer text and sends no edit. The second, made with that text in
  // view, sends the earlier draft.
  expect(request).not.toHaveBeenCalledWith(expect.objectContaining({ operation: "edit" }));
  await press("Save");
  const edits = [expect.objectContaining({ content: `${fact.content} and lists` })];
  await waitFor(() => expect(request).toHaveBeenCalledWith(expect.objectContaining({ edits })));
});

test("a first message in the chat waits for the models in its field, and is sent once", async () => {
  // Left pending so that the test decides when the models arrive. Until then Enter must neither
  // send the message nor clear the field.
  const models = Promise.withResolvers<object>();
  const send = vi.fn<(...values: unknown[]) => object>(() => ({ sessionId: "s1", history: [] }));
  const { bridge } = fakeBridge({
    app: { info: () => ({ os: "linux" }) },
    digitalCompanion: {
      load: () => ({ workspaceId: "design", enabled: true, name: "Aurora", avatar: "aurora" }),
      conversation: () => ({ history: [] }),
      listConversations: () => [],
      chatWindowState: () => ({ maximized: false }),
      send,
    },
    modelProviders: { available: () => models.promise },
  } as never);
  await show(<DigitalCompanionChatSurface />, { bridge });
  const text = await screen.findByRole("textbox");
  // Enter is pressed twice while nothing can be sent yet, and that must still end in a single
  // send.
  await user.type(text, "Good morning{Enter}{Enter}");
  expect(text.textContent).toBe("Good morning");
  models.resolve([{ provider: "CUSTOM", models: ["swift"], isDefault: true }]);
  await waitFor(() => expect(send).toHaveBeenCalledOnce());
  // The slice leaves out the workspace id, which comes first, and compares the prompt and the
  // chosen model.
  expect(send.mock.calls[0]?.slice(1, 3)).toEqual(["Good morning", { provider: "CUSTOM", model: "swift" }]);
});

test("a message in the chat starts the orchestration that it is for", async () => {
  const id = crypto.randomUUID();
  const launch = vi.fn<(...values: unknown[]) => object>(() => ({ launches: [] }));
  // It has arrived all the same.
  launch.mockRejectedValueOnce(new Error("CONTROL_PLANE_UNREACHABLE"));
  const { bridge } = fakeBridge({
    app: { info: () => ({ os: "linux" }) },
    digitalCompanion: {
      load: () => ({ workspaceId: "design", enabled: true, name: "Aurora", avatar: "aurora" }),
      conversation: () => ({ history: [] }),
      listConversations: () => [],
      chatWindowState: () => ({ maximized: false }),
    },
    modelProviders: { available: () => [] },
    orchestrations: {
      loadWorkbenchOrchestrationEntryInput: () => ({ snapshotId: "snapshot", fields: [] }),
      sendWorkbenchOrchestration: launch,
    },
  } as never);
  await show(<DigitalCompanionChatSurface />, { bridge });
  const text = await screen.findByRole("textbox");
  // `[[` is how `user.type` writes one literal bracket, since a single one would open a key name.
  // The field receives an ordinary mention link followed by the text.
  await user.type(text, `[[@Report](mention://orchestration/${id}) for May{Enter}`);
  await waitFor(() => expect(launch).toHaveBeenCalledOnce());
  // After the failed launch the message is in the field again, so that another Enter can repeat
  // it.
  await waitFor(() => expect(text.textContent).toContain("for May"));
  await user.type(text, "{Enter}");
  await waitFor(() => expect(pageText()).toContain("among the workbench's conversations"));
  expect(launch.mock.lastCall?.[2]).toMatchObject({ prompt: "for May", targets: [{ id, input: "for May" }] });
  // The repeat has to match the first call in every argument, ids included. The first one did
  // arrive, and a differing call would look like a new message.
  expect(launch.mock.calls[1]).toEqual(launch.mock.calls[0]);
});
