import { randomUUIDv7 } from "node:crypto";

/** The id of a new record. Event envelopes accept tenants and users only with UUIDs of version 7. */
export const newId = (): string => randomUUIDv7();
