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

/**
 * Both numbers count in units of the Python programs: a column is 20 wide and a row 32 high. A
 * sign above U+2E80 fills a column and others fill half of one, so "1380013" covers three and a
 * half columns. When choosing the column of a piece further right, work out where the piece before
 * it ends, or the two will overlap.
 */
type Piece = readonly [column: number, row: number, text: string];

/** Builds a PDF's page from lines of text and from rules that run down, and gives what a reader sees as one piece. */
const PDF_PROGRAM = `
import itertools, json, sys, unicodedata
from types import SimpleNamespace
sys.path.insert(0, sys.argv[1])
from desensitization_engine.columns import find_in_columns
from desensitization_engine.findings import _read, find_all
from desensitization_engine.pdf import PdfDocument
from desensitization_engine.pdf_text import read_cells
from desensitization_engine.recognition import Recognizer

SIZE = 10
recognizer = Recognizer({"types": dict.fromkeys("phone idCard bankCard email".split(), "mask")}, [], None, SimpleNamespace(add=lambda *_: None))
fitz = SimpleNamespace(INFINITE_RECT=lambda: None, TEXT_PRESERVE_WHITESPACE=0)

def line(left, foot, text):
    spans = []
    for is_raised, part in itertools.groupby(text, key=lambda sign: sign in "¹²³"):
        signs = []
        for sign in part:
            width = SIZE if sign > "\\u2e80" else SIZE // 2
            top = foot - 3 if is_raised else foot
            signs.append({"c": str(int(unicodedata.digit(sign))) if is_raised else sign, "origin": (left, top), "bbox": (left, top - SIZE, left + width, top + 2)})
            left += width
        spans.append({"size": SIZE, "chars": signs})
    return {"dir": (1, 0), "spans": spans}

def block(left, foot, text):
    return {"lines": [line(left, foot + 14 * row, part) for row, part in enumerate(text.split("\\n"))]}

def page_of(blocks, rules):
    words = SimpleNamespace(extractRAWDICT=lambda: {"blocks": [block(*each) for each in blocks]})
    log = [("stroke-path", (left, 0, left + 1, 100)) for left in rules]
    return SimpleNamespace(get_textpage=lambda **_: words, get_bboxlog=lambda: log)

def read(pages):
    document = PdfDocument.__new__(PdfDocument)
    document.fragments, document._places = [], []
    document._pages = [SimpleNamespace(number=number, scan=[]) for number in range(len(pages))]
    for place, page in zip(document._pages, pages):
        for text, characters in read_cells(fitz, page_of(*page)):
            document._add(text, {}, ("text", place, characters))
    document._join_texts()
    return document.fragments

def read_together(pages):
    fragments = read(pages)
    found = [(finding.whole, [fragments[index].text[start:end] for index, start, end in places]) for finding, places in find_in_columns(fragments, recognizer)]
    return sorted({whole: [whole, places] for whole, places in found}.values())

def read_values(pages):
    found, _ = find_all(read(pages), recognizer)
    return sorted(finding.whole for findings in found for finding in findings if finding.whole)

request = json.load(sys.stdin)
if request.get("values"):
    print(json.dumps([read_values(pages) for pages in request["pages"]]))
elif request["together"]:
    print(json.dumps([read_together(pages) for pages in request["pages"]]))
else:
    print(json.dumps([[text.plain for text in _read(read(pages))[1]] for pages in request["pages"]]))
`;

/**
 * Runs a program to its end and gives back what it printed. Standard output must hold one JSON
 * text and nothing else, so a stray print in a program breaks the parsing. If Python raises, it
 * exits with a code other than zero, execFileSync throws and the test fails. The programs are
 * template strings, so a backslash meant for Python is written twice in them.
 */
function runPython(program: string, input: unknown): unknown {
  // With -c this becomes sys.argv[1], which each program puts at the front of sys.path before it
  // imports the engine.
  const source = path.join(import.meta.dirname, "engine/src");
  // With an encoding the call returns a string and not a Buffer, and "as const" keeps "utf8" a
  // literal so that TypeScript picks that overload. JSON.stringify leaves Chinese signs as they
  // are, so Python has to read its input as UTF-8; json.dumps escapes them on the way back.
  const options = { input: JSON.stringify(input), encoding: "utf8" } as const;
  // -I keeps PYTHON* variables, the user's packages and the working directory out of the run,
  // which is why the path is handed over as an argument. -B stops Python from writing bytecode
  // files beside the engine's sources.
  return JSON.parse(execFileSync("python3", ["-I", "-B", "-c", program, source], options));
}

