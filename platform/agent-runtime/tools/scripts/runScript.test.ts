/*
 * Tests the `run_script` tool from outside, through whole conversations. Each test hands
 * `startConversation` the tool calls that are to be made, lays files into the folder `cwd`, and
 * only then prompts, since the scripts find just what is there by that time. It compares the tool
 * results and opens the written files with ExcelJS, pdf-lib or fflate, so that the bytes count and
 * not only the messages. The scripts are template strings: what stands in ${} is filled in here,
 * and a doubled backslash reaches the script as a single one.
 */
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import {
  decodePDFRawStream,
  drawObject,
  PDFDocument,
  PDFName,
  PDFRawStream,
  PDFString,
} from "@cantoo/pdf-lib";
import { patchLastEntry, sampleDocument, samplePdf } from "@corvane/client-sdk/documents/testing/samples.ts";
import { readImageSize } from "@corvane/client-sdk/files/imageSize.ts";
import { writeZip } from "@corvane/client-sdk/zip/writer.ts";
import { encodeStored } from "@corvane/node/storedText.ts";
import { runOfficeJob } from "@corvane/office/officeJobs.ts";
import { createCanvas } from "@napi-rs/canvas";
import { Document, ImageRun, Packer, Paragraph, TextRun } from "docx";
import ExcelJS from "exceljs";
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { expect, test } from "vitest";
import { askedText, startConversation } from "../../testing/conversation.ts";

/**
 * The names behind the code are the files that the script gets. One that lies in the folder but
 * isn't named here can't be read by it, as the test with notes.txt expects.
 */
const run = (code: string, ...files: string[]) => ({ tool: "run_script", input: { code, files } });

/**
 * Follows "is written." where a workbook was made anew instead of as a changed copy of the one
 * that was read. It begins with a space because the tests append it to that line. Where a test
 * expects the bare line, it also expects that looks, charts and tables were kept.
 */
const AS_NEW =
  " It has no looks, charts and tables of the workbook that was read. Those of an .xlsx file stay if you change only cells, columns and sheets of what xlsx.readFile gave, and write that.";

/** Each day's balance counts on from the one before. */
function cashBook(): ExcelJS.Workbook {
  // Made anew for each caller, as some add rows and sheets to it. The balances are 10, then 10 - 3
  // = 7, then 7 + 5 = 12.
  const cash = new ExcelJS.Workbook();
  cash.addWorksheet("Cash").addRows([
    ["Day", "Amount", "Balance"],
    ["Mon", 10, { formula: "B2", result: 10 }],
    ["Tue", -3, { formula: "C2+B3", result: 7 }],
    ["Wed", 5, { formula: "C3+B4", result: 12 }],
  ]);
  return cash;
}

// The prices are 0.10, 1.10 and so on up to 2,999.10. The whole numbers add up to 2,999 * 3,000 /
// 2 = 4,498,500 and the 3,000 ten-cent pieces to 300, which makes 4,498,800. `toLocaleString`
// rounds to three decimals at most, so the tiny errors of adding binary fractions don't show in
// the text.
test("an automation adds up a long list to the cent, joins PDFs, and makes slides and a workbook, unasked", async () => {
  const { cwd, runtime, prompt, toolResults } = await startConversation([
    [
      run(
        `const [, ...rows] = text("orders.csv").trim().split("\\n").map((line) => line.split(";"));
         const total = rows.reduce((sum, [, price]) => sum + Number(price.replace(",", ".")), 0);
         console.log(rows[0][0], total.toLocaleString("de-DE", { minimumFractionDigits: 2 }));
         const book = xlsx.utils.book_new(xlsx.utils.aoa_to_sheet([["Total"], [total]]), "Sums");
         out["sums.xlsx"] = xlsx.write(book, { type: "array" });`,
        "orders.csv",
      ),
      run(
        `const all = await pdf.PDFDocument.create();
         for (const name of ["a.pdf", "b.pdf"]) {
           const one = await pdf.PDFDocument.load(files[name]);
           for (const page of await all.copyPages(one, one.getPageIndices())) all.addPage(page);
         }
         out["all.pdf"] = await all.save();
         out["all.zip"] = zip.zipSync({ "a.pdf": files["a.pdf"] });`,
        "a.pdf",
        "b.pdf",
      ),
      run(
        `const slides = new Slides();
         slides.addSlide().addText("Our year", { x: 1, y: 1 });
         out["year.pptx"] = await slides.write();`,
      ),
    ],
    "Done.",
  ]);
  const rows = Array.from({ length: 3_000 }, (_, index) => `Müller ${index};${index},10`);
  // The list is stored in windows-1252, where "ü" is a single byte. The expected "Müller" shows
  // that `text` has found out the encoding.
  await writeFile(
    path.join(cwd, "orders.csv"),
    await encodeStored(["Kunde;Preis", ...rows].join("\n"), "windows-1252"),
  );
  await writeFile(path.join(cwd, "a.pdf"), samplePdf("First"));
  await writeFile(path.join(cwd, "b.pdf"), samplePdf("Second", 2));
  await prompt("Add up the orders", { approval: "never" });
  // There is one result for each script: first what it printed, then a line for each file in the
  // order in which it was put into `out`.
  expect(toolResults()).toEqual([
    "Müller 0 4.498.800,00\nsums.xlsx is written.",
    "all.pdf is written.\nall.zip is written.",
    "year.pptx is written.",
  ]);
  // With the approval "never", the client must not have been asked anything.
  expect(runtime.requests).toEqual([]);
  const textOf = async (name: string) =>
    runOfficeJob("text", [await readFile(path.join(cwd, name)), path.extname(name)]);
  expect(await textOf("sums.xlsx")).toContain("A2: 4498800");
  // b.pdf has two pages, so its word has to come twice, and after that of a.pdf.
  expect(await textOf("all.pdf")).toMatch(/First[^]*Second[^]*Second/);
  expect(await textOf("year.pptx")).toContain("Our year");
});

// In Shanghai, eight hours ahead of UTC, a day that began at local midnight would be printed by
// `toISOString` as the day before. The script reads the same day both ways, in UTC and with
// `getDate`, and has to find the first of March each time. It also compares the day with one that
// was made from an ISO text, which begins at midnight UTC.
test("a script reads a list's amounts, codes and days as people do, and finds no PDF with question marks for Chinese", async () => {
  const { cwd, prompt, toolResults } = await startConversation(
    [
      [
        run(
          `const book = xlsx.readFile("orders.csv");
           const [first, second] = xlsx.utils.sheet_to_json(book.Sheets.Sheet1);
           console.log(first.Kunde, first.Preis + second.Preis, first.PLZ, first.Datum.toISOString().slice(0, 10));
           console.log(first.Datum >= new Date("2026-03-01"), new Date(first.Datum).getDate());
           xlsx.writeFile(book, "orders.xlsx");`,
          "orders.csv",
        ),
        run(`const all = await pdf.PDFDocument.create(); all.addPage().drawText("第 1 页");`),
        run(
          `const all = await pdf.PDFDocument.create(), form = all.getForm(), name = form.createTextField("name");
           name.addToPage(all.addPage());
           name.setText("李雷");
           out["form.pdf"] = await all.save();
           form.flatten();`,
        ),
      ],
      "Done.",
    ],
    { environment: { TZ: "Asia/Shanghai" } },
  );
  // The list is written as in Germany: 1,10 and 1.234,50 are amounts that add up to 1235.6, and
  // 01.03.2026 is the first of March, not the third of January. The codes 01234 and 00001 must
  // keep their zeros, so they have to stay texts.
  const list = "Kunde;Preis;PLZ;Datum\nMüller;1,10;01234;01.03.2026\nÖz;1.234,50;00001;02.03.2026\n";
  await writeFile(path.join(cwd, "orders.csv"), list);
  await prompt("Go", { approval: "never" });
  // The two PDF scripts are to fail with a message that names the first character which the font
  // lacks. The form has already been put into `out` when it is flattened, and must still not end
  // as a file full of question marks.
  expect(toolResults()).toEqual([
    "Müller 1235.6 01234 2026-03-01\ntrue 1\norders.xlsx is written.",
    expect.stringContaining("PDFs have no font of their own for “第”: print an HTML file"),
    expect.stringContaining("PDFs have no font of their own for “李”"),
  ]);
  const workbook = await runOfficeJob("text", [await readFile(path.join(cwd, "orders.xlsx")), ".xlsx"]);
  // In the workbook the amount is a number with a format, and the code still has its zeros.
  expect(workbook).toContain("A3: Öz | B3: 1,234.50 | C3: 00001 | D3: ");
});

// New York is behind UTC, the other way round from Shanghai: midnight UTC on the fifth of January
// is still the evening of the fourth there. A day that was read as UTC and written as local time,
// or the reverse, would therefore move by one.
test("what a script makes of a workbook keeps its days, has the colours that it gives, and a ZIP its names", async () => {
  const { cwd, prompt, toolResults } = await startConversation(
    [
      run(
        `const { Sheets } = xlsx.read(files["due.xlsx"]), rows = xlsx.utils.sheet_to_json(Sheets.Due);
         const sheet = xlsx.utils.json_to_sheet(rows), book = xlsx.utils.book_new(sheet, "Late");
         sheet.B2.s = { font: { bold: true }, fill: { fgColor: { rgb: "FFFF00" } } };
         xlsx.writeFile(book, "late.xlsx");
         console.log(Object.keys(zip.unzipSync(files["old.zip"])));`,
        "due.xlsx",
        "old.zip",
      ),
      "Done.",
    ],
    { environment: { TZ: "America/New_York" } },
  );
  const due = new ExcelJS.Workbook();
  due.addWorksheet("Due").addRows([
    ["Customer", "Due"],
    ["Müller", new Date("2026-01-05")],
  ]);
  await due.xlsx.writeFile(path.join(cwd, "due.xlsx"));
  // An old ZIP with a Chinese name is made by overwriting another name in its bytes. The name has
  // eight characters because the new one takes eight bytes in gb18030, two for each Chinese
  // character and four for ".txt". With the same length, the offsets and lengths within the
  // archive still hold. `replaceAll` is needed because a ZIP has each name twice, at the entry and
  // in the directory at its end. Latin-1 maps bytes to characters one to one.
  const archive = Buffer.from(await writeZip([{ name: "xxxx.txt", content: "" }]));
  const name = await encodeStored("合同.txt", "gb18030");
  await writeFile(
    path.join(cwd, "old.zip"),
    Buffer.from(archive.toString("latin1").replaceAll("xxxx.txt", name.toString("latin1")), "latin1"),
  );
  await prompt("Go", { approval: "never" });
  expect(toolResults()).toEqual(['["合同.txt"]\nlate.xlsx is written.']);
  const late = new ExcelJS.Workbook();
  await late.xlsx.readFile(path.join(cwd, "late.xlsx"));
  // The script set the look on the cell of a new sheet, which had a date format already. Value and
  // look are both checked, since an entry for the look without that format would turn the day into
  // a number.
  const { value, font, fill } = late.worksheets[0]!.getCell("B2");
  expect(value).toEqual(new Date("2026-01-05"));
  expect(font.bold).toBe(true);
  // The six digits "FFFF00" get an opaque "FF" in front.
  expect(fill).toMatchObject({ fgColor: { argb: "FFFFFF00" } });
});

// The script copies what it finds in the archive into `out`, folders included. These have names
// that end in a slash and are dropped before anything is written, as their files bring them along.
// So just one file is reported.
test("a script unpacks an archive with its folders, and makes no noise of one with a password", async () => {
  const unpack = (name: string) =>
    run(
      `for (const [name, bytes] of Object.entries(zip.unzipSync(files["${name}"]))) out[name] = bytes;`,
      name,
    );
  const { cwd, prompt, toolResults } = await startConversation([[unpack("a.zip"), unpack("b.zip")], "Done."]);
  // Both archives come from these bytes. The second differs in its flags only: their lowest bit
  // marks an entry as encrypted in the ZIP format. That is enough for the script to be told about
  // the password, though the content itself is plain.
  const archive = await writeZip([
    { name: "Photos/", content: "" },
    { name: "Photos/May/", content: "" },
    { name: "Photos/May/1.txt", content: "One" },
  ]);
  await writeFile(path.join(cwd, "a.zip"), archive);
  // The flags of the last entry.
  await writeFile(path.join(cwd, "b.zip"), patchLastEntry(archive, 8, 1));
  await prompt("Unpack them", { approval: "never" });
  expect(toolResults()).toEqual([
    "Photos/May/1.txt is written.",
    expect.stringContaining("opens only with its password"),
  ]);
  expect(await readFile(path.join(cwd, "Photos/May/1.txt"), "utf8")).toBe("One");
});

