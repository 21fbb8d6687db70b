/*
 * Puts a page with an open form dialog into a document tab, then switches away and back while text
 * is unsaved and while a close question is open. The same helper renders both situations, and the
 * page has to keep its state between the calls.
 */
import { useState } from "react";
import { expect, test } from "vitest";
import { screen, show, user } from "../../../../src/renderer/testing/page.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { confirmDocumentTabsClose } from "./documentTab.ts";
import { ProductDocumentTab } from "./ProductDocumentTab.tsx";

function Page() {
  const [text, setText] = useState("");
  return (
    <FormDialog title="Edit" onSubmit={() => undefined} onClose={() => undefined}>
      <Textarea aria-label="Note" value={text} onValueChange={setText} />
    </FormDialog>
  );
}

const tabs = (shown: "a" | "b") =>
  show(
    <>
      <ProductDocumentTab id="a" active={shown === "a"} retained onReplaceRoute={async () => false}>
        <Page />
      </ProductDocumentTab>
      <button type="button">Other tab</button>
    </>,
    { isOutsideTabs: true },
  );

test("a dialog goes with the tab of its page, which runs on, and what was typed there is still asked about", async () => {
  await tabs("a");
  await user.type(screen.getByRole("textbox", { name: "Note" }), "Half");

  await tabs("b");
  expect(screen.queryByRole("dialog")).toBeNull();
  await user.click(screen.getByRole("button", { name: "Other tab" }));
  // Not awaited yet, because the promise settles only after the question is answered by the click
  // below.
  const mayClose = confirmDocumentTabsClose(["a"]);
  await user.click(await screen.findByRole("button", { name: "Cancel" }));
  expect(await mayClose).toBe(false);

  await tabs("a");
  expect(screen.getByRole<HTMLTextAreaElement>("textbox", { name: "Note" }).value).toBe("Half");
  const mayLeave = confirmDocumentTabsClose(["a"]);
  // The question must be open before the switch, so that the next step hides an open one. Its
  // promise stays pending meanwhile and is settled by the button once the tab is back.
  await screen.findByRole("alertdialog");
  await tabs("b");
  expect(screen.queryByRole("alertdialog")).toBeNull();
  await tabs("a");
  await user.click(await screen.findByRole("button", { name: /^Discard/ }));
  expect(await mayLeave).toBe(true);
});