// In the first case the name covers 10 to 50 and the number starts at 55, so the rule at 52 runs
// through the single space between them. The "3" also starts at 55, one line of 14 lower, and so
// completes the number and not the name.
test("a PDF's cells are apart where only a rule parts them, and names and numbers go on in the next line", () => {
  // Eleven digits with ten spaces make 21 signs, and the form's case draws a rule for each, at 32,
  // 37 and so on to 132. The label ends at 30 and the digits start at 35, 10 apart, so rules run
  // between the digits and through them, yet the number has to stay one text.
  const digits = "1 3 8 0 0 1 3 8 0 0 0";
  // A page is a list of blocks, each with left edge, foot of its first line and text, followed by
  // the left edges of its rules. A line break left in an expected text means that the lines were
  // not merged, as with the two names. Some inputs hold radicals that look like ordinary signs, as
  // in "客⼾", while the expected text has the ordinary sign; retyping them would empty the case.
  const cases = [
    {
      pages: [
        [
          [
            [10, 20, "诸葛妤焱 1392394766"],
            [55, 34, "3"],
          ],
          [52],
        ],
      ],
      texts: ["诸葛妤焱", "13923947663"],
    },
    { pages: [[[[10, 20, "客⼾ 1392394766"]], []]], texts: ["客户 1392394766"] },
    {
      // Cells of a narrow column; the last one holds two names.
      pages: [
        [
          [
            "李\u2003\n娜",
            "欧阳\n明月",
            "司⻢\n懿",
            "古丽·\n买买提",
            "Maria\nGarcía",
            "110105199\n003078510",
            "张伟\n王芳",
          ].map((text, row) => [10, 20 + 100 * row, text]),
          [],
        ],
      ],
      texts: [
        "李娜",
        "欧阳明月",
        "司马懿",
        "古丽·买买提",
        "Maria García",
        "110105199003078510",
        "张伟\n王芳",
      ],
    },
    {
      // The boxes of a form.
      pages: [[[[10, 20, `号码 ${digits}`]], Array.from(digits, (_, index) => 32 + 5 * index)]],
      texts: ["号码", "13800138000"],
    },
    // A note's number is raised.
    {
      pages: [[[[10, 20, "电话13800138000³，见¹13900139000"]], []]],
      texts: ["电话13800138000 3,见 1 13900139000"],
    },
    {
      // A table over two pages.
      pages: [
        [[[200, 90, "92,911.00"]], []],
        [[[10, 20, "单筠乙"]], []],
      ],
      texts: ["92,911.00", "单筠乙"],
    },
    {
      // A name over two pages, and one that begins there.
      pages: [
        [
          [
            [10, 20, "Name"],
            [10, 60, "Laura\nRobins"],
          ],
          [],
        ],
        [
          [
            [10, 20, "Name"],
            [10, 60, "on"],
            [10, 100, "Peter"],
          ],
          [],
        ],
      ],
      texts: ["Name", "Laura\nRobins\non", "Name", "Peter"],
    },
    {
      // A text over two pages.
      pages: [
        [[[10, 90, "请在上班时间拨打联系电话1380013"]], []],
        [[[10, 20, "8000，双方应当另行书面确认。"]], []],
      ],
      texts: ["请在上班时间拨打联系电话13800138000,双方应当另行书面确认。"],
    },
  ];
  const pages = cases.map((each) => each.pages);
  // With "together" false and no "values", the program prints the plain texts of the joined
  // fragments, without looking for personal data.
  expect(runPython(PDF_PROGRAM, { pages, together: false })).toEqual(cases.map((each) => each.texts));
});

