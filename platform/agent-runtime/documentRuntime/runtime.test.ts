import { readFile } from "node:fs/promises";
import path from "node:path";
import type { OfficeFamily } from "@corvane/client-sdk/documents/runtimeContract.ts";
import { convertWithCom } from "@corvane/office/convertWithCom.ts";
import { expect, test } from "vitest";
import { powerShellErrors, standInPowerShell } from "../../../src/host/testing/powerShell.ts";
import * as runtime from "./runtime.ts";

test.skipIf(process.platform === "win32")(
  "the program of its kind prints each office file, by a script that is PowerShell",
  async () => {
    const folder = await standInPowerShell(`
      const { CORVANE_OFFICE_PROGRAM: program, CORVANE_OFFICE_TARGET: target } = process.env;
      const { writeFileSync } = require("node:fs");
      writeFileSync(__dirname + "/" + program, script);
      writeFileSync(target, program);`);
    const installed = (...programs: readonly (readonly [OfficeFamily, string])[]) => ({
      ...runtime,
      inspectSystemOffice: async () => ({
        applications: programs.map(
          ([family, progId]) => ({ family, progId, automation: "windows-com" }) as const,
        ),
      }),
    });
    // The order differs from that of the cases below, so a choice by position would fail.
    const office = installed(["presentation", "PowerPoint"], ["text", "Word"], ["spreadsheet", "Excel"]);
    for (const [extension, program] of Object.entries({
      ".docm": "Word",
      ".xls": "Excel",
      ".pptx": "PowerPoint",
    })) {
      const printed = await convertWithCom(office, Buffer.from("text"), extension);
      expect(Buffer.from(printed ?? []).toString()).toBe(program);
      expect(await powerShellErrors(await readFile(path.join(folder, program), "utf8"))).toEqual([]);
    }
    // With no spreadsheet program installed, the answer is undefined instead of an error.
    expect(await convertWithCom(installed(["text", "Word"]), Buffer.from("text"), ".xls")).toBeUndefined();
  },
);