// Times are fractions of a day in a workbook. The first row gives (16.5 - 8) / 24 * 24 = 8.5 hours
// and the second, from noon to noon, adds none. The script subtracts them like numbers, yet prints
// 8:00 where it asks for text, so a time has to serve as both. The workbook is read twice, with
// and without `cellDates`, and has to give the same CSV each time.
test("a timesheet's hours add up and stay hours, and a workbook's days are the same ones in a CSV file", async () => {
  const { cwd, prompt, toolResults } = await startConversation(
    [
      run(
        `const { Sheets } = xlsx.readFile("hours.xlsx"), rows = xlsx.utils.sheet_to_json(Sheets.May);
         console.log(rows.reduce((sum, row) => sum + (row.End - row.Start) * 24, 0), String(rows[0].Start), rows[0].Pay);
         const sheet = xlsx.utils.json_to_sheet(rows);
         xlsx.writeFile(xlsx.utils.book_new(sheet, "May"), "copy.xlsx");
         for (const { Sheets } of [{}, { cellDates: true }].map((settings) => xlsx.readFile("hours.xlsx", settings)))
           console.log(xlsx.utils.sheet_to_csv(Sheets.May));
         console.log(xlsx.utils.sheet_to_csv(sheet));
         Sheets.May.A2 = { t: "d", v: new Date(2026, 4, 5) };
         console.log(xlsx.utils.sheet_to_json(Sheets.May, { raw: false })[0].Day);`,
        "hours.xlsx",
      ),
      { tool: "read_file", input: { path: "copy.xlsx" } },
      "Done.",
    ],
    { environment: { TZ: "Asia/Shanghai" } },
  );
  const hours = new ExcelJS.Workbook();
  // Such a workbook counts its days from 1904 instead of 1900, so the same number means a day
  // about four years later. Excel shows times below zero, like the balance of -01:30, only in this
  // system.
  hours.properties.date1904 = true;
  const sheet = hours.addWorksheet("May");
  sheet.addRows([
    ["Day", "Start", "End", "Balance", "Pay"],
    [new Date("2026-05-04"), 8 / 24, 16.5 / 24, -1.5 / 24, 1234.5],
    ["open", 0.5, 0.5, "born", new Date("1955-05-03")],
  ]);
  sheet.getColumn(1).numFmt = "dd.mm.yyyy";
  sheet.getColumn(2).numFmt = sheet.getColumn(3).numFmt = sheet.getColumn(4).numFmt = "hh:mm";
  // As Excel formats amounts in much of Europe.
  sheet.getColumn(5).numFmt = "_-* #,##0.00\\ _€_-;-* #,##0.00\\ _€_-;_-* -??\\ _€_-;_-@_-";
  sheet.getCell("E3").numFmt = "yyyy-mm-dd";
  await hours.xlsx.writeFile(path.join(cwd, "hours.xlsx"));
  await prompt("Go", { approval: "never" });
  // The heading and the last row are the same in what was read and in the copy, as 12:00 and an
  // ISO day look alike in both formats.
  const [head, open] = ["Day,Start,End,Balance,Pay", "open,12:00,12:00,born,1955-05-03"];
  // The amount stands in quotes because of its comma, and its blanks come from the padding in the
  // number format. The zero of 08:00 comes from the format, too.
  const read = [head, '04.05.2026,08:00,16:30,-01:30," 1,234.50   "', open];
  // `json_to_sheet` knows nothing of the columns' formats, so the copy shows 8:00 without a zero,
  // the day in ISO form and the bare amount. They must still be a time and a day.
  const copied = [head, "2026-05-04,8:00,16:30,-1:30,1234.5", open];
  // The last line of the print comes from a cell that the script has set to local midnight in
  // Shanghai, which is still the fourth of May in UTC. The copy is a new workbook, so the notice
  // follows its name.
  expect(toolResults()).toEqual([
    ["8.5 8:00 1234.5", ...read, ...read, ...copied, "2026-05-05", `copy.xlsx is written.${AS_NEW}`].join(
      "\n",
    ),
    expect.stringMatching(/A2: 2026-05-04 \| B2: 8:00 \| C2: 16:30 .*\n4\tA3: open \| /),
  ]);
});

// One script edits a workbook that it has read, takes a sheet of it into a second one and makes a
// third from nothing. The print happens before anything is written, so the sum has to be right
// within the script already. The second script reads the third workbook back, to see that a
// formula which was given without a result has one by then: 20 + 22 = 42.
test("who has prices raised by a script gets the new sums, also in a CSV file, and their workbook as it looked", async () => {
  const { cwd, prompt, toolResults } = await startConversation([
    run(
      `const book = xlsx.readFile("prices.xlsx"), { Prices } = book.Sheets;
       Prices.B2.v *= 1.1;
       Prices.A2.v = "Green tea";
       xlsx.utils.sheet_add_aoa(book.Sheets.Stock, [[4]], { origin: "A3" });
       xlsx.utils.sheet_add_aoa(Prices, [[new Date(2026, 4, 1)]], { origin: "A4" });
       Prices["!cols"] = [{ wch: 30 }];
       console.log(xlsx.utils.sheet_to_csv(Prices));
       xlsx.writeFile(book, "prices.xlsx");
       xlsx.writeFile(xlsx.utils.book_new(book.Sheets.Stock, "Stock"), "stock.xlsx");
       const sums = xlsx.utils.aoa_to_sheet([[20, 22, { t: "n", f: "A1+B1" }, { f: "IFS(A1>0,7)" }]]);
       xlsx.writeFile(xlsx.utils.book_new(sums, "Sums"), "sums.xlsx");`,
      "prices.xlsx",
    ),
    run(`console.log(xlsx.readFile("sums.xlsx").Sheets.Sums.C1.v);`, "sums.xlsx"),
    "Done.",
  ]);
  const prices = new ExcelJS.Workbook();
  const list = prices.addWorksheet("Prices", { views: [{ state: "frozen", ySplit: 1 }] });
  // The price goes from 10 to 11, so the total has to follow. FACT(3) stands for a function that
  // isn't calculated here: its result 6 must stay as it was found, while the script puts a day
  // into the cell beside it.
  list.addRows([
    ["Item", "Price"],
    ["Tea", 10],
    ["Total", { formula: "SUM(B2:B2)", result: 10 }],
    ["Unknown here", { formula: "FACT(3)", result: 6 }],
  ]);
  // The table's formula multiplies the count of its own row by a price on the other sheet: 3 * 10
  // = 30 before the script, 3 * 11 = 33 after it.
  prices.addWorksheet("Stock").addTable({
    name: "Stock",
    ref: "A1",
    columns: [{ name: "Count" }, { name: "Worth" }],
    rows: [[3, { formula: "Stock[[#This Row],[Count]]*Prices!B2", result: 30 }]],
  });
  list.getCell("B2").fill = { type: "pattern", pattern: "solid", fgColor: { argb: "FFFFFF00" } };
  await prices.xlsx.writeFile(path.join(cwd, "prices.xlsx"));
  await prompt("Go", { approval: "never" });
  // The first file existed and was replaced, so its line goes on with what was in it before. None
  // of the three lines has the notice of a new workbook.
  expect(toolResults()).toEqual([
    expect.stringMatching(
      /^Item,Price\nGreen tea,11\nTotal,11\n2026-05-01,6\nprices.xlsx is written. What was in it before .*\nstock.xlsx is written.\nsums.xlsx is written.$/,
    ),
    "42",
  ]);
  // ExcelJS reads all three again, so that what is checked comes from the files and not from the
  // script's own objects.
  const [changed, alone, made] = [new ExcelJS.Workbook(), new ExcelJS.Workbook(), new ExcelJS.Workbook()];
  await changed.xlsx.readFile(path.join(cwd, "prices.xlsx"));
  await alone.xlsx.readFile(path.join(cwd, "stock.xlsx"));
  await made.xlsx.readFile(path.join(cwd, "sums.xlsx"));
  // Excel has this name for it.
  expect(made.getWorksheet("Sums")?.getCell("D1").value).toEqual({ formula: "_xlfn.IFS(A1>0,7)", result: 7 });
  expect(changed.getWorksheet("Prices")?.getCell("B3").result).toBe(11);
  // The script gave local midnight, and the cell has the same day.
  expect(changed.getWorksheet("Prices")?.getCell("A4").value).toEqual(new Date("2026-05-01"));
  expect(changed.getWorksheet("Prices")).toMatchObject({
    views: [{ state: "frozen" }],
    columns: [{ width: 30 }, {}],
  });
  expect(changed.getWorksheet("Prices")?.getCell("B2").fill).toMatchObject({ fgColor: { argb: "FFFFFF00" } });
  // The script wrote a 4 directly below the table, so the table grows from two rows to three, its
  // heading included. The formula in the first row still has to be there with its new result.
  expect(changed.getWorksheet("Stock")?.getCell("B2").value).toMatchObject({ result: 33 });
  expect(changed.getWorksheet("Stock")?.getTable("Stock")).toMatchObject({ table: { tableRef: "A1:B3" } });
  // The other file has the table, but not the prices.
  expect(alone.worksheets.map(({ name }) => name)).toEqual(["Stock"]);
  expect(alone.getWorksheet("Stock")?.getTable("Stock")).toBeDefined();
  // A formula that names a sheet which isn't in this workbook could not be calculated, so its last
  // result stands there as a plain number.
  expect(alone.getWorksheet("Stock")?.getCell("B2").value).toBe(33);
});

// The values B2:C3 begin with a number, so the names of the series are taken from the row above.
// These are a day and the number 2026, neither of them a text, which is why the test looks at how
// the names are stored. The first script makes a workbook with a chart. The second reads that
// file, asks for one more and must leave the first in place. The third gives a type that doesn't
// exist and gets an example of a right one.
test("a script draws charts of a new workbook, and of somebody's beside the one that is there", async () => {
  // Both scripts use the same chart. Its title has an ampersand, which has to be escaped in XML,
  // and the sheet's name, "Bob's", an apostrophe, which has to be doubled in references.
  const draw = `sheet["!charts"] = [{ type: "line", title: "R&D", categories: "A2:A3", values: "B2:C3" }];`;
  const { cwd, prompt, toolResults } = await startConversation([
    [
      run(
        `const sheet = xlsx.utils.aoa_to_sheet([["Day", new Date(2025, 0, 1), 2026], [new Date(2026, 2, 1), 4, { f: "B2*2" }], [new Date(2026, 2, 2), 5, 6]]);
         ${draw}
         xlsx.writeFile(xlsx.utils.book_new(sheet, "Bob's"), "year.xlsx");`,
      ),
      run(
        `const book = xlsx.readFile("year.xlsx"), sheet = book.Sheets["Bob's"];
         ${draw}
         xlsx.writeFile(book, "year.xlsx");`,
        "year.xlsx",
      ),
      run(
        `const sheet = xlsx.utils.aoa_to_sheet([[1]]); sheet["!charts"] = [{ type: "3D" }]; xlsx.write(xlsx.utils.book_new(sheet));`,
      ),
    ],
    "Done.",
  ]);
  await prompt("Go", { approval: "never" });
  expect(toolResults()).toEqual([
    "year.xlsx is written.",
    "year.xlsx is written.",
    expect.stringContaining("A chart is { type:"),
  ]);
  // Only the file of the second script is left to be read here, as both wrote to the same name.
  const parts = unzipSync(await readFile(path.join(cwd, "year.xlsx")));
  const xmlOf = (name: string) => strFromU8(parts[name] ?? new Uint8Array());
  // The pattern follows the second series through the XML: the title, the name in $C$1 with its
  // text 2026, the values in $C$2:$C$3, and among these the 8. That 8 is B2*2, a formula that the
  // script gave without a result, so it must have been calculated before the chart was made.
  for (const chart of [1, 2]) {
    expect(xmlOf("xl/drawings/_rels/drawing1.xml.rels")).toContain(`/xl/charts/chart${chart}.xml`);
    expect(xmlOf(`xl/charts/chart${chart}.xml`)).toMatch(
      /R&amp;D.*!\$C\$1<.*>2026<.*!\$C\$2:\$C\$3<.*<c:v>8</,
    );
    // Excel drops all drawings of a sheet for such a name.
    expect(xmlOf(`xl/charts/chart${chart}.xml`)).not.toContain("<c:tx><c:numRef>");
  }
  // Both charts share one drawing, and the sheet refers to it once. A sheet can have only one such
  // element.
  expect(xmlOf("xl/drawings/drawing1.xml").match(/<c:chart /g)).toHaveLength(2);
  expect(xmlOf("xl/worksheets/sheet1.xml").match(/<drawing /g)).toHaveLength(1);
});

