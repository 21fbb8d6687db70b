import { expect, test } from "vitest";
import { secretsOf } from "./secrets.ts";

test("only what a name or a form shows to be a secret is hidden in a server's results", () => {
  const env = {
    PGHOST: "localhost",
    PGDATABASE: "customers",
    MAX_TOKENS: "4096",
    AUTH_TYPE: "password",
    DB_TOKEN_ENABLED: "true",
    PGPASSWORD: "tangerine",
    DB_PASSWORD_MAIN: "clementine",
    apiKey2: "mandarin",
    LOGIN: `ghp_${"a1".repeat(18)}`,
    DATABASE_URL: "postgres://ann:grapefruit@localhost/customers",
  };
  const secrets = secretsOf({
    name: "db",
    command: "db",
    args: [],
    env: Object.entries(env).map(([name, value]) => ({ name, value })),
  });
  expect(new Set(secrets)).toEqual(
    new Set(["tangerine", "clementine", "mandarin", env.LOGIN, env.DATABASE_URL, "grapefruit"]),
  );
});
