import { hasControlCharacter, present, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import {
  workbenchFileChanges,
  workbenchResourceStatuses,
  workbenchSourceStates,
  workbenchSourceTypes,
  workbenchSubagentActivityKinds,
  workbenchSubagentActivityStatuses,
  type WorkbenchResources,
} from "@corvane/client-sdk/workbench/outputs.ts";
import {
  boundedInteger,
  invalidSession,
  list,
  matching,
  oneOf,
  optional,
  record,
  unique,
} from "./storedValues.ts";

/** How texts are read: those that the agent runtime reports must hold more than stored ones. */
export interface TextRules {
  readonly line: (value: unknown) => string;
  readonly lines: (value: unknown) => string;
  readonly url: (value: unknown) => string;
}

export const resourceLists = ["files", "subagents", "processes", "browsers", "sources"] as const;

export const resourceId = (value: unknown) => matching(value, /^[A-Za-z0-9][A-Za-z0-9._:-]{0,255}$/);

function workspacePath(value: unknown): string {
  if (typeof value !== "string" || value === "" || value.length > 4096) return invalidSession();
  const path = value.replaceAll("\\", "/");
  const isInside = !/^(?:\/|[a-z]:)/i.test(path) && !path.split("/").includes("..");
  return isInside && !hasControlCharacter(path) ? path : invalidSession();
}

const MAXIMUM_EXIT_CODE = 1_000_000;
const exitCode = (value: unknown) => boundedInteger(value, -MAXIMUM_EXIT_CODE, MAXIMUM_EXIT_CODE);
const status = (value: unknown) => oneOf(value, workbenchResourceStatuses);

/** Reads the entries of each list, but for what only one of deltas and snapshots has. */
export const resourceReaders = (
  text: TextRules,
): { readonly [List in keyof WorkbenchResources]: (members: ValueRecord) => WorkbenchResources[List] } => ({
  files: (members) => ({
    id: resourceId(members["id"]),
    path: workspacePath(members["path"]),
    change: oneOf(members["change"], workbenchFileChanges),
  }),
  subagents: (members) =>
    present({
      id: resourceId(members["id"]),
      name: text.line(members["name"]),
      status: status(members["status"]),
      activities: optional(members["activities"], (activities) =>
        unique(
          list(activities)
            .map(record)
            .map((activity) =>
              present({
                id: resourceId(activity["id"]),
                kind: oneOf(activity["kind"], workbenchSubagentActivityKinds),
                title: text.line(activity["title"]),
                detail: optional(activity["detail"], text.lines),
                status: oneOf(activity["status"], workbenchSubagentActivityStatuses),
              }),
            ),
        ),
      ),
      summary: optional(members["summary"], text.lines),
    }),
  processes: (members) =>
    present({
      id: resourceId(members["id"]),
      commandSummary: text.line(members["commandSummary"]),
      status: status(members["status"]),
      exitCode: optional(members["exitCode"], exitCode),
    }),
  browsers: (members) =>
    present({
      id: resourceId(members["id"]),
      title: text.line(members["title"]),
      url: optional(members["url"], text.url),
      status: status(members["status"]),
    }),
  sources: (members) => {
    const sourceType = oneOf(members["sourceType"], workbenchSourceTypes);
    const readReference = { url: text.url, local_file: workspacePath, user_input: text.line, mcp: text.line };
    return {
      id: resourceId(members["id"]),
      label: text.line(members["label"]),
      sourceType,
      reference: readReference[sourceType](members["reference"]),
      state: oneOf(members["state"], workbenchSourceStates),
    };
  },
});