// `sheet_to_json` with `header: 1` gives bare values, so the formulas are gone from what the
// script puts back. They have to return to the rows that they belong to, with their references set
// to the new places. The script reverses the three items, takes the second away, or puts a new one
// in before the third. The total must be neither sorted nor counted as an item.
test("a list that a script reads, sorts or shortens, and puts back, keeps its formulas, and its total counts what is there", async () => {
  const { cwd, prompt, toolResults } = await startConversation([
    run(
      `for (const [name, change] of Object.entries({
         sorted: ([head, ...rows]) => [head, ...rows.slice(0, 3).reverse(), rows[3]],
         shorter: (rows) => rows.filter(([item]) => item !== "Coffee"),
         longer: (rows) => rows.toSpliced(3, 0, ["Milk", 1, 5, 5]),
       })) {
         const book = xlsx.readFile("stock.xlsx"), rows = xlsx.utils.sheet_to_json(book.Sheets.Stock, { header: 1 });
         book.Sheets.Stock = xlsx.utils.aoa_to_sheet(change(rows));
         xlsx.writeFile(book, name + ".xlsx");
       }`,
      "stock.xlsx",
    ),
    "Done.",
  ]);
  const stock = new ExcelJS.Workbook();
  const sheet = stock.addWorksheet("Stock");
  // The formula of a row names that row itself, so it shows at once whether it was moved along.
  const worth = (row: number, result: number) => ({ formula: `B${row}*C${row}`, result });
  sheet.addRows([
    ["Item", "Price", "Pieces", "Worth"],
    ["Tea", 2, 3, worth(2, 6)],
    ["Coffee", 5, 4, worth(3, 20)],
    ["Sugar", 1, 7, worth(4, 7)],
    ["Total", "", "", { formula: "SUM(D2:D4)", result: 33 }],
  ]);
  // This comment belongs to the coffee in the third row. It tells below whether what hangs on a
  // row stays or goes with it.
  sheet.getCell("A3").note = "Fair trade";
  await stock.xlsx.writeFile(path.join(cwd, "stock.xlsx"));
  await prompt("Go", { approval: "never" });
  // There is no notice behind the names, so the workbook was changed and not made anew.
  expect(toolResults()).toEqual([
    "sorted.xlsx is written.\nshorter.xlsx is written.\nlonger.xlsx is written.",
  ]);
  const columnOf = async (name: string) => {
    const book = new ExcelJS.Workbook();
    await book.xlsx.readFile(path.join(cwd, name));
    const own = book.getWorksheet("Stock");
    // The values of an ExcelJS column count from 1, and the first is the heading, so the rows
    // begin at 2.
    return [own?.getColumn(4).values.slice(2), own?.getCell("A3").note !== undefined];
  };
  // Sugar is first now with 1 * 7 = 7 and tea last with 6. Coffee is in the middle as before, so
  // the comment is still in A3 and the sum stays 33.
  expect(await columnOf("sorted.xlsx")).toMatchObject([
    [worth(2, 7), worth(3, 20), worth(4, 6), { formula: "SUM(D2:D4)", result: 33 }],
    true,
  ]);
  // Without the coffee, the sum is one row shorter and 6 + 7 = 13. Its comment has to go, or it
  // would stand at the sugar, which is in that row now.
  expect(await columnOf("shorter.xlsx")).toMatchObject([
    [worth(2, 6), worth(3, 7), { formula: "SUM(D2:D3)", result: 13 }],
    false,
  ]);
  // The script gave the milk a plain 5 as its worth. It gets the formula of the column, 1 * 5, and
  // the sum has grown to four rows: 6 + 20 + 5 + 7 = 38.
  expect(await columnOf("longer.xlsx")).toMatchObject([
    [worth(2, 6), worth(3, 20), worth(4, 5), worth(5, 7), { formula: "SUM(D2:D5)", result: 38 }],
    true,
  ]);
});

// Besides its values, a row here has formulas, a currency format, a remark, or a plain number
// where others have a formula. The six ways of changing the list differ in what the script puts
// back: new objects, rows written over the old ones, cells moved up one by one with a shorter
// `!ref`, or just the headings. In each case a row has to be recognized by its content, as the
// script says nothing of where it came from.
test("in a list that a script sorts, shortens or empties, each row keeps what belongs to it, and all sums count on", async () => {
  const { cwd, prompt } = await startConversation([
    run(
      `const { utils } = xlsx, byDue = (one, other) => one.Due - other.Due;
       for (const [name, change] of Object.entries({
         dearer: (rows) => rows.map((row) => ({ ...row, Due: row.Due * 10 })).sort(byDue),
         others: (rows) => rows.filter(({ Name }) => Name !== "Kim" && Name !== "Lee"),
         more: (rows) => [{ Name: "Eve", Due: 5, Twice: 10 }, ...rows],
         written: (rows, sheet) => utils.sheet_add_aoa(sheet, rows.sort(byDue).map((row) => [row.Name, row.Due, row.Twice, row.Part, row.Remark]), { origin: "A2" }),
         shifted: (_rows, sheet) => {
           const end = utils.decode_range(sheet["!ref"]).e, at = (r, c) => utils.encode_cell({ r, c });
           for (let row = 1; row < end.r; row++)
             for (let column = 0; column <= end.c; column++) sheet[at(row, column)] = sheet[at(row + 1, column)];
           sheet["!ref"] = "A1:" + at(end.r - 1, end.c);
         },
         empty: () => utils.aoa_to_sheet([["Name", "Due", "Twice", "Part", "Remark"]]),
       })) {
         const book = xlsx.readFile("dues.xlsx"), { Dues } = book.Sheets, made = change(utils.sheet_to_json(Dues), Dues);
         if (made && made !== Dues) book.Sheets.Dues = Array.isArray(made) ? utils.json_to_sheet(made) : made;
         xlsx.writeFile(book, name + ".xlsx");
       }`,
      "dues.xlsx",
    ),
    "Done.",
  ]);
  const dues = new ExcelJS.Workbook();
  const sheet = dues.addWorksheet("Dues");
  const twice = (row: number, result: number) => ({ formula: `B${row}*2`, result });
  // Nothing can be divided by nothing.
  const part = (row: number) => ({ formula: `B${row}/0`, result: { error: "#DIV/0!" as const } });
  // A formula that gives an error must be kept like any other. The last row has a plain 1 in that
  // column instead, which must not become a formula when it changes its place.
  sheet.addTable({
    name: "Open",
    ref: "A1",
    columns: ["Name", "Due", "Twice", "Part", "Remark"].map((name) => ({ name })),
    rows: [
      ["Kim", 50, twice(2, 100), part(2), "In court"],
      ["Ann", 20, twice(3, 40), part(3)],
      ["Lee", 70, twice(4, 140), part(4)],
      ["Bo", 10, twice(5, 20), 1, "New"],
    ],
  });
  // Only this one amount is in dollars, so the sign shows where the row has gone.
  sheet.getCell("B3").numFmt = '"$"0';
  // One formula covers the whole column and one names a single cell, the amount of 20. They react
  // differently when rows move: the range has to keep up with the list, the single cell with its
  // row.
  dues.addWorksheet("Sums").addRow([
    { formula: "SUM(Dues!C2:C5)", result: 300 },
    { formula: "Dues!B3", result: 20 },
  ]);
  await dues.xlsx.writeFile(path.join(cwd, "dues.xlsx"));
  await prompt("Go", { approval: "never" });
  // Puts each row into one line, such as "Ann $20 B3*2 B3/0", with the formula where there is one
  // and the text otherwise. Any number format counts as the dollar sign, since only one cell had
  // one. Behind the lines come the two results of the other sheet.
  const found = async (name: string) => {
    const book = new ExcelJS.Workbook();
    await book.xlsx.readFile(path.join(cwd, `${name}.xlsx`));
    const rows: string[] = [];
    book.getWorksheet("Dues")?.eachRow((row, at) => {
      const [who, due, double, divided, remark] = [1, 2, 3, 4, 5].map((column) => row.getCell(column));
      const formulas = [double, divided].map((cell) => cell?.formula ?? cell?.text);
      const shown = [who?.text, `${due?.numFmt ? "$" : ""}${due?.text}`, ...formulas, remark?.text];
      if (at > 1) rows.push(shown.join(" ").trim());
    });
    const sums = [1, 2].map((column) => book.getWorksheet("Sums")?.getRow(1).getCell(column).result);
    return [rows, ...sums];
  };
  // The order by amount, 10, 20, 50, 70. Each formula names its new row, while remark, dollar sign
  // and plain 1 have moved along.
  const sorted = ["Bo 10 B2*2 1 New", "Ann $20 B3*2 B3/0", "Kim 50 B4*2 B4/0 In court", "Lee 70 B5*2 B5/0"];
  // The first "0 " in a line is the end of its amount, so this makes 10 into 100 and leaves the
  // formulas alone.
  const dearer = sorted.map((row) => row.replace("0 ", "00 "));
  // The doubled amounts are 2 * (100 + 200 + 500 + 700) = 3000, and B3 holds the 200.
  expect(await found("dearer")).toEqual([dearer, 3000, 200]);
  expect(await found("written")).toEqual([sorted, 300, 20]);
  // Two rows are left with 40 + 20 = 60. The 20 is now in B2, and the second result shows that the
  // formula which named B3 has followed it; what is in B3 now would give 10.
  expect(await found("others")).toEqual([["Ann $20 B2*2 B2/0", "Bo 10 B3*2 1 New"], 60, 20]);
  // The script has deleted the first row by hand. What is left is 40 + 140 + 20 = 200.
  expect(await found("shifted")).toEqual([
    ["Ann $20 B2*2 B2/0", "Lee 70 B3*2 B3/0", "Bo 10 B4*2 1 New"],
    200,
    20,
  ]);
  // The new row in front adds 10 to the 300, so the sum has to start one row higher than the old
  // first row now stands.
  expect((await found("more"))[1]).toBe(310);
  expect(await found("empty")).toEqual([[], 0, 0]);
  // The cells are empty and both sums are 0, but the table still has to span its old rows.
  const emptied = unzipSync(await readFile(path.join(cwd, "empty.xlsx")))["xl/tables/table1.xml"];
  // Excel calls a table damaged that has no rows.
  expect(strFromU8(emptied ?? new Uint8Array())).toContain('ref="A1:E5"');
});

// In the new order, the formula that adds to the balance above would give 5, 2 and 12, which is
// right for no day. The balances that the script put back with their days are the true ones and
// have to win.
test("a balance stays right where a script turns its list round", async () => {
  const { cwd, prompt } = await startConversation([
    run(
      `const book = xlsx.readFile("cash.xlsx"), [head, ...rows] = xlsx.utils.sheet_to_json(book.Sheets.Cash, { header: 1 });
       book.Sheets.Cash = xlsx.utils.aoa_to_sheet([head, ...rows.reverse()]);
       xlsx.writeFile(book, "latest.xlsx");`,
      "cash.xlsx",
    ),
    "Done.",
  ]);
  const cash = cashBook();
  await cash.xlsx.writeFile(path.join(cwd, "cash.xlsx"));
  await prompt("Go", { approval: "never" });
  const latest = new ExcelJS.Workbook();
  await latest.xlsx.readFile(path.join(cwd, "latest.xlsx"));
  // It doesn't matter whether a formula or a plain number stands there, as long as this is what
  // one sees.
  const balances = [2, 3, 4].map((row) => {
    const cell = latest.getWorksheet("Cash")?.getCell(row, 3);
    return cell?.result ?? cell?.value;
  });
  // These are the balances of Wednesday, Tuesday and Monday, the newest one first.
  expect(balances).toEqual([12, 7, 10]);
});

