/*
 * Searches source text for forms that seem to change stored records without one of the shared
 * editing hooks, and compares them with the exceptions. Both lists are sorted and must be equal,
 * so an exception has to go once its file no longer matches.
 */
import { globSync, readFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";

/** Forms that may do without `useSharedEdit`, by the reason why they replace nothing that their user hasn't seen. */
const EXCEPTIONS = {
  "makes, decides or sends something, and replaces no text": [
    "agents/lifecycle/ArchiveEmployeeDialog.tsx",
    "agents/memory/memoryDialogs.tsx",
    "digitalCompanion/memory/MemoryLibrary.tsx",
    "feedback/FeedbackForm.tsx",
    "governance/guardrails/Freezes.tsx",
    "knowledge/references/KnowledgePicker.tsx",
    "memberships/members/RemovalDialog.tsx",
    "orchestrations/tests/SuiteEditor.tsx",
    "orchestrations/triggers/DeliveriesSheet.tsx",
    "quickCreate/ProductQuickCreateDialog.tsx",
    "squads/detail/NewAgentDialog.tsx",
    "valueFlows/CreateFlowDialog.tsx",
    "valueFlows/InstanceView.tsx",
    "workItems/detail/Delegations.tsx",
  ],
  "writes what only its user has": ["connectors/EmployeeConnectorKeys.tsx"],
  "compares whole texts itself, and shows both": [
    "knowledge/document/TextEditor.tsx",
    "personalWiki/WikiDocumentWindow.tsx",
    "workItems/detail/EditableText.tsx",
  ],
};

/** Not every form has its element, but each says "Save". */
const FORM = /FormDialog|<form\b|SaveBar|useWriteForm|t\("common\.save"\)/;
/**
 * `useRuleEdit` counts only after `typeof ` or `= `, so importing it isn't enough.
 */
const SHARED = /useSharedEdit|useVersionedForm|useWorkspaceEdit|useCompanionDraft|(?:typeof |= )useRuleEdit/;
/** What changes a stored record names its version, or is called so. */
const CHANGE = /\b(?:\w+V|v)ersion\b|\.(?:update|save|configure)[A-Z]?\w*\(/;

/**
 * First decides by the whole text whether the file has a form and lacks a shared hook, then looks
 * for a change line by line. Imports, comment lines and lines that call `t(` are left out, because
 * names and message keys there may mention a version without changing anything. For example,
 * `expectedVersion` and `api.updateAgent(` count, while `conversion` doesn't, since its small v
 * stands inside a word.
 */
function changesRecords(text: string): boolean {
  if (!FORM.test(text) || SHARED.test(text)) return false;
  return text.split("\n").some((line) => !/^import |^\s*\*|^\s*\/|\bt\(/.test(line) && CHANGE.test(line));
}

test("a form changes what others may change, too, only by the rule that all follow", () => {
  const root = path.join(import.meta.dirname, "..");
  const forms = globSync("**/*.{ts,tsx}", { cwd: root }).filter(
    (file) => !file.includes(".test.") && changesRecords(readFileSync(path.join(root, file), "utf8")),
  );
  // The exceptions are written with forward slashes, so the platform's separators are replaced
  // before comparing.
  const found = forms.map((file) => file.replaceAll(path.sep, "/"));
  expect(found.toSorted()).toEqual(Object.values(EXCEPTIONS).flat().toSorted());
});
