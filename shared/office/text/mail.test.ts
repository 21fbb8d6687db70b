import { expect, test } from "vitest";
import { readMail } from "./mail.ts";

const base64 = (bytes: string | Uint8Array) => Buffer.from(bytes).toString("base64");

test("a mail is read with its encoded headers, texts, attachments and forwarded mails", () => {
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
  expect(readMail(Buffer.from("Subject: Draft\n\nHello"))).toBeUndefined();
});
