import { execFileSync } from "node:child_process";
import path from "node:path";
import { expect, test } from "vitest";

/** Builds what Tesseract says of a page from where each piece of text begins, in letters and lines. */
const PROGRAM = `
import json, sys
from xml.etree import ElementTree
sys.path.insert(0, sys.argv[1])
from desensitization_engine.readings import Reading
from desensitization_engine.views import View

SIZE, LEADING = 20, 32

def piece(column, row, text):
    left, top, signs = column * SIZE, row * LEADING, []
    for sign in text:
        width = SIZE if sign > "\\u2e80" else SIZE // 2
        signs.append((sign, f"x_bboxes {left} {top} {left + width - 2} {top + SIZE}"))
        left += width
    words, word = [], []
    for sign, title in [*signs, (" ", "")]:
        if sign == " ":
            words.append(word)
            word = []
        else:
            word.append(f'<span class="ocrx_cinfo" title="{title}">{sign}</span>')
    return '<span class="ocr_line" title="">' + "".join(
        f'<span class="ocrx_word" title="x_wconf 90">{"".join(word)}</span>' for word in words
    ) + "</span>"

def read(pieces):
    reading = Reading(View(0, 1))
    page = "".join(piece(*each) for each in pieces)
    reading.take(ElementTree.fromstring(f'<html xmlns="http://www.w3.org/1999/xhtml">{page}</html>'))
    return reading.text

print(json.dumps([read(pieces) for pieces in json.load(sys.stdin)]))
`;

type Piece = readonly [column: number, row: number, text: string];

test("lines in pictures follow each other as a reader reads them, however they were found", () => {
  const cases: readonly (readonly [pieces: readonly Piece[], text: string])[] = [
    [
      // Two columns, found row by row.
      [
        [0, 0, "甲方的联系电话是1380013"],
        [18, 0, "乙方的证件号码是1101011"],
        [0, 1, "8000，双方应当书面确认。"],
        [18, 1, "99003074514，请当面核对。"],
      ],
      "甲方的联系电话是1380013\n8000，双方应当书面确认。\n\t乙方的证件号码是1101011\n99003074514，请当面核对。",
    ],
    [
      // One line, cut at the space behind a comma.
      [
        [0, 0, "如需退款，"],
        [7, 0, "请汇入银行卡6222"],
        [0, 1, "及合同的编号和付款人的姓名。"],
      ],
      "如需退款，请汇入银行卡6222\n及合同的编号和付款人的姓名。",
    ],
    [
      // A card's group that goes on in the next line.
      [
        [0, 0, "付款人应当将款项汇入银行卡621"],
        [0, 1, "47121 3455 6405，并且注明用途。"],
      ],
      "付款人应当将款项汇入银行卡621\n4 7121 3455 6405，并且注明用途。",
    ],
  ];
  const output = execFileSync(
    "python3",
    ["-I", "-B", "-c", PROGRAM, path.join(import.meta.dirname, "engine/src")],
    {
      input: JSON.stringify(cases.map(([pieces]) => pieces)),
      encoding: "utf8",
    },
  );
  expect(JSON.parse(output)).toEqual(cases.map(([, text]) => text));
});
