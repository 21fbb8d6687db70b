import {
  CORVANE_LIST_PERSONAL_SKILLS_METHOD,
  CORVANE_LIST_WORKSPACE_SKILLS_METHOD,
} from "@corvane/client-sdk/skills/workbenchSkills.ts";
import { CORVANE_RUN_AGENT_METHOD } from "@corvane/client-sdk/workbench/delegates.ts";
import { expect, test } from "vitest";
import { RequestFailure } from "../../protocol/connection.ts";
import { startConversation } from "../../testing/conversation.ts";

test("where others read, the workspace's skills are listed, and the user's own say why they aren't", async () => {
  const details = "Others read this conversation.";
  const minutes = {
    id: "0193f6d2-0000-7000-8000-00000000000b",
    layer: "workspace",
    name: "minutes",
    description: "Writes minutes",
    version: 1,
  };
  const { cwd, runtime, settings, toolResults } = await startConversation(
    [
      { tool: "skill_list", input: {} },
      { tool: "skill_read", input: { name: "personal:diary" } },
      "That's only for you.",
    ],
    {
      answer(method) {
        if (method === CORVANE_LIST_WORKSPACE_SKILLS_METHOD) return { skills: [minutes] };
        // listLibrary turns this one code into an empty list, so skill_list still shows the
        // workspace's skills. For personal:diary, which is then not found, findHostSkill asks the
        // personal library again without that leniency, and the refusal with its details becomes
        // the tool's result.
        if (method === CORVANE_LIST_PERSONAL_SKILLS_METHOD)
          throw new RequestFailure(-32_000, "TOOL_OTHERS_READ", { details });
        return {};
      },
    },
  );
  const corvane = { personalSkillLibrary: { version: 5 }, workspaceSkillLibrary: { version: 1 } };
  await runtime.call("initialize", { clientCapabilities: { _meta: { corvane } } });
  await runtime.prompt(await runtime.open(cwd, settings), "Use my diary skill");
  expect(toolResults()).toEqual([
    expect.stringContaining("workspace:minutes: Writes minutes"),
    `Failed: TOOL_OTHERS_READ: ${details}`,
  ]);
  // The code must reach the client's updates as well, not just the text that the model reads.
  expect(JSON.stringify(runtime.updates)).toContain('"errorCode":"TOOL_OTHERS_READ"');
});

test("whoever reads a skill's instructions hears of its other files, but for those with keys", async () => {
  const skill = {
    id: "0193f6d2-0000-7000-8000-00000000000b",
    layer: "workspace",
    name: "offers",
    version: 1,
  };
  const content = "Write offers as we do.";
  // With the discounts file these make 151 files to tell of, as .env and SKILL.md are left out.
  // MAX_NAMED_FILES lets 100 be named, which leaves the 51 more that the pattern below expects.
  const pictures = Array.from({ length: 150 }, (_, index) => `assets/${index}.png`);
  const { length } = content;
  // hasMore has to be false here: readHostSkill lists a skill's other files only with the last
  // window of its manifest.
  const chunk = { ...skill, content, offset: 0, returnedChars: length, totalChars: length, hasMore: false };
  const { cwd, runtime, settings, toolResults } = await startConversation(
    [{ tool: "skill_read", input: { name: "offers" } }, "Here it is."],
    {
      answer: (method) =>
        method === CORVANE_LIST_WORKSPACE_SKILLS_METHOD
          ? { skills: [{ ...skill, description: "" }] }
          : {
              ...chunk,
              resource: "SKILL.md",
              files: [".env", "SKILL.md", ...pictures, "discounts, 2026.md"],
            },
    },
  );
  const corvane = { workspaceSkillLibrary: { version: 1 } };
  await runtime.call("initialize", { clientCapabilities: { _meta: { corvane } } });
  await runtime.prompt(await runtime.open(cwd, settings), "Write an offer");
  expect(toolResults()).toEqual([
    expect.stringMatching(
      /^Write offers[^]*has these files.*: "discounts, 2026\.md", assets\/0\.png.* and 51 more\]$/,
    ),
  ]);
});

test("an agent that the user gives a skill along with its task can read that one, and no other", async () => {
  const skills = ["offers", "minutes"].map((name, index) => ({
    id: `0193f6d2-0000-7000-8000-00000000000${index}`,
    layer: "workspace",
    name,
    description: "",
    version: 1,
  }));
  const [offers] = skills;
  const content = "End with our greeting.";
  const { length } = content;
  const chunk = {
    ...offers,
    resource: "SKILL.md",
    content,
    offset: 0,
    returnedChars: length,
    totalChars: length,
  };
  const ordered: string[] = [];
  const read = (name: string) => ({ tool: "skill_read", input: { name: `workspace:${name}` } });
  const { cwd, runtime, settings, toolResults } = await startConversation(
    [read("offers"), read("minutes"), "Here it is."],
    {
      answer(method, params) {
        if (method === CORVANE_LIST_WORKSPACE_SKILLS_METHOD) return { skills };
        // Whatever skill is asked for, the host would answer with this text. So a failed read of
        // minutes can only come from the runtime's own limits, not from the host.
        if (method !== CORVANE_RUN_AGENT_METHOD) return { ...chunk, hasMore: false };
        ordered.push(String(params["prompt"]));
        return { attemptId: crypto.randomUUID(), output: "Here it is." };
      },
    },
  );
  const corvane = { workspaceSkillLibrary: { version: 1 } };
  await runtime.call("initialize", { clientCapabilities: { _meta: { corvane } } });
  const coordinationRuntime = {
    model: "writer",
    baseUrl: settings.CORVANE_WORKSPACE_MODEL_BASE_URL,
    apiKey: "key",
    providerKind: "CONSERVATIVE",
    contextWindowTokens: 128_000,
  };
  // The writer brings a model of its own and takes up the scripted replies. The notary below has
  // none, and its task goes to the host as a CORVANE_RUN_AGENT_METHOD request.
  const writer = { id: "writer", name: "Writer", workerKind: "AGENT", coordinationRuntime };
  const session = await runtime.open(cwd, settings);
  await runtime.prompt(session, "/workspace:offers @Writer Write to Zhao", { delegates: [writer] });
  // The writer has no assigned skills, so its list is just what the message's slash command names.
  // The host does list minutes, but the message doesn't name it.
  expect(toolResults()).toEqual([content, expect.stringContaining("There is no skill workspace:minutes")]);

  // A colleague's works in the background, where there are no libraries.
  const notary = { id: "notary", name: "Notary", workerKind: "AGENT" };
  await runtime.prompt(session, "/workspace:offers @Notary Write to Li", { delegates: [notary] });
  // The skill's text travels inside the prompt itself. A single entry also shows that the writer's
  // run made no such request.
  expect(ordered).toEqual([expect.stringContaining(content)]);
});
