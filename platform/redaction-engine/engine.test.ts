/*
 * Tests the Python redaction engine from outside, through processes that take and give lines of
 * JSON. A temporary copy of the engine is set up first. Most tests then go through redact, which
 * writes an input, has serve pass it to one shared process, and reads back the receipt and the
 * copy. The shared process answers in turn, so calls to redact must not overlap; run starts a
 * process of its own for a single command. Office files are built in the tests from just the parts
 * that matter there.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { cp, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { createInterface } from "node:readline";
import { text as readText } from "node:stream/consumers";
import { inflateRawSync } from "node:zlib";
import { desensitizationArtifactMediaTypes } from "@corvane/client-sdk/desensitization/formats.ts";
import { desensitizationTypes } from "@corvane/client-sdk/desensitization/policy.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { openZip } from "@corvane/client-sdk/zip/reader.ts";
import { writeZip } from "@corvane/client-sdk/zip/writer.ts";
import { afterAll, beforeAll, expect, test } from "vitest";

/**
 * What needs nothing beside Python itself: text, markup and office files, with numbers and addresses of mail.
 * `tests/torture/redaction.ts` tries the rest with a whole release.
 */
let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), "corvane-engine-"));
  // The engine runs from a copy, so the two files written next to it and whatever the tests create
  // stay out of the source folder.
  await cp(path.join(import.meta.dirname, "engine"), folder, { recursive: true });
  const mediaTypes = Object.fromEntries(desensitizationArtifactMediaTypes);
  await writeFile(path.join(folder, "release.json"), JSON.stringify({ version: "1.0.0", mediaTypes }));
  await writeFile(path.join(folder, "resources.json"), "{}");
});
// The process runs from the folder, so it has to end before the folder is removed. Closing its
// input is what ends it. Without any call of serve there is no process, hence the question marks.
afterAll(async () => {
  warm?.child.stdin.end();
  await warm?.ended;
  await rm(folder, { recursive: true, force: true });
});

type Answer = Record<string, unknown>;
/**
 * Everything but ok is optional, since redact falls back to a receipt with nothing else. The
 * expectations also look at fields that aren't declared here, such as mediaType and skippedCount.
 */
interface Receipt {
  readonly ok: boolean;
  readonly code?: string;
  readonly outcome?: string;
  readonly fileName?: string;
  readonly matchedCount?: number;
  readonly warnings?: readonly string[];
}

/**
 * Asks Python for its full path while PATH is still there. The processes get an empty PATH, with
 * which the bare name python3 would not be found.
 */
const python = execFileSync("python3", ["-c", "import sys; print(sys.executable)"], {
  encoding: "utf8",
}).trim();

/**
 * The flag -I keeps Python away from its environment variables and the user's own packages, and -B
 * from writing bytecode into the folder. The list of arguments ends with --resources, whose value
 * is added in the call below.
 */
function start(command: string) {
  const args = ["-I", "-B", path.join(folder, "cli.py"), command, "--resources"];
  const child = spawn(python, [...args, path.join(folder, "resources.json")], {
    stdio: ["pipe", "pipe", "inherit"],
    detached: true,
    // Without the programs that this computer happens to have.
    env: { ...process.env, PATH: "" },
  });
  // The exit is listened for at once. A caller that began to listen only after reading the output
  // could miss it and wait forever.
  return { child, ended: once(child, "exit") };
}

/**
 * Reads the whole output before it waits for the exit, since a process that fills the pipe blocks
 * until someone reads. The last line is the answer; lines before it, such as progress, are
 * dropped.
 */
async function run(command: string, request: object): Promise<Answer> {
  const { child, ended } = start(command);
  child.stdin.end(`${JSON.stringify(request)}\n`);
  const output = await readText(child.stdout);
  await ended;
  return parseJson(output.trim().split("\n").at(-1) ?? "") as Answer;
}

let warm: (ReturnType<typeof start> & { readonly lines: AsyncIterator<string> }) | undefined;

/** Has one process answer all requests for files, as the desktop does. */
async function serve(request: object): Promise<Answer> {
  // The reader of lines is kept together with the process. A new one for each call could lose
  // lines that an earlier one had already taken from the stream.
  if (!warm) {
    const started = start("serve");
    warm = { ...started, lines: createInterface(started.child.stdout)[Symbol.asyncIterator]() };
  }
  // The requestId is the same for each call and nobody compares it, so two calls at once could
  // take each other's answers.
  warm.child.stdin.write(`${JSON.stringify({ requestId: "test", request })}\n`);
  // Passes over progress and returns the first other event, be it a result or an error. If the
  // process ends early, value is undefined and parseJson gets the word "undefined", which isn't
  // JSON.
  for (;;) {
    const { value } = await warm.lines.next();
    const event = parseJson(String(value)) as Answer;
    if (event["event"] !== "progress") return event;
  }
}

/**
 * The three kinds of names are off whatever the strategy. A test that wants one of them turns it
 * on again, as the one about authors does with person.
 */
const withoutNames = (strategy: string) =>
  Object.fromEntries(
    desensitizationTypes.map((type) => [
      type,
      ["person", "address", "organization"].includes(type) ? "off" : strategy,
    ]),
  );

/**
 * The pattern serves as the id too, so two rules in one request need different patterns or ids.
 * What is in more comes last and wins: the rule made from "x\\d" keeps that as its id but searches
 * for "X\\d".
 */
const rule = (pattern: string, more: object = {}) => ({
  id: pattern,
  name: "rule",
  kind: "keyword",
  pattern,
  type: "custom",
  strategy: "replace",
  replacement: "[X]",
  enabled: true,
  ...more,
});

/**
 * The parts are keyed by name, so of two entries with the same name only the later one would be
 * seen.
 */
const unzip = (archive: Uint8Array) =>
  Object.fromEntries(
    Array.from(openZip(archive), (entry) => [entry.name, entry.readSync(Infinity, inflateRawSync)]),
  );
/**
 * A missing part gives an empty text, so an expectation about it fails with a readable difference.
 * TextDecoder also drops a byte order mark at the start, while the toString behind redact's text
 * keeps it.
 */
const textOf = (part?: Uint8Array) => new TextDecoder().decode(part);

