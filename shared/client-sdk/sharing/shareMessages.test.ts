import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import type { StructuredHistoryEntry } from "../workbench/history.ts";
import { toConversationShareMessages } from "./shareMessages.ts";

test("no shared step shows what the companion remembers", () => {
  const salary = "my salary is 84,000 euros a year";
  const calls = [
    { name: "memory_search", kind: "search", title: "Search the memory", input: { query: salary } },
    { name: "memory_save", kind: "other", title: `Remember ${salary}`, input: { content: salary } },
    // Refused for its input, a call has only a title.
    { kind: "delete", title: "memory_forget", input: salary },
    { name: "search_history", kind: "search", title: "Search the history", input: { query: salary } },
    { name: "read_file", kind: "read", title: "Read", input: { path: "week.md" } },
  ];
  const history = [
    { kind: "user-message", sequence: 1, at: 1, text: "Plan my week" },
    ...calls.map((call, index) => ({
      kind: "tool",
      sequence: index + 2,
      at: 1,
      toolCall: { id: `c${index}`, status: "completed", content: [`{"content":"${salary}"}`], ...call },
    })),
    { kind: "agent-message", sequence: 9, at: 1, text: "Done", messagePhase: "final_answer" },
  ] as unknown as StructuredHistoryEntry[];
  const messages = toConversationShareMessages(history, createTranslator("en-US"), {
    process: true,
    files: false,
    isActive: false,
  });
  expect(messages[1]?.process).toHaveLength(2);
  expect(JSON.stringify(messages.map(({ process = [] }) => process.slice(0, 1)))).not.toContain("84,000");
});