// Each result pairs the joined value with the slices of the lines it came from. The slices keep
// the spaces of the page, as in "6222 02", while the value has none. The program keys results by
// value and sorts them, so a value appears once and expected lists must be in string order, digits
// before letters.
test("what only several lines of a PDF's cell or column say is found, however wide they are", () => {
  // The foot belongs to the first line; each further line of the text lies 14 lower.
  type Block = readonly [left: number, foot: number, text: string];
  // Numbers that stand whole in one line, such as 13700137000 in the last case, are left out of
  // the expected lists. In the case with lines far apart, "8000" starts at 30, under the first
  // text, which covers 10 to 65, but it is 20 lower where lines of one block are 14 apart.
  const cases: readonly (readonly [pages: readonly (readonly Block[])[], found: unknown])[] = [
    [
      [
        [
          [10, 20, "1380\n0138\n000"],
          [100, 20, "li.lei@exam\nple.com.c\nn"],
          [200, 20, "6222 02\n1234 5678 90"],
          // Two numbers in one cell.
          [300, 20, "13900139\n000\n13700137\n000"],
        ],
      ],
      [
        ["13700137000", ["13700137", "000"]],
        ["13800138000", ["1380", "0138", "000"]],
        ["13900139000", ["13900139", "000"]],
        ["6222021234567890", ["6222 02", "1234 5678 90"]],
        ["li.lei@example.com.cn", ["li.lei@exam", "ple.com.c", "n"]],
      ],
    ],
    // Entries of their own, a part of a longer number, two whole phones, and two columns that were run together.
    [
      [
        [
          [10, 20, "2024\n1205\n88"],
          [300, 20, "35122\n42437\n72409\n3144\n3083"],
          [400, 20, "6955637522613 65538\n6983582044287 54472"],
          [100, 20, "7-1380013\n8000"],
          [200, 20, "13800138000\n13900139000"],
        ],
      ],
      [],
    ],
    // Lines that are far apart, the second one beside what was taken for a part of the first cell.
    [
      [
        [
          [10, 20, "abc 1380013"],
          [30, 40, "8000"],
          [10, 70, "def 1390013"],
          [30, 90, "9000"],
        ],
      ],
      [
        ["13800138000", ["1380013", "8000"]],
        ["13900139000", ["1390013", "9000"]],
      ],
    ],
    // A cell that goes on on the next page, below the heading that each page has.
    [
      [
        [
          [10, 20, "Phone"],
          [10, 50, "13700137000"],
          [10, 90, "1380013"],
        ],
        [
          [10, 15, "Phone"],
          [10, 40, "8000"],
          [10, 70, "13900139000"],
        ],
      ],
      [["13800138000", ["1380013", "8000"]]],
    ],
  ];
  // These cases need no rules, so each page gets an empty list of them.
  const pages = cases.map(([blocks]) => blocks.map((page) => [page, []]));
  expect(runPython(PDF_PROGRAM, { pages, together: true })).toEqual(cases.map(([, found]) => found));
});

// "tom@hengli-" ends the first page and its rest stands on the second, only 14 below the repeated
// heading, as close as two lines of one cell. The same "packing.com" also ends other addresses, so
// the rest must be matched by its place and not by its wording.
test("a cell goes on on the next page, below its heading, though its rest says what other cells do", () => {
  const pages = [
    [
      [
        [
          [10, 20, "E-mail"],
          [10, 50, "li@north-\npacking.com"],
          [10, 90, "tom@hengli-"],
        ],
        [],
      ],
      [
        [
          [10, 15, "E-mail"],
          [10, 29, "packing.com"],
          [10, 59, "ann@north-\npacking.com"],
        ],
        [],
      ],
    ],
  ];
  // The program sorts the values but keeps duplicates, so this list also fixes that each is found
  // once.
  const values = ["ann@north-packing.com", "li@north-packing.com", "tom@hengli-packing.com"];
  expect(runPython(PDF_PROGRAM, { pages, values: true })).toEqual([values]);
});

// "980" and "Visitor" consist of signs that an address may hold, so joining lines too eagerly
// would give "980tom@" or "comVisitor". The second block needs the opposite: its address is cut
// within the name and again within "com", and all three lines belong to it.
test("words above and below an address of mail are no part of it", () => {
  const pages = [
    [
      [
        [
          [10, 20, "Staff 980\ntom@hengli-packing.com\nVisitor"],
          [200, 20, "maria.lopez\n12@example.c\nom"],
        ],
        [],
      ],
    ],
  ];
  const values = ["maria.lopez12@example.com", "tom@hengli-packing.com"];
  expect(runPython(PDF_PROGRAM, { pages, values: true })).toEqual([values]);
});

// The first page ends with ".com" and the second begins with "zhaoyang343@q", so the end of one
// address meets the start of another across the page break. Each address is itself cut over two
// lines, and the joins must stay within its own page.
test("values that end one page and begin the next are each replaced by themselves", () => {
  const pages = [
    [
      [[[10, 80, "li.yang165@outlook\n.com"]], []],
      [[[10, 20, "zhaoyang343@q\nq.com"]], []],
    ],
  ];
  const values = ["li.yang165@outlook.com", "zhaoyang343@qq.com"];
  expect(runPython(PDF_PROGRAM, { pages, values: true })).toEqual([values]);
});

