/*
 * Turns a route into a worker kind and optional ids. Any root other than `digital-employees`
 * counts as an agent.
 */
import type { WorkerKind } from "@corvane/client-sdk/agents/workers.ts";
import { decodeRouteSegment, routePath } from "@corvane/client-sdk/navigation/routes.ts";

export interface AgentsLocation {
  readonly kind: WorkerKind;
  readonly workerId: string | undefined;
  readonly skillId: string | undefined;
}

/**
 * An empty segment, as a trailing slash leaves, also becomes undefined.
 */
const decode = (segment: string | undefined) => (segment ? decodeRouteSegment(segment) : undefined);

/** `/agents` or `/digital-employees`, then optionally `/ID`, then optionally `/skills/ID`. */
export function readAgentsRoute(route: string): AgentsLocation {
  // The leading slash makes an empty first piece, which is skipped: `/agents/7/skills/3` gives
  // worker `7` and skill `3`.
  const [, root, worker, section, skill] = routePath(route).split("/");
  return {
    kind: root === "digital-employees" ? "DIGITAL_EMPLOYEE" : "AGENT",
    workerId: decode(worker),
    skillId: section === "skills" ? decode(skill) : undefined,
  };
}
