/*
 * Turns a value of unknown shape into a typed signed-in state, or fails under the code
 * DESKTOP_AUTH_STATE_INVALID. `loadState` in status.ts takes that code for a corrupt state, so
 * `restore` clears it and answers signed out instead of failing.
 */
import { appearances, isAvatarPreset, profileGenders } from "@corvane/client-sdk/identity/profile.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { count, line, matching, multiline } from "@corvane/client-sdk/validation/schemas.ts";
import { isSupportedLocale } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import type { SignedInState } from "../../../shared/identity/authState.ts";

/**
 * Built at the first parse rather than on import; `id`, `avatar` and `workspace` are local to it.
 */
const storedStateSchema = z.lazy(() => {
  const id = line(200);
  const avatar = z.optional(z.object({ objectId: id, tenantId: z.optional(id) }));
  const workspace = z.object({
    id,
    tenantId: id,
    name: line(100),
    slug: line(63),
    workItemPrefix: line(20),
    description: multiline(2000),
    agentContext: multiline(8000),
    avatar,
    role: line(32),
    version: count,
    membershipVersion: count,
  });
  // The refinement ties two fields together: with workspaces a and b, a `currentWorkspaceId` of c
  // is rejected, while an absent one passes even when the list is empty.
  return z
    .object({
      authenticated: z.literal(true),
      actorId: id,
      appearance: z.enum(appearances),
      avatarPreset: z.optional(matching(isAvatarPreset)),
      avatar,
      displayName: multiline(100),
      email: z.optional(line(254)),
      gender: z.optional(z.enum(profileGenders)),
      locale: matching(isSupportedLocale),
      currentWorkspaceId: z.optional(id),
      selectionVersion: count,
      workspaces: z.array(workspace),
    })
    .check(
      z.refine(
        ({ currentWorkspaceId: current, workspaces }) =>
          current === undefined || workspaces.some((each) => each.id === current),
      ),
    );
});

/** Parses the signed-in state that this desktop has stored; unknown fields are dropped. */
export const parseAuthState = (value: unknown): SignedInState =>
  parse(storedStateSchema, value, "DESKTOP_AUTH_STATE_INVALID");
