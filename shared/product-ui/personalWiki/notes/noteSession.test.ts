/*
 * Runs a real session with a real editor document against a file held in memory. The open helper
 * builds both, and its port reads the shared state at each call, so a test can lock, replace or
 * delete the file midway. Fake timers drive the delays for saving and keeping drafts, and the
 * recorded drafts and names show what the session asked for.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { EditorDocument } from "../../components/text/editor/editorDocument.ts";
import type { WikiDocument } from "../types.ts";
import { NoteSession, type NoteDraft } from "./noteSession.ts";

/** One file that this session and another program write. */
function open(
  body: string,
  {
    draft,
    savesByItself = true,
    path = "a.md",
    isMissing = false,
  }: { draft?: NoteDraft; savesByItself?: boolean; path?: string; isMissing?: boolean } = {},
) {
  // Each version gets a later time, beginning at 2 ms after the epoch. As every call starts anew,
  // the first files of two calls carry the same modifiedAt, which the tests with drafts build on.
  let clock = 1;
  const describe = (text: string): WikiDocument => ({
    bodyMarkdown: text,
    modifiedAt: new Date((clock += 1)).toISOString(),
    path,
    repositoryId: "r",
    size: text.length,
    title: /^# (.+)/.exec(text)?.[1] ?? "a",
  });
  const drafts: (string | undefined)[] = [];
  const names: string[] = [];
  const state = { file: describe(body) as WikiDocument | undefined, isLocked: false, drafts, names };
  const session = new NoteSession(
    state.file as WikiDocument,
    {
      async save({ modifiedAt }, text) {
        if (state.isLocked || !state.file) throw new Error("EACCES");
        // The session looks for VERSION_CONFLICT in the message; the EACCES above counts as a
        // plain failure.
        if (state.file.modifiedAt !== modifiedAt)
          throw new Error("DESKTOP_PERSONAL_WIKI_DOCUMENT_VERSION_CONFLICT");
        return (state.file = describe(text));
      },
      readChanged: async ({ modifiedAt }) =>
        state.file ? (state.file.modifiedAt === modifiedAt ? undefined : state.file) : null,
      // An undefined entry records that the draft was dropped.
      keepDraft: (_document, kept) => void drafts.push(kept?.body),
      savesByItself,
      nameByTitle: async ({ title }) => void names.push(title),
    },
    (text, onChange) => new EditorDocument(text, [], onChange),
    draft,
    isMissing,
  );
  document.body.replaceChildren();
  session.editor.attach(document.body);
  return {
    session,
    state,
    write: (text: string) => void (state.file = describe(text)),
    type: (text: string) => session.editor.replaceText(text, true),
  };
}

beforeEach(() => {
  // Vitest runs the returned function after each test.
  vi.useFakeTimers();
  return () => void vi.useRealTimers();
});

test.each([
  ["# Untitled 2\n\n", ["# Pl", "# Plan\n\ntext"], ["Plan"]],
  ["# Ideas\n", ["# Ideas\n\ntext"], []],
  ["text", ["# Plan\n\ntext"], []],
])("of untitled notes, only those made here get their title as a name: %j", async (body, typed, names) => {
  const { session, state, type } = open(body, { path: "Untitled 2.md" });
  // With the cursor still at the title, the save writes the file but holds the name back, so the
  // half-typed "Pl" is not used.
  vi.spyOn(session.editor, "isAtTitle", "get").mockReturnValue(true);
  for (const text of typed) {
    type(text);
    await session.save();
  }
  vi.spyOn(session.editor, "isAtTitle", "get").mockReturnValue(false);
  await session.nameByTitle();
  expect(state.names).toEqual(names);
  // As long as it has none, it is tried again.
  await session.check();
  // The stub records the name without moving the session, so the path is still untitled and the
  // title is put back for another try. The first row thus ends with Plan twice, the others with
  // nothing.
  expect(state.names).toEqual([...names, ...names]);
});

test("saves a second after the last key, with the file's own line breaks", async () => {
  const { session, state, type } = open("one\r\ntwo");
  type("one\ntwo\nthree");
  await vi.advanceTimersByTimeAsync(999);
  expect([state.file?.bodyMarkdown, session.getStatus().phase]).toEqual(["one\r\ntwo", "unsaved"]);
  await vi.advanceTimersByTimeAsync(1);
  expect([state.file?.bodyMarkdown, session.getStatus().phase]).toEqual(["one\r\ntwo\r\nthree", "saved"]);
});

