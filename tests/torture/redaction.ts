/**
 * `npm run node -- tests/torture/redaction.ts`: a whole release of the redaction engine, on Debian. The
 * interpreter passes the desktop's probe and the engine its own test; then files of every kind are redacted
 * in one batch, and no finding may be left in any form of them.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, ImageRun, Packer, Paragraph, TextRun } from "docx";
import { desensitizationStrategies } from "@corvane/client-sdk/desensitization/policy.ts";
import exceljs from "exceljs";
import {
  runEngine,
  runWarmEngine,
  verifyRuntimeRequirements,
} from "../../src/host/desensitization/engine/runners.ts";
import { DesensitizationWorker } from "../../src/host/desensitization/engine/worker.ts";
import { readBundledEngine } from "../../src/host/desensitization/installer/receipts.ts";
import { redactionRequest, unpackRedactionEngine } from "../support/redactionEngine.ts";

// Every input, copy and preview is written beside the unpacked resources, in `folder`. `using`
// disposes of the engine when the module's scope ends, also after a failed assertion.
using engine = unpackRedactionEngine();
const { installation } = engine;
const folder = path.dirname(installation.resources);
const inFolder = (name: string) => path.join(folder, name);
/**
 * Runs a program in the installation's own interpreter: `-I` shuts out the user's environment and
 * packages, `-B` writes no bytecode, and the arguments arrive as `sys.argv[1:]`. A non-zero exit
 * throws. The check of the copies prints whole files and streams, which can exceed Node's default
 * limit of 1 MiB, hence 2 ** 28 bytes (256 MiB).
 */
const python = (program: string, ...args: string[]) =>
  execFileSync(installation.python, ["-I", "-B", "-c", program, ...args], {
    encoding: "utf8",
    maxBuffer: 2 ** 28,
  });

// The interpreter is checked before the engine's first start, so a missing requirement shows up
// here and not as a failed redaction.
await verifyRuntimeRequirements(installation, await readBundledEngine(installation.directory));
const tested = await runEngine(installation, "selftest");
// The version must match too, so an engine that works but reports another release is refused.
assert.deepEqual([tested["verified"], tested["version"]], [true, installation.version]);

/**
 * None of these strings may occur in what is read from the copies. Several come from `SENTENCE`,
 * but `wangxm` is in the photo's EXIF data, `7654321098765432` in the invoice's form field and
 * `4020824264161333` in the boxes of `text.png`. A new finding in an input needs its entry here,
 * or its survival goes unnoticed.
 */
const SECRETS = [
  "张伟",
  "王小明",
  "13800138000",
  "4020824264161333",
  "zhangwei@example.com",
  "北京市海淀区中关村大街27号",
  "北京星河科技有限公司",
  "wangxm",
  "José García",
  "阿依古丽",
  "欧阳𬭎",
  "苟建国",
  "成都鼎盛食品有限责任公司",
  "达驰腾医疗器械有限责任公司",
  "7654321098765432",
];
/**
 * Holds two names, a company, an address, a phone number and a mail address. `plain.pdf` takes
 * just the part before the first `，`, with both names and the company.
 */
const SENTENCE = `张伟和王小明在北京星河科技有限公司工作，地址是北京市海淀区中关村大街27号，电话13800138000，邮箱zhangwei@example.com。`;

