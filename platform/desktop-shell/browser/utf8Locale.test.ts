import { spawnSync } from "node:child_process";
import { expect, test } from "vitest";
import { withUtf8Locale } from "./utf8Locale.ts";

const PATH = process.env.PATH;

test
  .runIf(process.platform === "linux")
  .for([{ LANG: "xx_XX.UTF-8" }, { LANG: "C" }, {}, { LANG: "C.UTF-8", LC_TIME: "xx_XX.UTF-8" }])(
  "the browser gets an installed UTF-8 locale where the user has %o",
  (own) => {
    const env = withUtf8Locale({ PATH, ...own });
    const { stdout, stderr } = spawnSync("locale", ["charmap"], { env, encoding: "utf8" });
    expect({ stdout, stderr }).toEqual({ stdout: "UTF-8\n", stderr: "" });
  },
);

test.runIf(process.platform === "linux")("a locale that works stays, and so does the language", () => {
  const own = { PATH, LANG: "C.UTF-8" };
  expect(withUtf8Locale(own)).toBe(own);
  expect(withUtf8Locale({ PATH, LANG: "xx_XX.UTF-8" })).toMatchObject({ LANGUAGE: "xx_XX.UTF-8" });
});