// The order of the pieces is the order in which the lines were found. In the first case the left
// column ends at 230 and the right one starts at 360, and the expected text finishes the left
// before a tab opens the right. In the second the gap is only two signs wide, 100 to 140, and the
// line stays whole. In the third "621" lacks one digit of its group of four, so a space is
// expected behind the "4" that opens the next line.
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
  const pages = cases.map(([pieces]) => pieces);
  expect(runPython(PROGRAM, pages)).toEqual(cases.map(([, text]) => text));
});

/** Gives what the cells of tables without rules hold, row by row. */
const TABLE_PROGRAM = `
import json, sys
from itertools import groupby
sys.path.insert(0, sys.argv[1])
from desensitization_engine.open_tables import Row, cells_among

SIZE, LEADING = 20, 32

def read(pieces):
    signs, rows = [], []
    for number, members in groupby(pieces, key=lambda piece: piece[1]):
        parts, top = [], round(number * LEADING)
        for column, _, text in members:
            left = end = column * SIZE
            for sign in text:
                width = SIZE if sign > "\\u2e80" else SIZE // 2
                signs.append((sign, end + width / 2, top + SIZE / 2))
                end += width
            parts.append((left, end))
        rows.append(Row(top, top + SIZE, parts, [(sign, x) for sign, x, y in signs if top <= y < top + SIZE]))
    cells = cells_among(rows, (2000, 2000), SIZE)
    texts = [(cell.place, "".join(sign for sign, x, y in signs if cell.holds(x, y))) for cell in cells]
    return [[text for _, text in row] for _, row in groupby(texts, key=lambda cell: (id(cell[0][0]), cell[0][2]))]

print(json.dumps([read(pieces) for pieces in json.load(sys.stdin)]))
`;

// A sign belongs to a cell if the middle of its box lies in it. An empty cell gives no entry, so
// the row of "毛贵" has two texts under three headings, and text outside the table appears nowhere.
test("lists in pictures have cells where only white space parts them, and texts in columns have none", () => {
  // "毛" and "贵" stand at columns 0 and 2 and so cover the same three columns as "石雯晶"; the gap
  // within the name must not make a column of its own. Pieces of one row have to be neighbours in
  // the list, because the program groups only neighbours. The last case has three even columns of
  // prose, and a phone number in one line must not turn them into a table.
  const cases: readonly (readonly [pieces: readonly Piece[], rows: readonly (readonly string[])[]])[] = [
    [
      // Names with a wide space, an empty cell, a number over two lines, and text above and below.
      [
        [4, 0, "本部门全部客户的名单"],
        [0, 2, "姓名"],
        [5, 2, "备注"],
        [9, 2, "电话"],
        [0, 4, "毛"],
        [2, 4, "贵"],
        [9, 4, "13800138"],
        [9, 5, "000"],
        [0, 7, "石雯晶"],
        [5, 7, "已付"],
        [9, 7, "13900139"],
        [9, 8, "000"],
        [0, 10, "以上名单如有错误，请在三日以内提出。"],
      ],
      [
        ["姓名", "备注", "电话"],
        ["毛贵", "13800138000"],
        ["石雯晶", "已付", "13900139000"],
      ],
    ],
    [
      // A list that began on the page before.
      [0, 1, 2, 3].flatMap((row): Piece[] => [
        ...(row < 2
          ? ([
              [0, row, "毛"],
              [2, row, "贵"],
            ] as const)
          : ([[0, row, "石雯晶"]] as const)),
        [5, row, `1380013800${row}`],
        [12, row, "已付"],
      ]),
      [0, 1, 2, 3].map((row) => [row < 2 ? "毛贵" : "石雯晶", `1380013800${row}`, "已付"]),
    ],
    [
      [0, 1, 2, 3, 4].flatMap((row): Piece[] => [
        [0, row, "甲方应当按照约定"],
        [10, row, row === 2 ? "电话13800138000" : "乙方应当书面确认"],
        [20, row, "双方应当协商解决"],
      ]),
      [],
    ],
  ];
  const pages = cases.map(([pieces]) => pieces);
  // Cells are grouped into rows by their place, so the comparison covers the division into rows as
  // well as the texts.
  expect(runPython(TABLE_PROGRAM, pages)).toEqual(cases.map(([, rows]) => rows));
});
