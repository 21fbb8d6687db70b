/*
 * Checks two decisions of the form actions against a fake controller: whether a connection test
 * uses the stored configuration or a draft, and whether an invalid usage permission is stopped
 * before the bridge is called. setUp gives each case fresh mocks and one stored chat provider.
 */
import { createTranslator } from "@corvane/localization";
import { toFormData, type FormFields } from "@corvane/product-ui/models/forms.ts";
import type { ProductModelProviderRecord } from "@corvane/product-ui/models/records.ts";
import { expect, test, vi } from "vitest";
import { createModelProviderActions } from "./actions.ts";

const settings = {
  baseUrl: "https://a.example",
  modelId: "m",
  embeddingPath: "",
  rerankPath: "",
  compatibilityProfile: "CONSERVATIVE",
};
/**
 * An untouched form: the key field shows the same masked text as the hint, and this has to be read
 * as no new key.
 */
const stored = { ...settings, provider: "QWEN", apiKey: "••••cdef", credentialHint: "••••cdef" };

function setUp() {
  const passed = () =>
    vi.fn(async (..._values: unknown[]) => ({ available: true, message: "OK", testedAt: "" }));
  const controller = { test: passed(), testDraft: passed(), usagePermission: passed() };
  const records = [
    { provider: "QWEN", capability: "CHAT", settings } as unknown as ProductModelProviderRecord,
  ];
  const context = {
    workspaceId: "w",
    locale: "en-US",
    t: createTranslator("en-US"),
    records,
    onChanged: vi.fn(),
  } as const;
  // Only three controller methods exist here, so an action that reaches for another one fails.
  return { controller, actions: createModelProviderActions({ ...context, controller: controller as never }) };
}

// The second column is the credential expected in the draft, and undefined means that the stored
// configuration is tested. A changed model sends a draft with an empty credential, and " sk-new "
// arrives trimmed as "sk-new". CUSTOM has no stored record in setUp, so it goes out as a draft
// with its credential reference.
test.each<[FormFields, string | undefined]>([
  [{}, undefined],
  [{ modelId: "other" }, ""],
  [{ apiKey: " sk-new " }, "sk-new"],
  [{ provider: "CUSTOM", customConnectionId: "c", existingCredentialReference: "vault://c" }, "vault://c"],
])(
  "the stored configuration is tested only if the form still describes it: %j",
  async (change, credential) => {
    const { controller, actions } = setUp();
    expect(await actions.testAction(toFormData({ ...stored, ...change }))).toMatchObject({ kind: "success" });
    expect(controller.test).toHaveBeenCalledTimes(credential === undefined ? 1 : 0);
    expect(controller.testDraft.mock.calls.map(([, , draft]) => draft)).toMatchObject(
      credential === undefined ? [] : [{ credential }],
    );
  },
);

test("an invalid permission is refused before it is sent", async () => {
  const { controller, actions } = setUp();
  // The scope is MEMBERS, yet the form has no memberIds.
  const result = await actions.usagePermissionAction(
    toFormData({ intent: "save", provider: "QWEN", scope: "MEMBERS", version: 3 }),
  );
  expect(result).toEqual({ kind: "error", message: createTranslator("en-US")("models.usage.invalid") });
  expect(controller.usagePermission).not.toHaveBeenCalled();
});
