import { identityRows } from "./identity/requests.ts";
import { withinSession } from "./identity/withinSession.ts";
import { membershipsRows } from "./memberships/requests.ts";
import { productSettingsRows } from "./productSettings/requests.ts";
import type { RequestRow } from "./requestRows.ts";
import { shellRows } from "./shell/requests.ts";

/** Every request that the host answers from its services. */
export const requestTable: readonly RequestRow[] = [
  ...shellRows,
  ...withinSession([...identityRows, ...membershipsRows, ...productSettingsRows]),
];
