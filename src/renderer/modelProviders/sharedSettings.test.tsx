/*
 * Tests the provider settings against a fake host, mostly for what happens when a record changes
 * between opening a form and saving it. The helper shared holds one versioned record, which the
 * tests change behind the open form. Changes to different fields are expected to be merged, while
 * a field that both sides changed is reported first and replaced only by a second save. The
 * remaining tests cover a search key that this computer lacks, and the way back to the page that
 * led to the settings.
 */
import { withModelReferenceReturn } from "@corvane/product-ui/models/usage/referenceReturn.ts";
import { hasUnsaved } from "@corvane/product-ui/shell/tabs/documentTab.ts";
import { expect, test } from "vitest";
import type {
  ModelProviderConfigurationInput,
  ModelProviderRecord,
} from "../../shared/modelProviders/types.ts";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { field, press, screen, show, type, user, waitFor, within } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { ModelProvidersSection } from "./ModelProvidersSection.tsx";
import { WebSearchSettingsSection } from "./WebSearchSettingsSection.tsx";

/**
 * The version starts at 1, so the first change makes it 2 and leaves an open form with an outdated
 * number.
 */
const plain = {
  credentialHint: "••••cdef",
  models: [],
  disabledModels: [],
  visionModels: [],
  visionEnabledModels: [],
  visionDisabledModels: [],
  enabled: true,
  version: 1,
};

/** One configuration, which refuses what was written for an earlier version. */
function shared(
  fields: Partial<ModelProviderRecord>,
  saves: (input: ModelProviderConfigurationInput) => object,
) {
  // The record sits in a holder because change replaces it; a test that has destructured stored
  // still reads the newest one.
  const stored = {
    record: { ...plain, ...fields } as unknown as ModelProviderRecord,
  };
  // The version is written last, so the changes can't set it themselves. The assignment is also
  // the return value, which is how configure hands back the record it has just stored.
  const change = (changes: object) =>
    (stored.record = { ...stored.record, ...changes, version: stored.record.version + 1 });
  const { bridge } = fakeBridge({
    modelProviders: {
      // Under other capabilities the list is empty, so the record shows up only in its own
      // section.
      list: (_workspaceId, capability) => (capability === fields.capability ? [stored.record] : []),
      searchKeys: () => [],
      configure(_workspaceId, _provider, input) {
        // Throws before anything is stored, so a refused save leaves the record as the other side
        // wrote it.
        if (input.expectedVersion !== stored.record.version) throw new Error("VERSION_CONFLICT");
        // Only the fields that saves picks from the input are stored; the rest of the record stays
        // as it was.
        return change(saves(input));
      },
      // Permissions carry a version of their own inside the JSON text, apart from the record's
      // version. Intents other than "save" just read the current permission.
      usagePermission(_workspaceId, _provider, _capability, modelId, intent, { version, ...proposed }) {
        const permissions = JSON.parse(stored.record.modelUsagePermissions ?? "{}");
        if (intent === "save") {
          // A dialog that still holds version 1 is refused once 2 is stored; with 2 it is accepted
          // and the permission becomes 3.
          if (version !== permissions[modelId].version)
            throw new Error("MODEL_USAGE_PERMISSION_VERSION_CONFLICT");
          permissions[modelId] = { ...proposed, version: version + 1 };
          change({ modelUsagePermissions: JSON.stringify(permissions) });
        }
        // After a save this is the new permission with the raised version, since permissions was
        // changed in place above.
        return { kind: "success", message: "", permission: permissions[modelId] };
      },
    },
  });
  return { bridge, stored, change };
}

