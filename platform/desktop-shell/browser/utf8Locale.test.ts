import { spawnSync } from "node:child_process";
import { expect, test } from "vitest";
import { utf8Locale } from "./utf8Locale.ts";

const PATH = process.env.PATH;

test
  .runIf(process.platform === "linux")
  .for([{ LANG: "xx_XX.UTF-8" }, { LANG: "C" }, {}, { LANG: "C.UTF-8", LC_TIME: "xx_XX.UTF-8" }])(
  "the browser gets an installed UTF-8 locale where the user has %o",
  async (own) => {
    const env = { PATH, ...own, ...(await utf8Locale({ PATH, ...own })) };
    const { stdout, stderr } = spawnSync("locale", ["charmap"], { env, encoding: "utf8" });
    expect({ stdout, stderr }).toEqual({ stdout: "UTF-8\n", stderr: "" });
  },
);

test.runIf(process.platform === "linux")("a locale that works stays, and so does the language", async () => {
  expect(await utf8Locale({ PATH, LANG: "C.UTF-8" })).toEqual({});
  expect(await utf8Locale({ PATH, LANG: "xx_XX.UTF-8" })).toMatchObject({ LANGUAGE: "xx_XX.UTF-8" });
});