// A balance names the cell above it and so ties each row to the one before. Wherever a row comes
// in or goes, the row below has to be tied to its new neighbour, and the sum on the other sheet
// has to cover the new list. All the ways run in one script, each on a fresh copy of the workbook.
test("balances and sums hold wherever a script adds a row or takes one away, and however it does", async () => {
  // The keys are the names of the files. Each way finds the rows as `rows`, the sheet as `Cash`,
  // and the rest in `book` and `utils`. The new row has no balance of its own, so this has to be
  // added.
  const ways = {
    inserted: `rows.splice(2, 0, ["Sat", 100]); book.Sheets.Cash = utils.aoa_to_sheet(rows);`,
    first: `rows.splice(1, 0, ["Sat", 100]); book.Sheets.Cash = utils.aoa_to_sheet(rows);`,
    sorted: `rows.push(["Sat", 100]); book.Sheets.Cash = utils.aoa_to_sheet([rows[0], ...rows.slice(1).sort()]);`,
    appended: `utils.sheet_add_aoa(Cash, [["Sat", 100]], { origin: "A5" });`,
    overTotal: `utils.sheet_add_aoa(Cash, [["Sat", 100], ["Total", { t: "n", f: "SUM(B2:B6)" }]], { origin: "A6" });`,
    shorter: `Cash["!ref"] = "A1:C3";`,
    without: `rows.splice(1, 1); book.Sheets.Cash = utils.aoa_to_sheet(rows);`,
    retold: `book.Sheets.Cash = utils.aoa_to_sheet([rows[0], ["Tea", 1], ["Cups", 2], ["Milk", 3]]);`,
    // These only the library can write.
    noted: `utils.sheet_add_aoa(Cash, [["Sat", 100]], { origin: -1 }); Cash.A5.c = [{ a: "Kim", t: "Late" }];`,
    turned: `rows.splice(2, 0, ["Sat", 100]); book.Sheets.Cash = utils.aoa_to_sheet(rows.map(([day, amount, balance]) => [amount, day, balance]));`,
  };
  const { cwd, prompt } = await startConversation([
    run(
      Object.entries(ways)
        .map(
          ([name, change]) =>
            `{ const { utils } = xlsx, book = xlsx.readFile("${name === "overTotal" ? "total" : "cash"}.xlsx"), { Cash } = book.Sheets;
               const rows = utils.sheet_to_json(Cash, { header: 1 }); ${change} xlsx.writeFile(book, "${name}.xlsx"); }`,
        )
        .join("\n"),
      "cash.xlsx",
      "total.xlsx",
    ),
    "Done.",
  ]);
  // The sum is on a sheet of its own, which the scripts don't touch.
  const cash = cashBook();
  cash.addWorksheet("Sum").getCell("A1").value = { formula: "SUM(Cash!B2:B4)", result: 12 };
  await cash.xlsx.writeFile(path.join(cwd, "cash.xlsx"));
  // cash.xlsx is written by now, so the same object can be extended for total.xlsx. It gets a
  // fourth day and a total below, over which one of the scripts writes its row before it sets a
  // new total.
  cash.getWorksheet("Cash")?.addRows([
    ["Thu", 0, { formula: "C4+B5", result: 12 }],
    ["Total", { formula: "SUM(B2:B5)", result: 12 }],
  ]);
  cash.getWorksheet("Sum")!.getCell("A1").value = { formula: "SUM(Cash!B2:B5)", result: 12 };
  await cash.xlsx.writeFile(path.join(cwd, "total.xlsx"));
  await prompt("Go", { approval: "never" });
  // Gives the results of the balances and of the sum. A balance that had become a plain number has
  // no `result` and would come out as undefined, so the test also asks for the formulas.
  const found = async (name: string) => {
    const book = new ExcelJS.Workbook();
    await book.xlsx.readFile(path.join(cwd, `${name}.xlsx`));
    const balances = book.getWorksheet("Cash")?.getColumn(3).values.slice(2);
    const resultOf = (cell: unknown) => (cell as ExcelJS.CellFormulaValue).result;
    return [balances?.map(resultOf), book.getWorksheet("Sum")?.getCell("A1").result];
  };
  const made = await Promise.all(Object.keys(ways).map(async (name) => [name, await found(name)]));
  // With 100 added after Monday, the balances are 10, 110, 107 and 112; with 100 before Monday
  // they begin at 100, and the later ones are the same. Sorting by the days' names puts Saturday
  // in second place again. Without Monday, the first balance starts from nothing: -3, then -3 + 5
  // = 2. Three new amounts of 1, 2 and 3 count up to 1, 3 and 6. Where amounts and days have
  // changed columns, the results must be those of the first case.
  expect(Object.fromEntries(made)).toEqual({
    inserted: [[10, 110, 107, 112], 112],
    first: [[100, 110, 107, 112], 112],
    sorted: [[10, 110, 107, 112], 112],
    appended: [[10, 7, 12, 112], 112],
    overTotal: [[10, 7, 12, 12, 112], 112],
    shorter: [[10, 7], 7],
    without: [[-3, 2], 2],
    retold: [[1, 3, 6], 6],
    noted: [[10, 7, 12, 112], 112],
    turned: [[10, 110, 107, 112], 112],
  });
});

// The sheet has two lists, one below the other, and the second opens with what the first closes
// with. A change in January thus has to run through to the end of February, while each month's sum
// must count its own rows only.
test("each month counts on from the one before, a rate above a list holds, and the next script sees a new column", async () => {
  // Indexes count from 0, so 4 is the closing row of January and 6 the first day of February. The
  // gap in the first row leaves the opening amount empty, to be filled as in the rows above.
  const ways = {
    last: `rows.splice(4, 0, ["Thu", , 10]);`,
    without: `rows.splice(2, 1);`,
    first: `rows.splice(6, 0, ["Sun", 110, 10]);`,
  };
  const { cwd, prompt } = await startConversation([
    run(
      `const { utils } = xlsx, change = (sheet, name, run) => {
         const book = xlsx.readFile("ledger.xlsx"), rows = utils.sheet_to_json(book.Sheets[sheet], { header: 1 });
         run(rows);
         book.Sheets[sheet] = utils.aoa_to_sheet(rows);
         xlsx.writeFile(book, name + ".xlsx");
       };
       ${Object.entries(ways)
         .map(([name, way]) => `change("Ledger", "${name}", (rows) => { ${way} });`)
         .join("\n")}
       change("Prices", "rate", (rows) => { rows[0][1] = 1; });
       const book = xlsx.readFile("ledger.xlsx");
       utils.sheet_add_aoa(book.Sheets.Prices, [["Paid"], ["yes"]], { origin: "D3" });
       xlsx.writeFile(book, "wide.xlsx");
       out["seen.txt"] = String(utils.sheet_to_json(xlsx.read(out["wide.xlsx"]).Sheets.Prices, { range: 2 })[0].Paid);`,
      "ledger.xlsx",
    ),
    "Done.",
  ]);
  const calculated = (formula: string, result: number) => ({ formula, result });
  const ledger = new ExcelJS.Workbook();
  // January goes from 100 by 5, 1 and 4 to 110, and February from there by 2 and 3 to 115. The row
  // between them has only a name, and the closing rows refer to the last day above them.
  ledger
    .addWorksheet("Ledger")
    .addRows([
      ["January", "Opening", "Amount", "Closing"],
      ["Mon", 100, 5, calculated("B2+C2", 105)],
      ["Tue", calculated("D2", 105), 1, calculated("B3+C3", 106)],
      ["Wed", calculated("D3", 106), 4, calculated("B4+C4", 110)],
      ["End", undefined, calculated("SUM(C2:C4)", 10), calculated("D4", 110)],
      ["February"],
      ["Mon", calculated("D5", 110), 2, calculated("B7+C7", 112)],
      ["Tue", calculated("D7", 112), 3, calculated("B8+C8", 115)],
      ["End", undefined, calculated("SUM(C7:C8)", 5), calculated("D8", 115)],
    ]);
  // The rate is above the list and is named with dollar signs, so it must not move with a row: 10
  // * (1 + 0.5) = 15. The list itself starts in the third row, which is why the script reads it
  // with `range: 2`.
  ledger
    .addWorksheet("Prices")
    .addRows([["VAT", 0.5], [], ["Item", "Net", "Gross"], ["Tea", 10, calculated("B4*(1+$B$1)", 15)]]);
  await ledger.xlsx.writeFile(path.join(cwd, "ledger.xlsx"));
  await prompt("Go", { approval: "never" });
  const opened = async (name: string) => {
    const book = new ExcelJS.Workbook();
    await book.xlsx.readFile(path.join(cwd, `${name}.xlsx`));
    return book;
  };
  // Takes the sum and the closing amount of both months. Ten rows are enough, as the sheet has
  // nine and a script adds one at most.
  const endsOf = async (name: string) => {
    const rows = (await opened(name)).getWorksheet("Ledger")?.getRows(1, 10) ?? [];
    const ends = rows.filter((row) => row.getCell(1).value === "End");
    return ends.map((row) => [row.getCell(3).result, row.getCell(4).result].join(" "));
  };
  // Ten more in January: 5 + 1 + 4 + 10 = 20, which closes at 120, and February goes on to 125
  // with its own sum unchanged.
  expect(await endsOf("last")).toEqual(["20 120", "5 125"]);
  // Without the 1 of Tuesday, January has 9 and closes at 109, and February at 114.
  expect(await endsOf("without")).toEqual(["9 109", "5 114"]);
  // A row before the first one of the month counts, too: 10 + 2 + 3 = 15. The closing amount is
  // left open here.
  expect((await endsOf("first"))[1]).toMatch(/^15 /);
  // The script has set the rate to 1, so the price is 10 * (1 + 1).
  expect((await opened("rate")).getWorksheet("Prices")?.getCell("C4").result).toBe(20);
  // The script has read its own file back from `out` and looked for the column that it added
  // beside the list.
  expect(await readFile(path.join(cwd, "seen.txt"), "utf8")).toBe("yes");
});

