/*
 * Sends arguments through both ends of the agents contract: they are built into a payload, which
 * is then checked and read back. The first table compares what comes out, and the second expects
 * an error whose message contains a given code. Both use the same helper, so a refusal may arise
 * while building, checking or reading.
 */
import { expect, test } from "vitest";
import { buildPayload, payloadReader, type Request } from "../ipc/contract.ts";
import { agentsRequests } from "./requests.ts";

type Method = keyof typeof agentsRequests.requests;

/** What the service receives for a page's arguments after the workspace id, or for all of them by name. */
function received(method: Method, ...input: unknown[]): unknown[] {
  const request = agentsRequests.requests[method] as Request;
  const [payload, reader] = [buildPayload(request, ["workspace", ...input]), payloadReader(request)];
  const values: unknown[] = [];
  reader.check(payload);
  // Fields marked with `first` are read in the first pass and the others in the second, which
  // decides whose error is thrown. Values still land in argument order: the archive resolution is
  // marked, yet comes out last.
  for (const first of [true, false]) reader.read(payload, values, first);
  // A named request yields one object that includes the workspace id, so there is no leading value
  // to cut off.
  return request.isNamed ? values : values.slice(1);
}

/**
 * Holds exactly the keys for which agentMutationPayload has no fallback.
 */
const edit = {
  name: "A",
  provider: "P",
  description: "",
  instructions: "",
  visibility: "PRIVATE",
  concurrencyLimit: 1,
};

// In the "create" case the unknown mutationScope is dropped, and the empty model returns as
// undefined, which toEqual treats like a missing key. The empty responsibilities survive, because
// null is what stands for nothing there.
test.each<[Method, unknown[], unknown[]]>([
  ["load", [], [undefined, false, false, false]],
  [
    "create",
    [{ ...edit, model: "", responsibilities: "", mutationScope: "CONFIGURATION" }],
    [{ ...edit, responsibilities: "", toolServerReferences: [], clearAvatar: false, clearSupervisor: false }],
  ],
  ["archive", ["id", 1], ["id", 1, "AGENT", undefined]],
  [
    "archive",
    ["id", 1, "DIGITAL_EMPLOYEE", { action: "CLEAR", reports: [], supervisorWorkerId: "x" }],
    ["id", 1, "DIGITAL_EMPLOYEE", { action: "CLEAR", reports: [] }],
  ],
  [
    "associateDigitalEmployeeKnowledgeDocuments",
    ["id", ["a"]],
    [
      {
        workspaceId: "workspace",
        employeeId: "id",
        documentIds: ["a"],
        folderIds: [],
        removedFolderIds: [],
        libraryIds: [],
        removedLibraryIds: [],
        removedDocumentIds: [],
      },
    ],
  ],
  ["testKnowledgeRetrieval", ["id", "query", 3], ["id", "query", 3, {}]],
])("%s passes %j on", (method, input, expected) => {
  expect(received(method, ...input)).toEqual(expected);
});

// Where both arguments are bad, as with "squads" and "no id", the expected code shows which is
// read first. toThrow matches part of the message, so a code may be given without its prefix.
test.each<[Method, unknown[], string]>([
  ["loadEditorOptions", ["squads", "no id"], "DESKTOP_AGENT_SURFACE_INVALID"],
  ["loadEditorOptions", ["agents", "no id"], "IPC_PAYLOAD_INVALID"],
  ["ostrelGovernance", ["id", "yes"], "OSTREL_AGENT_UNAVAILABLE"],
  ["restore", ["id", 1, "SQUAD"], "IPC_PAYLOAD_INVALID"],
  [
    "create",
    [{ ...edit, permissionGrants: [{ effect: "ALLOW", subjectKind: "MEMBER", action: "READ" }] }],
    "PERMISSION_GRANTS_INVALID",
  ],
  [
    "archive",
    ["id", 1, null, { action: "CLEAR", reports: [{ id: "a", version: -1 }] }],
    "RESOLUTION_INVALID",
  ],
  ["testKnowledgeRetrieval", ["id", "query", 3, { mode: "FUZZY" }], "KNOWLEDGE_RETRIEVAL_TEST_INVALID"],
])("%s refuses %j", (method, input, code) => {
  expect(() => received(method, ...input)).toThrow(code);
});
