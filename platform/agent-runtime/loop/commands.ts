import { usageUpdate } from "../protocol/updates.ts";
import type { Turn } from "../sessions/turn.ts";
import type { Translate } from "../texts/messages.ts";
import { BUILTIN_SKILLS } from "../tools/skills/builtinSkills.ts";
import { compact } from "./compaction.ts";
import { sendAnswer } from "./modelStreamer.ts";
import { usageOf } from "./tokens.ts";

interface Command {
  readonly name: string;
  readonly description: string;
  run(turn: Turn, translate: Translate): Promise<void>;
}

/** Shorter conversations are their own best summary. */
const MIN_MESSAGES = 4;

const COMMANDS: readonly Command[] = [
  {
    name: "compact",
    description: "整理对话上下文 · Condense the conversation",
    async run(turn, translate) {
      const { settings, conversation } = turn.session;
      const canCompact = settings.model && conversation.messages.length >= MIN_MESSAGES;
      if (canCompact) await compact(turn, settings.model, translate, { automatic: false, reactive: false });
      sendAnswer(turn, translate(canCompact ? "compacted" : "nothingToCompact"));
    },
  },
  {
    name: "clear",
    description: "清空对话上下文 · Forget the conversation",
    run(turn, translate) {
      const { model } = turn.session.settings;
      sendAnswer(turn, translate("cleared"));
      turn.session.record("conversation.context_reset", {});
      if (model) turn.update(usageUpdate(usageOf(model, 0, true)));
      return Promise.resolve();
    },
  },
];

/** The slash commands that the client offers while a message is written. */
export const listCommands = (): object[] => [
  ...COMMANDS.map(({ name, description }) => ({
    name,
    description,
    _meta: { corvane: { source: "builtin" } },
  })),
  {
    name: "formal",
    description: "让被提及者正式运行并留下记录 · Run the mentioned agent as a recorded execution",
    input: { hint: "@agent task" },
    _meta: { corvane: { source: "builtin" } },
  },
  ...BUILTIN_SKILLS.map((skill) => ({
    name: skill.name,
    description: `${skill.describe("zh-CN")} · ${skill.describe("en-US")}`,
    input: { hint: "task" },
    _meta: { corvane: { source: "skill", skillLayer: "builtin" } },
  })),
];

/** Runs a message that consists of a command only. Returns false for any other message. */
export async function runCommand(turn: Turn, translate: Translate): Promise<boolean> {
  const written = turn.prompt.userText.trim();
  const command = COMMANDS.find(({ name }) => written === `/${name}`);
  if (!command) return false;
  await command.run(turn, translate);
  return true;
}
