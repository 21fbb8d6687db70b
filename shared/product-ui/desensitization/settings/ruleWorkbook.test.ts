import type { DesensitizationRule } from "@corvane/client-sdk/desensitization/rules.ts";
import { writeTextWorkbook } from "@corvane/client-sdk/documents/spreadsheet/writer.ts";
import { readRuleWorkbook } from "@corvane/client-sdk/memberships/importWorkbook.ts";
import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { ruleSheet, toImportedRules } from "./ruleWorkbook.ts";

test.each(["zh-CN", "en-US", "ja-JP", "ko-KR"] as const)(
  "rules that are exported in %s are the same once imported",
  async (locale) => {
    const t = createTranslator(locale);
    const rules = [
      { pattern: "1,234", name: "a", kind: "keyword", type: "custom", strategy: "inherit", enabled: true },
      {
        pattern: String.raw`00\d+`,
        name: "b",
        kind: "regex",
        type: "custom",
        strategy: "replace",
        replacement: "=x",
        enabled: false,
      },
    ] as const;
    const sheet = ruleSheet(rules as unknown as readonly DesensitizationRule[], t);
    const { rows } = await readRuleWorkbook(new File([await writeTextWorkbook([sheet])], "a.xlsx"));
    expect(toImportedRules(rows, t)).toEqual(rules.map((rule, at) => ({ row: at + 2, ...rule })));
  },
);
