import { hash } from "node:crypto";
import {
  requestIntentText,
  type DesktopRequestIntent,
} from "@corvane/client-sdk/runtimeIdentity/canonical.ts";
import {
  directExecutionIntentText,
  type DirectExecutionBody,
} from "@corvane/client-sdk/runtimeIdentity/directExecution.ts";

/** The digests that origin assertions are checked against, recomputed from the received request. */

export const requestIntentDigest = (values: DesktopRequestIntent): string =>
  hash("sha256", requestIntentText(values));

export const directExecutionDigest = (body: DirectExecutionBody): string =>
  hash("sha256", directExecutionIntentText(body));
