/** The first page of the agent directory as a plain member reads it, with 5,000 agents against 50. */
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { createWorker } from "../platform/control-plane/agents/edits.ts";
import { testAgent } from "../platform/control-plane/agents/testing/workers.ts";
import { startControlPlane } from "../platform/control-plane/controlPlane.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { joinWorkspace } from "../platform/control-plane/workspaces/membership.ts";
import { median, report } from "./report.ts";

const ROUNDS = 200;
/**
 * Agent number index belongs to author index % 20, so 50 agents give authors 0 to 9 three agents
 * and the others two. The reader is none of the authors and owns no agent.
 */
const AUTHORS = 20;

const plane = await startControlPlane({});
const client = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "bench" });
const signIn = (name: string) => openLoginSession(plane, createAccount(plane, `${name}@example.com`).id);
const [owner, reader] = [signIn("owner"), signIn("reader")];
const authors = Array.from({ length: AUTHORS }, (_, index) => signIn(`author-${index}`).actorId);

async function directoryOf(size: number) {
  const names = { name: `Team ${size}`, slug: `team-${size}`, workItemPrefix: "TEAM", avatar: null };
  const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, owner.accessToken);
  // The memberships and the agents of one workspace are written in a single transaction, which
  // spares a commit for each of up to 5,000 agents.
  plane.transaction(() => {
    for (const actorId of [reader.actorId, ...authors]) joinWorkspace(plane, workspaceId, actorId, "MEMBER");
    for (let index = 0; index < size; index += 1) {
      const author = {
        tenantId,
        workspaceId,
        actorId: authors[index % AUTHORS] ?? "",
        role: "MEMBER",
      } as const;
      // Indexes 0, 3, 6 and so on are private: 17 of 50 agents and 1,667 of 5,000. That leaves 33
      // workspace-wide agents in the small workspace, enough for a full page of 20.
      const visibility = index % 3 === 0 ? "PRIVATE" : "WORKSPACE";
      const instructions = "Answer briefly. ".repeat(100);
      // 7919 shares no factor with 50 or 5,000, so the names use each number below size once, but
      // not in order of creation. With 50 agents, indexes 1, 2 and 3 become Agent 19, 38 and 7.
      createWorker(
        plane,
        author,
        "AGENT",
        testAgent(`Agent ${(index * 7919) % size}`, { instructions, visibility }),
      );
    }
  });
  return async () => {
    const start = performance.now();
    const page = await client.queryAgentDirectoryV1(
      tenantId,
      workspaceId,
      { page: 1, pageSize: 20 },
      reader.accessToken,
    );
    // A short page would make the two workspaces incomparable, so it ends the run instead of
    // entering the medians.
    if (page.items.length !== 20) throw new Error("The page is not full.");
    return performance.now() - start;
  };
}

/**
 * Both workspaces live in the same control plane and are filled before the first measurement.
 */
const [readSmall, readLarge] = [await directoryOf(50), await directoryOf(5000)];
const [small, large]: [number[], number[]] = [[], []];
for (let round = 0; round < ROUNDS; round += 1) {
  // In turns, so that whatever else the machine does slows both.
  small.push(await readSmall());
  large.push(await readLarge());
}
report("the directory's first page with 5,000 agents, against 50", median(large) / median(small), "times", 2);

await plane.close();
