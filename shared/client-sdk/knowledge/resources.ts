import { isPathValue } from "../controlPlane/request.ts";
import { hasControlCharacter } from "../validation/values.ts";

export const KNOWLEDGE_BASE = "/v1/tenants/{tenantId}/workspaces/{workspaceId}/knowledge-center";

const invalid = () => new Error("invalidInput");

function encoded(value: string): string {
  if (!isPathValue(value)) throw invalid();
  return encodeURIComponent(value);
}

/** Below it are all resources of a workspace's knowledge centre. */
export const knowledgeCenterBase = (tenantId: string, workspaceId: string): string =>
  KNOWLEDGE_BASE.replace("{tenantId}", encoded(tenantId)).replace("{workspaceId}", encoded(workspaceId));

function isPlainSegment(segment: string): boolean {
  if (!/^(?:[\w.~-]|%[\da-f]{2})+$/i.test(segment)) return false;
  try {
    const text = decodeURIComponent(segment);
    // A second decoding on the way must not find another segment either.
    return isPathValue(text) && !/[/\\%]/.test(text) && !hasControlCharacter(text);
  } catch {
    return false;
  }
}

/**
 * A resource of the knowledge centre as a path below its base. It comes from a page and is sent with the user's
 * token, so nothing in it may lead to another route.
 */
export function knowledgeCenterResource(resource: string): string {
  const [, path = "", query = ""] = /^\/?([^?#]*)(?:\?([^#]*))?$/s.exec(resource) ?? [];
  if (!path.split("/").every(isPlainSegment)) throw invalid();
  const parameters = new URLSearchParams(query).toString();
  return parameters === "" ? path : `${path}?${parameters}`;
}
