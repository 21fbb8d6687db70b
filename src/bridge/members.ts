import type { ExposedMembers } from "../../platform/desktop-shell/page.ts";
import { createBridgeApi } from "./api.ts";

/** All others return a promise, or the function that ends a subscription. */
const VALUES = new Set(["workbench.sourcePath", "digitalCompanion.setPetDragging"]);

function membersOf(group: object, path: string): ExposedMembers {
  const members = Object.entries(group).map(([name, member]) => {
    const own = `${path}${name}`;
    if (typeof member === "object") return [name, membersOf(member as object, `${own}.`)];
    return [name, VALUES.has(own) ? "value" : "promise"];
  });
  return Object.fromEntries(members) as ExposedMembers;
}

/** What pages can call, which the build writes into the page's script: the bridge itself comes later. */
export const bridgeMembers = (): ExposedMembers =>
  membersOf(
    createBridgeApi(async () => undefined),
    "",
  );
