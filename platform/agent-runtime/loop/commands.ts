interface Command {
  readonly name: string;
  readonly description: string;
}

const COMMANDS: readonly Command[] = [];

/** The slash commands that the client offers while a message is written. */
export const listCommands = (): object[] =>
  COMMANDS.map((command) => ({ ...command, _meta: { corvane: { source: "builtin" } } }));