/** Redacts one file. Gives its receipt and, of a package, the parts' texts. */
async function redact(name: string, content: string | Uint8Array, options: object = {}) {
  // A new folder for each call keeps the copy of an earlier job from being taken for this one's.
  const place = await mkdtemp(path.join(folder, "job-"));
  const suffix = path.extname(name);
  const [input, output] = [path.join(place, `input-0${suffix}`), path.join(place, `sanitized-0${suffix}`)];
  await writeFile(input, content);
  // The options replace whole entries and aren't merged: with labels of { bankCard: "B" } the four
  // labels given here are gone, and a policy without ocrEnabled has none.
  const answer = await serve({
    files: [{ input, output, fileName: name }],
    policy: { enabled: true, strategy: "replace", types: withoutNames("replace"), ocrEnabled: false },
    rules: [],
    labels: { phone: "电话", email: "邮箱", idCard: "证件", custom: "内容" },
    messages: { formulaUnavailable: "不可用" },
    ...options,
  });
  // An error event has no files, and the receipt is then just { ok: false }.
  const [receipt = { ok: false }] = (answer["files"] ?? []) as Receipt[];
  // No copy is an ordinary outcome: the engine writes none for a refused file or one without
  // findings. The text is then undefined, which several tests check.
  const copy = await readFile(output).catch(() => undefined);
  // A package is told by the letters PK at its start, not by its name. For other files parts is
  // empty, and part gives an empty text for any name.
  const parts = copy?.subarray(0, 2).toString() === "PK" ? unzip(copy) : {};
  const part = (file: string) => textOf(parts[file]);
  return {
    answer,
    receipt,
    text: copy?.toString(),
    parts,
    part,
    all: Object.keys(parts).map(part).join("\n"),
  };
}

const PHONE = "13800138000";
const TYPES = `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"/>`;
/**
 * The test's parts are spread last, so one named like either of the two defaults takes its place.
 */
const packageOf = (parts: Record<string, string | Uint8Array>) =>
  writeZip(
    Object.entries({ "[Content_Types].xml": TYPES, "_rels/.rels": "<Relationships/>", ...parts }).map(
      ([name, content]) => ({ name, content }),
    ),
  );

test("every kind of number is found in each way of writing it, and nothing else", async () => {
  // The identity numbers 110101199003074514 and 11010119900307451X share their first 17 digits,
  // for which only the 4 is the right check character. Both must be found, so a wrong check
  // character alone is no reason to pass a number over.
  const found = {
    phone: [
      PHONE,
      "138 0013 8000",
      "138.0013.8000",
      "+86 138-0013-8000",
      "１３８００１３８０００",
      "138\u200b0013\u200b8000",
      "010-62345678",
      "090-1234-5678",
      "03-1234-5678",
      "02-345-6789",
      "0912-345-678",
      "+1 (415) 555-0132",
      "+33 1 42 68 53 00",
      "+81-3-1234-5678",
      "415.555.0132",
    ],
    idCard: [
      "110101199003074514",
      "11010119900307451X",
      "110101 19900307 4514",
      "110105-1990-01-01-123X",
      "1101 0519 9001 0112 34",
      "1 1 0 1 0 1 1 9 9 0 0 3 0 7 4 5 1 4",
      "900101-1234568",
    ],
    bankCard: [
      "4111 1111 1111 1111",
      "6222021234567890",
      "3782 822463 10005",
      "9558800200135073126",
      "GB82 WEST 1234 5698 7654 32",
    ],
    email: ["li.lei+x@mail.example.com"],
    ip: ["10.0.0.1", "fe80::1:2"],
    amount: ["¥1,200.50", "35.5万元", "USD 20", "3.950,00 €"],
  };
  // Contains the eleven digits of PHONE, but among other letters and digits of a hexadecimal
  // string, where they are no phone number.
  const digest = "e3b0c442a4361980916870c13800138000d27ae41e4649b934";
  // Near misses that must come back unchanged. For example, 4111111111111112 has a Luhn sum of 31
  // where a card needs a multiple of 10, and the GB82 number ends in 33 instead of the 32 that
  // fits its check digits.
  const plain = `版本 1.2.3，订单 20240131001234，时间 12:30:45，第 138 页，4111111111111112，119999999999，100234 20241228 0837，${digest}，6921168500123，GB82 WEST 1234 5698 7654 33，INV03-1234-5678，SF5239790675994，03-2024-0012，0123-456-789，100.200.3000，+12 345 678。`;
  const values = Object.values(found).flat();
  // Each type is its own label, so a value found as the wrong type shows in the text: a phone must
  // become [phone]. The values stand on lines of their own between angle brackets, which have to
  // survive.
  const { text, receipt } = await redact(
    "a.txt",
    `${values.map((value) => `<${value}>`).join("\n")}\n${plain}`,
    {
      labels: Object.fromEntries(Object.keys(found).map((type) => [type, type])),
    },
  );
  // Three numbers follow each other with only spaces or a comma between them. The year must stay,
  // and the identity number and the phone must part at the right space, though both are groups of
  // digits.
  const inRow = await redact("d.txt", "2024 110101 19900307 4514 138 0013 8000, 020 7946 0958.", {
    labels: { phone: "phone", idCard: "idCard" },
  });
  expect(inRow.text).toBe("2024 [idCard] [phone], [phone].");
  // In the path the numbers stand between slashes, and in the second line right between letters.
  // Letters of a word beside a number don't protect it, unlike those of the digest above.
  const addresses =
    "/api/v1/users/phone/13800138000/cards/6222021234567890/orders\ncallbackphonenumberis13800138000pleaseask";
  const inAddresses = await redact("b.txt", addresses, { labels: { phone: "phone", bankCard: "bankCard" } });
  expect(inAddresses.text).toBe(
    "/api/v1/users/phone/[phone]/cards/[bankCard]/orders\ncallbackphonenumberis[phone]pleaseask",
  );
  // No spaces mark the ends here. The first address has to stop before 谢谢, while the second
  // consists of Chinese characters itself and stops at the comma.
  const inChinese = await redact("c.txt", "写信到li.lei@example.com谢谢，张三@公司.中国，服务器fe80::1:2上", {
    labels: { email: "email", ip: "ip" },
  });
  expect(inChinese.text).toBe("写信到[email]谢谢，[email]，服务器[ip]上");
  // This account number has a Luhn sum of 48, so it fails as a card and the words before it have
  // to make up for that. The order number after 账号异常单号 must not profit from the same word, and the
  // amounts must leave the commas before them.
  const inSentence = await redact(
    "e.txt",
    "账号：0200 0033 1902 0123 456，开户行及账号：中国工商银行北京海淀支行 0200003319020123456，账号异常单号202412280837，合计，300元，$25 more",
    {
      labels: { bankCard: "bankCard", amount: "amount" },
    },
  );
  expect(inSentence.text).toBe(
    "账号：[bankCard]，开户行及账号：中国工商银行北京海淀支行 [bankCard]，账号异常单号202412280837，合计，[amount]，[amount] more",
  );
  const expected = Object.entries(found).flatMap(([type, list]) => list.map(() => `<[${type}]>`));
  expect(text?.split("\n")).toEqual([...expected, plain]);
  // The 34 values must give 34 matches: none is found twice, and none in two pieces.
  expect(receipt).toMatchObject({
    matchedCount: values.length,
    outcome: "redacted",
    mediaType: "text/plain",
  });
});

