/*
 * Loads and saves generated settings through a controller that is kept between calls for one
 * account. Every call asks for the session first, and another actor id replaces the controller
 * together with what it had loaded.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import {
  SettingsPageController,
  type GeneratedSettingId,
} from "@corvane/client-sdk/productSettings/settingsPageController.ts";
import type { ScopeIdentity } from "../identity/workspaceScope.ts";

export function createDesktopGeneratedSettingsService(client: ControlPlaneClient, identity: ScopeIdentity) {
  // The token is looked up on each `load`, so a kept controller does not hold on to an old one.
  const credentials = { load: async () => (await identity.requireSession()).accessToken };
  let held: { readonly actorId: string; readonly controller: SettingsPageController } | undefined;

  /** What one account loaded is never the base of another's save. */
  async function controller(): Promise<SettingsPageController> {
    const { actorId } = await identity.requireSession();
    // Nothing is awaited between this check and the assignment, so simultaneous first calls share
    // one controller.
    if (held?.actorId !== actorId)
      held = { actorId, controller: new SettingsPageController(client, credentials) };
    return held.controller;
  }

  return {
    load: async () => (await controller()).load(),
    save: async (settingId: GeneratedSettingId, value: string) => (await controller()).save(settingId, value),
  };
}

export type DesktopGeneratedSettingsService = ReturnType<typeof createDesktopGeneratedSettingsService>;
