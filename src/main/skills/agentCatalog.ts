import { setTimeout as delay } from "node:timers/promises";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { SkillRecord } from "@corvane/client-sdk/skills/records.ts";
import type { SkillServiceContext, SkillServiceScope } from "./scope.ts";

/** Who can't wait longer for the list gets the last known one, if there is any. */
const MAX_WAIT_MS = 150;

type Catalog = readonly Omit<SkillRecord, "avatarDataUrl">[];

/** The skills as agents are told of them: with each message, so they come without pictures. */
export function agentCatalog({ client }: Pick<SkillServiceContext, "client">) {
  const latest = new Map<string, Catalog>();
  const loading = new Map<string, Promise<Catalog>>();
  let isServerOlder = false;

  async function read({ tenantId, workspaceId, bearer }: SkillServiceScope): Promise<Catalog> {
    const readAll = () => client.listSkillsV1(tenantId, workspaceId, bearer);
    if (isServerOlder) return readAll();
    return client.listSkillSummariesV1(tenantId, workspaceId, bearer).catch((failure: unknown) => {
      if (failureCode(failure) !== "ROUTE_NOT_FOUND") throw failure;
      isServerOlder = true;
      return readAll();
    });
  }

  return async (scope: SkillServiceScope, isUrgent: boolean): Promise<Catalog> => {
    const key = `${scope.actorId} ${scope.workspaceId}`;
    // Both libraries are asked for at once, but whoever has just changed one wants to see that.
    const running = (isUrgent && loading.get(key)) || read(scope);
    loading.set(key, running);
    const settled = running.then((catalog) => {
      latest.set(key, catalog);
      return catalog;
    });
    const forget = () => loading.get(key) === running && loading.delete(key);
    settled.then(forget, forget);
    // After a change of the network, one may hang for long: whoever asks later must not wait for it, too.
    void delay(MAX_WAIT_MS, undefined, { ref: false }).then(forget);
    const known = isUrgent ? latest.get(key) : undefined;
    if (!known) return settled;
    return Promise.race([settled.catch(() => known), delay(MAX_WAIT_MS, known, { ref: false })]);
  };
}
