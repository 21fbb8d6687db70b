import type { RequestGroup } from "./contract.ts";
import { requestGroups } from "./groups.ts";

const channels = (group: RequestGroup) => Object.keys(group.requests).map((method) => group.channel(method));

/** The channels that pages may use, by the group that grants them. */
export const APPROVED_RENDERER_CAPABILITIES: Readonly<Record<string, readonly string[]>> = Object.fromEntries(
  Object.entries<RequestGroup>(requestGroups).map(([name, group]) => [name, channels(group)]),
);

export const approvedChannels: ReadonlySet<string> = new Set(
  Object.values(APPROVED_RENDERER_CAPABILITIES).flat(),
);
