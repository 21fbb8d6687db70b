import { expect, test } from "vitest";
import { trimText } from "./trimText.ts";

test.each([
  ["\tMon\tTue\nAnn\t1\t2\n", "\tMon\tTue\nAnn\t1\t2"],
  ["\n \n    return 1;\n}\n\n", "    return 1;\n}"],
  ["\r\n\tMon\tTue", "\tMon\tTue"],
  ["  Ann \n", "Ann"],
  [" \n ", ""],
])("%j is kept as %j", (text, kept) => expect(trimText(text)).toBe(kept));
