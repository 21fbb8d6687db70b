/*
 * Mounts both kinds of self-saving field on one page, over a mocked write, and leaves them by
 * closing the window, by unmounting the page or with Tab. The first test lets the writes succeed,
 * the second holds one back and then fails it.
 */
import { expect, test, vi } from "vitest";
import { screen, show, user, waitFor } from "../../../../src/renderer/testing/page.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { confirmWindowLeave, hasUnsaved } from "../../shell/tabs/documentTab.ts";
import { SavedInput } from "./savedOnLeaving.tsx";
import { WordsInput } from "./WordsInput.tsx";

const write = vi.fn<(text: string) => Promise<void>>(async () => undefined);

function Settings({ name }: { readonly name: string }) {
  const save = useMutation(write, { concurrent: true });
  // Settings show what is still being sent.
  return (
    <>
      <SavedInput aria-label="Name" value={save.pendingInputs.at(-1) ?? name} onSave={save.run} />
      <WordsInput words={["tea"]} placeholder="Topic" onChange={(words) => save.run(words.join())} />
    </>
  );
}

test("a field that saves itself does so before the window closes, and when its page goes", async () => {
  await show(<Settings name="Ann" />);
  const name = screen.getByRole<HTMLInputElement>("textbox", { name: "Name" });
  await user.type(name, "a");
  // Only the stored name changes here; the typed "Anna" has to outlast it.
  await show(<Settings name="Bea" />);
  expect(name.value).toBe("Anna");
  expect(await confirmWindowLeave()).toBe(true);
  expect(write.mock.calls.flat()).toEqual(["Anna"]);

  await user.type(screen.getByPlaceholderText("Topic"), "cake");
  // Unmounting alone has to send the topic, without Enter or a blur before it.
  await show(<p />);
  await waitFor(() => expect(write).toHaveBeenLastCalledWith("tea,cake"));
  expect(hasUnsaved()).toBe(false);
});

test("what couldn't be saved is asked about", async () => {
  await show(<Settings name="Ann" />);
  for (const field of [screen.getByRole("textbox", { name: "Name" }), screen.getByPlaceholderText("Topic")]) {
    await user.type(field, "a");
    const answer = Promise.withResolvers<void>();
    write.mockReturnValue(answer.promise);
    await user.tab();
    // Not awaited yet, since it settles only once the dialog below has been answered.
    const mayLeave = confirmWindowLeave();
    answer.reject(new Error("OFFLINE"));
    await user.click(await screen.findByRole("button", { name: "Cancel" }));
    expect(await mayLeave).toBe(false);
    // WordsInput empties its field as a save begins, so its "a" is there again only because the
    // failure put it back.
    expect(field).toHaveProperty("value", expect.stringMatching(/a$/));
  }
});