test("replacements stay the same from file to file, and overlapping findings leave nothing between them", async () => {
  const types = withoutNames("consistent");
  const request = { policy: { strategy: "consistent", types }, consistencyKey: "ab".repeat(32) };
  const first = await redact("a.txt", `${PHONE} 13900139000`, { ...request, consistencyState: [] });
  // The state from the first answer carries the numbering on. 13900139000 was the second phone in
  // a.txt, so it is 2 again here, and the new 13700137000 becomes 3.
  const next = await redact("b.txt", `13900139000 13700137000`, {
    ...request,
    consistencyState: first.answer["consistencyState"],
  });
  expect([first.text, next.text]).toEqual(["[电话1] [电话2]", "[电话2] [电话3]"]);
  // No state is handed over here, yet the phone gets 2, because the text already contains [电话1].
  // Using 1 again would make the two look like the same number.
  const again = await redact("e.txt", `[电话1] ${PHONE}`, request);
  expect(again.text).toBe("[电话1] [电话2]");
  // The rule's word is the start of the address. Replacing just that part would leave the rest of
  // the address readable, so the whole address becomes one finding.
  const { text } = await redact("c.txt", "ann.smith@example.com", { rules: [rule("Ann")] });
  expect(text).toBe("[邮箱]");
  const none = await redact("d.txt", "nothing here");
  expect(none.receipt).toMatchObject({ outcome: "no-match", matchedCount: 0, sourceFormat: ".txt" });
  expect(none.text).toBeUndefined();
});

test("a replacement that says what was found elsewhere isn't used, unless that is part of a longer number", async () => {
  // Falcon's replacement would write 13800138001, which the text also contains as a finding, so
  // the label 内容 stands in for it. In Heron's 138001380019 the same digits belong to a longer
  // number, and that replacement is used as it is.
  const rules = [
    rule("Falcon", { replacement: "tel:13800138001" }),
    rule("Heron", { replacement: "138001380019" }),
  ];
  const { text } = await redact("a.txt", `Falcon Heron ${PHONE} 13800138001`, { rules });
  expect(text).toBe("[内容] 138001380019 [电话] [电话]");
});

test("texts keep their characters, whatever encoding they come in", async () => {
  // Python does the encoding, since TextEncoder writes nothing but UTF-8.
  const encode = (text: string, encoding: string) =>
    execFileSync(python, [
      "-c",
      "import sys; sys.stdout.buffer.write(sys.argv[1].encode(sys.argv[2]))",
      text,
      encoding,
    ]);
  const tables = {
    cp1252: "Name;Straße\nJürgen Müller;Königsallee 5\n",
    gb18030: "姓名,电话\n李娜,\n",
    cp950: "姓名,電話\n陳淑芬,\n",
    cp932: "氏名,電話番号\n佐藤 さくら,\n",
    cp949: "이름,전화번호\n김민준,\n",
    "utf-8": "姓名,电话\n李娜,\n",
    "utf-8-sig": "姓名,电话\n李娜,\n",
  };
  // Only utf-8-sig begins with a mark that tells its encoding. For the others the engine has
  // nothing but the bytes to go by. The phone comes after the table's last line break and is a row
  // of its own.
  for (const [encoding, table] of Object.entries(tables)) {
    const { text } = await redact("a.csv", encode(table + PHONE, encoding));
    // Without the mark, Excel would take UTF-8 for something else.
    expect(text).toBe(`${encoding === "utf-8" ? "" : "\ufeff"}${table}[电话]`);
  }
  // The page names its encoding twice, and both places must say utf-8 afterwards, since the copy
  // is written in UTF-8 and would be misread under the old name.
  const page = `<?xml version="1.0" encoding="gb2312"?><meta content="text/html; charset=gb2312"><p>电话`;
  const { text } = await redact("a.html", encode(page + PHONE, "gb18030"));
  expect(text).toBe(`${page.replaceAll("gb2312", "utf-8")}[电话]`);
});

test("JSON and markup keep their form, and hide nothing behind escapes and tags", async () => {
  const json = await redact("a.json", `{"n": ${PHONE}, "s": "\\u0031380013\\u0038000", "k": 5}`);
  expect(JSON.parse(json.text ?? "")).toEqual({ n: "[电话]", s: "[电话]", k: 5 });
  // The phone is spread over a tag and a character code: 138, 0013, 8 and 000. Its replacement
  // goes where it began, inside the b element. The 1<2 in the script must not be taken for the
  // start of a tag.
  const page = `<p title="a@example.com"><b>138</b>0013&#56;000<br>x</p><!-- ${PHONE} --><script>if (1<2) call("${PHONE}")</script>`;
  const html = await redact("a.html", page);
  expect(html.text).toBe(
    `<p title="[邮箱]"><b>[电话]</b><br>x</p><!-- [电话] --><script>if (1<2) call("[电话]")</script>`,
  );
});

test("JSON with whatever people write into it is read all the same", async () => {
  // Each key is an input and its value the expected copy. They have comments, commas before a
  // closing bracket, two documents in one file, single quotes, a line break inside a string and a
  // missing brace. A bare number gets quotes where it is a value and none inside a comment.
  const cases = {
    [`{ // call 138 0013 8000 "now"\n  "a": [1, ${PHONE},], /* ${PHONE} */\n}`]: `{ // call [电话] "now"\n  "a": [1, "[电话]",], /* [电话] */\n}`,
    [`{"a": ${PHONE}}\n{"a": "${PHONE}"}\n`]: `{"a": "[电话]"}\n{"a": "[电话]"}\n`,
    [`{a: 'tel ${PHONE}', "b": "5\n" ${PHONE}`]: `{a: 'tel [电话]', "b": "5\n" "[电话]"`,
  };
  for (const [content, expected] of Object.entries(cases)) {
    expect((await redact("a.json", content)).text).toBe(expected);
  }
});

test("a number or an address is found whatever touches it: a note's number, or the codes of a link", async () => {
  // Read as plain digits, the notes would make 138001380003 and 113800138000, neither of them a
  // phone. In the link, %40 is the @ of the address, while %2F and %26 next to it belong to the
  // link and stay.
  const page = await redact(
    "a.html",
    `<p>${PHONE}<sup>3</sup> a@example.com<sup>b</sup>, <sup>1</sup>${PHONE}</p><a href="https://example.com/%2Fli.lei%40example.com%26x=1">x</a>`,
  );
  expect(page.text).toBe(
    `<p>[电话]<sup>3</sup> [邮箱]<sup>b</sup>, <sup>1</sup>[电话]</p><a href="https://example.com/%2F[邮箱]%26x=1">x</a>`,
  );
  // Hides the run that starts a process. This one writes a piece of Word text, and raised marks
  // such a piece as superscript, which is Word's counterpart to the sup element.
  const run = (text: string, look = "") => `<w:r><w:rPr>${look}</w:rPr><w:t>${text}</w:t></w:r>`;
  const raised = (text: string) => run(text, '<w:vertAlign w:val="superscript"/>');
  const runs = (phone: string) =>
    `<w:p>${run(phone)}${raised("3")}${run("，")}${raised("4")}${run(phone)}</w:p>`;
  const { part } = await redact(
    "a.docx",
    await packageOf({ "word/document.xml": `<w:document xmlns:w="w">${runs(PHONE)}</w:document>` }),
  );
  expect(part("word/document.xml")).toContain(runs("[电话]"));
});

