/*
 * Builds mails in memory, two as lines of MIME source and one as an Outlook compound file, and
 * checks what `readMail` makes of them. Results are split at line breaks, so blank lines don't
 * count, but order does. Expected headers are often taken from `source` by index: a line added
 * there shifts every index after it.
 */
import { CFB } from "@e965/xlsx";
import { expect, test } from "vitest";
import { lettersOfMail, readMail } from "./mail.ts";

const base64 = (bytes: string | Uint8Array) => Buffer.from(bytes).toString("base64");

test("a mail is read with its encoded headers, texts, attachments and forwarded mails", () => {
  // The subject is folded over two lines and uses two charsets. The space between the encoded
  // words belongs to neither and is dropped, while `_` stands for one that counts. The `+` in the
  // boundary would have a meaning of its own in a regular expression.
  const source = [
    `Subject: =?gb2312?B?${base64(Uint8Array.of(0xb2, 0xe8))}?=`,
    ` =?utf-8?Q?_f=C3=BCr?= Ann`,
    'Content-Type: multipart/mixed; boundary="a+b"',
    "",
    "--a+b",
    "Content-Type: multipart/alternative; boundary=c",
    "",
    "--c",
    "",
    "See the other part",
    "--c",
    "Content-Type: text/html; charset=utf-8",
    "Content-Transfer-Encoding: base64",
    "",
    base64("<p>The <b>keys</b> are with Jörg, who is in on Monday</p>"),
    "--c--",
    "--a+b",
    "Content-Type: application/pdf",
    "Content-Disposition: attachment; filename*=UTF-8''caf%C3%A9.pdf",
    "Content-Transfer-Encoding: base64",
    "",
    base64("%PDF"),
    "--a+b",
    "Content-Type: message/rfc822",
    "",
    "Subject: Before",
    "Content-Type: text/plain; charset=iso-2022-jp",
    "",
    "First",
    "\u001B$B2q5D\u001B(B",
    "--a+b--",
  ];
  const text = readMail(Buffer.from(source.join("\r\n"))) ?? "";
  // Missing on purpose are the boundaries, the plain version at index 9, for which the HTML one
  // stands, and the content of the PDF, of which only the headers remain.
  expect(text.trim().split(/\n+/)).toEqual([
    "Subject: 茶 für Ann",
    source[2],
    source[5],
    source[11],
    source[12],
    "The keys are with Jörg, who is in on Monday",
    source[17],
    "Content-Disposition: attachment; filename=café.pdf",
    source[19],
    source[23],
    "Subject: Before",
    source[26],
    "First",
    "会議",
  ]);
  // A subject above some text isn't enough to be taken for a mail; the answer is then undefined
  // rather than an empty string.
  expect(readMail(Buffer.from("Subject: Draft\n\nHello"))).toBeUndefined();
});

test("nothing of a mail is lost that only one of its versions or several parts of a name hold", () => {
  const name = "Angebot für Köln.pdf";
  // The cut falls between the two bytes of `ö`, so neither half is valid UTF-8 by itself: the
  // bytes have to be joined before they are decoded.
  const [cut, rest] = [Buffer.from("Köln").subarray(0, 2), Buffer.from("Köln").subarray(2)];
  const forwarded = "Subject: Before\n\nFirst";
  const source = [
    `Subject: =?utf-8?B?${base64(cut)}?= =?utf-8?B?${base64(rest)}?=`,
    "Content-Type: multipart/alternative; boundary=a",
    "",
    "--a",
    "Content-Type: text/html",
    "",
    `<p>Please <a href="https://example.com/?id=5">confirm</a> <b>K</b>&ouml;ln</p>`,
    "--a",
    "Content-Type: multipart/mixed; boundary=b",
    "",
    "--b",
    "",
    "Please confirm it",
    "--b",
    `Content-Type: application/pdf; name*0*=utf-8''${encodeURIComponent(name.slice(0, 9))};`,
    ` name*1*=${encodeURIComponent(name.slice(9))}`,
    "",
    "--b",
    "Content-Type: message/rfc822",
    "Content-Transfer-Encoding: base64",
    "",
    base64(forwarded),
    "--b--",
    "--a",
    "Content-Type: text/calendar",
    "",
    "LOCATION:Room 5 on the second floor, beside the stairs",
    "--a--",
  ];
  const text = readMail(Buffer.from(source.join("\n"))) ?? "";
  // The HTML version replaces the plain wording "Please confirm it", but not the attachment and
  // the forwarded mail that stand beside that wording, nor the calendar. The file's name is put
  // together from its two numbered pieces, of which only the first names the charset.
  expect(text.trim().split(/\n+/)).toEqual([
    "Subject: Köln",
    source[1],
    source[4],
    "Please confirm [https://example.com/?id=5] Köln",
    `Content-Type: application/pdf; name=${name}`,
    source[18],
    source[19],
    "Subject: Before",
    "First",
    source[24],
    source[26],
  ]);
  // These three lines are the HTML part alone. Its word is split by a tag and an entity, and must
  // still be found whole and in lower case.
  expect(lettersOfMail(Buffer.from(source.slice(4, 7).join("\n")))).toContain("köln");
});

