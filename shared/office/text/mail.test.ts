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
  const lines = readMail(Buffer.from(source.join("\r\n"))).filter(({ text }) => text !== "");
  expect(lines.map(({ text, number }) => `${number} ${text}`)).toEqual([
    "1 Subject: 茶 für Ann",
    `3 ${source[2]}`,
    `6 ${source[5]}`,
    `12 ${source[11]}`,
    `13 ${source[12]}`,
    "15 The keys are with Jörg, who is in on Monday",
    `18 ${source[17]}`,
    "19 Content-Disposition: attachment; filename=café.pdf",
    `20 ${source[19]}`,
    `24 ${source[23]}`,
    "26 Subject: Before",
    `27 ${source[26]}`,
    "29 First",
    "30 会議",
  ]);
});
