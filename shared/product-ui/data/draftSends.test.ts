/*
 * Searches the source text of the `.ts` and `.tsx` files one folder up for those that keep a draft
 * and write, yet call nothing that sends a draft once. The result has to equal the exceptions
 * exactly, so a listed file that no longer matches fails the test just as a new one does.
 */
import { globSync, readFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";

/** Screens that keep a draft and write to the host, by the reason why they don't need `sendDraft` or `useDraftMutation`. */
const EXCEPTIONS = {
  "writes something else than its draft": ["chats/rooms/useRoomCommands.ts"],
  "leaves the sending to its decision": ["externalTodos/drawer/ApprovalDrawer.tsx"],
  "has its user asked before the page is left": ["agents/detail/SettingsTab.tsx"],
};

/**
 * The open parenthesis in these patterns lets a call count, but not a mere import.
 */
const KEEPS = /\b(?:(?:write|changeChat|use(?:Text|Entry|Comment))Draft|useKeptState)\(/;
const WRITES = /\b(?:useMutation|useWriteForm|useSharedEdit)\(/;
const SENDS_ONCE = /\b(?:sendDraft|useDraftMutation)\(/;

test("a draft is sent by the rule that all follow, so that a return to it neither loses nor repeats it", () => {
  const root = path.join(import.meta.dirname, "..");
  const found = globSync("**/*.{ts,tsx}", { cwd: root }).filter((file) => {
    // Tests are read as empty text, which no pattern matches.
    const text = file.includes(".test.") ? "" : readFileSync(path.join(root, file), "utf8");
    return KEEPS.test(text) && WRITES.test(text) && !SENDS_ONCE.test(text);
  });
  expect(found.map((file) => file.replaceAll(path.sep, "/")).toSorted()).toEqual(
    Object.values(EXCEPTIONS).flat().toSorted(),
  );
});
