import { isOneOf } from "../validation/values.ts";

const CONFIGURATION_STEPS = ["basic", "stages", "metrics"] as const;
const OPERATE_SECTIONS = ["mine", "dashboard"] as const;
const INSTANCE_STATUSES = ["ALL", "ACTIVE", "COMPLETED"] as const;

const choice =
  <const Value extends string>(values: readonly [Value, ...Value[]]) =>
  (value: string | null | undefined): Value =>
    isOneOf(value, values) ? value : values[0];

export const parseValueFlowConfigurationStep = /* @__PURE__ */ choice(CONFIGURATION_STEPS);
export const parseValueFlowOperateSection = /* @__PURE__ */ choice(OPERATE_SECTIONS);
export const parseValueFlowInstanceStatus = /* @__PURE__ */ choice(INSTANCE_STATUSES);

/** The page's filters and selection, which its route keeps. */
export function valueFlowRouteState(query: URLSearchParams) {
  const text = (name: string) => (query.get(name) ?? "").trim().slice(0, 100);
  return {
    view: query.get("view") === "settings" ? ("settings" as const) : ("operate" as const),
    step: parseValueFlowConfigurationStep(query.get("step")),
    section: parseValueFlowOperateSection(query.get("section")),
    status: parseValueFlowInstanceStatus(query.get("status")),
    q: text("q"),
    flow: text("flow"),
    instance: text("instance"),
    /** The published flow whose launch form is open. */
    launch: text("launch"),
  };
}

export type ValueFlowRouteState = ReturnType<typeof valueFlowRouteState>;

export const defaultValueFlowRouteState: ValueFlowRouteState = /* @__PURE__ */ valueFlowRouteState(
  /* @__PURE__ */ new URLSearchParams(),
);
