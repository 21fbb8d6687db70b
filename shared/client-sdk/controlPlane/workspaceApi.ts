/*
 * Wraps the control-plane client so that callers give only the values that vary between calls. The
 * type removes the filled-in arguments from each signature, and a proxy puts them back at run
 * time, in the order the operation declares, before it calls the client's method of the same name.
 */
import { controlPlaneOperations, type ControlPlaneClient } from "./client.ts";
import type { CallOptions, FilledArgument, Operation, OwnValues } from "./operation.ts";

type Operations = typeof controlPlaneOperations;

/** The control-plane client without the arguments "tenantId" and "workspaceId" and the access token. */
export type WorkspaceApi = {
  readonly [Name in keyof Operations]: Operations[Name] extends Operation<
    infer Route,
    infer List,
    infer Result
  >
    ? (...values: [...OwnValues<List, Route>, options?: CallOptions]) => Promise<Result>
    : never;
};

/** Recognises the arguments that it fills in by the names that the operation declares. */
export function workspaceApi(
  client: ControlPlaneClient,
  { bearer, tenantId, workspaceId }: Readonly<Record<FilledArgument | "bearer", string>>,
): WorkspaceApi {
  const filled: Readonly<Record<string, string>> = { tenantId, workspaceId };
  const operations: Readonly<Record<string, Operation>> = controlPlaneOperations;
  const methods = client as unknown as Readonly<Record<string, (...values: unknown[]) => unknown>>;
  return new Proxy({} as WorkspaceApi, {
    get(_target, name) {
      const operation = typeof name === "string" && Object.hasOwn(operations, name) && operations[name];
      // Unknown names give undefined, as on a plain object. That matters for "then": a function
      // there would make await treat the API as a promise.
      if (!operation) return undefined;
      return (...own: unknown[]) => {
        // Takes the caller's values from the front, one for each argument that isn't filled in.
        // For selectWorkspaceV1, called with '"3"', the result is "w", '"3"'. A value left out
        // becomes undefined and so keeps its place.
        const values = operation.arguments.map((argument) =>
          typeof argument === "string" && Object.hasOwn(filled, argument) ? filled[argument] : own.shift(),
        );
        // Has to follow the declared arguments directly, since buildRequest looks for it at that
        // index.
        if (operation.access !== "public") values.push(bearer);
        // What the mapping hasn't shifted out of own is the call options, which go last.
        return methods[name as string]?.(...values, ...own);
      };
    },
  });
}
