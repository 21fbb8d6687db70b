import * as domains from "./domains.ts";
import { withinSession } from "./identity/withinSession.ts";
import type { RequestRow } from "./requestRows.ts";

/** Every request that the host's services handle. */
export const requestTable: readonly RequestRow[] = Object.values<readonly RequestRow[]>(domains)
  .flat()
  .map((row) => (row.sessionIndependent ? row : withinSession(row)));
