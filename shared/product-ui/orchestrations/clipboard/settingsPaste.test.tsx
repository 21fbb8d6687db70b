/*
 * Mounts the paste dialog over a stubbed clipboard and checks what comes of three kinds of
 * clipboard: a copied node, one that can't be read, and unrelated text. The copied payload is
 * built once, for the same tenant and workspace that the mounted screen context names. Each test
 * calls open, which returns the callbacks as mocks and a function that alters the graph behind the
 * dialog.
 */
import { createOrchestrationClipboardPayload } from "@corvane/client-sdk/orchestrations/clipboard/payload.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { expect, test, vi } from "vitest";
import { pageText, press, screen, show, user, waitFor } from "../../../../src/renderer/testing/page.tsx";
import { testSignedInState } from "../../../../src/shared/testing/authState.ts";
import { OrchestrationsScreenContext, type OrchestrationsScreen } from "../context.ts";
import { SettingsPasteDialog } from "./SettingsPasteDialog.tsx";

const [workspace] = testSignedInState(["design"]).workspaces;
const uuid = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;
/**
 * Both the copied node and the target get the same component key here, so the tests differ only in
 * config and id.
 */
const call = (digit: number, config: ValueRecord): OrchestrationNode => ({
  id: uuid(digit),
  componentKey: "native.http-request",
  position: { x: 0, y: 0 },
  config,
  frozen: false,
  minimized: false,
});
const copied = JSON.stringify(
  createOrchestrationClipboardPayload(
    { tenantId: workspace!.tenantId, workspaceId: workspace!.id },
    [call(1, { url: "https://copied" })],
    [],
  ),
);

/**
 * The clipboard stub has to stand before show mounts the dialog, since the first and last tests
 * expect the clipboard to be read without any press.
 */
async function open(clipboard: () => Promise<string>) {
  vi.spyOn(navigator.clipboard, "readText").mockImplementation(clipboard);
  // The dialog reads this variable through a closure. Calling change puts a new object in it with
  // a third node, so a later readGraph returns another graph than the one the preview was made
  // from.
  let graph = { nodes: [call(2, { url: "https://mine", authReference: "secret-key" })], edges: [] };
  const [onApply, onClose] = [vi.fn(), vi.fn()];
  const screen = {
    actorId: "ada",
    tenantId: workspace!.tenantId,
    workspaceId: workspace!.id,
  } as OrchestrationsScreen;
  const dialog = (
    <OrchestrationsScreenContext value={screen}>
      <SettingsPasteDialog targetId={uuid(2)} isEditable readGraph={() => graph} {...{ onApply, onClose }} />
    </OrchestrationsScreenContext>
  );
  await show(dialog, { toasts: true });
  return { onApply, onClose, change: () => (graph = { ...graph, nodes: [...graph.nodes, call(3, {})] }) };
}

test("copied settings are shown before they are applied", async () => {
  const { onApply } = await open(() => Promise.resolve(copied));
  await waitFor(() => expect(pageText()).toContain("https://mine"));
  expect(pageText()).toContain("https://copied");
  // The target's own authReference stays off the page, yet the applied config still has to hold it
  // beside the copied url.
  expect(pageText()).not.toContain("secret-key");
  await press("Apply");
  expect(onApply).toHaveBeenCalledWith({
    type: "UPDATE_NODE",
    nodeId: uuid(2),
    config: expect.objectContaining({ url: "https://copied", authReference: "secret-key" }) as unknown,
  });
});

test("without access to the clipboard they are pasted by hand, and not over a graph that has changed", async () => {
  const { onApply, change } = await open(() => Promise.reject(new Error()));
  await user.click(await screen.findByLabelText("Copied node"));
  await user.paste(copied);
  await waitFor(() => expect(pageText()).toContain("https://copied"));
  // The change comes after the preview has appeared and before Apply, so the dialog must compare
  // graphs at the press and not just when it opens.
  change();
  await press("Apply");
  await waitFor(() => expect(pageText()).toContain("The graph has changed meanwhile"));
  expect(onApply).not.toHaveBeenCalled();
});

test("anything else on the clipboard gets a sentence", async () => {
  const { onClose } = await open(() => Promise.resolve("hello"));
  await waitFor(() => expect(onClose).toHaveBeenCalled());
  await waitFor(() => expect(pageText()).toContain("no node on the clipboard"));
});