test("what a copy still shows is replaced there as well, or taken out", async () => {
  // Has a Luhn sum of 67, so it isn't a card by itself and is found only after the word 账号. The
  // second paragraph has the bare number, which must go too once it is known.
  const account = "7654321098765432";
  // Writes the first 8 as %38, so the link holds the account only in coded form. Such a link can't
  // take a label in its middle and is taken out whole, which leaves the empty quotes.
  const coded = account.replace("8", "%38");
  const { part, receipt } = await redact(
    "a.docx",
    await packageOf({
      "word/document.xml": `<w:document xmlns:w="w"><w:p><w:t>账号：${account}</w:t></w:p><w:p><w:t>${account}</w:t></w:p><w:p><w:t>See "https://example.com/${coded}" today</w:t></w:p></w:document>`,
    }),
    { labels: { bankCard: "B" } },
  );
  expect(part("word/document.xml").match(/(?<=<w:t>)[^<]*/g)).toEqual(["账号：[B]", "[B]", 'See "" today']);
  expect(receipt).toMatchObject({ ok: true, matchedCount: 2 });
});

test("a page's texts are those that a browser shows, however its lines are broken", async () => {
  // A line break in the source counts as a space, so 138, 0013 and 8001 make one phone, while br
  // ends a line. The i elements show 22 digits without a gap and must still give two phones. The
  // pre element keeps its line break and spaces.
  const page = [
    `<p>${PHONE}<br>13900139000 138\n\t0013 8001</p><address>${PHONE}</address><address>${PHONE}</address>`,
    `<i>${PHONE}</i><i>13900139000</i><a>a@example.com</a><a>b@example.com</a><pre>1\n  2</pre>`,
  ];
  const { text } = await redact("a.html", page.join(""));
  expect(text).toBe(
    "<p>[电话]<br>[电话] [电话]</p><address>[电话]</address><address>[电话]</address>" +
      "<i>[电话]</i><i>[电话]</i><a>[邮箱]</a><a>[邮箱]</a><pre>1\n  2</pre>",
  );
});

test("what a reader sees as one piece is found as one, however lines, cells and characters are written", async () => {
  const labels = { phone: "P", idCard: "I", bankCard: "B", email: "E", custom: "C" };
  // Fills a line with 25 characters, so that the break after the digits looks like the wrapping of
  // a long line: 1380013 and 8000 then belong together. The short lines of b.txt are separate
  // entries and must not be joined.
  const wide = "甲方应按合同约定的时间向乙方支付全部款项，联系人的";
  // Puts each digit in a cell of its own, as forms with boxes do. The first cell takes the label
  // and the others are emptied but kept: 18 digits give one [I] and 17 empty cells, even if the
  // number goes on in the next row.
  const digits = (number: string) => Array.from(number, (digit) => `<td>${digit}</td>`).join("");
  // Some of these rows would pass for a phone or a card.
  const answers = ["13512345123", "13445512345", "52341234512", "23451234123", "44123451234"]
    .map((row) => Array.from(row).join(","))
    .join("\n");
  // In c.txt the three digits 123 at the end of the line go with the card, but a date or a further
  // group after it stays. The 28 digits of d.txt are no card, though they begin with one. In e.txt
  // the text uses radical and full-width characters, while the rules are written with ordinary
  // ones. In f.csv the anchors of the rule mean the ends of a cell, so 项目甲 doesn't match.
  const cases: readonly (readonly [name: string, content: string, expected: string, rules?: object[]])[] = [
    ["a.txt", `${wide}电话1380013\n8000，双方应当另行书面确认。`, `${wide}电话[P]\n，双方应当另行书面确认。`],
    [
      "g.txt",
      `${wide}卡号6276 \n1580 0190 9373，双方应当另行书面确认。`,
      `${wide}卡号[B] \n，双方应当另行书面确认。`,
    ],
    ["b.txt", `${PHONE}\n13900139000\n4521\n3324\n9012\n1112`, "[P]\n[P]\n4521\n3324\n9012\n1112"],
    [
      "c.txt",
      "4111 1111 1111 1111 123\n6222021234567890 2024-12-03\n6222021234567890 123 456",
      "[B]\n[B] 2024-12-03\n[B] 123 456",
    ],
    ["d.txt", "4111 1111 1111 1111 2345 6789 1234", "4111 1111 1111 1111 2345 6789 1234"],
    [
      "e.txt",
      "⻰⽂计划，Ｘ１计划",
      "[X]计划，[X]计划",
      [rule("龙文"), rule("x\\d", { kind: "regex", pattern: "X\\d" })],
    ],
    ["h.csv", answers, answers],
    ["f.csv", "a,项目\nb,项目甲", "a,[X]\nb,项目甲", [rule("^项目$", { kind: "regex" })]],
    [
      "a.html",
      `<span>2024-01-02</span><span>${PHONE}</span><span>7</span>`,
      "<span>2024-01-02</span><span>[P]</span><span>7</span>",
    ],
    [
      "b.html",
      `<table><tr><td>证件</td>${digits("110101199003074514")}</tr><tr>${digits("12")}</tr></table>`,
      `<table><tr><td>证件</td><td>[I]</td>${"<td></td>".repeat(17)}</tr><tr>${digits("12")}</tr></table>`,
    ],
    [
      "c.html",
      `<table><tr><td>证件</td>${digits("1101011990")}</tr><tr>${digits("03074514")}</tr></table>`,
      `<table><tr><td>证件</td><td>[I]</td>${"<td></td>".repeat(9)}</tr><tr>${"<td></td>".repeat(8)}</tr></table>`,
    ],
  ];
  for (const [name, content, expected, rules = []] of cases) {
    const { text } = await redact(name, content, { labels, rules });
    // Without findings there is no copy, and the content itself is compared. That is the case for
    // d.txt and h.csv, where nothing may change. The name says which case failed.
    expect(text ?? content, name).toBe(expected);
  }
});

test("a card goes with its security code where both stand in one row of boxes, and no other number does", async () => {
  const card = "4111********1111";
  // The first three hold the card 4111111111111111 with 123 behind it, with 123 before it, and
  // with 12/27 and 123 behind it. The mask shows the card alone, so the other digits are gone.
  // 4111111111111112 fails the Luhn check, and its row stays whole with its last three digits.
  const shown = {
    "4111111111111111123": card,
    "1234111111111111111": card,
    "411111111111111112/27123": card,
    // Also a card of 19 digits, whose last ones would be the code.
    "4111111111111111102": "4111***************",
    "110101199003074514": "110***********4514",
    "4111111111111112123": "4111111111111112123",
    "20241228083700123456": "20241228083700123456",
  };
  // Web pages may leave out the ends of cells and rows.
  const rows = Object.keys(shown).map((number) => `<tr><td>No.<td>${Array.from(number).join("<td>")}`);
  const { text = "" } = await redact("a.html", `<table>${rows.join("")}</table>`, {
    policy: { types: withoutNames("mask") },
  });
  // The piece before the first row is just the table's opening tag and is dropped. Without tags,
  // the characters left in each row can be compared as one string.
  const copied = text.split("<tr><td>No.").slice(1);
  expect(copied.map((row) => row.replaceAll(/<[^>]*>/g, ""))).toEqual(Object.values(shown));
});