// A picture; a PDF with text, a comment, a bookmark and the picture; scans that are stored turned or lie askew;
// PDFs that hold findings where no page shows them, or whose letters have no characters; and a photo that says who took it where.
python(
  `
import io, re, sys
from PIL import Image
import fitz
folder, text, font = sys.argv[1:]
canvas = fitz.open()
drawing = canvas.new_page(width=330, height=40)
drawing.insert_text((10, 25), "13800138000   zhangwei@example.com", fontname="helv", fontsize=14)
pixels = drawing.get_pixmap(dpi=220)
picture = Image.frombytes("RGB", (pixels.width, pixels.height), pixels.samples)
for name in ("a.png", "a.jpg", "a.bmp", "a.tiff", "a.webp"):
    picture.save(f"{folder}/{name}")
file = fitz.open()
page = file.new_page()
page.insert_font(fontname="wide", fontfile=font)
page.insert_textbox((50, 50, 550, 200), text, fontname="wide")
page.insert_image((50, 300, 500, 360), filename=f"{folder}/a.png")
page.add_text_annot((300, 400), "13800138000")
file.set_toc([[1, "zhangwei@example.com", 1]])
file.set_metadata({"author": "zhangwei@example.com"})
file.save(f"{folder}/a.pdf")
for turn in (0, 90, 180, 270):
    turned = io.BytesIO()
    picture.rotate(turn, expand=True).save(turned, "PNG")
    scan = fitz.open()
    page = scan.new_page(width=450, height=60) if turn % 180 == 0 else scan.new_page(width=60, height=450)
    page.insert_image(page.rect, stream=turned.getvalue())
    page.set_rotation(turn)
    scan.save(f"{folder}/scan{turn}.pdf")
picture.rotate(7, expand=True, fillcolor="white").save(f"{folder}/askew.png")
picture.save(f"{folder}/a.gif")
# A list whose columns are too narrow for their numbers, with a name that can't be read.
listed = fitz.open()
page = listed.new_page(width=200, height=420)
names = "张伟 王小明 李　娜 陈　静 刘　洋 赵　燕 黄　杰 薛　月".split(" ")
for row, cells in enumerate((("姓名", "电话", "金额"), *((name, "1380013800\\n0", "¥1,234.00") for name in (*names, "")))):
    for column, cell in enumerate(cells):
        left, top = 10 + 60 * column, 10 + 40 * row
        page.draw_rect((left, top, left + 60, top + 40), width=0.5)
        if not cell:
            page.draw_bezier((left + 5, top + 25), (left + 15, top + 2), (left + 18, top + 40), (left + 30, top + 15))
            page.draw_bezier((left + 12, top + 12), (left + 22, top + 30), (left + 30, top + 5), (left + 42, top + 28))
        for line, text_of_line in enumerate(cell.split("\\n")):
            page.insert_text((left + 3, top + 14 + 14 * line), text_of_line, fontname="helv" if column and row else "china-s", fontsize=9)
page.get_pixmap(dpi=200).save(f"{folder}/list.png")
# Its end on the next page, without a rule at either side.
for left in (10, 190):
    page.draw_line((left, 0), (left, 420), width=3, color=(1, 1, 1))
page.get_pixmap(dpi=200, clip=(0, 48, 200, 420)).save(f"{folder}/open.png")
# Text that goes on in the next line, and a form with a box for each digit, also of a card with its security code.
written = fitz.open()
page = written.new_page(width=330, height=160)
for place, text_of_part in (
    ((15, 30), "甲方张伟与乙方签订合同，联系电话"), ((191, 30), "1380013"),
    ((15, 50), "8000"), ((41, 50), "，双方应当另行书面确认付款的日期。"),
):
    page.insert_text(place, text_of_part, fontname="helv" if text_of_part.isdigit() else "china-s", fontsize=11)
for top, number in ((90, "13800138000"), (125, "4020824264161333123")):
    for index, digit in enumerate(number):
        left = 15 + 14 * index
        page.draw_rect((left, top, left + 14, top + 18), width=0.5)
        page.insert_text((left + 4, top + 13), digit, fontname="helv", fontsize=10)
page.get_pixmap(dpi=200).save(f"{folder}/text.png")
# A text whose lines are far apart, with a number over two of them and one over two pages.
pages = fitz.open()
for number, lines in enumerate((("联系甲方请在上班时间拨打电话1380013", "8000，联系乙方请拨打电话号码1390013"), ("9000，双方应当另行书面确认付款日期。",)), 1):
    page = pages.new_page(width=330, height=160)
    for index, line in enumerate((*lines, f"- {number} -")):
        left = 15
        for run in re.findall("[ -~]+|[^ -~]+", line):
            letters = "helv" if run.isascii() else "china-s"
            page.insert_text((left, 140 if run[0] == "-" else 30 + 20 * index), run, fontname=letters, fontsize=11)
            left += fitz.get_text_length(run, fontname=letters, fontsize=11)
pages.save(f"{folder}/pages.pdf")
scanned = fitz.open()
for page in pages:
    pixels = page.get_pixmap(dpi=200)
    scanned.new_page(width=330, height=160).insert_image(page.rect, pixmap=pixels)
scanned.save(f"{folder}/scanned.pdf")
hidden = fitz.open()
page = hidden.new_page()
page.insert_text((50, 50), "Everybody may read this.")
page.insert_text((50, 700), "13800138000")
page.insert_image((50, 500, 500, 560), filename=f"{folder}/a.png")
# As some programs write it: for all pages at once.
all_pages = int(hidden.xref_get_key(page.xref, "Parent")[1].split()[0])
hidden.xref_set_key(all_pages, "CropBox", "[0 442 595 842]")
hidden.set_xml_metadata("<x:xmpmeta xmlns:x='adobe:ns:meta/'><a>zhangwei@example.com</a></x:xmpmeta>")
root = hidden.pdf_catalog()
field = fitz.Widget()
field.field_type, field.field_name, field.rect = fitz.PDF_WIDGET_TYPE_TEXT, "a", fitz.Rect(50, 100, 300, 120)
page.add_widget(field)
parent = hidden.get_new_xref()
hidden.update_object(parent, f"<</FT/Tx/T(b)/V(13800138000)/Kids[{page.first_widget.xref} 0 R]>>")
hidden.xref_set_key(page.first_widget.xref, "Parent", f"{parent} 0 R")
hidden.xref_set_key(root, "StructTreeRoot", "<</Type/StructTreeRoot/K<</S/Figure/Alt(zhangwei@example.com)>>>>")
hidden.save(f"{folder}/hidden.pdf")
amounts = fitz.open()
page = amounts.new_page()
for row, amount in enumerate(("¥52,300.00", "RMB 800", "$1,250.50")):
    page.insert_text((50, 100 + 40 * row), amount, fontname="helv")
amounts.save(f"{folder}/amounts.pdf")
plain = fitz.open()
page = plain.new_page()
page.insert_font(fontname="wide", fontfile=font)
page.insert_text((50, 100), text.split("，")[0], fontname="wide")
for number in range(1, plain.xref_length()):
    if plain.xref_get_key(number, "ToUnicode")[0] != "null":
        plain.xref_set_key(number, "ToUnicode", "null")
plain.save(f"{folder}/plain.pdf")
# An electronic invoice, with a field whose label is printed on the page.
invoice = fitz.open()
page = invoice.new_page()
page.insert_text((50, 100), "Account No.:")
field = fitz.Widget()
field.field_type, field.field_name, field.rect = fitz.PDF_WIDGET_TYPE_TEXT, "a", fitz.Rect(130, 88, 300, 104)
field.field_value = "7654321098765432"
page.add_widget(field)
data = '<?xml version="1.0"?><a><b>13800138000</b><c>zhangwei@example.com</c><d>Everything else</d></a>'
invoice.embfile_add("data.xml", data.encode(), filename="data.xml")
page.add_file_annot((300, 300), b"13800138000", "note.txt")
invoice.save(f"{folder}/invoice.pdf")
notes = Image.Exif()
notes[0x013B], notes[0x0112] = "wangxm", 6
notes[0x8825] = {1: "N", 2: (31.0, 13.0, 49.0), 3: "E", 4: (121.0, 28.0, 25.0)}
Image.new("RGB", (60, 40), "white").save(f"{folder}/photo.jpg", exif=notes)
versions = fitz.open()
versions.new_page().insert_text((50, 50), "13800138000")
versions.save(f"{folder}/versions.pdf")
versions = fitz.open(f"{folder}/versions.pdf")
versions.update_stream(versions[0].get_contents()[0], b" ")
versions.saveIncr()
`,
  folder,
  SENTENCE,
  inFolder("fonts/DroidSansFallback.ttf"),
);