// Berlin puts its clocks back in late October, between the days in the list and those that are 30
// days later. The days of a script have to survive that as well as being turned into texts, and so
// have numbers that only look like days or amounts.
test("sums, balances and days are right after the scripts that everyday orders take", async () => {
  // Each entry has a piece of script and the one cell that shows whether it went well: sheet,
  // address and expected value. The piece finds the four sheets under their names and may use
  // `change`, which reads a sheet as rows, changes these and puts them back as a new sheet.
  const ways = {
    dearerAndShorter: [
      `Offer.B1.v = 20; change("Offer", (rows) => rows.filter(([item]) => item !== "Cups"));`,
      ["Offer", "B5", 32],
    ],
    withoutShipping: [
      `change("Offer", (rows) => rows.filter(([item]) => item !== "Shipping"));`,
      ["Offer", "B5", 35],
    ],
    asTexts: [
      `const rows = utils.sheet_to_json(Cash, { header: 1, raw: false }); rows[2][1] = "Late"; Sheets.Cash = utils.aoa_to_sheet(rows);`,
      ["Cash", "D5", 105],
    ],
    last: [
      `change("Cash", (rows) => rows.toSpliced(4, 0, [new Date(2026, 9, 7), "Thu", 1]));`,
      ["Cash", "D6", 106],
    ],
    first: [
      `change("Cash", (rows) => rows.toSpliced(2, 0, [new Date(2026, 9, 2), "Fri", 1]));`,
      ["Cash", "C6", 6],
    ],
    own: [
      `change("Costs", (rows) => rows.filter(([item]) => item !== "Power").with(4, ["Twice", { t: "n", f: "B3*2" }]));`,
      ["Costs", "B5", 20],
    ],
    unnamed: [`Sheets.Costs = utils.json_to_sheet(utils.sheet_to_json(Costs));`, ["Costs", "B1", null]],
    due: [
      `const rows = utils.sheet_to_json(Cash); for (const row of rows) if (row.Day) row.Due = new Date(row.Day.getTime() + 30 * 86400000); Sheets.Cash = utils.json_to_sheet(rows);`,
      ["Cash", "E4", new Date("2026-11-05")],
    ],
    inGreenwich: [
      `const rows = utils.sheet_to_json(Cash); for (const row of rows) if (row.Day) (row.Due = new Date(row.Day)).setUTCDate(row.Day.getUTCDate() + 30); Sheets.Cash = utils.json_to_sheet(rows);`,
      ["Cash", "E4", new Date("2026-11-05")],
    ],
    evening: [
      `const rows = utils.sheet_to_json(Cash); rows[1].Pickup = new Date(2026, 10, 5, 23); Sheets.Cash = utils.json_to_sheet(rows);`,
      ["Cash", "E3", new Date("2026-11-05T23:00Z")],
    ],
    year: [
      `Sheets.Years = utils.aoa_to_sheet([...utils.sheet_to_json(Years, { header: 1, raw: false }), ["2027", "5"]]);`,
      ["Years", "A3", "2027"],
    ],
    longNumber: [
      `Sheets.Years = utils.aoa_to_sheet([...utils.sheet_to_json(Years, { header: 1, raw: false }), ["2027", "340123450000000018"]]);`,
      ["Years", "B3", "340123450000000018"],
    ],
    invoice: [
      `const rows = utils.sheet_to_json(Years, { header: 1 }); rows[1][1] = "Due " + rows[1][0]; rows.push(["", "", "2026-01-018"]); Sheets.Years = utils.aoa_to_sheet(rows);`,
      ["Years", "B2", "Due 2026-01-01"],
    ],
    asCode: [
      `utils.sheet_to_csv(Costs); Costs.B2 = { t: "s", v: String(Costs.B2.v) };`,
      ["Costs", "B2", "10"],
    ],
  } as const;
  // The pieces are put into blocks of their own, so that the constants of one don't clash with
  // those of the next. The second script is to fail and is kept apart for that reason.
  const { cwd, prompt, toolResults } = await startConversation(
    [
      [
        run(
          Object.entries(ways)
            .map(
              ([name, [way]]) =>
                `{ const { utils } = xlsx, book = xlsx.readFile("office.xlsx"), { Sheets } = book, { Cash, Costs, Offer, Years } = Sheets;
                   const change = (sheet, run) => { Sheets[sheet] = utils.aoa_to_sheet(run(utils.sheet_to_json(Sheets[sheet], { header: 1 }))); };
                   ${way} xlsx.writeFile(book, "${name}.xlsx"); }`,
            )
            .join("\n"),
          "office.xlsx",
        ),
        run(
          `const book = xlsx.readFile("office.xlsx"), rows = xlsx.utils.sheet_to_json(book.Sheets.Cash);
           rows[0].Day += 30;
           xlsx.writeFile(xlsx.utils.book_new(xlsx.utils.json_to_sheet(rows), "Cash"), "wrong.xlsx");`,
          "office.xlsx",
        ),
      ],
      "Done.",
    ],
    { environment: { TZ: "Europe/Berlin" } },
  );
  const calculated = (formula: string, result: number) => ({ formula, result });
  const office = new ExcelJS.Workbook();
  // Formulas here name single cells instead of a range. Without the cups and with tea at 20, the
  // goods are 20 + 5 = 25 and the total 25 + 7 = 32: the part of the sum that is gone has to fall
  // out of the formula. Without the shipping, the total is that of the goods, 35.
  office.addWorksheet("Offer").addRows([
    ["Tea", 10],
    ["Cups", calculated("B1*2", 20)],
    ["Shipping", 7],
    ["Milk", 5],
    ["Goods", calculated("B1+B2+B4", 35)],
    ["Total", calculated("B5+B3", 42)],
  ]);
  // The opening balance is a plain number that the last row refers to across the list. One more
  // row with 1 makes the total 100 + 6 = 106, whether it comes before the first day or after the
  // last. The sum is then 1 + 2 + 3 = 6. When the script puts everything back as texts, the 105
  // must still be a number.
  office.addWorksheet("Cash").addRows([
    ["Day", "What", "Amount", "Balance"],
    [new Date("2026-10-01"), "Opening", undefined, 100],
    [new Date("2026-10-05"), "Mon", 2, calculated("D2+C3", 102)],
    [new Date("2026-10-06"), "Tue", 3, calculated("D3+C4", 105)],
    [undefined, "Total", calculated("SUM(C3:C4)", 5), calculated("D2+C5", 105)],
  ]);
  // The first row has a name in its first column only, so `sheet_to_json` has to invent one for
  // the second, which must not be written into B1. Without the power, the sum in B3 is 10. The
  // script's own formula B3*2 was written for the new rows and gives 20; moved once more, it would
  // point elsewhere.
  office
    .addWorksheet("Costs")
    .addRows([
      ["Costs"],
      ["Rent", 10],
      ["Power", 5],
      ["Sum", calculated("SUM(B2:B3)", 15)],
      ["VAT", calculated("B4*0.2", 3)],
      ["Twice", calculated("B4*2", 30)],
    ]);
  // Here are the values that are easily mistaken. The day is shown as a year only, so its text is
  // "2026", and the "2027" added below must stay a text. The number of 18 digits is beyond what a
  // JavaScript number holds exactly. The invoice number looks like a day with a digit too many.
  const years = office.addWorksheet("Years");
  years.addRows([
    ["Year", "Number", "Invoice"],
    [new Date("2026-01-01"), 17, "2026-01-017"],
  ]);
  years.getCell("A2").numFmt = "yyyy";
  await office.xlsx.writeFile(path.join(cwd, "office.xlsx"));
  await prompt("Go", { approval: "never" });
  // Adding 30 to a Date makes a text of both in JavaScript. The script is stopped and told so,
  // instead of a wrong day being written.
  expect(toolResults()[1]).toContain("is a Date and a number");
  const found = await Promise.all(
    Object.entries(ways).map(async ([name, [, [sheet, at]]]) => {
      // Thirty days after the sixth of October is the fifth of November. Counted as 30 times 24
      // hours from midnight, it is eleven in the evening of the fourth, because one of the days
      // has 25 hours, and the cell must show the fifth nevertheless. Eleven in the evening that a
      // script has asked for itself has to stay. ExcelJS reads the time in a cell as UTC, hence
      // the Z.
      const book = new ExcelJS.Workbook();
      await book.xlsx.readFile(path.join(cwd, `${name}.xlsx`));
      const cell = book.getWorksheet(sheet)?.getCell(at);
      return [name, cell?.result ?? cell?.value];
    }),
  );
  // Name and value are compared together, so a failure shows which of the ways it comes from.
  expect(found).toEqual(Object.entries(ways).map(([name, [, [, , result]]]) => [name, result]));
});

// The script replaces the whole list by a new sheet, while the sum is on a sheet that stands
// before it. Doubled prices make 2 * 300 = 600, and the formula has to stay. The same book is then
// used a second time, with the rows as they were first read, since `map` has left these alone.
test("a sum on another sheet counts on what a script has changed in a list", async () => {
  const { cwd, prompt } = await startConversation([
    run(
      `const book = xlsx.readFile("orders.xlsx"), rows = xlsx.utils.sheet_to_json(book.Sheets.Orders);
       book.Sheets.Orders = xlsx.utils.json_to_sheet(rows.map((row) => ({ ...row, Price: row.Price * 2 })));
       xlsx.writeFile(book, "dearer.xlsx");
       book.Sheets.Orders = xlsx.utils.json_to_sheet(rows.slice(1));
       book.Sheets.Year.B1 = { t: "n", f: "Orders!C2" };
       xlsx.writeFile(book, "fewer.xlsx");`,
      "orders.xlsx",
    ),
    "Done.",
  ]);
  const orders = new ExcelJS.Workbook();
  orders.addWorksheet("Year").addRow([{ formula: "SUM(Orders!C2:C3)", result: 300 }]);
  orders.addWorksheet("Orders").addRows([
    ["Customer", "City", "Price"],
    ["Kim", "Berlin", 100],
    ["Ann", "Paris", 200],
  ]);
  await orders.xlsx.writeFile(path.join(cwd, "orders.xlsx"));
  await prompt("Go", { approval: "never" });
  // Returns whole values, not just results, so that a formula which was replaced by its number
  // would be noticed.
  const yearIn = async (name: string) => {
    const book = new ExcelJS.Workbook();
    await book.xlsx.readFile(path.join(cwd, name));
    return ["A1", "B1"].map((cell) => book.getWorksheet("Year")?.getCell(cell).value);
  };
  // B1 is empty in the first file because the script sets it only after writing that one.
  expect(await yearIn("dearer.xlsx")).toEqual([{ formula: "SUM(Orders!C2:C3)", result: 600 }, null]);
  // Written by the script for the rows that are left.
  expect((await yearIn("fewer.xlsx"))[1]).toEqual({ formula: "Orders!C2", result: 200 });
});

// The total is above the list, so it never gets in the way of a new row, but its range has to grow
// at either end. The new row has 5 * 2 = 10 and goes before the first, after the first, or after
// the last, where it is outside the old range altogether.
test("all sums count the rows that a script adds to a list, wherever they stand, and none of them twice", async () => {
  const { cwd, prompt } = await startConversation([
    run(
      `for (const [name, place] of Object.entries({ first: 0, middle: 1, last: 3 })) {
         const book = xlsx.readFile("orders.xlsx"), { Orders } = book.Sheets;
         const rows = xlsx.utils.sheet_to_json(Orders, { range: 2 });
         rows.splice(place, 0, { Customer: "Zoe", Pieces: 5, Price: 2, Worth: 10 });
         xlsx.utils.sheet_add_json(Orders, rows, { origin: "A3" });
         xlsx.writeFile(book, name + ".xlsx");
       }`,
      "orders.xlsx",
    ),
    "Done.",
  ]);
  const orders = new ExcelJS.Workbook();
  const worth = (row: number, result: number) => ({ formula: `B${row}*C${row}`, result });
  // The headings are in the third row. The script therefore reads with `range: 2`, which counts
  // from 0, and writes back from A3, headings included. With one more row, the list then ends in
  // row 7.
  orders
    .addWorksheet("Orders")
    .addRows([
      ["Total", "", "", { formula: "SUM(D4:D6)", result: 60 }],
      [],
      ["Customer", "Pieces", "Price", "Worth"],
      ["Kim", 1, 10, worth(4, 10)],
      ["Ann", 2, 10, worth(5, 20)],
      ["Bo", 3, 10, worth(6, 30)],
    ]);
  orders.addWorksheet("Year").addRow([{ formula: "SUM(Orders!D4:D6)", result: 60 }]);
  await orders.xlsx.writeFile(path.join(cwd, "orders.xlsx"));
  await prompt("Go", { approval: "never" });
  for (const name of ["first", "middle", "last"]) {
    const book = new ExcelJS.Workbook();
    await book.xlsx.readFile(path.join(cwd, `${name}.xlsx`));
    // The same result is asked of all three places: 60 + 10 = 70. If the range grew once for the
    // inserted row and once more for the longer list, the formula would end at D8.
    expect(book.getWorksheet("Orders")?.getCell("D1").value).toEqual({ formula: "SUM(D4:D7)", result: 70 });
    expect(book.getWorksheet("Year")?.getCell("A1").value).toEqual({
      formula: "SUM(Orders!D4:D7)",
      result: 70,
    });
  }
});

