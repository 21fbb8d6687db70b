import type { OrchestrationDefinition } from "../graph.ts";

/** An actor in a workspace: nobody else gets to what was copied there. */
export interface OrchestrationClipboardScope {
  readonly actorId: string;
  readonly tenantId: string;
  readonly workspaceId: string;
}

interface Copied {
  /** On the system's clipboard. */
  readonly text: string;
  /** With its real values, which never leave the page. */
  readonly graph: Pick<OrchestrationDefinition, "nodes" | "edges">;
}

interface RetainedScope {
  owners: number;
  copied?: Copied;
}

const scopes = new Map<string, RetainedScope>();

const keyOf = ({ actorId, tenantId, workspaceId }: OrchestrationClipboardScope) =>
  JSON.stringify([actorId, tenantId, workspaceId]);

/** Copies keep their real values until everybody has released the scope. */
export function retainOrchestrationClipboardScope(scope: OrchestrationClipboardScope): () => void {
  const key = keyOf(scope);
  const retained = scopes.get(key) ?? { owners: 0 };
  retained.owners += 1;
  scopes.set(key, retained);
  let isReleased = false;
  return () => {
    if (isReleased) return;
    isReleased = true;
    retained.owners -= 1;
    if (retained.owners === 0) scopes.delete(key);
  };
}

/** Nothing is remembered in a scope that nobody retains. */
export function rememberCopied(scope: OrchestrationClipboardScope, copied: Copied): void {
  const retained = scopes.get(keyOf(scope));
  if (retained) retained.copied = copied;
}

export const rememberedCopy = (scope: OrchestrationClipboardScope): Copied | undefined =>
  scopes.get(keyOf(scope))?.copied;
