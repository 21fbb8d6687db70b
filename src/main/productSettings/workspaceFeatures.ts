/*
 * Reads and updates the feature switches of a workspace. Reading needs access to the workspace,
 * updating needs the management scope. Both check what comes back against one response schema,
 * which adds the version and what is configured to the writable flags.
 */
import {
  workspaceFeaturesInput,
  type WorkspaceFeatures,
  type WorkspaceFeaturesInput,
} from "@corvane/client-sdk/productSettings/workspaceSettings.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { count } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import type { ProductSettingsCore } from "./core.ts";

const RESPONSE_INVALID = "DESKTOP_WORKSPACE_FEATURES_RESPONSE_INVALID";

/**
 * The input schema is itself lazy, and `extend` needs the object inside, hence the getter. Being
 * lazy too, this one is built at its first use.
 */
const responseSchema = z.lazy(() =>
  z.extend(workspaceFeaturesInput.def.getter(), {
    githubConfigured: z.boolean(),
    githubAvailable: z.optional(z.boolean()),
    larkConfigured: z.boolean(),
    version: count,
  }),
);

export const parseWorkspaceFeatures = (value: unknown): WorkspaceFeatures =>
  parse(responseSchema, value, RESPONSE_INVALID);

export function workspaceFeatures({ client, authorize, managementScope }: ProductSettingsCore) {
  const read = async (workspaceId: string, bearer: string) =>
    parseWorkspaceFeatures(await client.getWorkspaceProductFeaturesV1(workspaceId, bearer));

  return {
    getWorkspaceFeatures: async (workspaceId: string) => read(workspaceId, await authorize(workspaceId)),

    /** The last writer wins. */
    async updateWorkspaceFeatures(workspaceId: string, input: WorkspaceFeaturesInput) {
      // The flags are checked before the role and before any request.
      const flags = parse(workspaceFeaturesInput, input, "DESKTOP_WORKSPACE_FEATURES_INVALID");
      const { bearer } = await managementScope(workspaceId);
      // The version is read right before the write and not taken from the page: a page drawn at
      // version 3 still saves over a stored version 4.
      const tag = strongVersion((await read(workspaceId, bearer)).version, RESPONSE_INVALID);
      return parseWorkspaceFeatures(
        await client.updateWorkspaceProductFeaturesV1(workspaceId, tag, flags, bearer),
      );
    },
  };
}