/**
 * Cuts the sentence into runs of at most three characters, so that findings lie across run
 * borders: `13800138000` ends up in `话13`, `800`, `138` and `000`. A search in single runs would
 * miss it.
 */
const runs = SENTENCE.match(/.{1,3}/gsu)?.map((text) => new TextRun({ text, bold: text.length % 2 === 0 }));
const picture = new ImageRun({
  type: "png",
  data: readFileSync(inFolder("a.png")),
  transformation: { width: 440, height: 53 },
});
/**
 * The GIF is tested just through this document; `names` has no entry for `a.gif` itself.
 */
const moving = new ImageRun({
  type: "gif",
  data: readFileSync(inFolder("a.gif")),
  transformation: { width: 440, height: 53 },
});
/**
 * `creator` and `title` are stored in the package's properties, apart from the body, so redacting
 * the paragraphs alone would leave them.
 */
const document = new Document({
  creator: "张伟",
  title: SENTENCE,
  sections: [
    { children: [new Paragraph({ children: runs ?? [] }), new Paragraph({ children: [picture, moving] })] },
  ],
});
writeFileSync(inFolder("a.docx"), await Packer.toBuffer(document));

const workbook = new exceljs.Workbook();
workbook.creator = "张伟";
/**
 * Even the sheet's name is a finding, and it isn't stored in a cell.
 */
