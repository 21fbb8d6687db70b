import type { KnowledgeUploadPrivacy } from "@corvane/client-sdk/knowledge/client.ts";
import { isBoolean, present } from "@corvane/client-sdk/validation/values.ts";
import {
  first,
  flag,
  integer,
  optional,
  parsed,
  recordReader,
  request,
  requestGroup,
  text,
  type Argument,
} from "../ipc/contract.ts";
import { assertExactKeys, readRecord, readString } from "../ipc/payload.ts";

const workspaceId = text("workspaceId");
export const UPLOAD_INVALID = "KNOWLEDGE_CENTER_UPLOAD_INVALID";

/** A recording travels as the path of a file that the host reads, anything else as bytes. */
export type KnowledgeUploadContent = { readonly sourcePath: string } | { readonly bytes: Uint8Array };

const content: Argument<Uint8Array, KnowledgeUploadContent> = {
  put: (payload, bytes) => Object.assign(payload, { bytes }),
  take(payload) {
    const given = readRecord(payload);
    if (Object.hasOwn(given, "sourcePath")) return { sourcePath: readString(given, "sourcePath") };
    const { bytes } = given;
    if (!(bytes instanceof Uint8Array)) throw new Error(UPLOAD_INVALID);
    return { bytes };
  },
};

const maintenance: Argument<boolean> = {
  put: (payload, value) => Object.assign(payload, { maintenance: value }),
  take(payload) {
    const value = readRecord(payload)["maintenance"];
    if (!isBoolean(value)) throw new Error(UPLOAD_INVALID);
    return value;
  },
};

const readPrivacy = recordReader(
  text("desensitizationContextId"),
  flag("desensitizationEnabled"),
  optional(text("source")),
  optional(text("sourceToken")),
  optional(integer("contextVersion")),
  optional(integer("tenantVersion")),
);

/** The privacy fields lie beside the others, so this checks the keys of the whole payload. */
const privacy: Argument<KnowledgeUploadPrivacy | undefined, KnowledgeUploadPrivacy | undefined> = first({
  put: (payload, fields) => Object.assign(payload, fields && present(fields)),
  take(payload) {
    const given = readRecord(payload);
    const has = (key: string) => Object.hasOwn(given, key);
    const keys = has("desensitizationContextId")
      ? [
          "desensitizationContextId",
          "desensitizationEnabled",
          ...["source", "sourceToken"].filter(has),
          ...(has("contextVersion") ? ["contextVersion", "tenantVersion"] : []),
        ]
      : [];
    const target = ["workspaceId", "libraryId", "maintenance", "filename"];
    assertExactKeys(given, [...target, has("sourcePath") ? "sourcePath" : "bytes", ...keys]);
    if (keys.length === 0) return undefined;
    // The service checks what the texts may be.
    return readPrivacy(Object.fromEntries(keys.map((key) => [key, given[key]]))) as KnowledgeUploadPrivacy;
  },
});

export const knowledgeCenterRequests = requestGroup("knowledgeCenter", {
  /** Answers as the resource's operation in `knowledgeOperations` says. */
  request: request(
    workspaceId,
    text("resource"),
    optional(parsed("body", (value): unknown => value)),
  ).returns<unknown>(),
  /** Pages call `uploadFile`, which chooses how the file travels. */
  upload: request(
    workspaceId,
    text("libraryId"),
    maintenance,
    text("filename"),
    content,
    privacy,
  ).returns<unknown>(),
});
