/*
 * Checks the text document against a real DOM, by rendering into a div in the page and reading it
 * back, and checks the picker's placement with plain numbers.
 */
import { expect, test } from "vitest";
import {
  caretOffset,
  extractVariableTokenText,
  findAdjacentVariableToken,
  selectTextOffsets,
  readField,
  renderVariableTokenText,
} from "./document.ts";
import { placeVariablePicker } from "./placement.ts";

/**
 * Describes no variable, so each reference takes the fallback label. Putting the root in the page
 * lets the document's selection reach it.
 */
function field(text: string) {
  const root = document.createElement("div");
  document.body.replaceChildren(root);
  renderVariableTokenText(root, text, () => undefined, "Variables");
  return root;
}

// "{{}}" and "{{a}b}}" aren't references and must survive as plain text; the others cover inner
// spaces, touching chips and final line breaks.
test.each(["a {{  b.c }} d", "{{}} {{a}b}}", "{{a}}{{b}}\n", "a\n\nb\n\n", ""])(
  "%j is the same after it has been shown",
  (text) => expect(readField(field(text))).toBe(text),
);

test("lines of pasted or typed blocks stay lines", () => {
  const root = document.createElement("div");
  root.innerHTML = "a<div>b</div><p>c</p>d<br>e";
  expect(extractVariableTokenText(root.childNodes)).toBe("a\nb\nc\nd\ne");
});

test("a chip is one unit: the caret stands before or after it, and one key finds it", () => {
  const root = field("ab{{x.y}}cd");
  const at = (offset: number) => {
    selectTextOffsets(root, offset);
    return [
      caretOffset(root),
      ...(["backward", "forward"] as const).map(
        (side) => findAdjacentVariableToken(root, side) !== undefined,
      ),
    ];
  };
  // "{{x.y}}" takes up 2 to 9 of 11 units. Offset 5 falls inside it and moves to 9, behind the
  // chip, while 99 lies past the end and becomes 11.
  expect([1, 2, 5, 9, 10, 99].map(at)).toEqual([
    [1, false, false],
    [2, false, true],
    [9, true, false],
    [9, true, false],
    [10, false, false],
    [11, false, false],
  ]);
});

test("the picker opens where there is room", () => {
  const viewport = { width: 1000, height: 800 };
  expect(placeVariablePicker({ left: 900, top: 480, bottom: 500 }, viewport)).toEqual({
    left: 348,
    top: 114,
    width: 640,
    maxHeight: 360,
  });
  expect(placeVariablePicker({ left: 0, top: 0, bottom: 20 }, { width: 20, height: 800 }).width).toBe(0);
});
