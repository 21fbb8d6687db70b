import {
  deserializeOrchestrationApiError,
  encodeOrchestrationApiError,
} from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import { loadOrchestrationEntryInput } from "@corvane/client-sdk/orchestrations/client.ts";
import { expect, test } from "vitest";
import { controlPlaneModule, ApiError } from "../module.ts";
import { provide } from "../services.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { orchestrationLauncher } from "./services.ts";

const ID = "0198c0de-0000-7000-8000-00000000000a";
const form = {
  snapshotId: ID,
  definitionVersion: 3,
  collectInput: true,
  showInput: true,
  inputRequired: true,
  defaultInput: "",
  acceptFiles: false,
  fields: [{ name: "city", type: "select", options: [{ key: "paris" }] }],
};

const launcher = controlPlaneModule({
  name: "test-launcher",
  provides: [
    provide(orchestrationLauncher, () => ({
      entryForm(_caller, id) {
        if (id === ID) return form;
        throw new ApiError(409, "ORCHESTRATION_DISABLED", { name: 'Trip {"a": 1}' });
      },
      start: () => ({ runId: ID }),
    })),
  ],
});

async function startForms(...modules: Parameters<typeof startTestWorkspace>) {
  const { plane, scope } = await startTestWorkspace(...modules);
  const configuration = { endpoint: `${plane.baseUrl()}/`, bearerCredential: scope.accessToken };
  return (id: string) => loadOrchestrationEntryInput(scope.tenantId, scope.workspaceId, id, configuration);
}

test("an entry form comes from whoever runs orchestrations; until then there are none", async () => {
  const load = await startForms();
  await expect(load(ID)).rejects.toMatchObject({ code: "ORCHESTRATION_DEFINITION_NOT_FOUND" });
  expect(await (await startForms([launcher]))(ID)).toEqual(form);
});

test("a refusal reaches the page whole, through an error's message", async () => {
  const load = await startForms([launcher]);
  const refusal = await load("other").catch((failure: unknown) => failure);
  const message = encodeOrchestrationApiError(refusal);
  expect(
    deserializeOrchestrationApiError(new Error(`Error invoking remote method 'x': Error: ${message}`)),
  ).toMatchObject({
    kind: "ORCHESTRATION_API_ERROR",
    code: "ORCHESTRATION_DISABLED",
    status: 409,
    details: { name: 'Trip {"a": 1}' },
  });
  for (const other of [new Error("fetch failed"), "ORCHESTRATION_API_ERROR:{}", undefined]) {
    expect(encodeOrchestrationApiError(other)).toBeUndefined();
    expect(deserializeOrchestrationApiError(other)).toBeUndefined();
  }
});