// JavaScript puts keys that are whole numbers first, so in the row objects 2024 and 2025 stand
// before the shop. Empty cells aren't in the objects at all, so the first row has no phone and no
// row has a fax. Put back as they are, the values would land under other headings. The script
// writes them once over the old cells without headings, and once as a new sheet.
test("rows that a script writes back stand below their headings, also where cells are empty and years head the columns", async () => {
  const { cwd, prompt, toolResults } = await startConversation([
    run(
      `const { utils } = xlsx;
       for (const name of ["over", "anew"]) {
         const book = xlsx.readFile("shops.xlsx"), { Shops } = book.Sheets;
         const rows = utils.sheet_to_json(Shops).map((row) => ({ ...row, 2025: row[2025] * 2 }));
         if (name === "over") utils.sheet_add_json(Shops, rows, { origin: "A2", skipHeader: true });
         else book.Sheets.Shops = utils.json_to_sheet(rows);
         xlsx.writeFile(book, name + ".xlsx");
       }
       const turned = utils.sheet_to_json(xlsx.readFile("shops.xlsx").Sheets.Shops).map(({ City, ...row }) => ({ City, ...row }));
       console.log(utils.sheet_to_csv(utils.json_to_sheet(turned)).split("\\n")[0]);`,
      "shops.xlsx",
    ),
    "Done.",
  ]);
  const shops = new ExcelJS.Workbook();
  // The last column is multiplied by the factor: 1 gives the workbook as it was, 2 what has to
  // come out. The phone number with its zero is a text.
  const rows = (factor: number) => [
    ["Shop", "Phone", "City", "Fax", 2024, 2025],
    ["One", null, "Rome", null, 10, 20 * factor],
    ["Two", "030", "Bonn", null, 30, 40 * factor],
  ];
  shops.addWorksheet("Shops").addRows(rows(1));
  await shops.xlsx.writeFile(path.join(cwd, "shops.xlsx"));
  await prompt("Go", { approval: "never" });
  // This script has put the city first on purpose, so the columns aren't those of the workbook,
  // and the usual order of the keys holds: years first, then as the keys appear. The phone is
  // last, since only the second row has one.
  expect(toolResults()).toEqual(["2024,2025,City,Shop,Phone\nover.xlsx is written.\nanew.xlsx is written."]);
  for (const name of ["over", "anew"]) {
    const made = new ExcelJS.Workbook();
    await made.xlsx.readFile(path.join(cwd, `${name}.xlsx`));
    const found = [1, 2, 3].map((row) =>
      [1, 2, 3, 4, 5, 6].map((column) => made.getWorksheet("Shops")?.getRow(row).getCell(column).value),
    );
    // Empty cells are compared, too, so a value that has slipped into the column of the fax would
    // be found.
    expect(found).toEqual(rows(2));
  }
});

// Five scripts change the layout instead of the rows: one takes away the first column, one a row,
// two rename a column of a table, and the last turns the order of the sheets round.
test("where a script deletes a column or row, or names a table's columns anew, all sums hold and Excel opens the workbook", async () => {
  const { cwd, prompt, toolResults } = await startConversation([
    run(
      `const { utils } = xlsx, change = (name, revise) => {
         const book = xlsx.readFile("cash.xlsx");
         revise(book, utils.sheet_to_json(book.Sheets.Cash, { header: 1 }));
         xlsx.writeFile(book, name + ".xlsx");
       };
       change("narrow", ({ Sheets }, rows) => { Sheets.Cash = utils.aoa_to_sheet(rows.map(([, ...others]) => others)); });
       change("short", ({ Sheets }, rows) => { Sheets.Cash = utils.aoa_to_sheet(rows.toSpliced(2, 1)); });
       change("next", ({ Sheets }) => { Sheets.Plan.B1.v = 2027; });
       change("double", ({ Sheets }) => { Sheets.Plan.B1.v = "Item"; });
       change("other", (book) => { book.SheetNames.reverse(); });`,
      "cash.xlsx",
    ),
    "Done.",
  ]);
  const cash = cashBook();
  // The headings of a table have to be texts and different from each other. One script sets the
  // year as a number, another uses the name of the first column a second time.
  cash.addWorksheet("Plan").addTable({
    name: "Costs",
    ref: "A1",
    columns: [{ name: "Item" }, { name: "2026" }],
    rows: [["Rent", 500]],
  });
  // The first formula has to follow the list when its columns or rows move. The second can't be
  // worked out here, so its 42 has to come through as it is.
  const sum = cash.addWorksheet("Sum");
  sum.getCell("A1").value = { formula: "SUM(Cash!B2:B4)", result: 12 };
  // Only other programs calculate these.
  sum.getCell("A2").value = { formula: "BESSELI(Plan!B2,1)+[1]Bank!$B$2", result: 42 };
  await cash.xlsx.writeFile(path.join(cwd, "cash.xlsx"));
  await prompt("Go", { approval: "never" });
  const written = ["narrow", "short", "next", "double", "other"].map((name) => `${name}.xlsx is written.`);
  // Only two of the five workbooks are made anew: the one that has lost a column and the one whose
  // table would have two columns of the same name. The others keep everything.
  expect(toolResults()).toEqual([
    written.map((line, at) => (at === 0 || at === 3 ? line + AS_NEW : line)).join("\n"),
  ]);
  const cellsOf = async (name: string, ...cells: readonly (readonly [sheet: string, cell: string])[]) => {
    const book = new ExcelJS.Workbook();
    await book.xlsx.readFile(path.join(cwd, name));
    return cells.map(([sheet, cell]) => book.getWorksheet(sheet)?.getCell(cell).value);
  };
  // The amounts have moved from B to A, and the sum has gone with them.
  expect(await cellsOf("narrow.xlsx", ["Sum", "A1"])).toEqual([{ formula: "SUM(Cash!A2:A4)", result: 12 }]);
  // Without Tuesday, the balance of Wednesday is 10 + 5 = 15. Its formula names the row above once
  // more, and the sum is one row shorter.
  expect(await cellsOf("short.xlsx", ["Cash", "C3"], ["Sum", "A1"])).toEqual([
    { formula: "C2+B3", result: 15 },
    { formula: "SUM(Cash!B2:B3)", result: 15 },
  ]);
  // The number that the script gave as a heading has become a text.
  expect(await cellsOf("next.xlsx", ["Plan", "B1"], ["Sum", "A2"])).toMatchObject(["2027", { result: 42 }]);
  const other = unzipSync(await readFile(path.join(cwd, "other.xlsx")));
  const chosen = Object.entries(other).filter(
    ([name, bytes]) => name.startsWith("xl/worksheets/") && strFromU8(bytes).includes("tabSelected"),
  );
  // After the sheets have changed places, no sheet may still be marked as the selected one.
  expect(chosen).toEqual([]);
});

// Links and comments are kept beside the cells in a workbook and name them by their address. If
// the rows move and the addresses don't, one person gets the link of another. The script sees the
// texts only and reverses the list or keeps one row of it.
test("in a list that a script sorts or takes a part of, nobody's mail address, link or comment stands at somebody else's name", async () => {
  const { cwd, prompt } = await startConversation([
    run(
      `const change = (name, changed) => {
         const book = xlsx.readFile("people.xlsx"), rows = xlsx.utils.sheet_to_json(book.Sheets.People);
         book.Sheets.People = xlsx.utils.json_to_sheet(changed(rows));
         xlsx.writeFile(book, name);
       };
       change("sorted.xlsx", (rows) => rows.reverse());
       change("lee.xlsx", (rows) => rows.filter(({ Name }) => Name === "Lee"));`,
      "people.xlsx",
    ),
    "Done.",
  ]);
  const book = new ExcelJS.Workbook();
  const people = book.addWorksheet("People");
  const names: readonly string[] = ["Kim", "Ann", "Lee"];
  const linked = (text: string, hyperlink: string) => ({ text, hyperlink });
  const mailOf = (name: string) => linked(`${name}@a.de`, `mailto:${name}@a.de`);
  people.addRow(["Name", "Mail", "Page", "City", "State", "Class"]);
  for (const name of names)
    people.addRow([name, mailOf(name), linked("Open", `https://a.de/${name}`), "Berlin", "open", "A"]);
  // The comment is at the first of the three people, who is last after sorting and gone from the
  // second file.
  people.getCell("A2").note = "Kim pays late";
  await book.xlsx.writeFile(path.join(cwd, "people.xlsx"));
  await prompt("Go", { approval: "never" });
  for (const [file, expected] of [
    ["sorted.xlsx", names.toReversed()],
    ["lee.xlsx", ["Lee"]],
  ] as [string, string[]][]) {
    const made = new ExcelJS.Workbook();
    await made.xlsx.readFile(path.join(cwd, file));
    const sheet = made.getWorksheet("People");
    expect(sheet?.getColumn(2).values.slice(2)).toEqual(expected.map(mailOf));
    for (const [index, name] of expected.entries())
      expect(sheet?.getCell(index + 2, 3).value).toEqual(linked("Open", `https://a.de/${name}`));
    // In the sorted file, the comment has moved from the second row to the fourth. In the other
    // one `indexOf` gives -1, so this looks at A1, the heading, where no comment may have been
    // left behind.
    expect(sheet?.getCell(expected.indexOf("Kim") + 2, 1).note !== undefined).toBe(expected.length > 1);
    const parts = Object.values(unzipSync(await readFile(path.join(cwd, file)))).map((part) =>
      strFromU8(part),
    );
    // Whoever is sent the one row must not find the others anywhere in the archive, neither among
    // the shared texts nor in links or comments.
    if (expected.length === 1) expect(parts.join("\n")).not.toMatch(/Kim|Ann/);
  }
});

// A PDF can have two passwords. The one of the owner limits changes, and the file still opens for
// everyone if that of the user is empty. The payslip has both set and can't be read without the
// second. The statement has only the first, and its page has to arrive with its words, which a
// plain copy of encrypted content would not have.
test("a PDF that is locked against changes is joined with all that is on its pages, and one with a password asks for it", async () => {
  const join = (name: string, settings: string) =>
    run(
      `const one = await pdf.PDFDocument.load(files["${name}"], ${settings}), all = await pdf.PDFDocument.create();
       for (const page of await all.copyPages(one, [0])) all.addPage(page);
       out["all.pdf"] = await all.save();`,
      name,
    );
  const { cwd, prompt, toolResults } = await startConversation([
    join("payslip.pdf", "{}"),
    join("statement.pdf", "{ ignoreEncryption: true }"),
    { tool: "read_file", input: { path: "all.pdf" } },
    "Done.",
  ]);
  // The script gives the library `ignoreEncryption` for the statement and no option for the
  // payslip. Only the second run writes all.pdf, so what `read_file` finds in it comes from the
  // statement.
  for (const [name, userPassword] of [
    ["statement.pdf", ""],
    ["payslip.pdf", "mine"],
  ] as const) {
    const document = await PDFDocument.create();
    document.addPage().drawText("Balance");
    document.encrypt({ ownerPassword: "bank", userPassword });
    await writeFile(path.join(cwd, name), await document.save());
  }
  await prompt("Go", { approval: "never" });
  expect(toolResults()).toEqual([
    expect.stringContaining("opens only with its password"),
    "all.pdf is written.",
    expect.stringContaining("Balance"),
  ]);
});

// A rectangle only covers the words, which remain in the file. The two scripts differ in the
// opacity alone: a box that one can see through hides nothing, so there is nothing to warn of.
// Both also take the safer way, where the page becomes a picture and the box is drawn on that.
// This must not bring the warning, or the second result would begin with it.
test("who draws a black box over a PDF's words hears that these can still be copied, and how they go", async () => {
  const draw = (size: string) =>
    run(
      `const one = await pdf.PDFDocument.load(files["pay.pdf"]), [page] = one.getPages();
       page.drawRectangle(${size});
       const all = await pdf.PDFDocument.create(), picture = await all.embedJpg(await jpeg(files["pay.pdf"], 500, 1)), blank = all.addPage();
       blank.drawImage(picture);
       blank.drawRectangle({ width: 90, height: 90 });
       out["black.pdf"] = await all.save();`,
      "pay.pdf",
    );
  const { cwd, prompt, toolResults } = await startConversation([
    draw("{ width: 90, height: 90 }"),
    draw("{ width: 90, height: 90, opacity: 0.3 }"),
    "Done.",
  ]);
  await writeFile(path.join(cwd, "pay.pdf"), samplePdf("Salary"));
  await prompt("Go", { approval: "never" });
  expect(toolResults()).toEqual([
    expect.stringMatching(/^What lies under a rectangle stays.*\nblack\.pdf is written\./),
    expect.stringMatching(/^black\.pdf is written\./),
  ]);
});

