/*
 * Checks what is asked, awaited or passed over when a page's tab, a document tab or the window is
 * left with something unsaved. Each test brings one kind of unsaved state about, such as a changed
 * form, a draft, an upload, a batch or a dictation, and then starts leaving. The promise of the
 * leave is mostly kept unawaited until a question is answered or the pending work ends, because it
 * can't settle earlier.
 */
import { act, useState } from "react";
import { expect, onTestFinished, test, vi } from "vitest";
import { button, pageText, screen, show, user, waitFor } from "../../../../src/renderer/testing/page.tsx";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { Tabs } from "../../components/layout/Tabs.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { writeDraft } from "../../data/drafts.ts";
import { useBatch } from "../../data/useBatch.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { DictationButton } from "../../dictation/DictationButton.tsx";
import { followUpload } from "./OngoingWork.ts";
import { useShownOnce } from "./useShownOnce.ts";
import { confirmDocumentTabsClose, confirmWindowLeave, hasUnsaved } from "./documentTab.ts";

/** A form that stays open, as it stands in many pages. */
function Limits({ save }: { readonly save: () => Promise<void> }) {
  // What counts as saved. The changes lie over it, and the difference between the two is what the
  // form still has to save.
  const [stored, setStored] = useState({ isClosed: false });
  const [changes, setChanges] = useState<Partial<typeof stored>>({});
  const edited = { ...stored, ...changes };
  const write = useSharedEdit(stored, edited, { fieldsOf: (shown) => shown, labels: { isClosed: "Closed" } });
  const saving = useMutation(() => write(save), {
    inlineError: true,
    // Only an accepted save moves the changes into the stored values. After a failed one they
    // stay, and so does the user's choice in the checkbox.
    onSuccess() {
      setStored(edited);
      setChanges({});
    },
  });
  return (
    <>
      <Checkbox checked={edited.isClosed} onCheckedChange={(isClosed) => setChanges({ isClosed })}>
        Closed
      </Checkbox>
      <button onClick={() => saving.mutate()}>Save</button>
      {saving.errorText}
    </>
  );
}

/**
 * Waits for the button to appear, since guards are asked asynchronously.
 */
const answer = async (name: "Cancel" | "Discard") => user.click(await screen.findByRole("button", { name }));

test("what is chosen in a page is asked about until it is saved, also before another of its tabs", async () => {
  function Page() {
    const [tab, setTab] = useState("limits");
    const tabs = ["limits", "runs"].map((value) => ({ value, label: value }));
    return (
      <Tabs aria-label="Ada" value={tab} onValueChange={setTab} tabs={tabs}>
        {tab === "limits" && <Limits save={async () => undefined} />}
      </Tabs>
    );
  }
  await show(<Page />);
  // Without a matching guard the result is undefined itself, not a promise, so the caller can go
  // on at once.
  expect(confirmDocumentTabsClose(["page"])).toBeUndefined();
  await user.click(screen.getByRole("checkbox"));
  await user.click(screen.getByRole("tab", { name: "runs" }));
  await answer("Cancel");
  expect(screen.getByRole("checkbox").getAttribute("aria-checked")).toBe("true");
  await user.click(button("Save")!);
  // The guard is removed by an effect after the save, hence the waiting.
  await waitFor(() => expect(confirmDocumentTabsClose(["page"])).toBeUndefined());
  await user.click(screen.getByRole("checkbox"));
  await user.click(screen.getByRole("tab", { name: "runs" }));
  await answer("Discard");
  await waitFor(() => expect(screen.queryByRole("checkbox")).toBeNull());
});

test("whoever leaves during a save waits for its answer, and stays if it failed", async () => {
  let answered = Promise.withResolvers<void>();
  await show(<Limits save={() => answered.promise} />);
  // The order matters: the save is under way when leaving begins, and is answered only then.
  // Awaiting the leave before calling end would test a slow answer instead.
  const leaveDuring = async (end: () => void) => {
    await user.click(button("Save")!);
    const mayLeave = confirmWindowLeave();
    await act(async () => end());
    return act(async () => mayLeave);
  };
  await user.click(screen.getByRole("checkbox"));
  // No question is answered here: a failed write alone makes the leave resolve to false.
  expect(await leaveDuring(() => answered.reject(new Error("OFFLINE")))).toBe(false);
  expect(screen.getByRole("checkbox").getAttribute("aria-checked")).toBe("true");
  expect(pageText()).toContain("That didn't work");
  // The save function reads this variable when it is called, so the next click on Save gets the
  // new promise.
  answered = Promise.withResolvers();
  expect(await leaveDuring(answered.resolve)).toBe(true);
});

test("a choice in a dialog counts, unless it was taken back", async () => {
  function Dialog() {
    const [isOn, setOn] = useState(false);
    return (
      <FormDialog title="New" onSubmit={() => undefined} onClose={() => undefined}>
        <Switch aria-label="Only administrators" checked={isOn} onCheckedChange={setOn} />
      </FormDialog>
    );
  }
  await show(<Dialog />);
  await user.click(screen.getByRole("switch"));
  await waitFor(() => expect(hasUnsaved()).toBe(true));
  // Back at its first value, the switch no longer differs from the start, and the dialog has
  // nothing unsaved.
  await user.click(screen.getByRole("switch"));
  await waitFor(() => expect(hasUnsaved()).toBe(false));
});

