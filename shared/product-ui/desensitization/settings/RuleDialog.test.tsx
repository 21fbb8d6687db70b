/*
 * Checks how the rule dialog merges an edit with changes made elsewhere, against an in-memory rule
 * list that refuses outdated versions. The dialog stays open throughout, so its second save builds
 * on the first.
 */
import type { DesensitizationRule } from "@corvane/client-sdk/desensitization/rules.ts";
import { expect, test } from "vitest";
import { pageText, press, show, type } from "../../../../src/renderer/testing/page.tsx";
import type { DesensitizationApi } from "./api.ts";
import { RuleDialog } from "./RuleDialog.tsx";

test("a rule keeps what somebody else has changed in it, and a change of other rules refuses nothing", async () => {
  const opened: DesensitizationRule = {
    id: "a",
    name: "Project",
    kind: "keyword",
    pattern: "Falcon",
    type: "custom",
    strategy: "inherit",
    enabled: true,
  };
  // Stands in for the server: every change raises the version by one, whoever makes it.
  let standing = { version: 1, rules: [opened] };
  const changeElsewhere = (fields: Partial<DesensitizationRule>) =>
    (standing = {
      version: standing.version + 1,
      rules: standing.rules.map((rule) => ({ ...rule, ...fields })),
    });
  // Exporting needs no version. Any other action must name the current one, as a write does when
  // it follows a fresh load.
  const mutateRule = async ({ action, expectedVersion, rule }: Record<string, unknown>) => {
    if (action === "export") return standing;
    if (expectedVersion !== standing.version) throw new Error("DESENSITIZATION_VERSION_CONFLICT");
    return (standing = { version: standing.version + 1, rules: [rule as DesensitizationRule] });
  };
  await show(
    <RuleDialog
      api={{ mutateRule } as unknown as DesensitizationApi}
      scope="tenant"
      shown={{ version: 1, rule: opened }}
      onClose={() => undefined}
    />,
  );
  // The list is now at version 2 while the dialog was opened at 1. Only the name is edited here,
  // so the other three fields must survive the save.
  changeElsewhere({ enabled: false, strategy: "replace", replacement: "the project" });
  await type("Name", "Projects");
  await press("Save");
  expect(standing.rules).toEqual([
    { ...opened, name: "Projects", enabled: false, strategy: "replace", replacement: "the project" },
  ]);

  // Now both sides change what to find. The first save must stop and show the other value; the
  // second overwrites it. Kind and pattern travel together, so "keyword" returns along with
  // "Eagle".
  changeElsewhere({ kind: "regex", pattern: "Falcon|Hawk" });
  await type("What to find", "Eagle");
  await press("Save");
  expect(pageText()).toContain("is now: Falcon|Hawk");
  await press("Save");
  expect(standing.rules).toMatchObject([{ kind: "keyword", pattern: "Eagle", enabled: false }]);
});
