/** Which workspace an account was in last, so that somebody who loses it while the window is closed is told, too. */
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import * as z from "zod/mini";
import { currentWorkspace, type DesktopAuthState } from "../../shared/identity/authState.ts";

const STORAGE_KEY = "corvane.last-workspace";

const schema = z.lazy(() => z.object({ actorId: z.string(), id: z.string(), name: z.string() }));

export function rememberWorkspace(auth: DesktopAuthState): void {
  const workspace = currentWorkspace(auth);
  if (auth.authenticated && workspace) {
    const { id, name } = workspace;
    localStorage.setItem(STORAGE_KEY, JSON.stringify({ actorId: auth.actorId, id, name }));
  } else localStorage.removeItem(STORAGE_KEY);
}

/** The name of the account's last workspace, if the account no longer has it. */
export function lostWorkspaceOf(auth: DesktopAuthState): string | undefined {
  const last = tryParse(schema, parseJson(localStorage.getItem(STORAGE_KEY) ?? ""));
  if (!auth.authenticated || last?.actorId !== auth.actorId) return undefined;
  return auth.workspaces.some(({ id }) => id === last.id) ? undefined : last.name;
}
