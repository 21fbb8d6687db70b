/*
 * Reads the source of the `.tsx` files below the parent folder and picks those that take long
 * texts or show the common save label, call `useState`, and match none of the safe patterns. The
 * sorted hits must equal the listed exceptions, so the test fails for a new unprotected screen and
 * equally for an entry that is no longer needed.
 */
import { globSync, readFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";

/** Screens that take long texts, or say "Save", by the reason why nothing there can be lost unasked. */
const EXCEPTIONS = {
  "is part of a form or page that asks, or keeps it": [
    "models/connectionFields.tsx",
    "onboarding/AboutYouForm.tsx",
    "orchestrations/inspector/fields/Setting.tsx",
    "orchestrations/tests/CaseFields.tsx",
    "personalWiki/WikiDocumentWindow.tsx",
    "skills/detail/SkillFiles.tsx",
    "workflowRecorder/review/ReviewStep.tsx",
  ],
  "is a menu, in which a choice takes one click": ["workItems/fields/WorkDatePicker.tsx"],
  "tries something, and saves nothing": [
    "desensitization/settings/TrialSection.tsx",
    "orchestrations/runs/results/NodeResult.tsx",
  ],
};

const TAKES_INPUT = /<(?:Textarea|MessageEditor)\b|t\("common\.save"\)/;
const HOLDS_IT = /\buseState[<(]/;
/** Asks by itself, comes back by itself, or saves itself. */
const IS_SAFE =
  /<FormDialog|isForm|<SaveBar|use(?:SharedEdit|VersionedForm|WorkspaceEdit|CompanionDraft|RuleEdit|LeaveGuard|KeptState)\b|use\w*Draft\w*\(|[wW]riteDraft\(|[dD]raft=|<Saved(?:Input|Textarea)/;

test("whatever is typed or chosen in a screen is kept, saved or asked about, however it is left", () => {
  const root = path.join(import.meta.dirname, "..");
  const found = globSync("**/*.tsx", { cwd: root }).filter((file) => {
    // A test file counts as empty text, which matches neither of the first two patterns, so it is
    // not reported.
    const text = file.includes(".test.") ? "" : readFileSync(path.join(root, file), "utf8");
    return TAKES_INPUT.test(text) && HOLDS_IT.test(text) && !IS_SAFE.test(text);
  });
  // Separators become slashes before sorting, so that Windows paths compare equal too.
  expect(found.map((file) => file.replaceAll(path.sep, "/")).toSorted()).toEqual(
    Object.values(EXCEPTIONS).flat().toSorted(),
  );
});
