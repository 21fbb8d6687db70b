/*
 * Runs WordsInput outside of a form, in a small owner that keeps the words in state and prints
 * them joined by a bar, so that the checks read the stored list apart from the field's text.
 */
import { useState } from "react";
import { expect, test } from "vitest";
import { screen, show, user } from "../../../../src/renderer/testing/page.tsx";
import { installPointerTracking } from "../overlays/pointerEvents.ts";
import { WordsInput } from "./WordsInput.tsx";

function Example() {
  const [words, setWords] = useState<readonly string[]>(["draft"]);
  return (
    <>
      <WordsInput words={words} onChange={setWords} placeholder="Add" maxWords={4} maxLength={8} />
      <output data-testid="words">{words.join("|")}</output>
    </>
  );
}

test("a pasted list becomes one word each, and stays as it is until all of them fit", async () => {
  await show(<Example />);
  const [field, added] = [screen.getByPlaceholderText("Add"), screen.getByTestId("words")];
  await user.click(field);
  // This splits into draft, invoices 2026, tax, tax and legal. Repeats fold away, which leaves 4
  // entries and fits, but "invoices 2026" has 13 characters where 8 are allowed: 5 too long.
  await user.paste("draft, invoices 2026、tax；tax, legal");
  await user.keyboard("{Enter}");
  expect(added.textContent).toBe("draft");
  screen.getByText("5 characters too long");

  await user.clear(field);
  await user.paste("draft, invoices、tax；tax, legal, more");
  await user.keyboard("{Enter}");
  expect(added.textContent).toBe("draft");
  screen.getByText("At most 4 entries; there are 5.");

  // Six presses take off ", more", which leaves exactly the 4 entries allowed.
  await user.keyboard("{Backspace>6/}{Enter}");
  expect(added.textContent).toBe("draft|invoices|tax|legal");
});

test("a word is added on leaving the field, but moves nothing while the pointer presses", async () => {
  installPointerTracking();
  await show(<Example />);
  const added = screen.getByTestId("words");
  await user.type(screen.getByPlaceholderText("Add"), "tax");
  // The press takes the focus from the field, whose add then waits for `pointerup`.
  await user.pointer({ keys: "[MouseLeft>]", target: added });
  expect(added.textContent).toBe("draft");
  await user.pointer("[/MouseLeft]");
  expect(added.textContent).toBe("draft|tax");
});
