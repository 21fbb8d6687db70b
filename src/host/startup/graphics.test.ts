/*
 * Feeds the graphics check canned device listings and compares its verdict.
 */
import { expect, test } from "vitest";
import { detectWindowsGraphicsCompatibility } from "./graphics.ts";

const intel = "PCI\\VEN_8086&DEV_5917&SUBSYS_1\\3&1";
const nvidia = "PCI\\VEN_10DE&DEV_1C8D\\4&2";
const virtual = "ROOT\\DISPLAY\\0000";

// The first case lists the failed adapter in lower case the second time, which matches only
// because ids are upper-cased; the virtual display is not a PCI device and does not count.
test.each([
  [
    "an Intel adapter without driver beside a virtual one",
    [intel],
    [intel.toLowerCase(), virtual],
    "software-rendering",
  ],
  ["the same beside a working adapter", [intel], [intel, nvidia], "default"],
  ["an adapter of another maker without driver", [nvidia], [nvidia], "default"],
  ["no failed adapter", [], [intel], "default"],
])("%s", async (_, failed, all, result) => {
  // The labels are Chinese, which makes no difference, as only the ids are read.
  const list = (ids: string[]) => ids.map((id) => `实例 ID:     ${id}\r\n状态: 1`).join("\r\n");
  const read = (code?: number) => Promise.resolve(list(code === 39 ? failed : all));
  expect(await detectWindowsGraphicsCompatibility(read)).toBe(result);
});

test("a probe that fails changes nothing", async () => {
  expect(await detectWindowsGraphicsCompatibility(() => Promise.reject(new Error()))).toBe("probe-failed");
});