test("a draft that finds no room in the browser's storage counts as unsaved", async () => {
  await show(<p />);
  // Replaced on the prototype, so that every storage object of the page fails to write.
  const setItem = vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new Error("QuotaExceededError");
  });
  // Restores storage even if an expectation fails before the explicit restore below.
  onTestFinished(() => setItem.mockRestore());
  await act(async () => writeDraft("note", { text: "Half" }));
  expect(hasUnsaved()).toBe(true);
  setItem.mockRestore();
  // With storage working again the draft finds room, and clearing it afterwards leaves nothing
  // behind.
  await act(async () => writeDraft("note", { text: "Half a" }));
  await act(async () => writeDraft("note", undefined));
  expect(hasUnsaved()).toBe(false);
});

test("whoever closes the window during an upload is asked, though its dialog and tab are closed", async () => {
  await show(<p />);
  const upload = Promise.withResolvers<void>();
  // The void matters: without it the callback would return the upload's promise, and act would
  // wait for an upload that ends only later in the test.
  await act(async () => void followUpload(upload.promise));
  // The upload belongs to the window and not to a tab, so closing a tab finds no guard.
  expect(confirmDocumentTabsClose(["page"])).toBeUndefined();
  const mayLeave = confirmWindowLeave();
  // The question comes only after the upload has had 1.5 seconds to end, which is longer than the
  // one second that findByRole waits by default.
  await user.click(await screen.findByRole("button", { name: "Keep uploading" }, { timeout: 5000 }));
  expect(await mayLeave).toBe(false);
  // What ends at once needs no question.
  const leavesLater = confirmWindowLeave();
  // Ending within those 1.5 seconds empties the map of ongoing work. The guard then returns
  // undefined, and the leave resolves to true without a click.
  await act(async () => upload.resolve());
  expect(await leavesLater).toBe(true);
  expect(hasUnsaved()).toBe(false);
});

test("whoever closes the window while many records are being changed is asked", async () => {
  const second = Promise.withResolvers<void>();
  const changed: string[] = [];
  function Tasks() {
    const { mutate } = useBatch({});
    const apply = async ({ id }: { readonly id: string }) => {
      // Holds the batch halfway: a is done while b is pending.
      if (id === "b") await second.promise;
      changed.push(id);
    };
    return <button onClick={() => mutate({ items: [{ id: "a" }, { id: "b" }], apply })}>Done</button>;
  }
  await show(<Tasks />);
  await user.click(button("Done")!);
  const mayLeave = confirmWindowLeave();
  await user.click(await screen.findByRole("button", { name: "Keep going" }, { timeout: 5000 }));
  expect(await mayLeave).toBe(false);
  // Staying hasn't interrupted the batch, so b is still changed once its promise resolves.
  await act(async () => second.resolve());
  expect(changed).toEqual(["a", "b"]);
  await waitFor(() => expect(hasUnsaved()).toBe(false));
});

// Two keys are shown, but one click on Leave anyway covers both, because guards with the same
// question are asked about once. The text is another question and needs its own answer.
test("whoever gives up a text is still asked about a key that can't be shown again, and the other way round", async () => {
  function Key() {
    useShownOnce();
    return undefined;
  }
  await show(
    <>
      <Key />
      <Key />
      <Limits save={async () => undefined} />
    </>,
  );
  await user.click(screen.getByRole("checkbox"));
  const mayLeave = confirmWindowLeave();
  await user.click(await screen.findByRole("button", { name: "Leave anyway" }));
  await answer("Discard");
  expect(await mayLeave).toBe(true);
});

test("what is being dictated is there before the window closes", async () => {
  const onText = vi.fn<(text: string) => void>();
  const controller = {
    availability: async () => ({ available: true, mode: "BATCH" as const }),
    // Only stopping yields the text, so it can't have arrived before the dictation is ended.
    start: async () => ({ stop: async () => "Bring the rope", cancel: () => undefined }),
  };
  await show(<DictationButton controller={controller} onText={onText} onConfigureSpeech={undefined} />);
  await user.click(screen.getByRole("button", { name: "Dictate" }));
  await waitFor(() => expect(hasUnsaved()).toBe(true));
  // No button is pressed: leaving ends the dictation itself, and the text has been handed over by
  // the time the promise resolves.
  expect(await act(async () => confirmWindowLeave())).toBe(true);
  expect(onText).toHaveBeenCalledWith("Bring the rope");
});

test("a write that fails after its form was closed says so elsewhere", async () => {
  const answered = Promise.withResolvers<void>();
  const save = () => answered.promise;
  await show(<Limits save={save} />, { toasts: true });
  await user.click(button("Save")!);
  // Replaces the form while its save is pending, so its inline error has no place left and the
  // failure must appear as a toast.
  await show(<p>Elsewhere</p>, { toasts: true });
  await act(async () => answered.reject(new Error("OFFLINE")));
  await waitFor(() => expect(pageText()).toContain("That didn't work"));
});
