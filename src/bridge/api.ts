import type { GroupMethods, InWorkspace, RequestGroup } from "../shared/ipc/contract.ts";
import * as requestGroups from "../shared/ipc/groups.ts";
import { requestMethods, type BridgeExtension, type FilePaths } from "./extension.ts";
import * as extensions from "./extensions.ts";
import type { Subscribe } from "./pushes.ts";
import { createRequestFrame, type RawInvoke } from "./requestFrame.ts";

type Group = Exclude<(typeof requestGroups)[keyof typeof requestGroups], { derived: false }>;
type Extension = (typeof extensions)[keyof typeof extensions];

type Intersection<Union> = (Union extends unknown ? (each: Union) => void : never) extends (
  all: infer All,
) => void
  ? All
  : never;

type Derived<Name> = Intersection<GroupMethods<Extract<Group, { name: Name }>>>;
type Added<Name> = Intersection<ReturnType<Extract<Extension, { name: Name }>["create"]>>;
type Visible<Members> = {
  readonly [Key in keyof Members as Members[Key] extends undefined ? never : Key]: Members[Key];
};

export type DesktopBridgeApi = {
  readonly [Name in Group["name"] | Extension["name"]]: Visible<
    Omit<Derived<Name>, keyof Added<Name>> & Added<Name>
  >;
};

/** The requests that begin with the workspace, without that argument. */
export type WorkspaceBridgeApi = {
  readonly [Name in Group["name"]]: Intersection<InWorkspace<Extract<Group, { name: Name }>>>;
};

const noPaths: FilePaths = { filePath: () => "", resolveFilePath: async () => "" };

/** Merges the members of equally named parts; two parts must not define the same member. */
function mergeByName(parts: readonly (readonly [name: string, members: object])[]): Map<string, object> {
  const merged = new Map<string, object>();
  for (const [name, members] of parts) {
    const group = merged.get(name) ?? {};
    const duplicate = Object.keys(members).find((key) => Object.hasOwn(group, key));
    if (duplicate !== undefined) throw new Error(`BRIDGE_METHOD_DUPLICATE:${name}.${duplicate}`);
    merged.set(name, Object.assign(group, members));
  }
  return merged;
}

/** The one object through which a page reaches the host. Nothing in it takes a channel name. */
export function createBridgeApi(
  rawInvoke: RawInvoke,
  subscribe: Subscribe = () => () => undefined,
  files: FilePaths = noPaths,
  setPetDragging: (dragging: boolean) => void = () => undefined,
): DesktopBridgeApi {
  const frame = createRequestFrame(rawInvoke);
  const context = { frame, subscribe, files, setPetDragging };
  const derived = mergeByName(
    Object.values<RequestGroup>(requestGroups)
      .filter((group) => group.derived !== false)
      .map((each) => [each.name, requestMethods(frame.invoke, each)]),
  );
  const added = mergeByName(
    Object.values<BridgeExtension>(extensions).map(({ name, create }) => [name, create(context)]),
  );
  const groups = [...new Set([...derived.keys(), ...added.keys()])].map((name) => {
    const members = Object.entries<unknown>({ ...derived.get(name), ...added.get(name) });
    return [name, Object.freeze(Object.fromEntries(members.filter(([, member]) => member !== undefined)))];
  });
  return Object.freeze(Object.fromEntries(groups)) as DesktopBridgeApi;
}

declare global {
  /** Only in the top frame of the application's own pages. */
  var corvaneDesktop: DesktopBridgeApi;
}
