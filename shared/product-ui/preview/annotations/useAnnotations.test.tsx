/*
 * Checks that comments outlive their panel until they are sent, and that a long marked passage
 * arrives whole.
 */
import { fireEvent } from "@testing-library/react";
import { expect, test } from "vitest";
import { press, screen, show, user } from "../../../../src/renderer/testing/page.tsx";
import { AnnotationPanel } from "./AnnotationPanel.tsx";
import { MarkableArea } from "./MarkableArea.tsx";
import { MarkingContext, type Mark } from "./marks.ts";
import { useAnnotations } from "./useAnnotations.ts";

const file = { path: "letter.md", name: "letter.md" };

function Panel() {
  // The hook lives in this component, so showing something else drops its state, and only the
  // stored draft can bring the text back.
  return <AnnotationPanel annotations={useAnnotations(file, async () => true, "marks:ann:design:a")} />;
}

test("the changes that were asked for stay until they are sent", async () => {
  await show(<Panel />);
  await press("Whole file");
  await user.type(screen.getByRole("textbox"), "Friendlier");
  await show(<p>Another file</p>);
  await show(<Panel />);
  expect(screen.getByRole<HTMLInputElement>("textbox").value).toBe("Friendlier");

  await press("Request changes");
  await screen.findByText(/^Select text/);
  await show(<p>Another file</p>);
  await show(<Panel />);
  expect(screen.queryByRole("textbox")).toBeNull();
});

test("the agent gets a marked passage up to its end", async () => {
  // 10 + 100 × 12 + 10 = 1220 characters, well below the quote limit of 20,000.
  const passage = `It begins ${"and goes on ".repeat(100)}to the end`;
  const marks: Mark[] = [];
  const marking = { marks, add: (mark: Mark) => void marks.push(mark) };
  await show(
    <MarkingContext value={marking}>
      <MarkableArea>
        <p>{passage}</p>
      </MarkableArea>
    </MarkingContext>,
  );
  const paragraph = screen.getByText(passage);
  // The press has to come first: a release without one is ignored. As it lands on a paragraph, the
  // release reads the selection.
  fireEvent.pointerDown(paragraph);
  getSelection()?.selectAllChildren(paragraph);
  fireEvent.pointerUp(paragraph);
  expect(marks).toMatchObject([{ target: { text: passage } }]);
});
