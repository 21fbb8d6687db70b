import {
  absentOr,
  hasFields,
  isBoolean,
  isOneOf,
  isString,
  isUuid,
  parseJson,
} from "../validation/values.ts";

const MAX_SHARING_TARGETS = 200;

export interface ProjectSharingTarget {
  readonly type: "MEMBER" | "ORGANIZATION";
  readonly id: string;
  /** Of an organization: also those below it. */
  readonly includeDescendants?: boolean | undefined;
}

const targetFields = {
  type: (value: unknown) => isOneOf(value, ["MEMBER", "ORGANIZATION"]),
  id: isUuid,
  includeDescendants: absentOr(isBoolean),
};

export function parseProjectSharingTargets(value: unknown): ProjectSharingTarget[] {
  if (
    !Array.isArray(value) ||
    value.length > MAX_SHARING_TARGETS ||
    !value.every((target) => hasFields(target, targetFields))
  ) {
    throw new Error("WORK_PROJECT_SHARING_INVALID");
  }
  const targets = (value as unknown as ProjectSharingTarget[]).map((target) => ({
    ...target,
    id: target.id.toLowerCase(),
  }));
  return [...new Map(targets.map((target) => [target.id, target])).values()];
}

/** The field "sharingTargets" holds them as JSON. */
export function projectSharingFromForm(form: { get(name: string): unknown }): ProjectSharingTarget[] {
  const json = form.get("sharingTargets");
  return isString(json) && json !== "" ? parseProjectSharingTargets(parseJson(json)) : [];
}
