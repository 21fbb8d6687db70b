/** The search services that agents know, each with the variable that brings them a workspace's key. */
export const WEB_SEARCH_PROVIDERS = {
  BOCHA: { environmentKey: "BOCHA_API_KEY" },
  DEEPSEEK: { environmentKey: "DEEPSEEK_SEARCH_API_KEY" },
  BRAVE: { environmentKey: "BRAVE_SEARCH_API_KEY" },
} as const;

export type WebSearchProvider = keyof typeof WEB_SEARCH_PROVIDERS;
