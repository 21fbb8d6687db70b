import { expect, test } from "vitest";
import { lastingStatements } from "./lastingStatements.ts";

test("only what is meant to last is offered, word for word, and nothing of a key", () => {
  const key =
    "-----BEGIN PRIVATE KEY-----\nMIIEvAIBADANBgkqhkiG9w0BAQ\nalwaysAgSkAgEAAoIBAQC7\n-----END PRIVATE KEY-----";
  const [ada, lee] = ["[@Ada](mention://agent/1)", "[@Lee](mention://agent/2)"];
  const message = `${ada}, is it normal that my boss always shouts at me? He did it again.\n${ada} Always send reports to ${lee}. Remember my key ghp_abcdefghijklmnopqrstuvwxyz0123456789\n${key}\n以后周报先写风险，再写进展。谢谢`;
  const statements = lastingStatements(message);
  expect(statements).toEqual(["Always send reports to @Lee.", "以后周报先写风险，再写进展。"]);
  expect(lastingStatements(statements.join("\n"))).toEqual(statements);
});
