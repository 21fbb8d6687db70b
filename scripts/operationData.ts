import type { Plugin } from "rolldown";
import { controlPlaneOperations } from "../shared/client-sdk/controlPlane/client.ts";
import type { CalledOperation, Operation } from "../shared/client-sdk/controlPlane/operation.ts";

/** The rest, with every body's schema, is for the server. */
const ofClient = ({
  method,
  path,
  arguments: list,
  access,
  isCreation,
  timeoutMs,
}: Operation): Readonly<Record<keyof CalledOperation, unknown>> => ({
  method,
  path,
  arguments: list.map((argument) =>
    typeof argument === "string" ? argument : { in: argument.in, name: argument.name },
  ),
  access,
  isCreation,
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
