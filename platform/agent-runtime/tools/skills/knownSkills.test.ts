/*
 * Checks what the model is told about skills without having asked, by reading the messages of its
 * recorded requests. startWithSkills sets up one session with a host whose two libraries the tests
 * replace between prompts, so that each prompt may find a different list. Since a conversation's
 * messages add up, the tests note their number before a prompt and look only at what came after
 * it.
 */
import {
  CORVANE_LIST_PERSONAL_SKILLS_METHOD,
  CORVANE_LIST_WORKSPACE_SKILLS_METHOD,
  type WorkbenchSkillSummary,
} from "@corvane/client-sdk/skills/workbenchSkills.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { expect, test } from "vitest";
import { startConversation } from "../../testing/conversation.ts";

const corvane = { personalSkillLibrary: { version: 5 }, workspaceSkillLibrary: { version: 1 } };
const skill = (
  layer: "personal" | "workspace",
  name: string,
  description: string,
  enabled = true,
): WorkbenchSkillSummary => ({ id: `${layer}-${name}`, layer, name, description, version: 1, enabled });

async function startWithSkills(replies: Parameters<typeof startConversation>[0]) {
  // Typed as unknown so that a test can also put in a promise or something that is no list.
  const libraries: { personal: unknown; workspace: unknown } = { personal: [], workspace: [] };
  const { runtime, model, cwd, settings } = await startConversation(replies, {
    async answer(method) {
      const isPersonal = method === CORVANE_LIST_PERSONAL_SKILLS_METHOD;
      // A request for anything but the two lists fails, so knowing of skills must not depend on
      // reading one.
      if (!isPersonal && method !== CORVANE_LIST_WORKSPACE_SKILLS_METHOD) throw new Error(method);
      return { skills: await (isPersonal ? libraries.personal : libraries.workspace) };
    },
  });
  await runtime.call("initialize", { clientCapabilities: { _meta: { corvane } } });
  const session = await runtime.open(cwd, settings);
  const reopen = () => {
    const _meta = { corvane: { runtimeEnvironment: settings } };
    return runtime.call("session/load", { sessionId: session, cwd, mcpServers: [], _meta });
  };
  const told = (from = 0) => JSON.stringify(model.requests.at(-1)?.messages.slice(from));
  return {
    libraries,
    model,
    cwd,
    told,
    reopen,
    prompt: (text: string, more?: ValueRecord) => runtime.prompt(session, text, more),
  };
}

test("an agent knows from the start which skills are on, and of later ones alone", async () => {
  const { libraries, model, cwd, told, reopen, prompt } = await startWithSkills([
    "Hello.",
    "200 francs.",
    "Yes.",
  ]);
  libraries.personal = [
    skill("personal", "rhymes", "Writes rhymes", false),
    skill("personal", "tidy", "Tidies"),
  ];
  // The description has 1,813 characters, enough to be worth shortening. Where the told text was
  // cut, isStillTrue accepts it as long as the whole one still begins with it.
  const offers = skill("workspace", "offers", `Writes offers${" and more".repeat(200)}`);
  libraries.workspace = [skill("workspace", "tidy", "Tidies"), offers];
  await prompt("Hello");
  expect(told()).toMatch(/Skill personal:tidy: Tidies.*Skill workspace:offers: Writes offers/);
  expect(told().indexOf("Skill ")).toBeLessThan(told().indexOf(cwd));
  // rhymes is switched off, and the workspace's tidy is a copy of the personal one, which is told
  // instead.
  expect(told()).not.toMatch(/rhymes|workspace:tidy/);

  libraries.personal = [skill("personal", "francs", "Converts amounts"), skill("personal", "tidy", "Tidies")];
  // They leave the known ones less room.
  const letters = Array.from({ length: 20 }, (_, n) => skill("workspace", `letter-${n}`, "x".repeat(900)));
  libraries.workspace = [offers, ...letters];
  // Counted before the prompt, so that told(known) leaves out the first listing, which names tidy
  // and offers, too.
  const known = model.requests.at(-1)?.messages.length;
  await prompt("How many francs are 200 euros?");
  expect(told(known)).toContain("Skill personal:francs: Converts amounts");
  expect(told(known)).not.toMatch(/personal:tidy|workspace:offers/);

  // What can't be read now is as it was.
  await reopen();
  // This list never arrives, and learnSkills stops waiting after 300 ms; the string below fails
  // the schema. Either way the layer stays unlisted, and skillTopics carries over its earlier
  // topics, so there is nothing new to tell.
  libraries.personal = new Promise(() => {});
  libraries.workspace = "UNREADABLE";
  const before = model.requests.at(-1)?.messages.length;
  await prompt("Are you sure?");
  expect(told(before)).not.toMatch(/skill|instructions/i);
});

test("a graph's nodes know the workspace's skills, too", async () => {
  const nodes = [{ id: "one", title: "Offer", task: "Write an offer", dependsOn: [] }];
  const { libraries, model, prompt } = await startWithSkills([
    { tool: "run_graph", input: { nodes } },
    "Written.",
    "Done.",
  ]);
  libraries.workspace = [skill("workspace", "offers", "Writes offers")];
  await prompt("Write an offer", { mode: "GRAPH" });
  const systems = model.requests.map(({ messages }) => JSON.stringify(messages[0]));
  // One request is answered with the run_graph call, one is the node's own, and one gets the
  // closing text. The node's system message must name the skill like the others.
  expect(systems).toHaveLength(3);
  expect(systems.every((system) => system.includes("Skill workspace:offers: Writes offers"))).toBe(true);
});
