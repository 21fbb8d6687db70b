import type { RequestGroup } from "./contract.ts";
import * as requestGroups from "./groups.ts";

const channels = (group: RequestGroup) => Object.keys(group.requests).map((method) => group.channel(method));

/** The channels that pages may use, by the name of the bridge group that grants them. */
export const APPROVED_RENDERER_CAPABILITIES: Readonly<Record<string, readonly string[]>> = Object.fromEntries(
  Map.groupBy(Object.values<RequestGroup>(requestGroups), ({ name }) => name)
    .entries()
    .map(([name, groups]) => [name, groups.flatMap(channels)]),
);

export const approvedChannels: ReadonlySet<string> = new Set(
  Object.values(APPROVED_RENDERER_CAPABILITIES).flat(),
);
