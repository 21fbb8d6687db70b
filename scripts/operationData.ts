import type { Plugin } from "rolldown";
import { controlPlaneOperations } from "../shared/client-sdk/controlPlane/client.ts";
import type { Operation } from "../shared/client-sdk/controlPlane/operation.ts";

/** What a client reads of an operation; the rest, with every body's schema, is for the server. */
const ofClient = ({ method, path, arguments: list, access, timeoutMs }: Operation) => ({
  method,
  path,
  arguments: list.map((argument) =>
    typeof argument === "string" ? argument : { in: argument.in, name: argument.name },
  ),
  access,
  timeoutMs,
});

const tableJson = () =>
  JSON.stringify(
    Object.fromEntries(
      Object.entries<Operation>(controlPlaneOperations).map(([name, each]) => [name, ofClient(each)]),
    ),
  );

/**
 * Replaces the control plane's operation tables in programs that only call them. Declaring them takes
 * hundreds of modules, which would be loaded before the window opens.
 */
export const operationData = {
  name: "operation-data",
  load: {
    filter: { id: /shared[\\/]client-sdk[\\/]controlPlane[\\/]operationTables\.ts$/ },
    handler: () => `export const operations = JSON.parse(${JSON.stringify(tableJson())});`,
  },
} satisfies Plugin;