const sheet = workbook.addWorksheet("张伟");
// The phone number appears once as a number and once inside a formula's cached result. That result
// is stored beside the formula, so redacting text cells alone would leave both.
sheet.addRow([SENTENCE, 13_800_138_000, { formula: "B1&A1", result: `13800138000${SENTENCE}` }, 42]);
sheet.getCell("A1").note = SENTENCE;
// The name stands alone in its cell; the header `联系人` (contact) is the context it has.
workbook.addWorksheet("名单").addRows([
  ["部门", "联系人"],
  ["销售", "阿依古丽"],
]);
// Excel doesn't offer a `veryHidden` sheet in its Unhide dialog, yet the text is in the package.
workbook.addWorksheet("x", { state: "veryHidden" }).addRow([SENTENCE]);
await workbook.xlsx.writeFile(inFolder("a.xlsx"));

writeFileSync(inFolder("a.txt"), SENTENCE);
writeFileSync(
  inFolder("japanese.txt"),
  "ご連絡いただいた株式会社山田商事の件、東京電機株式会社と高橋様の都合を確認しました。",
);
// Mixes findings with text that must stay: `組織の承認を計画する` and `公共汽车与商业信息` are looked for later. The
// last character of `欧阳𬭎` takes two UTF-16 units but is one character in Python, so offsets of the
// two languages differ after it.
writeFileSync(
  inFolder("a.csv"),
  `姓名,电话\n张伟,13800138000\n欧阳𬭎,13800138000\n阿依古丽,发给José García。\n甲,请苟建国明天签字。\n乙,成都鼎盛食品有限责任公司\n丁,达驰腾医疗器械有限责任公司\n丙,組織の承認を計画する\n丁,公共汽车与商业信息\n`,
);
const embedded = `data:image/png;base64,${readFileSync(inFolder("a.png"), "base64")}`;
// A break tag between all characters separates the two of `张伟`, so a search in the raw source
// finds nothing while a reader sees the name. That is why the check below also searches the text
// with its tags removed.
writeFileSync(inFolder("a.html"), `<p>${SENTENCE.split("").join("<wbr>")}</p><img src="${embedded}">`);

/**
 * The order matters, since receipts are matched to these names by index. `amounts.pdf` is left out
 * because it has a run of its own for each strategy.
 */