test("a search connection keeps what another administrator has changed", async () => {
  const connection = {
    id: "a",
    name: "Intranet",
    baseUrl: "https://a.example",
    protocol: "TAVILY",
    logo: "",
    enabled: true,
  };
  // The second argument mirrors what the host would keep of a saved connection: name, base URL and
  // the enabled flag come from the input, the rest from the original.
  const { bridge, stored, change } = shared(
    { capability: "WEB_SEARCH", provider: "CUSTOM", customSearchConnections: JSON.stringify([connection]) },
    (input) => ({
      customSearchConnections: JSON.stringify([
        {
          ...connection,
          name: input.customConnectionName,
          baseUrl: input.baseUrl,
          enabled: input.customConnectionEnabled,
        },
      ]),
    }),
  );
  const standing = () => JSON.parse(stored.record.customSearchConnections ?? "")[0];
  await show(<WebSearchSettingsSection />, { bridge, toasts: true });
  await user.click(await screen.findByText("Intranet"));
  // The form was opened with "Intranet" at version 1, and this makes it 2. Only the base URL is
  // edited in the form, so the name and the enabled flag must come from the other side.
  change({ customSearchConnections: JSON.stringify([{ ...connection, name: "Library", enabled: false }]) });
  await type("Base URL", "https://a.example/v2");
  await press("Save");
  await screen.findByText("Library");
  expect(standing()).toMatchObject({ name: "Library", baseUrl: "https://a.example/v2", enabled: false });

  await user.click(screen.getByText("Library"));
  // Now both sides change the same field: "Library" becomes "Archive" on the host and "Papers" in
  // the form.
  change({ customSearchConnections: JSON.stringify([{ ...standing(), name: "Archive" }]) });
  await type("Name", "Papers");
  await press("Save");
  await screen.findByText(/Name is now: Archive/);
  // The first save has stored nothing and the typed name is still in the field, so the user can
  // decide with both values in view.
  expect([standing().name, field("Name").value]).toEqual(["Archive", "Papers"]);
  // Once the other value has been shown, saving again replaces it.
  await press("Save");
  await screen.findByText("Papers");
});

test("a search key that was entered on another computer can be entered here, too", async () => {
  // The record is listed from the start while this list is empty: the provider is configured for
  // the workspace, but its key is not on this computer.
  const keys: string[] = [];
  const { bridge } = fakeBridge({
    modelProviders: {
      list: () => [{ ...plain, capability: "WEB_SEARCH", provider: "BRAVE" }],
      searchKeys: () => keys,
      configure(_workspaceId, provider, { credential }) {
        // Only the exact key adds the provider, so "Configured" at the end shows that the typed
        // text has reached the host.
        if (credential === "brave-key") keys.push(provider);
        return {};
      },
    },
  });
  await show(<WebSearchSettingsSection />, { bridge, toasts: true });
  const row = within(await screen.findByRole("group", { name: /Brave/ }));
  row.getByText("Not on this computer");
  await user.click(row.getByRole("button", { name: "Enter key" }));
  await type("API key", "brave-key");
  await press("Save");
  await row.findByText("Configured");
});

test("a speech provider keeps what another administrator has changed in the same mode", async () => {
  // All fields of a mode travel in one JSON text. To merge them, the screen has to compare the
  // fields inside it, not the text as a whole.
  const streaming = { enabled: true, modelId: "nova", baseUrl: "wss://a.example", language: "en" };
  const { bridge, stored, change } = shared(
    {
      capability: "SPEECH",
      provider: "CUSTOM",
      speechMode: "STREAMING",
      speechModeConfigurations: JSON.stringify({ STREAMING: streaming }),
    },
    ({ speechModeConfigurations }) => ({ speechModeConfigurations }),
  );
  const standing = () => JSON.parse(stored.record.speechModeConfigurations ?? "").STREAMING;
  // Builds on the current state, so earlier saves from the form are kept, and raises the record's
  // version.
  const elsewhere = (fields: object) =>
    change({ speechModeConfigurations: JSON.stringify({ STREAMING: { ...standing(), ...fields } }) });
  const { at } = fakeShell();
  await show(at("/settings?tab=models", <ModelProvidersSection />), { bridge, toasts: true });
  await user.click(await screen.findByRole("tab", { name: /Speech/ }));
  await user.click(await screen.findByText("Custom"));
  elsewhere({ language: "de" });
  await type("Model ID", "nova-2");
  await press("Save");
  await screen.findByText("Saved");
  // Compares the whole mode: the model from the form, the language from the other side, and the
  // address and enabled flag untouched.
  expect(standing()).toEqual({ ...streaming, modelId: "nova-2", language: "de" });

  // Here the model ID differs on both sides, so the first save has to stop and name the other
  // value.
  elsewhere({ modelId: "nova-3" });
  await type("Model ID", "whisper");
  await press("Save");
  await screen.findByText(/Model ID is now: nova-3/);
  expect([standing().modelId, field("Model ID").value]).toEqual(["nova-3", "whisper"]);
  await press("Save");
  // The message of the first save may still be on the page, and findByText would fail on two
  // matches.
  await screen.findAllByText("Saved");
  expect(standing()).toEqual({ ...streaming, modelId: "whisper", language: "de" });
});

