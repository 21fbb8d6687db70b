/*
 * Checks how the files of a message and those of its orchestrations' form fields come into one
 * list, and how references such as "message-file:2" lead back into it. One test starts from the
 * files of fields, the other from file ids written in the fields.
 */
import { expect, test } from "vitest";
import {
  entryInputWithFiles,
  messageOrchestrationInputs,
  referencedMessageFiles,
} from "./orchestrationInputs.ts";

test("a message carries the files of its mentions' forms, and each field names its own", () => {
  const input = { snapshotId: "s", input: "Go", fields: { contract: "", due: "Friday" } };
  const { files, inputs } = messageOrchestrationInputs(
    ["letter", "list"],
    { one: input, other: { ...input, bodyFileReferences: [] } },
    { one: { contract: ["old", "new"], none: [] }, other: { contract: ["plan"] } },
  );
  // The message's own files take the indexes 0 and 1, so the first form's begin at 2 and "plan" of
  // the second form lands at 4.
  expect(files).toEqual(["letter", "list", "old", "new", "plan"]);
  expect(inputs["one"]?.fields).toEqual({
    contract: '["message-file:2","message-file:3"]',
    due: "Friday",
  });
  expect(referencedMessageFiles(inputs["one"]?.bodyFileReferences, files)).toEqual(["letter", "list"]);
  // An empty list is a choice of no files and stays, while the missing one above takes both of the
  // message's own.
  expect(inputs["other"]?.bodyFileReferences).toEqual([]);
  expect(referencedMessageFiles(inputs["other"]?.fields["contract"], files)).toEqual(["plan"]);
  expect(referencedMessageFiles("Friday", files)).toBeUndefined();
});

test("fields that name files by their ids take them out of the message's own", () => {
  const photos = Array.from({ length: 100 }, (_, index) => `photo ${index}`);
  const files = [...photos, "letter", "ledger", "list"];
  // "somebody" is no file id and the note is no JSON list, so both fields stay as they are.
  const fields = { ledger: '["ledger"]', members: '["somebody"]', note: "ledger" };
  const entry = entryInputWithFiles({ snapshotId: "s", input: "", fields }, files);
  // The ledger has index 101, a reference of three digits.
  expect(referencedMessageFiles(entry.fields["ledger"], files)).toEqual(["ledger"]);
  expect(referencedMessageFiles(entry.bodyFileReferences, files)).toEqual([...photos, "letter", "list"]);
  expect(entry.fields).toMatchObject({ members: fields.members, note: fields.note });
});