test("a mail that was dragged out of Outlook is read like any other, with what is attached", () => {
  // A field takes 16 bytes: the tag in the first four, the value from the eighth on, and zeros
  // between them.
  const field = (tag: number, value: bigint) => {
    const bytes = Buffer.alloc(16);
    bytes.writeUInt32LE(tag);
    bytes.writeBigUInt64LE(value, 8);
    return bytes;
  };
  // Outlook counts steps of 100 nanoseconds from 1601: the milliseconds since 1970 are moved by
  // the years between, then multiplied by 10,000. The result is beyond what a number holds
  // exactly, hence BigInt. Month 2 is March.
  const sent = (BigInt(Date.UTC(2026, 2, 5, 9)) + 11_644_473_600_000n) * 10_000n;
  const attached = "__attach_version1.0_#00000001/__substg1.0_3701000D/";
  // Jörg has two addresses, of which the one with `@` is to be shown. Ann has only a name, and
  // Bob's name equals his address, which must then appear once.
  const texts = {
    "__substg1.0_0037001F": "Stühle 报价",
    "__substg1.0_0C1A001F": "Jörg",
    "__substg1.0_0C1F001F": "/O=EX/CN=J",
    "__substg1.0_5D01001F": "j@example.com",
    "__substg1.0_1000001F": "By Friday, please.\r\n",
    "__recip_version1.0_#00000000/__substg1.0_3001001F": "Ann",
    "__recip_version1.0_#00000001/__substg1.0_3001001F": "bob@example.com",
    "__recip_version1.0_#00000001/__substg1.0_3003001F": "bob@example.com",
    "__attach_version1.0_#00000000/__substg1.0_3707001F": "offer.pdf",
    [`${attached}__substg1.0_0037001F`]: "Before",
  };
  const mail = CFB.utils.cfb_new();
  for (const [name, text] of Object.entries(texts))
    CFB.utils.cfb_add(mail, `/${name}`, Buffer.from(text, "utf16le"));
  // Fields begin after a header of 32 bytes at the top and of 8 in a recipient's folder. The value
  // 2 makes Bob a Cc; Ann has no such field and counts as To.
  const numbers = {
    "": [32, 0x00390040, sent],
    "__recip_version1.0_#00000001/": [8, 0x0c150003, 2n],
  } as const;
  for (const [folder, [start, tag, value]] of Object.entries(numbers))
    CFB.utils.cfb_add(
      mail,
      `/${folder}__properties_version1.0`,
      Buffer.concat([Buffer.alloc(start), field(tag, value)]),
    );
  // The attached mail has its body only as HTML bytes, so its text has to come from there.
  CFB.utils.cfb_add(mail, `/${attached}__substg1.0_10130102`, Buffer.from("<p>The <b>first</b></p>"));
  expect(readMail(CFB.write(mail, { type: "buffer" }))?.split(/\n+/)).toEqual([
    "From: Jörg <j@example.com>",
    "To: Ann",
    "Cc: bob@example.com",
    "Date: Thu, 05 Mar 2026 09:00:00 GMT",
    "Subject: Stühle 报价",
    "By Friday, please.",
    'Content-Disposition: attachment; filename="offer.pdf"',
    "Attached mail:",
    "Subject: Before",
    "The first",
  ]);
});