test("who may use a model is shown before it replaces what another administrator has set", async () => {
  // The order of the keys counts, because the tests compare the stored text with toBe; the fake
  // host also writes the version last.
  const permit = (scope: string, version: number, memberIds: readonly string[] = []) =>
    JSON.stringify({ nova: { scope, memberIds, version } });
  const { bridge, stored, change } = shared(
    {
      capability: "SPEECH",
      provider: "CUSTOM",
      models: ["nova"],
      speechMode: "STREAMING",
      speechModeConfigurations: JSON.stringify({
        STREAMING: { enabled: true, modelId: "nova", baseUrl: "wss://a.example", language: "en" },
      }),
      modelUsagePermissions: permit("ADMIN_ONLY", 1),
    },
    () => ({}),
  );
  await show(fakeShell().at("/settings?tab=models", <ModelProvidersSection />), { bridge, toasts: true });
  await user.click(await screen.findByRole("tab", { name: /Speech/ }));
  await user.click(await screen.findByText("Custom"));
  await user.click(await screen.findByRole("button", { name: "Access" }));
  await user.click(await screen.findByRole("radio", { name: "All members" }));
  // Version 2 is newer than the 1 that the open dialog started from, so its first save is refused.
  const theirs = permit("MEMBERS", 2, ["0b5a7d1c-9d0e-4a11-8b22-0123456789ab"]);
  change({ modelUsagePermissions: theirs });
  const dialog = within(screen.getByRole("dialog", { name: "Access" }));
  await user.click(dialog.getByRole("button", { name: "Save" }));
  await dialog.findByText(/Access is now: Selected members/);
  // The very same text is still stored, so nothing was written before the user saw the other
  // setting.
  expect(stored.record.modelUsagePermissions).toBe(theirs);
  await user.click(dialog.getByRole("button", { name: "Save" }));
  // "All members" is stored as the scope WORKSPACE with no member IDs, and the version goes from 2
  // to 3.
  await waitFor(() => expect(stored.record.modelUsagePermissions).toBe(permit("WORKSPACE", 3)));
});

test("a speech provider with only one mode filled in is saved, and leads back without a question", async () => {
  const saved: ModelProviderConfigurationInput[] = [];
  const { bridge } = fakeBridge({
    modelProviders: {
      // No provider is stored yet, so the form starts without a record to compare with.
      list: () => [],
      configure(_workspaceId, provider, input) {
        saved.push(input);
        return { ...plain, provider, capability: "SPEECH" } as unknown as ModelProviderRecord;
      },
    },
  });
  const { at, navigation } = fakeShell();
  const unsaved: boolean[] = [];
  // Notes at the moment of leaving whether anything is unsaved. push returns the new length, so
  // the mock resolves to true.
  navigation.returnTo.mockImplementation(async () => unsaved.push(hasUnsaved()) > 0);
  const route = withModelReferenceReturn("design", "/settings?tab=ai-models&capability=SPEECH", "/meetings");
  await show(at(route, <ModelProvidersSection />), { bridge, toasts: true });
  await user.click(await screen.findByRole("button", { name: /Custom/ }));
  await user.click(await screen.findByRole("radio", { name: "Batch" }));
  await type("Model ID", "whisper-1");
  await type("Base URL", "https://speech.example/v1");
  await type("API key", "secret-key");
  await press("Save");
  // Exactly one return, with nothing unsaved by then; otherwise the user would be asked about
  // changes that were just saved.
  await waitFor(() => expect(unsaved).toEqual([false]));
  // The mode that was left blank is sent as disabled, so its missing fields don't stand in the way
  // of the save.
  expect(JSON.parse(saved[0]?.speechModeConfigurations ?? "")).toMatchObject({
    STREAMING: { enabled: false },
    BATCH: { enabled: true, modelId: "whisper-1" },
  });
});
