import { useState } from "react";
import { expect, test } from "vitest";
import { screen, show, user } from "../../../../src/renderer/testing/page.tsx";
import { WordsInput } from "./WordsInput.tsx";

function Example() {
  const [words, setWords] = useState<readonly string[]>(["draft"]);
  return (
    <>
      <WordsInput words={words} onChange={setWords} placeholder="Add" maxWords={4} maxLength={8} />
      <output>{words.join("|")}</output>
    </>
  );
}

test("a pasted list becomes one word each, within the limits", async () => {
  await show(<Example />);
  await user.click(screen.getByPlaceholderText("Add"));
  await user.paste("draft, invoices 2026、tax；tax, legal, more");
  await user.keyboard("{Enter}");
  expect(screen.getByRole("status").textContent).toBe("draft|invoices|tax|legal");
});