test("what is typed without a pause is kept for the time after a crash", async () => {
  const { state, type } = open("one");
  // Eight changes come 500 ms apart, each putting off the one-second save. The draft timer runs
  // from the first change and is not reset: at 3000 ms six marks have been typed, and the loop
  // ends at 4000, before a second draft is due.
  for (let text = "one"; text.length < 11;) {
    type((text += "!"));
    await vi.advanceTimersByTimeAsync(500);
  }
  expect([state.file?.bodyMarkdown, state.drafts]).toEqual(["one", ["one!!!!!!"]]);
});

test("without own edits the note follows its file", async () => {
  const { session, write } = open("one");
  write("one, changed");
  await session.check();
  expect([session.editor.text, session.getStatus()]).toEqual(["one, changed", { phase: "saved" }]);
});

test.each(["mine", "theirs"] as const)("a conflict overwrites nothing until %s is chosen", async (choice) => {
  const { session, state, write, type } = open("one");
  type("mine");
  write("theirs");
  // The save is refused here, and the session reads the file to learn the other text. From then on
  // the timer keeps drafts instead of saving.
  await vi.advanceTimersByTimeAsync(1000);
  type("mine, and more");
  await vi.advanceTimersByTimeAsync(5000);
  expect([session.editor.text, state.file?.bodyMarkdown]).toEqual(["mine, and more", "theirs"]);
  expect(session.getStatus().theirs?.bodyMarkdown).toBe("theirs");
  expect(state.drafts.at(-1)).toBe("mine, and more");

  await session.resolve(choice);
  const kept = choice === "mine" ? "mine, and more" : "theirs";
  expect([session.editor.text, state.file?.bodyMarkdown, session.isUnsaved]).toEqual([kept, kept, false]);
  expect(state.drafts.at(-1)).toBeUndefined();
});

test("a failed save and a deleted file leave the text, and say so", async () => {
  const { session, state, type } = open("one");
  state.isLocked = true;
  type("two");
  // The save is awaited first in the list, so the entries after it see its outcome.
  expect([await session.save(), session.getStatus().phase, state.drafts.at(-1)]).toEqual([
    false,
    "failed",
    "two",
  ]);
  state.isLocked = false;
  // A check tries a failed save again without any new typing.
  await session.check();
  expect([state.file?.bodyMarkdown, session.getStatus().phase]).toEqual(["two", "saved"]);
  state.file = undefined;
  await session.check();
  expect([session.getStatus().isMissing, session.editor.text]).toEqual([true, "two"]);
});

test("what a crash has left unsaved comes back, as a conflict if the file has gone on", async () => {
  const same = open("one");
  const { modifiedAt } = same.session.document;
  // Same modifiedAt as the file, so the draft continues this version and is saved after the usual
  // second.
  const kept = open("one", { draft: { body: "two", modifiedAt } });
  await vi.advanceTimersByTimeAsync(1000);
  expect(kept.state.file?.bodyMarkdown).toBe("two");
  // The disk with the file was away until now.
  const back = open("one", { draft: { body: "two", modifiedAt }, isMissing: true });
  await back.session.check();
  expect([back.state.file?.bodyMarkdown, back.session.getStatus()]).toEqual(["two", { phase: "saved" }]);
  // Any other modifiedAt means a conflict, even this one, which is later than the file's own from
  // 1970.
  const late = open("other", { draft: { body: "two", modifiedAt: "2001-01-01T00:00:00.000Z" } });
  await vi.advanceTimersByTimeAsync(1000);
  expect([late.session.getStatus().theirs?.bodyMarkdown, late.state.file?.bodyMarkdown]).toEqual([
    "other",
    "other",
  ]);
});

test("text is kept before the page goes, and forgotten once the file has it", async () => {
  const { session, state, type } = open("one");
  type("two");
  session.leave();
  // The draft is handed over before leave returns; the answer of the save, which would drop it,
  // has not been taken in yet.
  expect(state.drafts).toEqual(["two"]);
  const { modifiedAt } = session.document;
  const next = open("two", { draft: { body: "two", modifiedAt } });
  // Advancing by nothing still lets the microtask run in which the constructor drops a draft equal
  // to the file.
  await vi.advanceTimersByTimeAsync(0);
  expect([next.state.drafts, next.session.getStatus()]).toEqual([[undefined], { phase: "saved" }]);
});

test("a document outside the wiki is saved only when asked to", async () => {
  const { session, state, type } = open("one", { savesByItself: false });
  type("two");
  // Both timers have run by now, and each could only keep a draft.
  await vi.advanceTimersByTimeAsync(5000);
  expect([state.file?.bodyMarkdown, state.drafts.at(-1)]).toEqual(["one", "two"]);
  await session.save();
  expect(state.file?.bodyMarkdown).toBe("two");
});
