import { expect, test } from "vitest";
import { namesAtStart, pathsIn } from "./namedPaths.ts";

test.each([
  ["Read /home/ann/My receipts, please\nThanks", ["/home/ann/My receipts, please"]],
  ["把~/收据里的发票做成表格", ["~/收据里的发票做成表格"]],
  ["Copy C:\\Offers\\a.pdf to ../out", ["C:\\Offers\\a.pdf to ../out", "../out"]],
  ["Yes and/or no, see https://a.example/b/c or a.example/b/c", []],
  ["/compact or / and ~", []],
])("%j names %j", (text, paths) => expect(pathsIn(text)).toEqual(paths));

test.each([
  ["My receipts, please", ["My receipts, please", "My receipts,", "My receipts", "My"]],
  ["收据里的 x", ["收据里的 x", "收据里的", "收据里", "收据", "收"]],
  ["report.pdf. Then", ["report.pdf. Then", "report.pdf.", "report.pdf"]],
])("%j may begin with the name %j", (text, names) => expect(namesAtStart(text)).toEqual(names));
