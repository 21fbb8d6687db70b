/*
 * Checks the attributes and alignment of a message with actions, and the composer's overflow
 * measurement on elements whose sizes are set by hand.
 */
import { expect, test } from "vitest";
import { show } from "../../../../src/renderer/testing/page.tsx";
import { composerInputOverflows } from "./composerInput.ts";
import { TodayHomeLiveMessage } from "./LiveMessage.tsx";

test("a message with actions stands in a row, and only says what is so", async () => {
  await show(
    <TodayHomeLiveMessage role="user" sequence={7} attachmentOnly={false} actions={<button type="button" />}>
      Hello
    </TodayHomeLiveMessage>,
  );
  const message = document.querySelector("article");
  // Compares the whole dataset, so an attachmentOnly of false must leave no attribute behind.
  expect(message?.dataset).toEqual({ slot: "user-message", messageSequence: "7" });
  expect(message?.parentElement?.dataset).toEqual({ rowSequence: "7" });
  expect(message?.parentElement?.className).toContain("items-end");
});

test.each([
  ["short", 20, false],
  ["as long as the line between the buttons", 100, false],
  ["longer than that, though it fits the whole row", 101, true],
  ["", 500, false],
])("%s text of %i pixels overflows its line: %s", (value, length, overflows) => {
  const row = document.createElement("div");
  row.style.cssText = "padding: 0 10px; column-gap: 5px";
  // Leaves 100 pixels for the text: 175 less 20 of padding, 40 for the button and three gaps of 5.
  // Hence 100 fits and 101 doesn't.
  Object.defineProperty(row, "clientWidth", { value: 175 });
  const button = document.createElement("button");
  button.getBoundingClientRect = () => ({ width: 40 }) as DOMRect;
  const input = document.createElement("textarea");
  input.style.cssText = "width: 50px; min-height: 20px; line-height: 20px; padding: 2px 0";
  input.value = value;
  // Stands in for wrapping: one line is 20 plus 4 of padding, two are 44. The limit is 24 plus the
  // tolerance of 2, so only the second overflows.
  const height = () => (length > Number.parseFloat(input.style.width) ? 44 : 24);
  Object.defineProperty(input, "scrollHeight", { get: height });
  row.append(input, button);
  document.body.append(row);
  expect(composerInputOverflows(input)).toBe(overflows);
  // The width from before the measurement has to be back, also for the empty text, which returns
  // early.
  expect(input.style.width).toBe("50px");
  row.remove();
});
