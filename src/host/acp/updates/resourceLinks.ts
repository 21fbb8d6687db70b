/*
 * Reads a link to a file that an agent hands over. Required fields and a malformed type or size
 * are refused, while a source URI that doesn't fit is merely dropped. A missing or null type or
 * size is left out.
 */
import { isMediaType } from "@corvane/client-sdk/files/paths.ts";
import { present, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { AcpResourceLink } from "../../../main/agentRuntime/sessionUpdate.ts";
import { isFileName } from "../../files/fileNames.ts";
import { protocolInteger, readProtocolString, refuse } from "../readers.ts";
import { corvaneExtensions } from "./extensions.ts";
import { given } from "./given.ts";

const INVALID = "WORKBENCH_ACP_ATTACHMENT_INVALID";
const MAXIMUM_URI = 8192;

/**
 * The name must be a bare file name: "..", "a/b" and "a\b" are refused.
 */
function fileName(value: unknown): string {
  const name = readProtocolString(value, 255, INVALID);
  return isFileName(name) ? name : refuse(INVALID);
}

function mediaType(value: unknown): string {
  const type = readProtocolString(value, 255, INVALID);
  return isMediaType(type) ? type : refuse(INVALID);
}

const fileSize = (value: unknown) => protocolInteger(value, 0, Number.MAX_SAFE_INTEGER, INVALID);

const isFileUri = (value: unknown): value is string =>
  typeof value === "string" && value.startsWith("file:") && value.length <= MAXIMUM_URI;

/** Where the file lies is not judged here: whoever opens it sees to that. */
export function parseAcpResourceLink(link: ValueRecord): AcpResourceLink {
  const { mimeType, size } = link;
  const { sourceUri } = corvaneExtensions(link["_meta"]);
  return present({
    uri: readProtocolString(link["uri"], MAXIMUM_URI, INVALID),
    name: fileName(link["name"]),
    mediaType: given(mimeType, mediaType),
    size: given(size, fileSize),
    sourceUri: isFileUri(sourceUri) ? sourceUri : undefined,
  });
}
