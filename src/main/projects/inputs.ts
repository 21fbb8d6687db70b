/*
 * Turns project input into the bodies that the project service sends, and throws a fixed
 * DESKTOP_PROJECT code at the first value that fails. The builders copy named fields only, so
 * anything else on the input is dropped. Fields are checked in the order they are written, which
 * decides the error when several are wrong.
 */
import {
  NEW_PROJECT_STATUSES,
  PROJECT_STATUSES,
  PROJECT_VISIBILITIES,
  type ProjectCreateInput,
  type ProjectResourceInput,
  type ProjectUpdateInput,
} from "@corvane/client-sdk/projects/records.ts";
import { parseProjectSharingTargets } from "@corvane/client-sdk/projects/sharing.ts";
import { requestEnum, requestText, requestTextAllowEmpty } from "@corvane/client-sdk/validation/checks.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import { WORK_PRIORITIES } from "@corvane/client-sdk/workItems/vocabulary.ts";

export const ID_INVALID = "DESKTOP_PROJECT_WORKSPACE_INVALID";
const TEXT_INVALID = "DESKTOP_PROJECT_TEXT_INVALID";
const STATUS_INVALID = "DESKTOP_PROJECT_STATUS_INVALID";
const VISIBILITY_INVALID = "DESKTOP_PROJECT_VISIBILITY_INVALID";

/**
 * Returns the id unchanged, so it can wrap a value inside an object literal or stand alone as a
 * statement.
 */
export function requireId(id: string): string {
  if (!isUuid(id)) throw new Error(ID_INVALID);
  return id;
}

/**
 * Missing targets stay undefined. An empty array is truthy, so it is still parsed.
 */
const sharingOf = ({ sharingTargets }: Pick<ProjectCreateInput, "sharingTargets">) =>
  sharingTargets && parseProjectSharingTargets(sharingTargets);

/**
 * A new project accepts PRIVATE alone as its visibility, while an update accepts the whole shared
 * list.
 */
export const projectInput = (input: ProjectCreateInput) => ({
  name: requestText(input.name, 200, TEXT_INVALID),
  description: requestText(input.description, 2000, TEXT_INVALID),
  status: requestEnum(input.status, NEW_PROJECT_STATUSES, STATUS_INVALID),
  visibility: requestEnum(input.visibility, ["PRIVATE"], VISIBILITY_INVALID),
  assigneeId: requireId(requestText(input.assigneeId, 36, TEXT_INVALID)),
  sharingTargets: sharingOf(input),
});

/**
 * A missing or empty id passes on clearAssignee alone, and a real id goes out with it. An id
 * together with clearAssignee true contradicts itself and throws.
 */
function assignmentOf({ assigneeId = "", clearAssignee }: ProjectUpdateInput) {
  const id = requestTextAllowEmpty(assigneeId, 36, TEXT_INVALID);
  if (id === "") return { clearAssignee };
  requireId(id);
  if (clearAssignee) throw new Error("DESKTOP_PROJECT_ASSIGNEE_INVALID");
  return { clearAssignee, assigneeId: id };
}

export const projectUpdateInput = (input: ProjectUpdateInput) => ({
  name: requestText(input.name, 200, TEXT_INVALID),
  description: requestTextAllowEmpty(input.description, 2000, TEXT_INVALID),
  status: requestEnum(input.status, PROJECT_STATUSES, STATUS_INVALID),
  priority: requestEnum(input.priority, WORK_PRIORITIES, "DESKTOP_PROJECT_PRIORITY_INVALID"),
  ...assignmentOf(input),
  visibility: requestEnum(input.visibility, PROJECT_VISIBILITIES, VISIBILITY_INVALID),
  sharingTargets: sharingOf(input),
});

function isResourceUrl(reference: string): boolean {
  const url = URL.parse(reference);
  return (
    url !== null &&
    ["https:", "http:", "file:"].includes(url.protocol) &&
    url.username === "" &&
    url.password === ""
  );
}

export function resourceInput(input: ProjectResourceInput) {
  const type = requestEnum(
    input.type,
    ["REPOSITORY", "DOCUMENT", "URL"],
    "DESKTOP_PROJECT_RESOURCE_TYPE_INVALID",
  );
  const reference = requestText(input.reference, 2048, TEXT_INVALID);
  const label = requestText(input.label, 200, TEXT_INVALID);
  // A DOCUMENT reference is free text, so only the other two types must be addresses.
  if (type !== "DOCUMENT" && !isResourceUrl(reference))
    throw new Error("DESKTOP_PROJECT_RESOURCE_REFERENCE_INVALID");
  return { type, reference, label };
}
