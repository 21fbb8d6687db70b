import type { ToolDescription } from "../model/request.ts";
import type { Turn } from "../sessions/turn.ts";
import { CALL_TOOL, FIND_TOOLS } from "../tools/toolSearch.ts";
import type { Tool } from "../tools/tool.ts";
import type { ToolSet } from "../tools/toolTable.ts";
import { tokensOfText } from "./tokens.ts";

/** Many providers refuse a request with more. */
const MAX_TOOLS = 128;
/** Of these, connectors leave free what the agent itself may get later, as when somebody is mentioned. */
const RESERVED_TOOLS = 8;
/** The share of the context window that connectors' tools may take. */
const MAX_SHARE = 0.15;

const describe = ({ name, description, parameters }: Tool): ToolDescription => ({
  name,
  description,
  parameters,
});

/** All of these tools that belong to the agent, and those of as many whole connectors as there is room for. */
function choose(tools: readonly Tool[], room: { count: number; tokens: number }): ToolDescription[] {
  const own = tools.filter(({ connector }) => connector === undefined).map(describe);
  const chosen = own.slice(0, room.count);
  for (const [connector, members] of Map.groupBy(tools, (tool) => tool.connector)) {
    const descriptions = members.map(describe);
    const tokens = tokensOfText(JSON.stringify(descriptions));
    const hasRoom = chosen.length + members.length <= room.count - RESERVED_TOOLS && tokens <= room.tokens;
    if (connector === undefined || !hasRoom) continue;
    room.tokens -= tokens;
    chosen.push(...descriptions);
  }
  return chosen;
}

/**
 * The tools in a conversation's requests: those that most tasks need, and those that the first one's
 * `instructions` name. They stay the same until its next summary: providers cache a conversation from its
 * beginning, where these stand, and some tie the model's thoughts to them. All others are found by a search;
 * only what the agent itself newly gets for any task is appended.
 */
export function offeredTools(
  turn: Turn,
  { groups }: ToolSet,
  instructions: string,
  contextTokens: number,
): readonly ToolDescription[] {
  const { session } = turn;
  const { offeredTools: settled } = session.conversation;
  const known = new Set(settled?.map(({ name }) => name));
  const text = settled ? "" : `${instructions}\n${turn.prompt.text}`;
  const isListed = ({ tools, topic }: ToolSet["groups"][number]) =>
    topic === undefined || tools.some(({ name }) => text.includes(name));
  const listed = groups.filter(isListed).flatMap(({ tools }) => tools);
  const canFindMore =
    listed.some(({ connector }) => connector !== undefined) ||
    groups.some((group) => !isListed(group) && group.tools.some(({ name }) => !known.has(name)));
  const isNew = ({ name, connector }: Tool) =>
    !known.has(name) &&
    (connector === undefined || !known.has(FIND_TOOLS)) &&
    (canFindMore || (name !== FIND_TOOLS && name !== CALL_TOOL));
  const room = { count: MAX_TOOLS - known.size, tokens: contextTokens * MAX_SHARE };
  const added = choose(listed.filter(isNew), room);
  if (settled && !added.length) return settled;
  const offered = [...(settled ?? []), ...added];
  session.recordContext("tools.offered", { tools: offered });
  return offered;
}
