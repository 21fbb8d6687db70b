/*
 * Checks how a request treats tabs and line breaks: a title folds them into single spaces, while a
 * description keeps the tab that opens its first line.
 */
import { expect, test } from "vitest";
import { createQuickWorkItemRequest } from "./request.ts";

test("a table whose first cell is empty keeps its columns, and a title has none", () => {
  const { title, description } = createQuickWorkItemRequest({
    mode: "manual",
    title: "\tShifts\nof May ",
    description: "\n\tMon\tTue\nAnn\t3\t4\n",
    prompt: "",
    workerId: "",
    workerType: "",
    status: "",
    priority: "",
    startDate: "",
    dueDate: "",
    projectId: "",
    parentId: "",
  });
  expect({ title, description }).toEqual({ title: "Shifts of May", description: "\tMon\tTue\nAnn\t3\t4" });
});