test("amounts and single digits in cells are found as a workbook shows them, also in its charts and pivot tables", async () => {
  // A cell of type s holds an index into the shared strings. These are the digits 0 to 9 in order,
  // so index 8 shows an 8. The eleven cells from A2 to K2 show PHONE.
  const cells = Array.from(
    PHONE,
    (digit, index) => `<c r="${String.fromCharCode(65 + index)}2" t="s"><v>${digit}</v></c>`,
  );
  const { part } = await redact(
    "a.xlsx",
    await packageOf({
      "xl/workbook.xml": `<workbook xmlns:r="r"><sheets><sheet name="One" r:id="r1"/></sheets></workbook>`,
      "xl/_rels/workbook.xml.rels": `<Relationships><Relationship Id="r1" Target="worksheets/sheet1.xml"/></Relationships>`,
      "xl/styles.xml": `<styleSheet><numFmts><numFmt numFmtId="164" formatCode="[$¥-804]#,##0"/><numFmt numFmtId="165" formatCode="[$-804]0"/></numFmts><cellXfs><xf numFmtId="0"/><xf numFmtId="164"/><xf numFmtId="165"/></cellXfs></styleSheet>`,
      "xl/sharedStrings.xml": `<sst>${Array.from("0123456789", (digit) => `<si><t>${digit}</t></si>`).join("")}</sst>`,
      "xl/worksheets/sheet1.xml": `<worksheet><sheetData><row r="1"><c r="A1" s="1"><v>5200</v></c><c r="B1" s="2"><v>5201</v></c></row><row r="2">${cells.join("")}</row></sheetData></worksheet>`,
      "xl/charts/chart1.xml": `<c:chart><c:numCache><c:formatCode>"¥"0</c:formatCode><c:pt><c:v>5200</c:v></c:pt></c:numCache><c:numCache><c:formatCode>0</c:formatCode><c:pt><c:v>5201</c:v></c:pt></c:numCache></c:chart>`,
      "xl/pivotCache/pivotCacheDefinition1.xml": `<pivotCacheDefinition><cacheField name="a" numFmtId="0"><sharedItems/></cacheField><cacheField name="b" numFmtId="164"><sharedItems minValue="5200" maxValue="5202"/></cacheField></pivotCacheDefinition>`,
      "xl/pivotCache/pivotCacheRecords1.xml": `<pivotCacheRecords><r><n v="5201"/><n v="5200"/></r><r><n v="${PHONE}"/><n v="5202"/></r></pivotCacheRecords>`,
    }),
    { labels: { amount: "A", phone: "P" } },
  );
  const sheet = part("xl/worksheets/sheet1.xml");
  // Both numbers of the first row are plain digits, and only the format tells them apart: [$¥-804]
  // shows a currency, [$-804] just a locale. In the second row the first cell takes the label and
  // ten are emptied.
  expect(sheet.match(/(?<=<v>)[^<]*/g)).toEqual([
    "[A]",
    "5201",
    "[P]",
    ...Array.from({ length: 10 }, () => ""),
  ]);
  // The chart keeps numbers in its cache, where a label wouldn't fit, so the amount becomes the
  // error value #N/A.
  expect(part("xl/charts/chart1.xml").match(/(?<=<c:v>)[^<]*/g)).toEqual(["#N/A", "5201"]);
  // A pivot table's copy of the cells takes nothing but numbers.
  expect(part("xl/pivotCache/pivotCacheDefinition1.xml")).toContain('minValue="0" maxValue="0"');
  // The first column has no currency format, so 5201 stays there while PHONE becomes 0. The second
  // column has the format of an amount, so 5200 and 5202 become 0 too, like the limits in its
  // definition.
  expect(part("xl/pivotCache/pivotCacheRecords1.xml").match(/(?<=v=")\d*/g)).toEqual(["5201", "0", "0", "0"]);
});

test("long numbers are found as a workbook's cells show them, though it keeps only 15 of their digits", async () => {
  // Written out, the first is 310115196704080000, an identity number of 18 digits whose end was
  // lost to zeros, so its check character can't confirm it. The next two have 16 and 19 digits.
  // 2.5E+5 is just 250000 and must stay.
  const numbers = ["3.1011519670408E+017", "4.39221095822005E+15", "6.22202123456789E+18", "2.5E+5"];
  const cells = numbers.map((number, index) => `<c r="A${index + 1}"><v>${number}</v></c>`);
  const { part } = await redact(
    "a.xlsx",
    await packageOf({
      "xl/workbook.xml": `<workbook xmlns:r="r"><sheets><sheet name="One" r:id="r1"/></sheets></workbook>`,
      "xl/_rels/workbook.xml.rels": `<Relationships><Relationship Id="r1" Target="worksheets/sheet1.xml"/></Relationships>`,
      "xl/worksheets/sheet1.xml": `<worksheet><sheetData>${cells.map((cell) => `<row>${cell}</row>`).join("")}</sheetData></worksheet>`,
      "xl/charts/chart1.xml": `<c:chart><c:numCache><c:pt><c:v>${numbers[0]}</c:v></c:pt></c:numCache></c:chart>`,
    }),
    { labels: { idCard: "I", bankCard: "B" } },
  );
  expect(part("xl/worksheets/sheet1.xml").match(/(?<=<v>)[^<]*/g)).toEqual(["[I]", "[B]", "[B]", "2.5E+5"]);
  expect(part("xl/charts/chart1.xml")).not.toContain(numbers[0]);
});

test("pictures written into a page are looked into, and one that can't be read is counted", async () => {
  // The drawing is text and can be searched and rewritten. The other has only the first bytes of a
  // HEIC file, so there is no picture to look at; it stays as it was and shows up in skippedCount
  // and the warnings.
  const inBase64 = (type: string, text: string) => `<img src="data:image/${type};base64,${btoa(text)}">`;
  const page =
    inBase64("svg+xml", `<svg><text>${PHONE}</text></svg>`) + inBase64("heic", "\0\0\0\x18ftypheic");
  const { text, receipt } = await redact("a.html", page);
  const [drawing = "", unread = ""] = text?.match(/(?<=base64,)[^"]+/g) ?? [];
  expect(Buffer.from(drawing, "base64").toString()).toBe("<svg><text>[电话]</text></svg>");
  expect(atob(unread)).toContain("heic");
  expect(receipt).toMatchObject({ skippedCount: 1, warnings: ["document-coverage-unverified"] });
});

test("a document loses findings in split runs, comments, links, deleted text, embedded files and properties", async () => {
  // Hides the run that starts a process. The tag makes the same piece serve as shown text, deleted
  // text or a field's instruction.
  const run = (text: string, tag = "t") => `<w:r><w:${tag}>${text}</w:${tag}></w:r>`;
  const document = (body: string) => `<w:document xmlns:w="w"><w:body>${body}</w:body></w:document>`;
  // A workbook to be embedded in the document. Its phone is split between two formatted pieces of
  // one shared string.
  const sheet = await packageOf({
    "xl/workbook.xml": `<workbook/>`,
    "xl/sharedStrings.xml": `<sst><si><r><t>1380013</t></r><r><t>8000</t></r></si></sst>`,
  });
  const { part, parts, all, receipt } = await redact(
    "a.docx",
    await packageOf({
      "word/document.xml": document(
        `<w:p w:rsidR="00A77B3E">${run("电话 138")}<w:del>${run("删", "delText")}</w:del>${run("0013")}${run("8000 完")}</w:p>` +
          `<w:p>${run(' HYPERLINK "mailto:a@exa', "instrText")}${run('mple.com"', "instrText")}</w:p><w:drawing descr="${PHONE}"/>`,
      ),
      "word/comments.xml": `<w:comments xmlns:w="w"><w:comment><w:p>${run(PHONE)}</w:p></w:comment></w:comments>`,
      "word/_rels/document.xml.rels": `<Relationships><Relationship Id="r1" Target="mailto:a%40example.com"/></Relationships>`,
      "word/embeddings/sheet.xlsx": sheet,
      "docProps/core.xml": `<cp:coreProperties><dc:title>${PHONE}</dc:title></cp:coreProperties>`,
      "docProps/thumbnail.jpeg": "picture of the first page",
    }),
  );
  expect(receipt).toMatchObject({ ok: true, redactedCommentCount: 1, redactedMetadataCount: 1 });
  // The deleted 删 stands between the pieces of the phone and must not keep them from being joined.
  // The label goes where the phone began, the middle run is emptied, and the last one keeps what
  // follows the number. The rsidR attribute is left alone.
  expect(part("word/document.xml")).toContain(
    `<w:p w:rsidR="00A77B3E">${run("电话 [电话]")}<w:del>${run("删", "delText")}</w:del>${run("")}${run(" 完")}</w:p>`,
  );
  // Each alternative covers something else: 8000 the phones, example the address in the field and
  // in the link's target, and picture the thumbnail, which would still show the first page as it
  // was.
  expect(all).not.toMatch(/8000|example|picture/);
  expect(part("word/_rels/document.xml.rels")).toContain(`Target="about:blank"`);
  // The embedded workbook is still packed where all is put together, so it has to be opened to be
  // checked.
  const inner = unzip(parts["word/embeddings/sheet.xlsx"] ?? new Uint8Array());
  expect(textOf(inner["xl/sharedStrings.xml"])).toBe(
    "<sst><si><r><t>[电话]</t></r><r><t></t></r></si></sst>",
  );
});

/** A record of Windows' vector pictures: a text that goes on where the last one ended, and each letter 10 wide. */
function drawnText(x: number, text: string): Buffer {
  // The widths must start at a multiple of 4. The text takes 2 bytes a letter, so the remainder is
  // 0 or 2 and adding it once is enough: 5 letters end at 86 and the widths start at 88, 6 letters
  // end at 88 and need no gap.
  const [start, widths] = [76, 76 + 2 * text.length + ((2 * text.length) % 4)];
  const record = Buffer.alloc(widths + 4 * text.length);
  // Pairs of a byte position and the number to write there. The record gives its own length, where
  // the text begins, how many letters it has and where their widths are, so these must agree with
  // the layout worked out above.
  const numbers = [
    [0, 84],
    [4, record.length],
    [36, x],
    [44, text.length],
    [48, start],
    [72, widths],
  ];
  for (const [at = 0, value = 0] of numbers) record.writeUInt32LE(value, at);
  record.write(text, start, "utf16le");
  for (let index = 0; index < text.length; index++) record.writeUInt32LE(10, widths + 4 * index);
  return record;
}

test("what is embedded is read by its content; what can't be read stays whole, and what can't be changed is taken out", async () => {
  // As much of a header as this drawing gets: its own length of 88 bytes and the signature EMF.
  // The two records of text follow it directly.
  const header = Buffer.alloc(88);
  header.writeUInt32LE(1, 0);
  header.writeUInt32LE(88, 4);
  header.write(" EMF", 40);
  // Its bytes would read as a phone number.
  const video = Buffer.concat([Buffer.from("\0\0\0\x18ftypmp42"), Buffer.from(` ${PHONE} `)]);
  const written = async (parts: Record<string, string | Uint8Array>) =>
    redact("a.docx", await packageOf({ "word/document.xml": "<w:document/>", ...parts }));
  // The names tell little: text.bin is an OpenDocument text and is known by its mimetype entry. In
  // the drawing, 13800 is 5 letters of 10, so it ends at 50, where 138000 begins, and together
  // they read as PHONE.
  const { parts, receipt } = await written({
    "word/embeddings/text.bin": await writeZip([
      { name: "mimetype", content: "application/vnd.oasis.opendocument.text" },
      { name: "content.xml", content: `<text:p>138<text:span>00138000</text:span></text:p>` },
    ]),
    "word/embeddings/table.csv": Buffer.concat([
      Buffer.from([0xd0, 0xd5, 0xc3, 0xfb, 0x2c, 0xb5, 0xe7, 0xbb, 0xb0]),
      Buffer.from(`\n${PHONE}`),
    ]),
    "word/media/drawing.emf": Buffer.concat([header, drawnText(0, "13800"), drawnText(50, "138000")]),
    "word/media/video.mp4": video,
    "word/fonts/font1.odttf": video,
  });
  const inner = unzip(parts["word/embeddings/text.bin"] ?? new Uint8Array());
  expect(textOf(inner["content.xml"])).toBe("<text:p>[电话]<text:span></text:span></text:p>");
  // The bytes of the heading were in a Chinese encoding and come back as UTF-8. This says nothing
  // about a byte order mark, since textOf would drop one.
  expect(textOf(parts["word/embeddings/table.csv"])).toBe("姓名,电话\n[电话]");
  // The drawing's entry stays in the package but has no bytes left.
  expect(parts["word/media/drawing.emf"]).toHaveLength(0);
  expect(textOf(parts["word/media/video.mp4"])).toBe(video.toString());
  expect(textOf(parts["word/fonts/font1.odttf"])).toBe(video.toString());
  // The three matches are the phones of the text, the table and the drawing. The video's bytes
  // contain PHONE as well, but they aren't text and don't count.
  expect(receipt).toMatchObject({ matchedCount: 3, recognitionCoverage: "needs-review" });
  // The same bytes are judged by their place. As a font they leave nothing to look into, and the
  // file is a plain no-match; as a video they count as skipped and someone has to look.
  const withFont = await written({ "word/fonts/font1.odttf": video });
  expect(withFont.receipt.outcome).toBe("no-match");
  const withVideo = await written({ "word/media/video.mp4": video });
  expect(withVideo.receipt).toMatchObject({
    matchedCount: 0,
    skippedCount: 1,
    recognitionCoverage: "needs-review",
  });
});

test("a workbook loses findings in numbers, hidden sheets and formulas, and results computed from them", async () => {
  const sheet = (cells: string) => `<worksheet><sheetData><row r="1">${cells}</row></sheetData></worksheet>`;
  // The cells depend on each other. B1 is the phone plus one, C1 the last three digits of B1, and
  // D1 shows the cell of the hidden sheet. E1 adds up cells that hold no finding, and H1 has the
  // phone in the formula itself.
  const { part, all, receipt } = await redact(
    "a.xlsx",
    await packageOf({
      "xl/workbook.xml": `<workbook xmlns:r="r"><sheets><sheet name="One" r:id="r1"/><sheet name="Two" state="hidden" r:id="r2"/></sheets></workbook>`,
      "xl/_rels/workbook.xml.rels": `<Relationships><Relationship Id="r1" Target="worksheets/sheet1.xml"/><Relationship Id="r2" Target="worksheets/sheet2.xml"/><Relationship Id="r3" Target="calcChain.xml"/></Relationships>`,
      "xl/sharedStrings.xml": `<sst><si><t>plain</t></si><si><t>${PHONE}</t></si></sst>`,
      "xl/calcChain.xml": "<calcChain/>",
      "xl/worksheets/sheet1.xml": sheet(
        `<c r="A1" s="2"><v>${PHONE}</v></c><c r="B1"><f>A1+1</f><v>13800138001</v></c><c r="C1"><f>MOD(B1,1000)</f><v>1</v></c>` +
          `<c r="D1"><f>Two!A1</f><v>77</v></c><c r="E1"><f>SUM(F1:G1)</f><v>42</v></c><c r="H1" t="str"><f>"${PHONE}"&amp;F1</f><v>x</v></c>`,
      ),
      "xl/worksheets/sheet2.xml": sheet(`<c r="A1" t="s"><v>1</v></c><c r="B1" t="s"><v>0</v></c>`),
    }),
  );
  // B1's stored result 13800138001 would give the phone away, as it is only one more. The
  // calculation chain goes as well, together with its relationship.
  expect(all).not.toMatch(/138001380|>77<|calcChain/);
  const first = part("xl/worksheets/sheet1.xml");
  // A cell for numbers can't hold a label, so A1 becomes a text cell and keeps its style.
  expect(first).toContain(`<c r="A1" s="2" t="str"><v>[电话]</v></c><c r="B1"><f>A1+1</f><v></v></c>`);
  expect(first).toContain(`<f>MOD(B1,1000)</f><v></v>`);
  expect(first).toContain(`<f>SUM(F1:G1)</f><v>42</v>`);
  // H1 can't keep a formula that spells out the phone. The message for unavailable formulas takes
  // its place as plain text.
  expect(first).toContain(`<c r="H1" t="str"><v>不可用</v></c>`);
  // The four cleared formulas are B1, C1, D1 and H1. Only H1 lost the formula itself, so it alone
  // is listed as an issue.
  expect(receipt).toMatchObject({
    redactedHiddenCount: 1,
    clearedFormulaCount: 4,
    warnings: ["formula-cache-cleared"],
    issues: [{ kind: "formula-removed", part: "sheet", index: 1, cell: "H1" }],
  });
});

test("a table's headings stay different from each other and equal to their cells; a header keeps its parts", async () => {
  // The first two are different phones that get the same label. Excel wants a table's headings to
  // differ and to equal the cells above the columns, so the 2 must be added in both places.
  const headings = [PHONE, "13800138001", "Sum"];
  const { part } = await redact(
    "a.xlsx",
    await packageOf({
      "xl/workbook.xml": `<workbook xmlns:r="r"><sheets><sheet name="${PHONE}" r:id="r1"/></sheets></workbook>`,
      "xl/_rels/workbook.xml.rels": `<Relationships><Relationship Id="r1" Target="worksheets/sheet1.xml"/></Relationships>`,
      "xl/worksheets/sheet1.xml": `<worksheet><sheetData/><headerFooter><oddHeader>&amp;L${PHONE}&amp;R1</oddHeader></headerFooter></worksheet>`,
      "xl/sharedStrings.xml": `<sst>${headings.map((text) => `<si><t>${text}</t></si>`).join("")}</sst>`,
      "xl/tables/table1.xml": `<table>${headings.map((text) => `<tableColumn name="${text}"/>`).join("")}</table>`,
    }),
  );
  expect(part("xl/tables/table1.xml").match(/(?<=name=")[^"]+/g)).toEqual(["[电话]", "[电话] 2", "Sum"]);
  expect(part("xl/sharedStrings.xml").match(/(?<=<t>)[^<]+/g)).toEqual(["[电话]", "[电话] 2", "Sum"]);
  // Excel allows no square brackets in the name of a sheet, so the label appears without them.
  expect(part("xl/workbook.xml")).toContain(`<sheet name="电话_1"`);
  // The codes &L and &R begin the left and the right part of a header. The phone stands right
  // between them, and neither the codes nor the 1 after them may be taken for a part of it.
  expect(part("xl/worksheets/sheet1.xml")).toContain("<oddHeader>&amp;L[电话]&amp;R1</oddHeader>");
});

test("file names and whoever worked on a document are content", async () => {
  // The text has no finding, but the name does, and that is enough for a copy to be written with
  // its text unchanged.
  const named = await redact(`call ${PHONE}.txt`, "nothing");
  expect([named.receipt.fileName, named.text]).toEqual(["call [电话].txt", "nothing"]);
  const policy = { strategy: "replace", types: { ...withoutNames("replace"), person: "replace" } };
  const written = (creator: string) =>
    packageOf({
      "word/document.xml": `<w:document xmlns:w="w"><w:ins w:author="${creator}" w:initials="W"/></w:document>`,
      "docProps/core.xml": `<cp:coreProperties><dc:creator>${creator}</dc:creator></cp:coreProperties>`,
      "docProps/app.xml": `<Properties><Application>LibreOffice/7.4.7.2</Application></Properties>`,
    });
  // Nothing about wangxm looks like a name; it counts as a person because it stands where a
  // document names its author. It occurs in two parts but is one match. The initials are emptied,
  // since they would hint at the name.
  const byMember = await redact("a.docx", await written("wangxm"), { policy, labels: { person: "P" } });
  expect(byMember.receipt).toMatchObject({ outcome: "redacted", matchedCount: 1 });
  expect(byMember.part("word/document.xml")).toContain(`<w:ins w:author="[P]" w:initials=""/>`);
  expect(byMember.part("docProps/core.xml")).toContain("<dc:creator>[P]</dc:creator>");
  // Here the author is a known program for making documents, which is no person, so the file has
  // no finding at all.
  const byProgram = await redact("b.docx", await written("python-docx"), { policy });
  expect(byProgram.receipt.outcome).toBe("no-match");
});

test("rules apply to every text of a file, and to nothing that programs go by", async () => {
  const rules = [rule("Falcon")];
  // The id, the class and the link to it must keep fitting each other, so only the title and the
  // alternative text change. The latter had no quotes and gets them.
  const page = `<a id="Falcon" class="Falcon" href="#Falcon" title="Falcon"><img alt=Falcon></a>`;
  const html = await redact("a.html", page, { rules });
  expect(html.text).toBe(`<a id="Falcon" class="Falcon" href="#Falcon" title="[X]"><img alt="[X]"></a>`);
  const sheet = (cells: string, more = "") =>
    `<worksheet><sheetData><row r="1">${cells}</row></sheetData>${more}</worksheet>`;
  const { part, receipt } = await redact(
    "a.xlsx",
    await packageOf({
      "xl/workbook.xml": `<workbook xmlns:r="r"><sheets><sheet name="Falcon" r:id="r1"/><sheet name="Sum" r:id="r2"/></sheets><definedNames><definedName name="all">Falcon!$A$1:$B$10</definedName></definedNames></workbook>`,
      "xl/_rels/workbook.xml.rels": `<Relationships><Relationship Id="r1" Target="worksheets/sheet1.xml"/><Relationship Id="r2" Target="worksheets/sheet2.xml"/></Relationships>`,
      "xl/styles.xml": `<styleSheet><cellStyle name="Falcon"/></styleSheet>`,
      "xl/worksheets/sheet1.xml": sheet(`<c r="A1"><v>5</v></c>`),
      "xl/worksheets/sheet2.xml": sheet(
        `<c r="A1"><f>SUM(Falcon!$A$1:$B$10)</f><v>5</v></c><c r="B1"><f>"Falcon"&amp;Falcon!A1</f><v>x</v></c>`,
        `<hyperlinks><hyperlink ref="A1" location="Falcon!A1"/></hyperlinks>`,
      ),
    }),
    { rules },
  );
  expect(receipt.ok).toBe(true);
  // The sheet's name is replaced, so everything that refers to it has to follow: the defined name,
  // the formulas and the link's location. Each puts the new name in apostrophes, written here as
  // &#x27;.
  expect(part("xl/workbook.xml")).toContain(`<sheet name="X_1" r:id="r1"/>`);
  expect(part("xl/workbook.xml")).toContain(`>&#x27;X_1&#x27;!$A$1:$B$10</definedName>`);
  expect(part("xl/styles.xml")).toContain("Falcon");
  const second = part("xl/worksheets/sheet2.xml");
  // The formula changed only in the sheet's name and still adds up the same cells, so its stored
  // result of 5 stays.
  expect(second).toContain("<f>SUM(&#x27;X_1&#x27;!$A$1:$B$10)</f><v>5</v>");
  expect(second).toContain(`location="&#x27;X_1&#x27;!A1"`);
  expect(second).not.toContain("Falcon");
});

/**
 * A run of letters can be divided among the repeats of the group in many ways, 8 for four letters,
 * and the number doubles with each further letter. If the end doesn't fit, a search that goes back
 * tries them all.
 */
const ENDLESS = "(\\w+\\s?)+$";

// The contents are functions so that each is made when its test runs. For the first there is no
// choice: bomb is defined further down and can't be used yet when this table is built. The log has
// 26,214,401 spaces, one byte more than 25 MiB.
test.each([
  ["a package that unpacks to too much", "a.docx", () => bomb(), "DOCUMENT_TOO_LARGE"],
  [
    "a document with a password",
    "a.docx",
    () => Uint8Array.fromHex("d0cf11e0a1b11ae1"),
    "DOCUMENT_ENCRYPTED",
  ],
  ["a log whose copy would be too large", "a.log", () => " ".repeat(25 * 2 ** 20 + 1), "DOCUMENT_TOO_LARGE"],
  ["a damaged package", "a.xlsx", () => "PK", "FILE_INVALID"],
  [
    "text that its own entities make",
    "a.xml",
    () => `<!DOCTYPE a [<!ENTITY b "138">]><a>&b;</a>`,
    "XML_UNSUPPORTED",
  ],
])("%s is refused", async (_, name, content, code) => {
  // Some contents come as a promise and some directly; await takes both. A refusal must leave no
  // copy, so the text is undefined.
  const { receipt, text } = await redact(name, await content());
  expect(receipt).toMatchObject({ ok: false, code });
  expect(text).toBeUndefined();
});

// Reading this format takes a converter, and the engine finds none, as its resources are empty and
// so is PATH.
test("a format without a reader is refused", async () => {
  const { receipt, text } = await redact("a.doc", "text");
  expect(receipt).toMatchObject({ ok: false, code: "CONVERSION_UNAVAILABLE" });
  expect(text).toBeUndefined();
});

/**
 * Gives 105,906,176 zero bytes as the document's text, made anew at each call.
 */
const bomb = () => packageOf({ "word/document.xml": new Uint8Array(101 * 1024 * 1024) });

test("text that no form fits takes no longer than other text", async () => {
  // Each piece is the beginning of something that never gets complete, such as a comment, an
  // address or a phone, 30,000 times over. A search that started again at each one and ran to the
  // end would need time that grows with the square of the length. Nothing here measures the time;
  // only the runner's limit for a test does.
  const rubbish = ["壹", "a.", "1-", "x@a.", "138 ", "<!--", "<![CDATA["].map((part) => part.repeat(30_000));
  const { receipt } = await redact("a.html", rubbish.join("\n"));
  expect(receipt.ok).toBe(true);
});

test("an expression that never ends is refused before it is used", async () => {
  // Uses run, so each pattern is tried in a process of its own and a slow one can't hold up the
  // shared process.
  const validate = (pattern: string) => run("validate-rules", { rules: [rule(pattern, { kind: "regex" })] });
  expect(await validate(String.raw`项目-\d{4}`)).toMatchObject({ ok: true });
  expect(await validate(ENDLESS)).toMatchObject({ event: "error", code: "RULE_TIMEOUT" });
  expect(await validate("(")).toMatchObject({ code: "RULE_REGEX_INVALID" });
  // The expression is valid, but it also matches an empty text and would find something between
  // any two characters.
  expect(await validate("a*")).toMatchObject({ code: "RULE_EMPTY_MATCH" });
});

test("the warm engine ends when its input does, even in the middle of its work", async () => {
  // The test closes the input, which would end the shared process for all others, so it starts its
  // own.
  const { child, ended } = start("serve");
  const input = path.join(folder, "long.txt");
  // 100,000 lines of 12 bytes, about 1.2 MB, keep the engine busy long enough for the input to be
  // closed while it works.
  await writeFile(input, `${PHONE}\n`.repeat(100_000));
  const files = [{ input, output: `${input}.out`, fileName: "long.txt" }];
  const request = { files, policy: { types: withoutNames("mask") } };
  child.stdin.write(`${JSON.stringify({ requestId: "1", request })}\n`);
  let output = "";
  // The output is collected because a chunk may end in the middle of a word. Seeing recognize
  // means that the work has begun, and only then is the input closed. The loop ends when the
  // process closes its output.
  for await (const chunk of child.stdout) {
    output += String(chunk);
    if (output.includes("recognize")) child.stdin.end();
  }
  await ended;
  // The first line shows that the engine had taken up the request, the second that it stopped
  // before an answer. The space after the colon is how Python's json module writes by default, so
  // other separators there would fail this test.
  expect(output).toContain(`"requestId": "1"`);
  expect(output).not.toContain("result");
});
