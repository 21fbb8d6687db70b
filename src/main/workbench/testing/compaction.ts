/** What an agent tells of a summary that it has made. */

export const usage = {
  usedTokens: 10,
  limitTokens: 1000,
  remainingTokens: 990,
  usedPercent: 1.5,
  remainingPercent: 99,
  estimated: true,
};
export const breakdown = {
  systemPromptTokens: 1,
  toolsAndAgentsTokens: 2,
  conversationTokens: 3,
  connectorsAndMcpTokens: 4,
  skillsTokens: 0,
};
export const compaction = {
  beforeUsage: { ...usage, breakdown },
  afterUsage: usage,
  automatic: true,
  reactive: false,
  midTurn: false,
  attempts: 1,
  fallback: false,
  checkpointOperations: 0,
};