// The script copies the first page into a new file. In the other it takes out the third and the
// second, and puts the third back in front, so two pages are left in turned order. The second
// person must then be gone from both files, with text, picture, form entry and bookmark, while the
// page that was only moved keeps all of its own.
test("a page that a script moves in a PDF isn't lost, and one that it takes out or leaves behind isn't in the file any more", async () => {
  const { cwd, prompt, toolResults } = await startConversation([
    run(
      `const [moved, part] = [await pdf.PDFDocument.load(files["pay.pdf"]), await pdf.PDFDocument.create()];
       const [page] = await part.copyPages(moved, [0]);
       part.addPage(page);
       out["ann.pdf"] = await part.save();
       const last = moved.getPage(2);
       moved.removePage(2);
       moved.removePage(1);
       moved.insertPage(0, last);
       out["moved.pdf"] = await moved.save();`,
      "pay.pdf",
    ),
    "Done.",
  ]);
  const document = await PDFDocument.create();
  const pages = ["Ann", "Ben", "Kim"].map((name) => {
    const page = document.addPage();
    page.drawText(name);
    // Each person gets a field in one shared form. Its value is kept in the form as well as at the
    // page, so removing the page alone would leave it.
    const entry = document.getForm().createTextField(`pay.of${name}`);
    entry.setText(`${name}1`);
    entry.addToPage(page);
    return page;
  });
  // A link on the first page leads to the second. It would keep that page in the file even after
  // it has been taken out.
  const link = { Type: "Annot", Subtype: "Link", Rect: [0, 0, 9, 9], Dest: [pages[1]?.ref ?? null, "Fit"] };
  const { context: all } = document;
  pages[0]?.node.addAnnot(all.register(all.obj(link)));
  // As LibreOffice writes them: each page lists the pictures of all, and a bookmark names each.
  const names = ["Ann", "Ben", "Kim"];
  const pictures = names.map((name) => [name, all.register(all.flateStream(`Picture of ${name}`))]);
  // The colours are used by all pages and have to survive, unlike the pictures, which are listed
  // everywhere but drawn on one page each.
  const colours = all.obj({ DefaultRGB: ["ICCBased", all.register(all.flateStream("Colours"))] });
  // The numbers are reserved first, because the outline and its bookmarks refer to one another
  // before any of them exists.
  const [outline, ...bookmarks] = ["", ...names].map(() => all.nextRef());
  for (const [at, page] of pages.entries()) {
    page.node.Resources()?.set(PDFName.of("XObject"), all.obj(Object.fromEntries(pictures)));
    page.node.Resources()?.set(PDFName.of("ColorSpace"), colours);
    page.pushOperators(drawObject(names[at] ?? ""));
    // The first bookmark has none before it and the last none behind it: the index then gives
    // undefined, for which null is put in.
    const [Prev = null, Next = null] = [bookmarks[at - 1], bookmarks[at + 1]];
    const Title = PDFString.of(`Pay of ${names[at]}`);
    const bookmark = { Title, Parent: outline ?? null, Prev, Next, Dest: [page.ref, "Fit"] };
    all.assign(bookmarks[at] ?? all.nextRef(), all.obj(bookmark));
  }
  const [First = null, , Last = null] = bookmarks;
  if (outline) all.assign(outline, all.obj({ First, Last, Count: 3 }));
  document.catalog.set(PDFName.of("Outlines"), outline ?? all.nextRef());
  await writeFile(path.join(cwd, "pay.pdf"), await document.save());
  await prompt("Go", { approval: "never" });
  expect(toolResults()).toEqual(["ann.pdf is written.\nmoved.pdf is written."]);
  for (const [name, expected] of [
    ["ann.pdf", ["Ann"]],
    ["moved.pdf", ["Kim", "Ann"]],
  ] as const) {
    const bytes = await readFile(path.join(cwd, name));
    // The `$` leaves out the form entries, which have a 1 behind the name, so just the text of the
    // pages counts, in their order.
    expect((await runOfficeJob("text", [bytes, ".pdf"])).match(/\b(?:Ann|Ben|Kim)$/gm)).toEqual(expected);
    const { context } = await PDFDocument.load(bytes);
    // Lists whatever objects the file still has, packed streams in plain text, so that a piece
    // which no page shows any more is found as well.
    const parts = context
      .enumerateIndirectObjects()
      .map(([, part]) =>
        part instanceof PDFRawStream ? strFromU8(decodePDFRawStream(part).decode(), true) : String(part),
      );
    expect(new Set(parts.join("\n").match(/(?<=Picture of )\w+/g))).toEqual(new Set(expected));
    expect(parts).toContain("Colours");
    // The file with the copied page is a new one and has no bookmarks. The other keeps the two
    // whose pages are left.
    const titles = new Set(parts.join("\n").match(/(?<=Pay of )\w+/g));
    expect(titles).toEqual(new Set(name === "ann.pdf" ? [] : expected));
    // pdf-lib writes drawn text as hexadecimal digits, and these three are the names letter by
    // letter, as 41 6E 6E is Ann.
    const stored = parts.join("\n").match(/(?<=<)(?:416E6E|42656E|4B696D)/g);
    // Form values are stored with two bytes for each letter behind the mark FEFF. The two digits
    // that are taken here are the first letter, which is different for each of the three.
    const entered = parts.join("\n").match(/(?<=\/V <FEFF00)\w\w/g);
    const initials = expected.map((word) => Buffer.from(word.slice(0, 1)).toString("hex"));
    expect(new Set(entered)).toEqual(new Set(initials.map((initial) => initial.toUpperCase())));
    expect(new Set(stored)).toEqual(
      new Set(expected.map((word) => Buffer.from(word).toString("hex").toUpperCase())),
    );
  }
});

// One letter is filled in twice, once under a name with an umlaut and once under a Chinese one,
// which also become the names of the files. The day is joined to a text and has to read as
// 2026-03-01 there.
test("a script fills in a letter for each of many people, with a picture, and the letter keeps its looks", async () => {
  const { cwd, prompt, toolResults } = await startConversation([
    run(
      `const { ImageRun, PatchType, TextRun, patchDocument } = docx, data = files["letter.docx"];
       const sign = new ImageRun({ type: "jpg", data: await jpeg(files["sign.png"]), transformation: { width: 40, height: 20 } });
       const place = (part) => ({ type: PatchType.PARAGRAPH, children: [part] });
       for (const name of ["Müller", "李雷"])
         out[name + ".docx"] = await patchDocument({ data, patches: { name: place(new TextRun(name + " " + new Date(2026, 2, 1))), sign: place(sign) } });`,
      "letter.docx",
      "sign.png",
    ),
    "Done.",
  ]);
  // The mark for the name is split between a bold piece and a plain one, as happens in letters
  // that people have edited. It has to be found across both, and the bold type before it must
  // stay.
  const [bold, text] = [new TextRun({ text: "Dear {{na", bold: true }), new TextRun("me}}, {{sign}}")];
  const logo = await createCanvas(90, 90).encode("png");
  const head = new ImageRun({ type: "png", data: logo, transformation: { width: 9, height: 9 } });
  const letter = new Document({
    sections: [{ children: [new Paragraph({ children: [head, bold, text] })] }],
  });
  await writeFile(path.join(cwd, "letter.docx"), await Packer.toBuffer(letter));
  await writeFile(path.join(cwd, "sign.png"), await createCanvas(40, 20).encode("png"));
  await prompt("Go", { approval: "never" });
  expect(toolResults()).toEqual(["Müller.docx is written.\n李雷.docx is written."]);
  const { "word/document.xml": xml = new Uint8Array(), ...parts } = unzipSync(
    await readFile(path.join(cwd, "李雷.docx")),
  );
  // What stands before, between and behind the marks has to be there in this order: the bold
  // greeting, the name with the day, the comma, and the picture of the signature.
  expect(strFromU8(xml)).toMatch(/<w:b\/>[^]*>Dear <[^]*>李雷 2026-03-01<[^]*>, <[^]*<w:drawing>/);
  // The picture that was in the letter has its own bytes still, and the signature is there beside
  // it as a JPEG.
  expect(Object.values(parts)).toContainEqual(new Uint8Array(logo));
  expect(Object.keys(parts)).toContainEqual(expect.stringMatching(/^word\/media\/.*\.jpg$/));
});

// The extension alone doesn't make a document of a template: the list of content types inside the
// archive names the kind as well, and the two have to agree. The script doesn't patch anything, so
// this is the one thing that has to change.
test("what a script makes of a template opens as a document", async () => {
  const { cwd, prompt } = await startConversation([
    run(
      `out["Ann.docx"] = await docx.patchDocument({ data: files["letter.dotx"], patches: {} });`,
      "letter.dotx",
    ),
    "Done.",
  ]);
  const kind = (type: string) => `wordprocessingml.${type}.main+xml`;
  const letter = await Packer.toBuffer(
    new Document({ sections: [{ children: [new Paragraph("Dear Ann")] }] }),
  );
  const { "[Content_Types].xml": types = new Uint8Array(), ...parts } = unzipSync(letter);
  // A template is made from a finished letter by exchanging the kind in that list. The other parts
  // stay as they are.
  const template = strFromU8(types).replace(kind("document"), kind("template"));
  await writeFile(
    path.join(cwd, "letter.dotx"),
    zipSync({ ...parts, "[Content_Types].xml": strToU8(template) }),
  );
  await prompt("Go", { approval: "never" });
  const made = unzipSync(await readFile(path.join(cwd, "Ann.docx")));
  expect(strFromU8(made["[Content_Types].xml"] ?? new Uint8Array())).toContain(kind("document"));
});

