import { hash, randomBytes } from "node:crypto";

export const newToken = (prefix: string): string => prefix + randomBytes(32).toString("base64url");

/** What is kept of a token or another secret that is random enough to need no more than this. */
export const hashOf = (secret: string): string => hash("sha256", secret);
