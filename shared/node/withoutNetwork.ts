const DEAD_PROXY = "http://127.0.0.1:1";

/** The environment for a program that reads documents from outside: its requests go to a proxy that doesn't exist. */
export const withoutNetwork = (env: Readonly<Record<string, string | undefined>>) => ({
  ...Object.fromEntries(Object.entries(env).filter(([name]) => !/_proxy$/i.test(name))),
  http_proxy: DEAD_PROXY,
  https_proxy: DEAD_PROXY,
  ftp_proxy: DEAD_PROXY,
  all_proxy: DEAD_PROXY,
});
