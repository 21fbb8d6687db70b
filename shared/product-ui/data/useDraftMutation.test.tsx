/*
 * Checks two promises of `useDraftMutation` with small note pages whose text lives in a stored
 * draft. The first test compares the request ids that reach the write across a lost response, a
 * restart and a changed text. The second holds each send open through its own promise, and
 * switches between two pages to see what the draft still knows once the component that sent it is
 * gone.
 */
import { expect, test } from "vitest";
import { field, pageText, press, show, type, waitFor } from "../../../src/renderer/testing/page.tsx";
import { Button } from "../components/buttons/Button.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input } from "../components/forms/Input.tsx";
import { useTextDraft } from "./drafts.ts";
import { useDraftMutation } from "./useDraftMutation.ts";

/** What the page knows of its drafts is read again, as after a restart. */
function restart(): void {
  // Browsers fire this event only in other documents, so it is dispatched by hand for each key
  // that is still stored.
  for (const key of Object.keys(localStorage)) window.dispatchEvent(new StorageEvent("storage", { key }));
}

test("a text that is sent again as it was keeps its id, also after a restart, until it was accepted", async () => {
  const ids: string[] = [];
  let isLost = true;
  function Note() {
    const [text = "", setText] = useTextDraft("once");
    const send = useDraftMutation(
      "once",
      async (_input: void, requestId) => {
        ids.push(requestId);
        if (isLost) throw new Error("LOST");
      },
      { inlineError: true, onSuccess: () => setText(undefined) },
    );
    return (
      <>
        <Field label="Note">
          <Input value={text} onValueChange={setText} />
        </Field>
        <Button onClick={() => send.mutate()}>Send</Button>
      </>
    );
  }
  await show(<Note />);
  await type("Note", "OK");
  // Taken before the first send, so whatever that send stores is missing after the restore, and
  // the retry must still use the same id.
  const stored = Object.entries(localStorage);
  await press("Send");
  // A crash takes what was stored last.
  localStorage.clear();
  for (const [key, value] of stored) localStorage.setItem(key, value);
  restart();
  isLost = false;
  await press("Send");
  await waitFor(() => expect(field("Note").value).toBe(""));
  await type("Note", "OK");
  // This send fails, so its id is not forgotten; only the changed text can give the next send
  // another one.
  isLost = true;
  await press("Send");
  await type("Note", "!");
  await press("Send");
  // In order: lost, accepted after the restart, the same text sent anew, and a changed text. The
  // first two share an id, and the other two each have their own.
  const [first, again, next, changed] = ids;
  expect(again).toBe(first);
  expect(new Set([first, next, changed]).size).toBe(3);
});

test("a text that is being sent when its page is left is neither sent again nor lost", async () => {
  const sent: { text: string; resolve: () => void; reject: (failure: Error) => void }[] = [];
  function Note({ id }: { readonly id: string }) {
    const [text = "", setText] = useTextDraft(`note:${id}`);
    const send = useDraftMutation(
      `note:${id}`,
      () => new Promise<void>((resolve, reject) => void sent.push({ text, resolve, reject })),
      { inlineError: true, errors: () => "Not sent", onSuccess: () => setText(undefined) },
    );
    return (
      <>
        <Field label="Note">
          <Input readOnly={send.isPending} value={text} onValueChange={setText} />
        </Field>
        <Button onClick={() => send.mutate()}>Send</Button>
        {send.errorText && <p>Here: {send.errorText}</p>}
      </>
    );
  }
  const open = (id: string) => show(<Note key={id} id={id} />, { toasts: true });
  await open("a");
  await type("Note", "Hello");
  await press("Send");
  await open("b");
  expect(field("Note").readOnly).toBe(false);
  await open("a");
  // The other `key` has unmounted the page that sent, so pending has to come from the draft and
  // not from component state.
  expect(field("Note").readOnly).toBe(true);
  await press("Send");
  expect(sent).toHaveLength(1);

  // Where it was sent from can't say it any more.
  await open("b");
  // Page b is on screen, so the failure appears as a toast although `inlineError` is set.
  sent[0]?.reject(new Error("LOST"));
  await waitFor(() => expect(pageText()).toContain("Not sent"));
  await open("a");
  expect(field("Note").value).toBe("Hello");
  await press("Send");
  await open("b");
  // The sending page is gone again, yet its `onSuccess` still has to clear the draft, which leaves
  // the field empty on return.
  sent[1]?.resolve();
  await open("a");
  await waitFor(() => expect(field("Note").readOnly).toBe(false));
  expect(field("Note").value).toBe("");
  expect(sent.map(({ text }) => text)).toEqual(["Hello", "Hello"]);
});
