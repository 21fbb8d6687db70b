import type { ShellPage } from "../../platform/desktop-shell/page.ts";
import { buildPayload, type GroupMethods, type Request, type RequestGroup } from "../shared/ipc/contract.ts";
import type { Subscribe } from "./pushes.ts";
import type { RawInvoke, RequestFrame } from "./requestFrame.ts";

export type FilePaths = Pick<ShellPage, "filePath" | "resolveFilePath">;

export interface BridgeContext {
  readonly frame: RequestFrame;
  readonly subscribe: Subscribe;
  readonly files: FilePaths;
  readonly setPetDragging: (dragging: boolean) => void;
}

export interface BridgeExtension<Name extends string = string, Members extends object = object> {
  readonly name: Name;
  readonly create: (context: BridgeContext) => Members;
}

/**
 * What a domain adds to the methods that the bridge derives from its requests: push listeners and
 * hand-written methods. A member replaces the derived method of the same name; `undefined` hides it.
 *
 *     export const notesBridge = bridgeExtension("notes", ({ subscribe }) =>
 *       listeners(subscribe, { onChanged: push(NOTES_CHANGED_CHANNEL, isNoteChange) }),
 *     );
 */
export const bridgeExtension = <const Name extends string, Members extends object>(
  name: Name,
  create: (context: BridgeContext) => Members,
): BridgeExtension<Name, Members> => ({ name, create });

/** A group's requests as methods, each bound to its channel. */
export function requestMethods<Requests>(invoke: RawInvoke, group: RequestGroup<Requests>) {
  const names = Object.keys(group.requests as object) as (keyof Requests & string)[];
  return Object.fromEntries(
    names.map((name) => {
      const spec = group.requests[name] as Request;
      return [name, (...values: unknown[]) => invoke(group.channel(name), buildPayload(spec, values))];
    }),
  ) as GroupMethods<RequestGroup<Requests>>;
}