// The script catches the failure of each file on its own, so one that is locked doesn't keep the
// others from being read. The message has to name the file, as the script prints nothing else for
// it.
test("a script reads what many invoices say at once, and is told which one it can't read", async () => {
  const names = ["a.pdf", "b.pdf", "offer.docx", "locked.pdf"];
  const { cwd, prompt, toolResults } = await startConversation([
    run(
      `for (const name of ${JSON.stringify(names)})
         try { console.log(name, /First|Second|Sales/.exec(text(name))[0]); } catch (failure) { console.log(failure.message); }`,
      ...names,
    ),
    "Done.",
  ]);
  const locked = await PDFDocument.create();
  locked.addPage();
  locked.encrypt({ ownerPassword: "bank", userPassword: "mine" });
  await writeFile(path.join(cwd, "a.pdf"), samplePdf("First"));
  await writeFile(path.join(cwd, "b.pdf"), samplePdf("Second"));
  await writeFile(path.join(cwd, "offer.docx"), await sampleDocument());
  await writeFile(path.join(cwd, "locked.pdf"), await locked.save());
  await prompt("Go", { approval: "never" });
  expect(toolResults()).toEqual([
    expect.stringMatching(/^a\.pdf First\nb\.pdf Second\noffer\.docx Sales\nlocked\.pdf can't be read/),
  ]);
});

// Timers in the machine take no time, so one of 60 seconds would win the race against a photo if
// it ran first. Work of the host therefore comes before timers. The last line starts a picture
// without awaiting it, and that file has to be written nevertheless, as the host's work goes on
// after the script's end.
test("photos of any kind and pages of PDFs become small pictures for mails and PDFs, and slides take pictures by their paths", async () => {
  const { cwd, prompt, toolResults } = await startConversation([
    run(
      `const all = await pdf.PDFDocument.create(), late = new Promise((_, reject) => setTimeout(reject, 60_000));
       const photo = await all.embedJpg(await Promise.race([jpeg(files["photo.webp"], 100), late]));
       const slides = new Slides();
       slides.addSlide().addImage({ path: "logo.png", w: 4, h: 2 });
       const parts = zip.unzipSync(await slides.write());
       const { width, height } = await all.embedJpg(await jpeg(files["a.pdf"], 2000, 2));
       console.log(photo.width, photo.height, Math.max(width, height), Object.values(parts).some(({ length }) => length === files["logo.png"].length));
       ["logo.png"].forEach(async (name) => { out["small.jpg"] = await jpeg(files[name], 10); });`,
      "photo.webp",
      "logo.png",
      "a.pdf",
    ),
    "Done.",
  ]);
  await writeFile(path.join(cwd, "a.pdf"), samplePdf("Second", 2));
  // The photo is 400 by 200, so a longest edge of 100 makes it 100 by 50.
  await writeFile(path.join(cwd, "photo.webp"), await createCanvas(400, 200).encode("webp"));
  await writeFile(path.join(cwd, "logo.png"), await createCanvas(40, 20).encode("png"));
  await prompt("Go", { approval: "never" });
  // The page of the PDF is drawn at 2000 on its longer edge and not enlarged from a smaller
  // picture, of which only the edge is checked. The logo is found among the parts of the slides by
  // its length in bytes, which tells that its path has led to the file.
  expect(toolResults()).toEqual([expect.stringMatching(/^100 50 2000 true\n.*small\.jpg/)]);
});

// The picture is twice as high as wide, while the script gives it a room of 4 to 3. It has to
// shrink into that room instead of being stretched.
test("in reports and slides, pictures keep their proportions in the room that a script gives them", async () => {
  const { cwd, prompt } = await startConversation([
    run(
      `const { Document, ImageRun, Packer, Paragraph } = docx, sign = files["tall.png"];
       const photo = new ImageRun({ type: "jpg", data: await jpeg(sign), transformation: { width: 400, height: 300 } });
       out["a.docx"] = await Packer.toBuffer(new Document({ sections: [{ children: [new Paragraph({ children: [photo] })] }] }));
       const slides = new Slides();
       slides.addSlide().addImage({ path: "tall.png", x: 1, y: 1, w: 4, h: 3 });
       out["a.pptx"] = await slides.write();`,
      "tall.png",
    ),
    "Done.",
  ]);
  await writeFile(path.join(cwd, "tall.png"), await createCanvas(20, 40).encode("png"));
  await prompt("Go", { approval: "never" });
  const partOf = async (file: string, name: string) =>
    strFromU8(unzipSync(await readFile(path.join(cwd, file)))[name] ?? new Uint8Array());
  // At a height of 300 the width is 150. Word counts 9,525 units for a pixel, which gives
  // 1,428,750 and 2,857,500.
  expect(await partOf("a.docx", "word/document.xml")).toContain('<wp:extent cx="1428750" cy="2857500"/>');
  // In a room of 4 by 3 inches, the picture is 1.5 by 3. At 914,400 units for an inch that is
  // 1,371,600 by 2,743,200. It is centred: the left edge moves from 1 inch to 1 + (4 - 1.5) / 2 =
  // 2.25 inches, while the upper one stays.
  expect(await partOf("a.pptx", "ppt/slides/slide1.xml")).toMatch(
    /<a:off x="2057400" y="914400"\/>\s*<a:ext cx="1371600" cy="2743200"\/>/,
  );
});

// A camera may store a photo lying down and only note how it has to be turned. The script uses the
// photo in each way that the libraries offer: in a PDF, in a report, and in slides by its path and
// as a data URL. In all of them the pixels themselves have to be turned.
test("a photo that was taken upright stands so in PDFs, reports and slides, which don't read how the phone was held", async () => {
  const { cwd, prompt, toolResults } = await startConversation([
    run(
      `const { Document, ImageRun, Packer, Paragraph } = docx, photo = files["photo.jpg"];
       const all = await pdf.PDFDocument.create(), picture = await all.embedJpg(photo);
       all.addPage([picture.width, picture.height]).drawImage(picture);
       out["a.pdf"] = await all.save();
       const image = new ImageRun({ type: "jpg", data: photo, transformation: { width: 400, height: 300 } });
       out["a.docx"] = await Packer.toBuffer(new Document({ sections: [{ children: [new Paragraph({ children: [image] })] }] }));
       const slides = new Slides(), place = { x: 1, y: 1, w: 4, h: 3 };
       slides.addSlide().addImage({ path: "photo.jpg", ...place });
       slides.addSlide().addImage({ data: "data:image/jpeg;base64," + photo.toBase64(), ...place });
       out["a.pptx"] = await slides.write();`,
      "photo.jpg",
    ),
    "Done.",
  ]);
  // The note goes in directly behind the two bytes that open a JPEG. The picture itself is left at
  // 40 by 20, so a size of 20 by 40 below can only come from turning it.
  const [start, rest] = [Buffer.from("ffd8", "hex"), (await createCanvas(40, 20).encode("jpeg")).subarray(2)];
  const turned = "ffe10022457869660000" + "4d4d002a00000008000101120003000000010006" + "000000000000";
  await writeFile(path.join(cwd, "photo.jpg"), Buffer.concat([start, Buffer.from(turned, "hex"), rest]));
  await prompt("Go", { approval: "never" });
  expect(toolResults()).toEqual(["a.pdf is written.\na.docx is written.\na.pptx is written."]);
  const page = (await PDFDocument.load(await readFile(path.join(cwd, "a.pdf")))).getPage(0);
  // The script takes the page's size from the picture, so this shows what `embedJpg` has told it.
  expect(page.getSize()).toEqual({ width: 20, height: 40 });
  for (const [name, count] of [
    ["a.docx", 1],
    ["a.pptx", 2],
  ] as const) {
    const parts = Object.entries(unzipSync(await readFile(path.join(cwd, name))));
    const sizes = parts.flatMap(([part, bytes]) =>
      part.endsWith(".jpg") || part.endsWith(".jpeg") ? [readImageSize(bytes)] : [],
    );
    expect(sizes).toEqual(Array.from({ length: count }, () => ({ width: 20, height: 40 })));
    const xml = parts
      .map(([part, bytes]) => (/document|slide\d/.test(part) ? strFromU8(bytes) : ""))
      .join("");
    // The sizes are those of the upright picture in the test before, in a report or on a slide.
    // The room was meant for a photo that lies, so it has to be fitted after turning.
    expect(xml).toMatch(/<(?:wp:extent|a:ext) cx="(?:1428750" cy="2857500|1371600" cy="2743200)"/);
  }
});

// The second script fills in one word, and the third starts from its file with a long text. The
// size that was chosen for the short entry must not be kept for the long one. The text has 40
// times 32 characters less the last blank, which is 1,279 in a field of 300 by 120.
test("an entry in a form is as large as one types it, and the next one, too, has room for all of its words", async () => {
  const fill = (from: string, to: string, entry: string) =>
    run(
      `const form = await pdf.PDFDocument.load(files["${from}"]);
       form.getForm().getTextField("Reason").setText("${entry}");
       out["${to}"] = await form.save();`,
      from,
    );
  const { cwd, prompt } = await startConversation([
    run(
      `const form = await pdf.PDFDocument.create(), field = form.getForm().createTextField("Reason");
       field.enableMultiline();
       field.addToPage(form.addPage(), { width: 300, height: 120 });
       out["form.pdf"] = await form.save();`,
    ),
    fill("form.pdf", "may.pdf", "None"),
    fill("may.pdf", "june.pdf", "We visit our family at the sea. ".repeat(40).trim()),
    "Done.",
  ]);
  await prompt("Go", { approval: "never" });
  // The size is taken from the drawn look of the field, where it stands before the operator Tf,
  // since this is what a reader shows. Without such a look the test fails with a message of its
  // own.
  const sizes = ["may.pdf", "june.pdf"].map(async (name) => {
    const document = await PDFDocument.load(await readFile(path.join(cwd, name)));
    const [widget] = document.getForm().getTextField("Reason").acroField.getWidgets();
    const look = widget?.getAppearances()?.normal;
    if (!(look instanceof PDFRawStream)) throw new Error("The entry isn't shown");
    return Number(/([\d.]+) Tf/.exec(strFromU8(decodePDFRawStream(look).decode(), true))?.[1]);
  });
  const [may, june] = await Promise.all(sizes);
  // A single word would fit at a much larger size, but is written at an ordinary 12. The long text
  // has to go below 9 to fit.
  expect(may).toBe(12);
  expect(june).toBeLessThan(9);
});

// Each script makes one mistake and its result has to name it. The third line in the fourth script
// is really its third, since the script begins on the first line of what is run. What it had
// printed is still shown, behind the failure. The one that fills the memory asks for 256 MiB at a
// time, so it meets the limit of 1 GiB at the fourth piece at the latest.
test("a script reaches nothing but its files, and whoever wrote a wrong one learns what is wrong and where", async () => {
  const { cwd, prompt, toolResults } = await startConversation([
    [
      run(`console.log([typeof fetch, typeof process, typeof require, typeof WebAssembly].join());`),
      run(`await import("node:fs");`),
      run(`text("notes.txt")`),
      run(`out["a.txt"] = "A";\nconsole.log("so far");\nnothing.there();`),
      run(`out["a.docx"] = "A";`),
      run(`out["a.txt"] = new Promise(() => {});`),
      run(`await new Promise(() => {});`),
      run(`const all = [];\nfor (;;) all.push(new Uint8Array(1 << 28));`),
      run(`out["a.txt"] = "A"; out[".git/hooks/pre-commit"] = "touch found";`),
    ],
    "Done.",
  ]);
  // The file is in the folder, but no script is given it.
  await writeFile(path.join(cwd, "notes.txt"), "secret");
  await prompt("Go");
  expect(toolResults()).toEqual([
    "undefined,undefined,undefined,undefined",
    expect.stringContaining("could not load module"),
    expect.stringContaining("notes.txt isn't among the files"),
    "Failed: ReferenceError: nothing is not defined (line 3)\nNothing is written.\nso far",
    expect.stringContaining("Put its bytes into out"),
    expect.stringContaining('out["a.txt"] is neither text nor bytes: await it.'),
    expect.stringContaining("awaits something that never comes"),
    expect.stringContaining("out of memory"),
    expect.stringContaining("Programs run what is in .git/hooks/pre-commit"),
  ]);
  // Two of the scripts have put a good text under this name before something else went wrong. A
  // script writes everything or nothing, so the file must not exist.
  await expect(readFile(path.join(cwd, "a.txt"))).rejects.toThrow();
});

// A file that exists can be replaced only if the script was given it or an earlier one has made
// it. The first run isn't given the list and is refused; the second is and may write. The slides
// are replaced by the second run of the same script, and once more after the session was closed
// and loaded, so what was made has to be remembered beyond it. The letter was given, but is
// refused in favour of changing passages.
test("a script replaces what it was given or has made, also after a restart, but nobody else's document", async () => {
  const write = (name: string, ...files: string[]) => run(`out["${name}"] = "größer\\n";`, ...files);
  const slides = run(`out["year.pptx"] = await new Slides().write();`);
  const document = run(`out["offer.docx"] = files["offer.docx"];`, "offer.docx");
  const { cwd, runtime, session, settings, prompt, toolResults } = await startConversation([
    [write("prices.txt"), write("prices.txt", "prices.txt"), document, slides, slides],
    "Done.",
    [slides],
    "Done.",
  ]);
  const prices = path.join(cwd, "prices.txt");
  await writeFile(prices, await encodeStored("groß\r\n", "windows-1252"));
  await writeFile(path.join(cwd, "offer.docx"), await sampleDocument());
  await prompt("Go");
  expect(toolResults()).toEqual([
    expect.stringContaining("prices.txt exists"),
    expect.stringContaining("prices.txt is written. What was in it before is kept as"),
    expect.stringContaining("change passages with edit_file"),
    "year.pptx is written.",
    "year.pptx is written.",
  ]);
  // The script wrote UTF-8 text with a plain line feed. The file had windows-1252 and Windows line
  // ends, and keeps both.
  expect(await readFile(prices)).toEqual(await encodeStored("größer\r\n", "windows-1252"));
  await runtime.call("session/close", { sessionId: session });
  const _meta = { corvane: { runtimeEnvironment: settings } };
  await runtime.call("session/load", { sessionId: session, cwd, mcpServers: [], _meta });
  await prompt("Once more");
  expect(toolResults().at(-1)).toContain("year.pptx is written.");
});

// The approval "always" asks before each change, but the two files of one script belong together:
// there is one question, with both names and both contents, and one answer lets both be written.
test("who is asked about each change sees once all that a script writes", async () => {
  const { cwd, runtime, prompt, toolResults } = await startConversation(
    [run(`for (const name of ["a.txt", "b.txt"]) out[name] = name + " is new";`), "Done."],
    { answer: () => ({ outcome: { outcome: "selected", optionId: "allow_once" } }) },
  );
  await prompt("Go", { approval: "always", requester: { locale: "en-US" } });
  expect(runtime.requests.map(({ params }) => askedText(params))).toEqual([
    expect.stringMatching(/Write a\.txt, b\.txt[^]*a\.txt is new[^]*b\.txt is new/),
  ]);
  expect(toolResults()).toEqual(["a.txt is written.\nb.txt is written."]);
  expect(await readFile(path.join(cwd, "b.txt"), "utf8")).toBe("b.txt is new");
});