const names = [
  ..."a.txt japanese.txt a.csv a.html a.docx a.xlsx a.pdf plain.pdf hidden.pdf invoice.pdf pages.pdf scanned.pdf versions.pdf photo.jpg a.png a.jpg a.bmp a.tiff a.webp askew.png list.png open.png text.png".split(
    " ",
  ),
  ...[0, 90, 180, 270].map((turn) => `scan${turn}.pdf`),
];
const files = names.map((name) => ({ input: inFolder(name), output: inFolder(`copy-${name}`) }));
const worker = new DesensitizationWorker();
try {
  const result = await runWarmEngine(worker, installation, redactionRequest(files), { scope: "test" });
  const receipts = result["files"] as {
    ok: boolean;
    matchedCount: number;
    warnings: string[];
    code?: string;
  }[];
  for (const [index, receipt] of receipts.entries()) {
    // Printed before the assertion, which has no message of its own, so the last line names the
    // file that failed.
    console.log(
      `${names[index]}: ${receipt.code ?? `${receipt.matchedCount} findings`} ${receipt.warnings?.join(" ") ?? ""}`,
    );
    // Nine names, numbers and amounts, of which one can't be read; a name and the number in a text, and that and a card in a form.
    const least =
      { "list.png": 27, "open.png": 26, "text.png": 4, "pages.pdf": 2, "scanned.pdf": 2 }[
        names[index] ?? ""
      ] ?? 1;
    // A file without a number above needs at least one finding, since each input holds something
    // to redact; a receipt that is ok with none would mean it was overlooked. The counts are lower
    // bounds, so extra findings pass.
    assert(receipt.ok && receipt.matchedCount >= least);
  }
  // Seen by other programs: every text of the packages, every object of the PDFs, and what all pictures show.
  const copies = files.map(({ output }) => output);
  // Collects everything in one string: package parts with and without their tags, PDF objects with
  // their streams, page text, metadata, and Tesseract's reading of pages and embedded pictures.
  // Line breaks are taken out of page text, so a finding that wraps is still seen whole. Tesseract
  // uses its English model, so in pictures it can reveal digits and mail addresses, not Chinese
  // names. The WebP copy isn't read here; its receipt is its check.
  const seen = python(
    `
import base64, re, subprocess, sys, zipfile
import fitz
ocr, files = sys.argv[1], sys.argv[2:]
def show(name, content):
    with open(name + ".seen.png", "wb") as file:
        file.write(content)
    read = [ocr + "/bin/tesseract", name + ".seen.png", "-", "-l", "eng", "--psm", "12", "--tessdata-dir", ocr + "/tessdata"]
    print(name, subprocess.run(read, capture_output=True, text=True, env={"OMP_THREAD_LIMIT": "1"}).stdout)
for name in files:
    if name.endswith(("x", "html")):
        if name.endswith("html"):
            parts = [open(name, encoding="utf-8").read()]
            for picture in re.findall("base64,([A-Za-z0-9+/=]+)", parts[0]):
                show(name, base64.b64decode(picture))
        else:
            package = zipfile.ZipFile(name)
            parts = [package.read(part).decode("utf-8", "replace") for part in package.namelist()]
            for part in package.namelist():
                if "/media/" in part:
                    show(name, package.read(part))
        for part in parts:
            print(name, part, re.sub("<[^>]*>", "", part))
    elif name.endswith((".txt", ".csv")):
        print(name, open(name, encoding="utf-8").read())
    else:
        file = fitz.open(name)
        for number in range(1, file.xref_length() if file.is_pdf else 0):
            print(name, file.xref_object(number), (file.xref_stream(number) or b"").decode("latin-1"))
        for page in file:
            print(name, page.get_text().replace("\\n", ""), file.metadata, file.get_toc(), open(name, "rb").read())
            show(name, page.get_pixmap(dpi=200).tobytes())
            for picture in page.get_images():
                show(name, file.extract_image(picture[0])["image"])
`,
    inFolder("ocr"),
    ...copies.filter((file) => !file.endsWith(".webp")),
  );
  // What isn't a finding must survive. This also proves that the copies were really read: with an
  // empty `seen`, the search for secrets below would pass.
  assert(seen.includes("Everybody may read this.") && seen.includes("組織の承認を計画する"));
  assert(seen.includes("公共汽车与商业信息") && seen.includes("<d>Everything else</d>"));
  const japanese = readFileSync(inFolder("copy-japanese.txt"), "utf8");
  // Anchored at both ends, so the text around the three placeholders must be unchanged. Their
  // numbers are left open, and `様` may go with the name or stay.
  assert.match(
    japanese,
    /^ご連絡いただいた\[organization\d+\]の件、\[organization\d+\]と\[person\d+\]様?の都合を確認しました。$/,
  );
  for (const secret of SECRETS) {
    const at = seen.indexOf(secret);
    // The excerpt starts up to 300 characters before the secret. `Math.max` matters near the
    // beginning: for `at` 120, a start of -180 would count from the end of the string.
    assert(at < 0, `${secret} is still there: ${seen.slice(Math.max(0, at - 300), at + 50)}`);
  }
  // Every strategy must find all three amounts, whatever it puts in their place. The copy is
  // overwritten each time, and `strategy` serves as the message, so a failure names it.
  for (const strategy of desensitizationStrategies) {
    const policy = { enabled: true, strategy, types: { amount: strategy }, version: 1 };
    const request = redactionRequest(
      [{ input: inFolder("amounts.pdf"), output: inFolder("copy-amounts.pdf") }],
      { policy },
    );
    const { files: answers } = await runWarmEngine(worker, installation, request, { scope: "test" });
    assert.partialDeepStrictEqual(answers, [{ ok: true, matchedCount: 3 }], strategy);
  }
  const preview = inFolder("preview.pdf");
  // The preview is made from the redacted copy, so this also shows that the written package can
  // still be opened.
  await runEngine(installation, "preview", { input: inFolder("copy-a.docx"), output: preview });
  assert.equal(readFileSync(preview).subarray(0, 5).toString(), "%PDF-");
  console.log("No finding is left.");
} finally {
  // Runs also when an assertion throws, and before `engine` is disposed of.
  await worker.close();
}
