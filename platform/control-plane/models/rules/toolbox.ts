import { isRecord, parseJson, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";

/**
 * What the rules need of a program's tools. Which one does it is read from the schemas that come with a
 * request: a tool fits when its name does and it has all the fields that its work needs. Those with a `query`
 * may first have to be found with a tool for that.
 */
const kinds = {
  list: {
    name: /^(?:ls|list(?:files?|folder|dir(?:ectory)?|entries)?)$/,
    fields: { path: /path|dir|folder/ },
  },
  read: {
    name: /^(?:cat|(?:read|view|open)(?:text)?(?:file)?)$/,
    fields: { path: /path|file/, from: /^(?:from|offset|start)/ },
  },
  search: {
    name: /^(?:grep|(?:search|find)(?:in)?(?:files?|text|contents?))$/,
    fields: {
      query: /query|text|pattern/,
      names: /^(?:in|where|kind|scope|target)$/,
      path: /^(?:path|file|folder|dir)/,
    },
  },
  write: {
    name: /^(?:write|create|save)(?:text)?(?:file)?$/,
    fields: { path: /path|file/, text: /content|text|data/ },
  },
  edit: {
    name: /^(?:edit|replace|change)(?:text)?(?:(?:in)?file)?$/,
    fields: { path: /path|file/, old: /^old/, new: /^(?:new|replacement)/, all: /all/ },
  },
  run: {
    name: /^(?:bash|shell|terminal|(?:run|execute)(?:shell)?(?:command)?)$/,
    fields: { command: /command|cmd|script/ },
  },
  remind: {
    query: "create reminder",
    name: /^(?:corvane)?(?:create|set|add)reminder$/,
    fields: {
      title: /title|text/,
      time: /^time$/,
      inMinutes: /minutes/,
      inDays: /days/,
      date: /^date$/,
      weekDay: /weekday/,
      inWeeks: /weeks/,
      recurrence: /recurrence/,
    },
  },
  reminders: { query: "list reminders", name: /^(?:corvane)?listreminders$/, fields: {} },
  briefTime: {
    query: "brief schedule",
    name: /^(?:corvane)?updatebriefschedule$/,
    fields: { morning: /^morning/, evening: /^evening/ },
  },
  remember: {
    query: "memory save",
    name: /^(?:memorysave|savememory)$/,
    fields: { content: /content|text/ },
  },
  recall: {
    query: "memory search",
    name: /^(?:memorysearch|searchmemory)$/,
    fields: { query: /query|text/, limit: /limit/ },
  },
  forget: { query: "memory forget", name: /^(?:memoryforget|forgetmemory)$/, fields: { ids: /^ids$/ } },
  authorizeTodo: {
    query: "authorize todo",
    name: /^(?:corvane)?authorizetodo$/,
    fields: { applicationId: /^applicationid$/, phase: /^phase$/ },
  },
  finish: {
    name: /^(?:finish|complete|end)(?:goal|task)?$/,
    fields: { outcome: /outcome|status/, text: /summary|text/ },
  },
} as const satisfies Readonly<
  Record<
    string,
    { readonly query?: string; readonly name: RegExp; readonly fields: Readonly<Record<string, RegExp>> }
  >
>;

export type ToolKind = keyof typeof kinds;
/** A choice among words is made by what the word says, such as "names". */
export type ToolValues = Readonly<Record<string, string | number | boolean | RegExp | readonly string[]>>;

export interface ToolCall {
  readonly name: string;
  readonly input: ValueRecord;
}

interface OfferedTool {
  readonly name: string;
  readonly properties: ValueRecord;
  readonly required: readonly unknown[];
}

function readTool(tool: unknown): OfferedTool[] {
  const definition = isRecord(tool) && isRecord(tool["function"]) ? tool["function"] : {};
  const schema = isRecord(definition["parameters"]) ? definition["parameters"] : {};
  if (typeof definition["name"] !== "string") return [];
  return [
    {
      name: definition["name"],
      properties: isRecord(schema["properties"]) ? schema["properties"] : {},
      required: Array.isArray(schema["required"]) ? schema["required"] : [],
    },
  ];
}

/** The value as the field takes it; nothing where it has no such word. */
function fitting(schema: unknown, value: ToolValues[string]): unknown {
  if (!(value instanceof RegExp)) return value;
  const words: unknown = isRecord(schema) ? schema["enum"] : undefined;
  return Array.isArray(words) ? words.find((word) => value.test(String(word))) : undefined;
}

const FIND_TOOLS = "find_tools";
const CALL_TOOL = "call_tool";
const FOUND_TOOL = /^(\w+): .*\nInput schema: (\{.*\})$/gm;

/** As a search has described them. */
const readFound = (text: string): OfferedTool[] =>
  [...text.matchAll(FOUND_TOOL)].flatMap(([, name, schema = ""]) =>
    readTool({ function: { name, parameters: parseJson(schema) } }),
  );

/** What has been searched for in this turn, and with what result. */
export interface ToolSearch {
  readonly query: string;
  readonly result: string;
}

/** The tools that a request offers, by what they are good for. */
export class Toolbox {
  readonly #tools: readonly OfferedTool[];
  readonly #found: readonly OfferedTool[];
  readonly #searches: readonly ToolSearch[];

  constructor(tools: unknown, searches: readonly ToolSearch[] = []) {
    this.#tools = Array.isArray(tools) ? tools.flatMap(readTool) : [];
    this.#searches = searches;
    this.#found = searches.flatMap(({ result }) => readFound(result));
  }

  get isEmpty(): boolean {
    return this.#tools.length === 0;
  }

  /** The call that does it, or that looks for a tool which can. */
  find(kind: ToolKind, values: ToolValues): ToolCall | undefined {
    const call = callAmong(this.#tools, kind, values);
    if (call) return call;
    const found = callAmong(this.#found, kind, values);
    if (found) return { name: CALL_TOOL, input: { name: found.name, input: JSON.stringify(found.input) } };
    const query = "query" in kinds[kind] ? kinds[kind].query : undefined;
    const canSearch = this.#tools.some(({ name }) => name === FIND_TOOLS);
    if (!canSearch || query === undefined || this.#searches.some((search) => search.query === query))
      return undefined;
    return { name: FIND_TOOLS, input: { query } };
  }
}

function callAmong(tools: readonly OfferedTool[], kind: ToolKind, values: ToolValues): ToolCall | undefined {
  const { name: pattern, fields } = kinds[kind];
  for (const { name, properties, required } of tools) {
    if (!pattern.test(name.toLowerCase().replaceAll(/[^a-z]/g, ""))) continue;
    const input: ValueRecord = {};
    for (const [field, fits] of Object.entries<RegExp>(fields)) {
      const value = values[field];
      const property = Object.keys(properties).find(
        (each) => !Object.hasOwn(input, each) && fits.test(each.toLowerCase()),
      );
      const given =
        value === undefined || property === undefined ? undefined : fitting(properties[property], value);
      if (property !== undefined && given !== undefined) input[property] = given;
    }
    const isComplete = required.every((property) => Object.hasOwn(input, String(property)));
    if (isComplete) return { name, input };
  }
  return undefined;
}
